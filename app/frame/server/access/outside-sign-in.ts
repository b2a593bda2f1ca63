// Signing in at another service, which then sends the browser back here with a code. Somebody could begin that and have another
// person follow the address, whose account would be linked for them. So only the browser that began comes through at once. Any
// other one, such as the system's beside the desktop program, asks its user first.
import { markup } from '../../common/markup.ts';
import { branding } from '../branding.ts';
import { answerPaper } from '../downloads.ts';
import type { Call } from '../routes.ts';
import { signText } from './token-secret.ts';

const cookieName = 'outside_sign_in';
const lifetimeSeconds = 10 * 60;

/** `callbackPath` is where the service sends the browser, `state` what it brings along. */
export function markBrowser({ reply }: Call, callbackPath: string, state: string): void {
  const rules = `Path=${callbackPath}; Max-Age=${lifetimeSeconds}; HttpOnly; SameSite=Lax`;
  reply.header('Set-Cookie', `${cookieName}=${markOf(state)}; ${rules}`);
}

/** Answers the page that asks `question`, or null where nobody has to be asked, or has agreed. */
export function askOtherBrowser(call: Call, question: string): string | null {
  const { path, query, headers, reply } = call;
  const { code = '', state = '', confirmed } = query;
  const hasBegun = headers.cookie?.split('; ').includes(`${cookieName}=${markOf(state)}`);
  // Whoever began doesn't know the other person's code, and so can't agree for them.
  const agreement = signText(`agreement ${state} ${code}`);
  if (hasBegun || confirmed === agreement) return null;
  reply.headers({ 'X-Frame-Options': 'DENY', 'Referrer-Policy': 'no-referrer', 'Cache-Control': 'no-store' });
  const address = `${path}?${new URLSearchParams({ code, state, confirmed: agreement })}`;
  return answerPaper(call, pageOf(question, address));
}

const markOf = (state: string) => signText(`browser ${state}`);

const pageOf = (question: string, address: string) =>
  markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
<title>${branding.app.name}</title>
<style>
:root { color-scheme: light dark; }
body { max-width: 28rem; margin: 20vh auto 0; padding: 0 1rem; font: 1rem/1.5 system-ui, sans-serif; }
h1 { font-size: 1.25rem; }
a { display: inline-block; padding: 0.5rem 1rem; border-radius: 0.5rem; background: #0a5c5c; color: #fff; text-decoration: none; }
</style></head>
<body><h1>${question}</h1>
<p>Go on only if you have just asked for this in ${branding.app.name} yourself. Otherwise close this window.</p>
<p><a href="${address}">Continue</a></p></body></html>`.text;

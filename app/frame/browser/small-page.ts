// For pages of their own, on which nobody is signed in to the books. They load without the main page's frame, so this has what
// little they need of it.
import { RequestError } from './request-error.ts';

const usualPatienceMs = 30_000;

/** A refusal throws the server's own sentence. */
export async function api<Answer = any>(
  method: string,
  path: string,
  {
    headers = {},
    body,
    patienceMs = usualPatienceMs,
  }: { headers?: Record<string, string>; body?: object; patienceMs?: number } = {},
): Promise<Answer> {
  const answer = await fetch(path, {
    method,
    headers: body ? { ...headers, 'Content-Type': 'application/json' } : headers,
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(patienceMs),
  });
  const content = await answer.json().catch(() => ({}));
  if (answer.ok) return content;
  throw new RequestError(answer.status, content.error || `Request failed (${answer.status})`, content);
}

/** What is said of a failure: whoever reads it can't do anything with a browser's own words. */
export function sentenceOf(error: unknown): string {
  const isOwn = error instanceof RequestError || (error as Error).constructor === Error;
  return isOwn ? (error as Error).message : "The server doesn't answer. Please try again in a moment.";
}

/** Light or dark, as the device is. */
export function followTheme(): void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const follow = () => {
    document.documentElement.dataset.theme = dark.matches ? 'dark' : 'light';
  };
  dark.addEventListener('change', follow);
  follow();
}

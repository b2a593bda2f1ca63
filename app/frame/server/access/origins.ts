// Which web pages may send requests to this server: its own, also under the address at which customers reach it, those of its
// network, and those that the setting CORS_ALLOWED_ORIGINS names. Any other web site is refused, so that a page on the open internet cannot reach an
// installation through the browser of somebody who can.
import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import cors from '@fastify/cors';
import type { FastifyInstance } from 'fastify';
import { isOwnNetwork } from '../addresses.ts';
import { forbidden } from '../refusal.ts';
import { outsideOrigin } from '../secure/own-address.ts';

const privateEndings = ['.local', '.internal', '.lan'];

/**
 * Answers cross-origin requests of allowed pages and refuses those of all others before any handler runs. `openPaths` are
 * for every page.
 */
export async function guardOrigins(app: FastifyInstance, openPaths: ReadonlySet<string>): Promise<void> {
  await app.register(cors, {
    delegator: (request, decide) => {
      const { origin } = request.headers;
      if (!openPaths.has(request.url.split('?', 1)[0]!) && !isAllowedOrigin(origin, request)) {
        decide(forbidden('Requests from this web site are not allowed.'), {});
        return;
      }
      decide(null, { origin: Boolean(origin), methods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'] });
    },
  });
}

/**
 * Whether a request with this Origin may be served. Page loads, the desktop window and programs send none; 'null' is what
 * frames without an origin of their own send, such as those that a foreign page has sandboxed.
 */
export function isAllowedOrigin(origin: string | undefined, request: Pick<IncomingMessage, 'headers'>): boolean {
  if (!origin || origin === outsideOrigin() || configuredOrigins().includes(origin)) return true;
  if (!URL.canParse(origin)) return false;
  const { host, hostname } = new URL(origin);
  return host === request.headers.host || isPrivateHostname(hostname);
}

/** Whether a host name or address belongs to this computer or its local or private network. */
export function isPrivateHostname(hostname: string | undefined): boolean {
  const host = (hostname ?? '').replace(/^\[|\]$/g, '').toLowerCase();
  if (host === 'localhost' || privateEndings.some((ending) => host.endsWith(ending))) return true;
  // The rest are names that only a local network knows.
  return isIP(host) ? isOwnNetwork(host) : /^[^.:]+$/.test(host);
}

function configuredOrigins(): string[] {
  return (process.env.CORS_ALLOWED_ORIGINS ?? '').split(',').map((entry) => entry.trim());
}

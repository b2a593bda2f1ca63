// Stands in for the service that keeps shared packs behind their links, and shows them to whoever knows the PIN.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

export interface SharedLink {
  content: any;
  pin: string | null;
  expires_at: string | null;
  isRevoked: boolean;
  views: { viewed_at: string; country: string; device_type: string }[];
}

export interface SharingRelay {
  /** By their tokens. */
  links: Map<string, SharedLink>;
  /** Doesn't answer at all. */
  isDown: boolean;
  /** Does what it is asked for, and the answer gets lost. */
  losesAnswer(): boolean;
}

export async function startSharingRelay(): Promise<SharingRelay> {
  const relay: SharingRelay = { links: new Map(), isDown: false, losesAnswer: () => false };
  // The token made for each idempotency key, so that a repeated request finds its link again.
  const tokens = new Map<string, string>();
  let origin = '';
  const server = createServer(async (request, response) => {
    const address = new URL(request.url!, origin);
    // The token is the fourth part of an API path and the action the fifth, as in
    // `/a/b/c/link-1/views`. A pack's page has its token in second place, so it is read separately
    // below.
    const [, area, , , token = '', action] = address.pathname.split('/');
    if (area === 'pack') {
      const { status, page } = open(relay, address.pathname.split('/')[2]!, address.searchParams.get('pin'));
      return response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8' }).end(page);
    }
    // Parsing an empty body would throw, so a request without a content length gets an empty
    // object.
    const body: any = Number(request.headers['content-length']) > 0 ? await json(request) : {};
    if (relay.isDown || request.headers['x-corvanta-app-key'] !== 'app-key') return request.socket.destroy();
    // Called after the change has been made, so a lost answer leaves the link created, changed or
    // revoked. `losesAnswer` is asked anew for each answer and can lose just one.
    const answer = (status: number, content: object) => {
      if (relay.losesAnswer()) request.socket.destroy();
      else response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(content));
    };
    if (request.method === 'POST') {
      const key = String(request.headers['idempotency-key']);
      // The first key gets `link-1`, and sending it again gets `link-1` once more, with the
      // content of the first request kept. A second key gets `link-2`.
      const made = tokens.get(key) ?? `link-${tokens.size + 1}`;
      tokens.set(key, made);
      // `pin` must come as null for a link without one, since `open` tests for null. What remains
      // is the content, whose `html` becomes the page.
      const { pin, expires_at, ...content } = body;
      if (!relay.links.has(made)) relay.links.set(made, { content, pin, expires_at, isRevoked: false, views: [] });
      return answer(200, { token: made, url: `${origin}/pack/${made}` });
    }
    const link = relay.links.get(decodeURIComponent(token));
    if (!link || link.isRevoked) return answer(404, { error: 'This link is no more' });
    if (request.method === 'PUT') link.content = body;
    // Merges into the link itself, so it can change `pin` or `expires_at`, while PUT replaces the
    // content and leaves both alone.
    if (request.method === 'PATCH') Object.assign(link, body);
    if (request.method === 'DELETE') link.isRevoked = true;
    if (action !== 'views') return answer(200, {});
    const last_viewed_at = link.views.at(-1)?.viewed_at ?? null;
    return answer(200, { view_count: link.views.length, last_viewed_at, views: link.views });
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => server.close());
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  process.env.ADMIN_PANEL_URL = origin;
  process.env.ADMIN_PANEL_APP_KEY = 'app-key';
  return relay;
}

/**
 * The form names no action, so the browser asks for the same address again with `?pin=` added,
 * which the handler passes to `open`.
 */
const pinPage = '<form><label>PIN <input name="pin" inputmode="numeric"></label><button>Open</button></form>';

/**
 * A link that is over answers 404 whatever the PIN. A view is recorded only once the PIN has
 * matched, so the PIN page doesn't count as one.
 */
function open({ links }: SharingRelay, token: string, pin: string | null): { status: number; page: string } {
  const link = links.get(token);
  const isOver = !link || link.isRevoked || (link.expires_at !== null && new Date(link.expires_at) < new Date());
  if (isOver) return { status: 404, page: 'This link is no more' };
  if (link.pin !== null && link.pin !== pin) return { status: 401, page: pinPage };
  link.views.push({ viewed_at: new Date().toISOString(), country: 'US', device_type: 'mobile' });
  return { status: 200, page: link.content.html };
}

// Stands in for the service behind which accountants find tax packages.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

/**
 * Answers over HTTP for published links: it hands out a token for new content, withdraws a link,
 * and tells the counts of the tokens it is asked about. The `relay` object that the test gets is
 * the state the server itself works on, so a change to `isDown` or to a link's `counts` shows in
 * the next answer.
 */
export interface PublishedLink {
  content: any;
  isWithdrawn: boolean;
  counts: Record<string, unknown>;
}

/** Its links by their tokens, and whether it answers at all. */
export async function startPackageRelay() {
  const relay = { links: new Map<string, PublishedLink>(), isDown: false };
  const tokens = new Map<string, string>();
  const server = createServer(async (request, response) => {
    // Without a body there is no JSON to parse, and reading it would throw.
    const content: any = Number(request.headers['content-length']) > 0 ? await json(request) : {};
    const answer = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body));
    if (relay.isDown || request.headers['x-corvanta-app-key'] !== 'app-key') return answer(503, { error: 'Down' });
    const [, , , name, action] = request.url!.split('/');
    if (name === 'status') {
      // Tokens that aren't known are left out of the answer rather than refused.
      const known = content.tokens.filter((token: string) => relay.links.has(token));
      const statuses = known.map((token: string) => [token, relay.links.get(token)!.counts]);
      return answer(200, { statuses: Object.fromEntries(statuses) });
    }
    if (action === 'revoke') {
      const link = relay.links.get(name!);
      // The link stays in the map, so a test can see that it was withdrawn, and its counts can
      // still be asked for.
      if (link) link.isWithdrawn = true;
      return answer(link ? 200 : 404, {});
    }
    const key = String(request.headers['idempotency-key']);
    // The first key gets 'secret-of-package-1'. The same key again gets the same token, and the
    // link keeps its first content.
    const token = tokens.get(key) ?? `secret-of-package-${tokens.size + 1}`;
    tokens.set(key, token);
    if (!relay.links.has(token)) relay.links.set(token, { content, isWithdrawn: false, counts: {} });
    return answer(200, { access_token: token, url: `https://packages.example/${tokens.size}` });
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => server.close());
  await once(server, 'listening');
  process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  process.env.ADMIN_PANEL_APP_KEY = 'app-key';
  return relay;
}

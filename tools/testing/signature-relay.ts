// Stands in for the service behind which customers sign estimates.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

/** Its links by their tokens. Whoever changes a link's state answers for the customer. */
export async function startRelay() {
  // The caller gets this very map. A state replaced there is what the next request for that link
  // reads.
  const links = new Map<string, { published: any; state: object }>();
  const relay = createServer(async (request, response) => {
    // The token is the third segment of the path. A request without one publishes an estimate; one
    // with it asks for the state.
    const [, , , token] = request.url!.split('/');
    const answer = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body));
    if (request.headers['x-corvanta-app-key'] !== 'app-key') return answer(401, { error: 'Unknown installation' });
    // An unknown token gets no answer at all: the connection breaks, and the client sees a network
    // failure instead of a status.
    if (token) return links.has(token) ? answer(200, links.get(token)!.state) : request.destroy();
    const published = (await json(request)) as { token: string };
    links.set(published.token, { published, state: { status: 'pending' } });
    return answer(200, { url: `https://sign.example/${published.token}` });
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => relay.close());
  // The system picks the port, so the address is known only once the server listens.
  await once(relay, 'listening');
  process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`;
  process.env.ADMIN_PANEL_APP_KEY = 'app-key';
  return links;
}

// Stands in for the Velmora Platform: a company's sales there, page by page, and the events that it hears of.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { releaseAfterTests } from './release.ts';

type Fields = Record<string, any>;

/**
 * Tests fill the maps and turn the switches while the server runs; `answer` reads them on each
 * call, so a change holds from the next request on.
 */
export class SalesPlatform {
  /** What each key belongs to. */
  readonly organizations = new Map<string, { id: string; name: string }>();
  /**
   * The keys are also the last part of the path under which `answer` serves each list.
   */
  readonly records: Record<'subscriptions' | 'commissions' | 'payouts', Fields[]> = {
    subscriptions: [],
    commissions: [],
    payouts: [],
  };
  /** By their id: the same one counts once. */
  readonly events = new Map<string, Fields>();
  /** Answers 503 as long as it is down. */
  isDown = false;
  /** Answers the first page of each list alone. */
  breaksAfterPage = false;
  pageSize = 2;

  answer(method: string, url: URL, key: string | undefined, body: Fields): [status: number, body: unknown] {
    // Comes before the key is looked at, so even an unknown key gets 503 while it is down. A first
    // request has no cursor, which is why `breaksAfterPage` lets it through.
    if (this.isDown || (this.breaksAfterPage && url.searchParams.has('cursor')))
      return [503, { error: 'Down for maintenance' }];
    const organization = this.organizations.get(key ?? '');
    if (!organization) return [401, { error: 'This API key is not known.' }];
    const name = url.pathname.replace('/api/v1/', '');
    if (name === 'organization') return [200, organization];
    if (name === 'events' && method === 'POST') {
      this.events.set(body.id, body);
      return [202, {}];
    }
    // `Object.hasOwn` keeps inherited names such as `toString` from passing as a list.
    if (!Object.hasOwn(this.records, name)) return [404, { error: 'Nothing there' }];
    const since = url.searchParams.get('updated_since') ?? '';
    // Compared as text, which follows time only while both sides are written in the same ISO form.
    // A record changed at exactly that time is included.
    const changed = this.records[name as keyof typeof this.records].filter((record) => record.updated_at >= since);
    const start = Number(url.searchParams.get('cursor') ?? 0);
    const end = start + this.pageSize;
    // The cursor is a position in the filtered list, so the next request must repeat the same
    // `updated_since`. Five records in pages of 2 give the cursors 2 and 4, then null.
    return [200, { records: changed.slice(start, end), next_cursor: end < changed.length ? String(end) : null }];
  }
}

export async function startSalesPlatform(): Promise<SalesPlatform> {
  const platform = new SalesPlatform();
  const server = createServer(async (request, response) => {
    const sent = await text(request);
    const url = new URL(request.url!, 'http://platform');
    const key = request.headers['x-api-key'] as string | undefined;
    const [status, body] = platform.answer(request.method!, url, key, sent ? JSON.parse(sent) : {});
    response.writeHead(status).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Connections kept alive would otherwise hold the server open after the tests.
  releaseAfterTests(() => {
    server.closeAllConnections();
    server.close();
  });
  // The port is chosen by the system and known only once the server listens. Code that reads this
  // variable has to do so after the start.
  process.env.PLATFORM_API_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return platform;
}

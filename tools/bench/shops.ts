// A week of a shop's orders after the server was off, a few new ones, and the screen of connected services after years.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type IntegrationRelay, relayCredential, startIntegrationRelay } from '../testing/integration-relay.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { connectShop, type ShopRecords } from '../testing/shop-records.ts';
import { startProcess } from './processes.ts';
import { format, median, report } from './report.ts';

/**
 * The credential is set before the server process starts, because a later change here couldn't
 * reach its environment. The three measurements share one company and follow each other: the week
 * has to be recorded in full before the small syncs are timed, or leftovers would be counted with
 * them.
 */
export async function run(): Promise<void> {
  process.env.INSTALLATION_CREDENTIAL = relayCredential;
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const books = await (await register(addresses.url)).createCompany();
  const relay = await startIntegrationRelay();
  const { shop } = await connectShop(books, relay);
  await measureWeek(books, relay, shop);
  await measureSync(books, shop);
  await measureScreen(books);
  await closeDatabase();
  await stop();
}

const ask = async (books: CompanySession) => {
  const startedAt = performance.now();
  await books.get('/api/accounts');
  return performance.now() - startedAt;
};

/**
 * Gives the count along with the time, so that a caller can tell a fast sync from one that had
 * little to do.
 */
const sync = async (books: CompanySession) => {
  const startedAt = performance.now();
  const { body } = await books.post('/api/integrations/connections/refresh');
  return { posted: body.sync.posted as number, ms: performance.now() - startedAt };
};

/**
 * Sells 5,000 orders with amounts from 5000 to 9999, then fetches them in one sync while a second
 * loop keeps asking for the accounts.
 */
async function measureWeek(books: CompanySession, relay: IntegrationRelay, shop: ShopRecords): Promise<void> {
  const waiting = 5000;
  for (let order = 0; order < waiting; order++) shop.sellOnline('2026-12-30', 5000 + order, 500, 'cod');
  // Only the shop's last word on each order.
  relay.events = relay.events.filter((event) => event.payload.order?.status === 'processing');
  // The usual time is taken first, while no sync is running.
  const alone: number[] = [];
  for (let call = 0; call < 50; call++) alone.push(await ask(books));
  const beside: number[] = [];
  let isOver = false;
  // The loop sends its first request before the sync is posted, so there is at least one time to
  // take a median of. It looks at isOver between requests and ends after the one under way.
  const others = (async () => {
    while (!isOver) beside.push(await ask(books));
  })();
  const { posted, ms } = await sync(books);
  isOver = true;
  // Without this wait the last request would still run during the next measurement, and its time
  // would be missing here.
  await others;
  if (posted !== waiting) throw new Error(`${posted} orders were recorded`);
  report({ what: `${waiting} orders that waited at the relay`, value: ms / 1000, unit: 's', atMost: 15 });
  // A ratio, so that a slow machine isn't blamed: 6 ms beside 4 ms alone gives 1.5, within the
  // limit of 2.
  report({
    what: 'Other requests meanwhile',
    value: median(beside) / median(alone),
    unit: 'times as long',
    beside: `${format(median(beside))} against ${format(median(alone))} ms`,
    atMost: 2,
  });
}

/**
 * Each of the five rounds makes 10 online and 10 counter sales, the 20 new orders of the report.
 * Making them stays outside the time, and the median is the third of five.
 */
async function measureSync(books: CompanySession, shop: ShopRecords): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    for (let sale = 0; sale < 10; sale++) {
      shop.sellOnline('2026-12-31', 5000, 500, 'cod');
      shop.sellAtCounter('2026-12-31', [{ name: 'Mug', quantity: 1, cents: 2000 }]);
    }
    times.push((await sync(books)).ms);
  }
  report({ what: 'Sync now with 20 new orders', value: median(times), unit: 'ms', atMost: 1000 });
}

/**
 * Writes the events straight into the table. Number % 3 picks the connection by its place 0, 1 or
 * 2, so the company needs three of them: the join drops events whose place has none. Every
 * thousandth event is skipped, 500 in all, and one event a minute reaches back about 347 days.
 */
async function measureScreen(books: CompanySession): Promise<void> {
  await query(
    `INSERT INTO integration_events
       (company_id, connection_id, relay_event_id, event_type, payload, occurred_at, status, processed_at, error_message)
     SELECT $1, connection.id, 'old ' || number, 'order.updated', jsonb_build_object('order', jsonb_build_object(
         'number', number::text, 'payment_method', 'method-' || number % 5, 'note', repeat('x', 200))),
       now() - number * interval '1 minute', CASE WHEN number % 1000 = 0 THEN 'skipped' ELSE 'processed' END, now(), 'Why'
     FROM generate_series(1, 500000) number JOIN (
       SELECT id, row_number() OVER (ORDER BY id) - 1 AS place FROM integration_connections WHERE company_id = $1
     ) connection ON connection.place = number % 3`,
    [books.companyId],
  );
  // Fresh statistics, or PostgreSQL would plan the reads for the table as it was before the
  // 500,000 rows.
  await query('ANALYZE integration_events');
  const times: number[] = [];
  for (let round = 0; round < 10; round++) {
    const startedAt = performance.now();
    await books.get('/api/integrations/catalog');
    // As the screen asks: for each connected service at once.
    const services = ['woocommerce', 'square', 'stripe'].flatMap((slug) => [`${slug}/issues`, `${slug}/mapping`]);
    // Three services with two paths each make six requests at once, so the slowest of them decides
    // this part of the time.
    await Promise.all(services.map((path) => books.get(`/api/integrations/${path}`)));
    times.push(performance.now() - startedAt);
  }
  report({ what: 'Connected services with 500,000 stored events', value: median(times), unit: 'ms', atMost: 500 });
}

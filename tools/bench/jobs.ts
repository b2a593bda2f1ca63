// A trade business with 20,000 customers connects Jobber, automation tools create invoices, and somebody says who 200 clients are.
import type { Browser } from 'playwright-core';
import { areas } from '../../app/areas.ts';
import { runPass } from '../../app/connectors/server/bridge/bridge.ts';
import { jobber } from '../../app/connectors/server/jobber/jobber.ts';
import { makeRelayHydrator } from '../../app/connectors/server/runtime/hydration.ts';
import { runSyncPass } from '../../app/connectors/server/runtime/passes.ts';
import { query } from '../../app/frame/server/database.ts';
import { startServer } from '../../app/frame/server/internal/server.ts';
import { type IntegrationRelay, startIntegrationRelay } from '../testing/integration-relay.ts';
import { connectJobber } from '../testing/jobber-records.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { median, report } from './report.ts';

const customers = 20_000;

export async function run(): Promise<void> {
  // The areas come without their jobs, so that no scheduled pass takes up work that is to be timed
  // here. The server runs in this process, and the passes are called directly.
  const server = await startServer({ areas: areas.map((area) => ({ ...area, jobs: [] })), port: 0 });
  const books = await (await register(server.url)).createCompany();
  await fillCustomers(books.companyId);
  const relay = await startIntegrationRelay();
  await measureFirstConnection(books, relay);
  await measureCommands(books, relay);
  await server.close();
  // The dialog is measured on a server that measureInBrowser provides, so the first one is closed
  // before.
  await measureInBrowser(measureDialog);
}

async function fillCustomers(companyId: number): Promise<void> {
  // The umlauts and the "GmbH" are there to make matching harder: the clients of the first
  // connection are spelled without them. The zip is filled up to five digits, so customer 7 gets
  // 00007.
  await query(
    `INSERT INTO customers (company_id, customer_name, company_name, email, zip)
     SELECT $1, 'Müller & Söhne ' || number || ' GmbH', 'Harbour Works ' || number, 'office' || number || '@example.com',
       lpad((number % 99999)::text, 5, '0')
     FROM generate_series(1, $2::integer) number`,
    [companyId, customers],
  );
}

/** A third of the clients are on file, a third are doubtful, and the others are new. */
async function measureFirstConnection(books: CompanySession, relay: IntegrationRelay): Promise<void> {
  const account = await connectJobber(books, relay);
  const clients = 2000;
  // The remainder by 3 decides the kind. Client 3 has the name and the email of customer 3, client
  // 4 only a similar name, and client 5 is new. All the numbers are below that of the customers,
  // so each customer meant here exists.
  for (let number = 1; number <= clients; number++) {
    const name = number % 3 === 2 ? `New client ${number}` : `Muller & Sohne ${number}`;
    account.addClient({ name, email: number % 3 === 0 ? `office${number}@example.com` : '' });
  }
  const hydrate = makeRelayHydrator('jobber', 'Jobber');
  const asked = performance.now();
  // Fetching each client once on its own shows how long the relay's answers take. This has to come
  // before the pass, whose time is corrected by it.
  for (const { id } of relay.records.values()) await hydrate(account.reference, 'client', id);
  const startedAt = performance.now();
  await runSyncPass(jobber, 'auto');
  // What the fetching took is subtracted, which leaves the matching and storing. If the fetching
  // took 2 s and the pass 9 s, the result is 7 s.
  const ms = performance.now() - startedAt - (startedAt - asked);
  const { rows } = await query<{ count: number }>(
    "SELECT count(*)::integer FROM integration_events WHERE company_id = $1 AND status = 'processed'",
    [books.companyId],
  );
  // A pass that left clients aside would look fast, so the time counts only if all 2,000 events
  // were processed.
  if (rows[0]!.count !== clients) throw new Error(`${rows[0]!.count} clients were matched`);
  const what = `${clients} clients of a first connection against ${customers} customers`;
  report({ what, value: ms / 1000, unit: 's', atMost: 15 });
}

async function measureCommands(books: CompanySession, relay: IntegrationRelay): Promise<void> {
  // The commands need a key that may write, and the relay files them under the prefix of that key.
  const { key } = (await books.post('/api/integrations/api-keys', { name: 'Make', scopes: 'write' })).body;
  const { rows } = await query('SELECT min(id) AS id FROM customers WHERE company_id = $1', [books.companyId]);
  const items = [{ description: 'Work', unit_price: 100 }];
  const invoice = { customer_id: rows[0].id, invoice_date: '2026-12-30', items };
  const times: number[] = [];
  for (let round = 1; round <= 5; round++) {
    // All 25 commands are queued before the clock starts, so the pass finds them waiting together.
    for (let number = 0; number < 25; number++) relay.command(key.key_prefix, 'create_invoice', invoice);
    const startedAt = performance.now();
    await runPass('auto');
    times.push(performance.now() - startedAt);
    // The invoices of earlier rounds stay, so the number expected grows by 25 each time: 75 after
    // the third. The query selects no columns, as only the number of rows is needed.
    const { rowCount } = await query('SELECT FROM invoices WHERE company_id = $1', [books.companyId]);
    if (rowCount !== round * 25) throw new Error(`${rowCount} invoices were created`);
  }
  report({ what: '25 queued commands that each create an invoice', value: median(times), unit: 'ms', atMost: 2000 });
}

async function measureDialog(browser: Browser, url: string): Promise<void> {
  const books = await (await register(url)).createCompany();
  // This company is a new one on another server, so it needs customers of its own.
  await fillCustomers(books.companyId);
  // The connection and its 200 open matches are written straight to the tables, without a relay or
  // a pass. Each match has one candidate, the customer whose name it bears, so the dialog has a
  // choice to show for each.
  await query(
    `WITH connection AS (
       INSERT INTO integration_connections (company_id, provider_slug, status) VALUES ($1, 'jobber', 'active') RETURNING id
     )
     INSERT INTO integration_client_matches (company_id, connection_id, provider_slug, external_id, external_name, basis, candidates)
     SELECT $1, connection.id, 'jobber', customer.id::text, customer_name, 'name_only',
       json_build_array(json_build_object('id', customer.id, 'customer_name', customer_name, 'email', email, 'zip', zip))
     FROM connection, (SELECT * FROM customers WHERE company_id = $1 ORDER BY id LIMIT 200) customer`,
    [books.companyId],
  );
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    // Each round opens a new page and closes its context afterwards, so that nothing loaded for
    // one dialog helps the next.
    const page = await openPage(browser, `${url}/?view=settings`, books);
    // The settings are on screen by then.
    await page.waitForLoadState('networkidle');
    // The clock runs within the page, so the messages between this process and the browser are not
    // counted.
    times.push(
      await page.evaluate(async () => {
        // The function is a global of the page, which the types here know nothing of, hence the
        // cast.
        const { viewClientMatches } = window as unknown as { viewClientMatches(...of: string[]): Promise<boolean> };
        const startedAt = performance.now();
        await viewClientMatches('jobber', 'Jobber');
        // The callback of requestAnimationFrame runs before the frame is drawn. The timer set in
        // it fires afterwards, so the drawing of the dialog is part of the time.
        await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
        return performance.now() - startedAt;
      }),
    );
    // The dialog has to be usable and not merely drawn, so its first choice must be enabled. This
    // is checked after the clock has stopped and adds nothing to the time.
    if (!(await page.locator('[data-match] [type=radio]').first().isEnabled())) throw new Error('Nobody can choose');
    await page.context().close();
  }
  const what = `To usable contacts, 200 among ${customers} customers`;
  report({ what, value: median(times), unit: 'ms', atMost: 500 });
}

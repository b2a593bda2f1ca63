// What the way to a client's books on another computer costs, through a stand-in for the relay.
import type { Browser } from 'playwright-core';
import { openConnection, query } from '../../app/frame/server/database.ts';
import { ConnectionRelay } from '../testing/connection-relay.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';

const runs = 30;
const customerCount = 9000;

/**
 * The relay must be up and its address in process.env before a server is started, because
 * startProcess hands over a copy of the environment. Plain requests are measured first and the
 * slow way afterwards, with the same pair of companies.
 */
export async function run(): Promise<void> {
  const relay = new ConnectionRelay();
  const stopRelay = await relay.start();
  process.env.RELAY_URL = relay.url;
  await measureInBrowser(async (browser, url) => {
    const client = await startClient();
    const bakery = await (await register(client.url)).createCompany('Bakery');
    const firm = await (await register(url)).createCompany('Firm');
    const connection = await pair(bakery, firm);
    await measureRequests(bakery, firm, connection);
    // Set after pairing and after measureRequests, so the 50 ms each way count in measureEntering
    // alone.
    relay.wayMs = 50;
    await measureEntering(browser, url, firm, connection.id);
    await client.stop();
  });
  stopRelay();
}

/** On a database of its own, as on another computer. */
async function startClient(): Promise<{ url: string; stop(): Promise<void> }> {
  // DB_NAME is changed just while the client's server starts. The child keeps its copy, and the
  // old value is put back so that whatever reads it later in this process gets the bench's own
  // database again.
  const { DB_NAME } = process.env;
  // PostgreSQL refuses to create a database that exists, so the name must be free. fillCustomers
  // connects to it by the same name.
  await query('CREATE DATABASE client_side');
  process.env.DB_NAME = 'client_side';
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  process.env.DB_NAME = DB_NAME;
  return { ...addresses, stop };
}

/**
 * Connects the two companies as their users would: the bakery switches the relay on and invites,
 * the firm accepts with the code. Returns the firm's record of the connection, whose ids the
 * measurements pass on.
 */
async function pair(bakery: CompanySession, firm: CompanySession) {
  await bakery.post('/api/relay/toggle', { enabled: true });
  // Asks again until the bakery's server says it is connected; the invitation is made after that.
  while (!(await bakery.get('/api/relay/status')).body.connected);
  const invitation = { accountantEmail: 'firm@example.com', accessLevel: 'full' };
  const { body } = await bakery.post('/api/accountant-access/invite', invitation);
  const { connectionId: relayConnectionId, invitation: made } = body;
  const code = { relayConnectionId, invitationCode: made.invitationCode };
  return (await firm.post('/api/accountant-access/accept-remote', code)).body.connection;
}

/**
 * Reads the same list at home and through the firm and reports the difference. With 5 ms at home
 * and 18 ms through the relay, 13 ms would be reported.
 */
async function measureRequests(bakery: CompanySession, firm: CompanySession, connection: any): Promise<void> {
  const askThrough = async (endpoint: string) => {
    const { status, body } = await firm.post('/api/accountant-access/proxy', {
      relayConnectionId: connection.relay_connection_id,
      transport: 'relay',
      targetCompanyId: connection.company_id,
      endpoint,
    });
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    return body;
  };
  const homeMs = await medianMs(runs, () => bakery.get('/api/accounts'));
  const remoteMs = await medianMs(runs, () => askThrough('/api/accounts'));
  report({
    what: "A request to a client's books, beside one at home",
    value: remoteMs - homeMs,
    unit: 'ms',
    atMost: 15,
  });
  // Comes after the small request was measured, and makes the long list that the next figure
  // needs.
  await fillCustomers(bakery.companyId);
  // Counts characters, which equal bytes for plain ASCII text such as the filled customers have; a
  // MB is 1,000,000 here.
  const megabytes = JSON.stringify(await askThrough('/api/customers')).length / 1_000_000;
  const listMs = await medianMs(10, () => askThrough('/api/customers'));
  report({ what: `A list of ${megabytes.toFixed(1)} MB through the relay`, value: listMs, unit: 'ms', atMost: 600 });
}

/**
 * The query function works on the bench's database, while this company lives in the client's, so
 * the rows go in through a connection of their own.
 */
async function fillCustomers(companyId: number): Promise<void> {
  const { default: pg } = await import('pg');
  const { host, port, user, password } = await connectionOfBench();
  const client = new pg.Client({ host, port, user, password, database: 'client_side' });
  await client.connect();
  await client.query(
    `INSERT INTO customers (company_id, customer_name, email, address, city)
     SELECT $1, 'Customer ' || n, 'customer' || n || '@example.com', n || ' Harbour Road', 'Springfield'
     FROM generate_series(1, $2::integer) n`,
    [companyId, customerCount],
  );
  await client.end();
}

/**
 * Opens a connection and ends it at once, just to learn the settings it was made with. The caller
 * gets a closed client and may read its fields but can't query with it.
 */
async function connectionOfBench() {
  const client = await openConnection();
  await client.end();
  return client;
}

async function measureEntering(browser: Browser, url: string, firm: CompanySession, connectionId: number) {
  const page = await openPage(browser, url, firm, false);
  // The function runs in the page and can't see variables from here, so the id is handed over as
  // an argument.
  const times = await page.evaluate(async (id) => {
    const { selectClientCompany, exitRemoteClientMode } = window as any;
    const times: number[] = [];
    for (let run = 0; run < 8; run++) {
      const startedAt = performance.now();
      await selectClientCompany(id);
      times.push(performance.now() - startedAt);
      // Leaves after the time has been taken, so the way back is not counted and each run starts
      // from the firm's own side.
      await exitRemoteClientMode();
    }
    // Drops the first entering, which also bears what is loaded just once; the median is taken of
    // the other seven.
    return times.slice(1);
  }, connectionId);
  report({
    what: 'From choosing a client to their dashboard, with 50 ms each way',
    value: median(times),
    unit: 'ms',
    atMost: 1000,
  });
  await page.context().close();
}

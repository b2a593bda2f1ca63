// What it costs the books that another program listens to every entry: the same company posts with and without it.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { queueEvents } from '../../app/connectors/server/webhooks/event-queue.ts';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { listenToWebhooks } from '../../app/frame/server/webhooks.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { inTurns, measureBulk, measurePostings, rangeOf } from './ledger.ts';
import { startProcess } from './processes.ts';
import { format, report } from './report.ts';

/**
 * Compares two rates of posting on one company, so that the endpoint's `is_active` is what differs
 * between the turns, then measures bulk work with the endpoint on.
 */
export async function run(): Promise<void> {
  process.env.WEBHOOKS_TO_OWN_NETWORK = 'true';
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { url } = addresses;
  const company = await (await register(url)).createCompany();
  const range = await rangeOf([company]);
  await fillBooks(company.companyId);
  // The body has to be read, here by throwing it away, or `end` wouldn't come and the sender would
  // wait for its answer.
  const program = createServer((request, response) => request.resume().on('end', () => response.end()));
  // Port 0 lets the system pick a free one, which `address()` knows only once the server listens.
  await once(program.listen(0, '127.0.0.1'), 'listening');
  await addEndpoint(company, (program.address() as AddressInfo).port);

  const post = async (isHeard: boolean) => {
    await query('UPDATE webhook_endpoints SET is_active = $1', [isHeard]);
    return measurePostings(url, [company], range);
  };
  const [heard, alone] = await inTurns(
    () => post(true),
    () => post(false),
  );
  // 350 against 500 a second would give 0.7, the least that is accepted.
  report({
    what: 'Postings while a program listens',
    value: heard / alone,
    unit: 'of the rate without it',
    beside: `${format(heard)} against ${format(alone)} a second`,
    atLeast: 0.7,
  });

  // The turns before may have ended with the endpoint switched off.
  await query('UPDATE webhook_endpoints SET is_active = TRUE');
  const isQueued = listenToWebhooks(queueEvents);
  await measureBulk(company, 'while a program listens', isQueued);
  program.close();
  await closeDatabase();
  await stop();
}

/**
 * Creates the endpoint through the API with an https address, then points the row at the local
 * listener by SQL. The update has no condition, so it changes every endpoint in the database.
 */
async function addEndpoint(company: CompanySession, port: number): Promise<void> {
  const { status, body } = await company.post('/api/integrations/webhooks', { url: 'https://program.example' });
  if (status !== 201) throw new Error(`No endpoint: ${JSON.stringify(body)}`);
  await query('UPDATE webhook_endpoints SET url = $1', [`http://127.0.0.1:${port}/`]);
}

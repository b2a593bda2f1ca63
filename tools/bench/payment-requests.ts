// How fast the desk of payment requests is with many of them, and while payees' receipts come in.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type Answer, register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { format, median, medianMs, report } from './report.ts';

/**
 * Goes into the SQL as well as the titles of the report, so both change together.
 */
const requestCount = 100_000;
/**
 * More than the 50 that the portal hands out at a time, so the pull needs several rounds: four for
 * 200.
 */
const submissionCount = 200;
/** Base64 of a photo of 500 KB. */
const receipt = 'A'.repeat(680_000);

export async function run(): Promise<void> {
  // Must come before the server starts: it puts the portal's address into this process's
  // environment, from which the server is to get it.
  const stopPortal = await startPortal();
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  await fillRequests(company.companyId);
  // A yardstick for the figures: the bare count in the database, without server or page. It is
  // reported beside the first measurement.
  const counting = await medianMs(20, () =>
    query('SELECT count(*) FROM tamrix_requests WHERE company_id = $1', [company.companyId]),
  );
  // Both requests go out together, so the time is that of the slower one.
  const open = () =>
    Promise.all(['/api/tamrix/requests?limit=100', '/api/tamrix/stats'].map((path) => succeed(company.get(path))));
  // Only every 5000th title has the word, 20 of 100,000. The limit of 100 is therefore not
  // reached, and the search cannot stop early.
  const search = () => succeed(company.get('/api/tamrix/requests?limit=100&search=needle'));
  const first = { what: `${requestCount} payment requests: the first page and the figures`, atMost: 40 };
  report({ ...first, value: await medianMs(20, open), unit: 'ms', beside: `counting alone: ${format(counting)} ms` });
  const found = { what: `${requestCount} payment requests: a search`, atMost: 200 };
  report({ ...found, value: await medianMs(10, search), unit: 'ms' });

  const waits: number[] = [];
  const startedAt = performance.now();
  let isPulling = true;
  // Not awaited here, so that the desk can be asked while the pull runs. `finally` lowers the flag
  // after a failure as well as after a success.
  const pull = succeed(company.post('/api/tamrix/sync/pull')).finally(() => {
    isPulling = false;
  });
  // The flag is still up at the first check, so there is at least one wait for the median. The
  // next question comes 100 ms after the last answer, not at a fixed beat.
  while (isPulling) {
    const askedAt = performance.now();
    await open();
    waits.push(performance.now() - askedAt);
    await setTimeout(100);
  }
  await pull;
  // Includes the rest of the last round: the pull may have ended while the loop was still waiting
  // for the desk or in its pause of 100 ms.
  const elapsed = (performance.now() - startedAt) / 1000;
  report({ what: `${submissionCount} submissions with a receipt each`, value: elapsed, unit: 's', atMost: 10 });
  report({ what: 'The desk meanwhile', value: median(waits), unit: 'ms', atMost: 200 });
  await closeDatabase();
  await stop();
  stopPortal();
}

/**
 * Takes a call already under way and turns a status from 300 on into an error, so that a quick
 * refusal does not pass as a quick answer.
 */
async function succeed(call: Promise<Answer>): Promise<Answer> {
  const answer = await call;
  if (answer.status >= 300) throw new Error(`${answer.status}: ${JSON.stringify(answer.body)}`);
  return answer;
}

/**
 * One request every ten minutes backwards from now, so 100,000 reach back about 694 days. SQL
 * arrays start at 1, hence `% 6 + 1`: number 6 gives 1, 'pending', and number 3 gives 4, 'paid'.
 * Half of all are paid.
 */
async function fillRequests(companyId: number): Promise<void> {
  await query(
    `INSERT INTO tamrix_requests (company_id, request_number, title, description, amount, category, status, submitted_by_name, created_at)
     SELECT $1, 'PR-' || number, CASE WHEN number % 5000 = 0 THEN 'A needle' ELSE 'Fuel for the truck ' || number END,
       repeat('Paid with my own card at the station. ', 5), number % 900, 'Category ' || number % 20,
       (ARRAY['pending', 'awaiting_approval', 'approved', 'paid', 'paid', 'paid'])[number % 6 + 1],
       'Payee ' || number % 300, now() - number * interval '10 minutes'
     FROM generate_series(1, $2::integer) number`,
    [companyId, requestCount],
  );
  await query('VACUUM ANALYZE tamrix_requests');
}

/** The hosted portal, with its submissions waiting. */
async function startPortal(): Promise<() => void> {
  // The state of the portal between requests: what has not been acknowledged yet.
  let waiting = Array.from({ length: submissionCount }, (_, id) => {
    const files = [{ id: `file-${id}`, name: 'receipt.jpg', type: 'image/jpeg' }];
    return { id, submitted_at: new Date(), title: `Receipt ${id}`, amount: 10, submitted_by_name: 'Ann', files };
  });
  const portal = createServer(async (request, response) => {
    const { ids } = request.method === 'POST' ? ((await json(request)) as { ids?: number[] }) : {};
    // A POST with ids acknowledges those submissions. Without this the portal would hand out the
    // same first 50 again and again.
    if (ids) waiting = waiting.filter(({ id }) => !ids.includes(id));
    const isFile = request.url!.includes('/files/');
    // Every file is the same receipt, whatever its id. The 200 of them come to 136 million
    // characters of base64.
    response.end(JSON.stringify(isFile ? { data: receipt } : { submissions: waiting.slice(0, 50) }));
  }).listen(0, '127.0.0.1');
  // With port 0 the system picks a free port, which is known only once the server listens.
  await once(portal, 'listening');
  process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(portal.address() as AddressInfo).port}`;
  process.env.INSTALLATION_CREDENTIAL = 'of this bench';
  return () => portal.close();
}

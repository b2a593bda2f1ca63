/*
 * Tests the provider connection from end to end: a small HTTP server plays the provider, and the
 * application's test server is pointed at it by an environment variable. The tests share one
 * company, its employees and the provider's state, so they build on each other and must run in the
 * order written. The first connects the company, the second sends the employees and gives Anna her
 * id at the provider, and the third imports a run that refers to that id and then disconnects.
 * `sent` and `bodies` record what arrived, while `round` and `refused` steer what is answered.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

/** The provider: each refresh token counts once, as there. */
const sent: string[] = [];
/**
 * Filled along with `sent`, one element for each request. A request without a body leaves null
 * here, so searches need `body?.`.
 */
const bodies: any[] = [];
/**
 * First names for which creating an employee is answered with 422. The tests add to it and clear
 * it between syncs.
 */
const refused = new Set<string>();
/**
 * The number of the token pair that is valid now. The first exchange makes `access-1` and
 * `refresh-1`; each later one raises it, and the earlier pair stops working at once.
 */
let round = 0;
/**
 * The 176.50 taken off is the employee's own tax, 100 + 62 + 14.50, and the 30 is the benefit
 * deduction. A gross of 1000 thus leaves 793.50. The employer's 62 and its contribution do not
 * lower the net pay.
 */
const compensation = (employee_id: string, gross: string) => ({
  employee_id,
  gross_pay: gross,
  net_pay: String(Number(gross) - 176.5 - 30),
  taxes: [
    { name: 'Federal Income Tax', employer: false, amount: '100.00' },
    { name: 'Social Security', employer: false, amount: '62.00' },
    { name: 'Medicare', employer: false, amount: '14.50' },
    { name: 'Social Security', employer: true, amount: '62.00' },
  ],
  benefits: [{ name: 'Simple IRA', employee_deduction: '30.00', company_contribution: '30.00' }],
});
/**
 * Given for two run ids, so that `same-wages` differs from `run-1` in its id alone. `g-Anna` is
 * the id the second test's sync stores, whereas `g-Zoe` belongs to nobody in the company.
 */
const payrollRun = () => ({
  check_date: '2026-04-03',
  pay_period: { start_date: '2026-03-16', end_date: '2026-03-29' },
  employee_compensations: [compensation('g-Anna', '1000.00'), compensation('g-Zoe', '2000.00')],
});
/**
 * Looked up by method and exact URL. An answer of null means that the provider refuses the
 * request.
 */
const answers: Record<string, (body: any) => unknown> = {
  'POST /oauth/token': ({ grant_type, refresh_token, code }) => {
    // A refresh must bring the token of the current round, and a first exchange the code `good`.
    // The check stands before the count is raised, so a refused request leaves the present tokens
    // valid.
    if (grant_type === 'refresh_token' ? refresh_token !== `refresh-${round}` : code !== 'good') return null;
    round += 1;
    const tokens = { access_token: `access-${round}`, refresh_token: `refresh-${round}`, expires_in: 7200 };
    // The uuid is what the connection stores as `external_company_id`, and it comes back in the
    // paths with `/harbour/` above.
    return { ...tokens, resource: { uuid: 'harbour' } };
  },
  'POST /v1/companies/harbour/employees': (body) =>
    refused.has(body.first_name) ? null : { id: `g-${body.first_name}` },
  'PUT /v1/employees/g-Anna': () => ({ id: 'g-Anna' }),
  'GET /v1/companies/harbour/employees': () => [{ id: 'g-Zoe', first_name: 'Zoe', last_name: 'Marsh' }],
  'GET /v1/payrolls/run-1': payrollRun,
  'GET /v1/payrolls/same-wages': payrollRun,
};
const gusto = createServer(async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  const body = chunks.length > 0 ? JSON.parse(Buffer.concat(chunks).toString()) : null;
  const what = `${request.method} ${request.url}`;
  sent.push(what);
  bodies.push(body);
  // Token requests carry no access token yet, so they are let through. All others must show the
  // one of the current round.
  const isKnown = what.includes('/oauth/') || request.headers.authorization === `Bearer access-${round}`;
  const answer = isKnown ? answers[what]?.(body) : null;
  // A wrong access token gives 401. With a right one, a null answer or a path that is not in
  // `answers` gives 422.
  response.writeHead(answer ? 200 : isKnown ? 422 : 401, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(answer ?? {}));
}).listen(0, '127.0.0.1');
// Port 0 lets the system choose a free port, which `address()` can tell only once the server
// listens.
await new Promise((resolve) => gusto.once('listening', resolve));
releaseAfterTests(() => new Promise((resolve) => gusto.close(resolve)));
// Set before the application's server starts, so that its requests to the provider come here.
process.env.GUSTO_API_URL = `http://127.0.0.1:${(gusto.address() as AddressInfo).port}`;
process.env.GUSTO_CLIENT_ID = 'client';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const anna = (await books.post('/api/employees', { first_name: 'Anna', last_name: 'Berg', ssn: '123-45-6789' })).body
  .id;
await books.post('/api/employees', { first_name: 'Bo', last_name: 'Berg' });

/**
 * Sent with plain `fetch` and no sign-in, as the route is public. The empty cookie stands for a
 * browser other than the one that began.
 */
const callback = (code: string, state: string, cookie = '') =>
  fetch(`${server.url}/api/payroll/oauth/callback?code=${code}&state=${state}`, { headers: { cookie } });
const sync = async () => (await books.post('/api/payroll/sync/employees')).body;

test('an administrator connects the company, with a state that counts once', async () => {
  const start = (provider: string) => books.post('/api/payroll/oauth/initiate', { provider });
  await expectRefusal(start('other'), 400, 'Invalid provider. Must be "gusto" or "adp"');
  // Capitals do not matter in a provider's name: "ADP" gets past the check that stops "other", and
  // fails only because nothing is implemented for it.
  await expectRefusal(start('ADP'), 500, 'ADP provider not yet implemented');
  const manager = await books.addMember('manager');
  assert.equal((await manager.post('/api/payroll/oauth/initiate', { provider: 'gusto' })).status, 403);
  const begun = await start('Gusto');
  const { state, authUrl, provider } = begun.body;
  // Keeps just the `name=value` part before the first semicolon, which is all a browser sends
  // back.
  const cookieOf = ({ headers }: typeof begun) => headers.get('set-cookie')!.split(';', 1)[0]!;
  assert.equal(provider, 'Gusto');
  assert.equal(new URL(authUrl).searchParams.get('state'), state);
  assert.equal((await callback('good', 'f'.repeat(32))).status, 400);
  // Somebody else was sent there by whoever began.
  assert.match(await (await callback('good', state)).text(), /Connect your payroll with the books of /);
  // The question alone has neither connected anything nor used up the state: the next call
  // succeeds with the same one.
  assert.deepEqual((await books.get('/api/payroll/connection')).body, { connected: false });
  const done = await callback('good', state, cookieOf(begun));
  assert.deepEqual([done.status, ((await done.json()) as any).provider], [200, 'gusto']);
  assert.equal((await callback('good', state, cookieOf(begun))).status, 400);
  const again = await start('gusto');
  // The state is good and the code is not, so the failure comes from the provider's 422 and not
  // from the check of the state.
  const failed = await callback('bad', again.body.state, cookieOf(again));
  assert.deepEqual([failed.status, await failed.text()], [500, 'OAuth failed: OAuth token exchange failed: 422']);
  const { rows } = await query('SELECT * FROM payroll_connections');
  // The tokens of the first round must not be readable in the stored row.
  assert.doesNotMatch(JSON.stringify(rows), /access-1|refresh-1/);
  assert.equal((await books.get('/api/payroll/connection')).body.external_company_id, 'harbour');
});

test('the provider hears of employees who are new or have changed, whoever it refuses', async () => {
  refused.add('Bo');
  const first = await sync();
  assert.deepEqual([first.message, first.results[1].status], ['Synced 1 employees, 1 failed', 'failed']);
  // Stored with dashes, the number is sent as digits only.
  assert.equal(bodies.find((body) => body?.first_name === 'Anna').ssn, '123456789');
  refused.clear();
  // Only Bo is in the results: Anna was accepted the first time and has not changed since.
  assert.deepEqual(
    (await sync()).results.map((each: any) => each.status),
    ['created'],
  );
  assert.equal((await sync()).message, 'Synced 0 employees, 0 failed');
  await books.put(`/api/employees/${anna}`, { job_title: 'Baker' });
  assert.deepEqual((await sync()).results[0], { employee_id: anna, status: 'updated', external_id: 'g-Anna' });
  const { logs } = (await books.get('/api/payroll/sync-log')).body;
  // The latest comes first, so the sync that refused Bo stands last as `partial`. The one that had
  // nothing to send counts as a success too.
  assert.deepEqual(
    logs.map((log: any) => log.status),
    ['success', 'success', 'success', 'partial'],
  );
  assert.equal((await books.get(`/api/employees/${anna}`)).body.employee.is_synced_to_payroll, true);
});

test('a run comes into the books once, also when two requests find the token expired', async () => {
  // Makes both requests below find an expired token. If each refreshed it for itself, the second
  // would bring a refresh token that is already used up.
  await query("UPDATE payroll_connections SET token_expires_at = now() - interval '1 minute'");
  // Drops the token requests of the first test, so that the count below covers this import alone.
  sent.length = 0;
  const take = () => books.post('/api/payroll/provider-import/run-1');
  const taken = await Promise.all([take(), take()]);
  assert.deepEqual(taken.map((answer) => answer.status).toSorted(), [200, 409]);
  assert.equal(sent.filter((what) => what === 'POST /oauth/token').length, 1);
  const { transactionId, ...summary } = taken.find((answer) => answer.status === 200)!.body.payrollRun;
  // Both employees together: gross 1000 + 2000, employer taxes 2 × 62 = 124, withholdings 2 ×
  // 176.50 = 353, deductions 2 × 30 = 60. That leaves 3000 − 353 − 60 = 2587 as net pay.
  assert.deepEqual(summary, {
    totalGrossWages: 3000,
    employerTaxes: 124,
    employeeTaxWithholdings: 353,
    benefitDeductions: 60,
    netPay: 2587,
    entriesCreated: 8,
  });
  const balances = await readBalances(books.companyId);
  assert.deepEqual([balances['Salaries and Wages'], balances['Net Payroll Payable']], [3000, 2587]);
  // As they are, too, where the register came as a file before.
  const same = await books.post('/api/payroll/provider-import/same-wages');
  // The run id is new, so it is the equal content that leads to the 409, which names the run
  // already in the books.
  assert.deepEqual([same.status, same.body.sameRun.payment_date], [409, '2026-04-03']);
  const { employees } = (await books.get('/api/payroll/employee-ytd?year=2026')).body;
  assert.deepEqual(
    employees.map((each: any) => [each.employee_name, each.employee_id]),
    [
      ['Zoe Marsh', null],
      ['Anna Berg', anna],
    ],
  );
  await books.delete('/api/payroll/connection');
  assert.deepEqual((await books.get('/api/payroll/connection')).body, { connected: false });
  await expectRefusal(books.post('/api/payroll/sync/employees'), 500, 'No payroll connection found');
});

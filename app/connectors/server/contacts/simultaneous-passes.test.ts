// Two servers run passes while the relay repeats events and commands and loses results, and two people say who the same clients are.
// Afterwards each client is one customer, each command one record, and each bill, payment and payout one entry.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { connectClio } from '../../../../tools/testing/clio-records.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { chooseJobberAccounts, connectJobber } from '../../../../tools/testing/jobber-records.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { checkTrust } from '../../../../tools/testing/trust.ts';
import { query } from '../../../frame/server/database.ts';
import { runPass } from '../bridge/bridge.ts';
import { clio } from '../clio/clio.ts';
import { jobber } from '../jobber/jobber.ts';
import { runSyncPass } from '../runtime/passes.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

// Two server loops and two people loops run in the background while the main loop makes twelve
// rounds of bills, payments and commands. Then the loops are stopped, the relay's failures are
// switched off, and three quiet rounds work off what is left. Only after that are the tables
// counted.
test('whoever works at the same time, everything counts once', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  const random = randomNumbers(39);
  // Places 0 to 11 give the letters from 65 to 76, so Client A to Client L.
  const names = Array.from({ length: 12 }, (_, place) => `Client ${String.fromCharCode(65 + place)}`);
  // A third of them may be customers that are on file: only their names agree.
  const doubtful = names.filter((_, place) => place % 3 === 0);
  // Places 0, 3, 6 and 9 are Clients A, D, G and J. They are filed without an email, while the
  // connected account later reports them with one, so that their contacts wait for a person.
  for (const customer_name of doubtful) await books.post('/api/customers', { customer_name });
  const bank = { accountName: 'Trust', accountType: 'Bank', isBankAccount: true };
  const trust = (await books.post('/api/accounts', bank)).body.id;
  await books.post('/api/trust/accounts', { account_id: trust });
  const [account, firm] = [await connectJobber(books, relay), await connectClio(books, relay)];
  await chooseJobberAccounts(books);
  const { suggested } = (await books.get('/api/integrations/clio/mapping')).body;
  assert.equal((await books.put('/api/integrations/clio/mapping', { mapping: suggested })).status, 200);
  const { key } = (await books.post('/api/integrations/api-keys', { name: 'Make', scopes: 'write' })).body;

  // The comparison doesn't look at the events, so it shuffles them: a pass may meet a payment
  // before its invoice or client.
  relay.order = (events) => events.toSorted(() => random(3) - 1);
  // Results get lost about every second time, other calls about one time in fifteen. A command
  // whose result was lost must not make a second customer when it comes again.
  relay.fate = (path) => (random(path.endsWith('/result') ? 2 : 15) === 0 ? 'down' : undefined);
  let isOpen = true;
  // A pass that hits a failing relay rejects. Catching that keeps its loop alive, and the short
  // pause keeps it from spinning; otherwise the first failure would end the loop and reject the
  // Promise.all below.
  const ask = (work: () => Promise<unknown>) => work().catch(() => delay(10));
  // The async functions start at once and share this process, so the two loops meet in the
  // database as two servers would.
  const servers = [0, 1].map(async () => {
    while (isOpen) {
      await ask(() => runSyncPass(jobber, 'auto'));
      await ask(() => runSyncPass(clio, 'auto'));
      await ask(() => runPass('auto'));
    }
  });
  const settle = async (step: 'link' | 'create') => {
    const { matches } = (await books.get('/api/integrations/jobber/client-matches')).body;
    // Both people may have read the same list. Whoever comes second is refused, which is why the
    // answer isn't checked here. The create route doesn't read customer_id, so one body serves
    // both steps.
    for (const { id, candidates } of matches)
      await books.post(`/api/integrations/client-matches/${id}/${step}`, { customer_id: candidates[0].id });
  };
  // One person links and the other creates, so the outcome for each doubtful client depends on
  // timing. The checks on customers below therefore start from what was stored.
  const people = (['link', 'create'] as const).map(async (step) => {
    while (isOpen) {
      await settle(step);
      await delay(random(30));
    }
  });

  const expected = { 'Jobber Invoice': 0, 'Clio Invoice': 0, Payment: 0, Deposit: 0 };
  const lawyersClient = firm.client('Vera Holt', 'vera@holt.example');
  const matter = firm.matter('00012-Holt', 'Estate');
  for (const name of names) {
    const client = account.addClient({ name, email: `${name.at(-1)}@example.com` });
    account.report('CLIENT_UPDATE', client);
    // Amounts are in cents: 100_00 is 100.00.
    const invoice = account.bill('2026-12-28', client, [account.addJob('Repair', client)], 100_00);
    account.pay('2026-12-29', invoice, 100_00);
    const bill = firm.bill('2026-12-28', lawyersClient, [matter], 100_00);
    firm.pay('2026-12-29', bill, 60_00);
    firm.pay('2026-12-29', bill, 40_00, 'Trust');
    relay.command(key.key_prefix, 'create_customer', { customer_name: `Command of ${name}` });
    expected['Jobber Invoice'] += 1;
    expected['Clio Invoice'] += 1;
    // A round makes three payments but expects two entries: Jobber's 100.00 and Clio's 60.00. The
    // 40.00 from trust must add none. Twelve rounds and the payout come to 12 Jobber invoices, 12
    // Clio invoices, 24 payments and 1 deposit.
    expected.Payment += 2;
    // Taking the events out with splice gives each one a single chance of about one half to be
    // repeated; left in the list, they would be drawn again every round.
    relay.repeated.push(...account.reported.splice(0).filter(() => random(2) === 0));
    await delay(random(60));
  }
  await delay(300);
  const { net } = account.payOut('2026-12-30');
  expected.Deposit += 1;
  await delay(500);
  isOpen = false;
  // The loops notice the flag only between steps, so they are awaited before the failures are
  // switched off and the quiet rounds begin.
  await Promise.all([...servers, ...people]);
  relay.fate = () => undefined;
  for (let round = 0; round < 3; round += 1) {
    // People answer before the passes run, so a contact that one round's sync brings up is settled
    // at the start of the next.
    await settle('link');
    await runSyncPass(jobber, 'auto');
    await runSyncPass(clio, 'auto');
    await runPass('auto');
  }

  const { rows: entries } = await query<{ type: keyof typeof expected; count: number }>(
    'SELECT transaction_type AS type, count(*)::integer FROM transactions WHERE company_id = $1 GROUP BY 1',
    [companyId],
  );
  // The whole object is compared, so an entry of an unexpected type fails this as surely as a
  // wrong count.
  assert.deepEqual(Object.fromEntries(entries.map(({ type, count }) => [type, count])), expected);
  const { rowCount: nameless } = await query(
    "SELECT FROM transactions WHERE company_id = $1 AND entity_id IS NULL AND transaction_type <> 'Deposit'",
    [companyId],
  );
  assert.equal(nameless, 0, 'entries name their customers, whenever somebody has said who these are');
  const { rows: matches } = await query<{ status: string; external_name: string }>(
    'SELECT status, external_name FROM integration_client_matches WHERE company_id = $1 ORDER BY external_name',
    [companyId],
  );
  // Also proves that a client reported several times asks its question once: a second row would
  // repeat the name.
  assert.deepEqual(
    matches.map((match) => match.external_name),
    doubtful,
  );
  // A customer created beside one of the same name gets " (2)". If creating won for Client D, both
  // "Client D" and "Client D (2)" are expected; if linking won, just the first.
  const added = matches.filter((match) => match.status === 'created').map((match) => `${match.external_name} (2)`);
  const { rows: customers } = await query<{ name: string }>(
    'SELECT customer_name AS name FROM customers WHERE company_id = $1',
    [companyId],
  );
  assert.deepEqual(
    customers.map(({ name }) => name).sort(),
    [...names, ...added, ...names.map((name) => `Command of ${name}`), 'Vera Holt'].sort(),
  );
  // Each of the twelve commands has its result in the end, however often one was lost on the way.
  assert.equal(relay.results.size, names.length);
  // Twelve bills name the same matter, which must be filed once.
  assert.equal((await query('SELECT FROM matters WHERE company_id = $1', [companyId])).rowCount, 1);
  const { rows: held } = await query('SELECT FROM transaction_entries WHERE account_id = $1', [trust]);
  assert.deepEqual(held, []);
  await checkTrust(companyId);
  // The balance is zero if the payout clears exactly what the payments brought in. The second sum
  // takes the debit lines of the payout's net amount: a payout recorded twice would give twice the
  // net. Lines hold whole units, hence net / 100.
  const { rows: clearing } = await query<{ balance: string; paid: string }>(
    `SELECT sum(debit - credit) FILTER (WHERE account_name = 'Jobber Payments Clearing') AS balance,
       sum(debit) FILTER (WHERE debit = $2) AS paid
     FROM transaction_entries line JOIN accounts ON accounts.id = account_id WHERE accounts.company_id = $1`,
    [companyId, net / 100],
  );
  assert.deepEqual([Number(clearing[0]!.balance), Number(clearing[0]!.paid)], [0, net / 100]);
});

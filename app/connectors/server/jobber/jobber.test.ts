import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { chooseJobberAccounts, connectJobber } from '../../../../tools/testing/jobber-records.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { stageBankLines } from '../../../banking/server/staging/stage-lines.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { runSyncPass } from '../runtime/passes.ts';
import { jobber } from './jobber.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * Just the messages, in the order in which the API lists them.
 */
const issuesOf = async (books: { get(path: string): Promise<{ body: any }> }) =>
  (await books.get('/api/integrations/jobber/issues')).body.issues.map((issue: any) => issue.error_message);

test('a plumber says who two doubtful clients are, and finds the week in the books with its customers and jobs', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  // Returns the id, as the questions about clients name their candidates by it.
  const addCustomer = async (customer_name: string, fields = {}) =>
    (await books.post('/api/customers', { customer_name, ...fields })).body.id as number;
  // The hotel differs from its Jobber client in the case and ending of its name, while the email
  // is the same but for a space and a capital. It is expected to be matched without a question.
  await addCustomer('Harbour Hotel Ltd', { email: 'desk@hotel.example', zip: '04101' });
  const mueller = await addCustomer('Müller Bau', { zip: '04102' });
  await addCustomer('Möller Bau');
  const smith = await addCustomer('John Smith', { zip: '04103' });

  const account = await connectJobber(books, relay);
  // The four clients cover a match by email, a name without further evidence, a name whose
  // postcode contradicts it, and somebody new. The customer whose name differs by one vowel must
  // not turn up as a candidate.
  const clients = {
    hotel: account.addClient({ name: 'HARBOUR HOTEL', email: ' Desk@hotel.example', postcode: '04101-1234' }),
    mueller: account.addClient({ name: 'Muller Bau' }),
    smith: account.addClient({ name: 'John Smith', postcode: '90210', city: 'Leeds' }),
    new: account.addClient({ name: 'Nora Tamm', email: 'nora@example.com' }),
  };
  const gutter = account.addJob('Gutter repair', clients.mueller);
  // Amounts are given in cents. The first bill comes to 100 + 8 + 5 = 113, and two of the bills,
  // 250 and 40, are for the same job.
  const bills = [
    account.bill('2026-12-28', clients.hotel, [], 100_00, { tax: 8_00, tip: 5_00 }),
    account.bill('2026-12-28', clients.mueller, [gutter], 250_00),
    account.bill('2026-12-29', clients.smith, [], 60_00),
    account.bill('2026-12-29', clients.new, [gutter], 40_00),
  ] as const;
  // Card money: 113 comes in and 13 is refunded below, so 100 is left in clearing for the payout
  // to empty.
  const card = account.pay('2026-12-29', bills[0], 113_00);
  account.pay('2026-12-30', bills[1], 250_00, 'CheckPaymentRecord');
  account.refund('2026-12-30', card, 13_00);
  // 40 for the invoice and 20 for a quote. The whole 60 is held back, so no payment from this
  // client appears among the entries below.
  account.pay('2026-12-30', bills[2], 60_00, 'CheckPaymentRecord', {
    allocations: [
      { amount: 40, invoice: { id: bills[2].id } },
      { amount: 20, quote: { id: 'quote' } },
    ],
  });
  // Still pending, so the next passes must neither post it nor raise an issue about it.
  const open = account.payOut('2026-12-31', 'PENDING');

  // Clients are met before anybody has chosen accounts, so that the first entries name them.
  await runSyncPass(jobber, 'auto');
  // Only the two doubtful clients are asked about. The hotel and the new client were settled by
  // the pass itself.
  const { matches } = (await books.get('/api/integrations/jobber/client-matches')).body;
  assert.deepEqual(
    matches.map((match: any) => [match.external_name, match.basis, match.candidates.map(({ id }: any) => id)]),
    [
      ['Muller Bau', 'name_only', [mueller]],
      ['John Smith', 'name_matched_postcode_differs', [smith]],
    ],
  );
  const path = (match: { id: number }, step: string) => `/api/integrations/client-matches/${match.id}/${step}`;
  // A refused answer must leave the question open, which the valid link right after it proves.
  assert.equal((await books.post(path(matches[0], 'link'), { customer_id: 0 })).status, 400);
  assert.equal((await books.post(path(matches[0], 'link'), { customer_id: mueller })).status, 200);
  // Sent at the same time, so either one may win. The statuses are sorted to make the comparison
  // independent of that.
  const both = await Promise.all([books.post(path(matches[1], 'create')), books.post(path(matches[1], 'create'))]);
  assert.deepEqual(both.map(({ status }) => status).sort(), [200, 404], 'two clicks make one customer');

  const mapping = await chooseJobberAccounts(books);
  // The first pass had no accounts to post to. This one writes the entries, and the customers are
  // known by now.
  await runSyncPass(jobber, 'auto');
  // The debits of an entry add up to its amount. Ordering by id gives the order of posting, in
  // which the invoices come before the payments that pay them. The left join keeps an entry
  // without a customer visible as null.
  const { rows } = await query<{ name: string; customer: string; total: string }>(
    `SELECT entry.transaction_type || ' ' || entry.transaction_date AS name, customer_name AS customer, sum(debit) AS total
     FROM transactions entry JOIN transaction_entries ON transaction_id = entry.id LEFT JOIN customers ON customers.id = entry.entity_id
     WHERE entry.company_id = $1 GROUP BY entry.id, customer_name ORDER BY entry.id`,
    [companyId],
  );
  // The client with the differing postcode became a second customer of the same name, told apart
  // by the city.
  assert.deepEqual(
    rows.map(({ name, customer, total }) => `${name} ${customer} ${total}`),
    [
      'Jobber Invoice 2026-12-28 Harbour Hotel Ltd 113.00',
      'Jobber Invoice 2026-12-28 Müller Bau 250.00',
      'Jobber Invoice 2026-12-29 John Smith (Leeds) 60.00',
      'Jobber Invoice 2026-12-29 Nora Tamm 40.00',
      'Payment 2026-12-29 Harbour Hotel Ltd 113.00',
      'Payment 2026-12-30 Müller Bau 250.00',
      'Refund 2026-12-30 Harbour Hotel Ltd 13.00',
    ],
  );
  const [issue, ...others] = await issuesOf(books);
  assert.match(issue, /includes 20\.00 paid against a quote.*so the two stay together\.$/);
  assert.equal(others.length, 0, 'a payout that is on its way is nothing to look at');

  // The payout arrives, and notices come again.
  open.payout.status = 'PAID';
  // The fixture's payout was changed in place just above, so the notice and a later fetch tell of
  // the same status.
  account.report('PAYOUT_UPDATE', open.payout);
  // Every notice so far is delivered a second time. The balances below would be off if any of them
  // were posted twice.
  relay.repeated.push(...account.reported);
  await runSyncPass(jobber, 'auto');
  const balances = await readBalances(companyId);
  const { rows: names } = await query<{ id: number; account_name: string }>(
    'SELECT id, account_name FROM accounts WHERE company_id = $1',
    [companyId],
  );
  // Balances are keyed by account name, so the role is followed through the mapping to the id and
  // from there to the name. An account without a balance counts as 0.
  const balance = (role: string) => balances[names.find(({ id }) => id === mapping[role])!.account_name] ?? 0;
  // 113 taken less 13 refunded less the payout's 100 gross leaves nothing waiting.
  assert.equal(balance('clearing_account_id'), 0);
  // The cheque of 250 went straight to the bank, and the payout adds its net. The held payment of
  // 60 must not be in here.
  assert.equal(balance('deposit_account_id'), (250_00 + open.net) / 100);

  // No repair may take what was billed elsewhere for a leftover of invoices written here.
  await checkReview(companyId);

  const dimension = (await books.get('/api/tracking-dimensions')).body;
  const job = dimension.dimensions.find((each: any) => each.dimension_key === 'jobber_job');
  // The job dimension comes from the connector, so it must not count among the custom ones.
  assert.deepEqual([job.label_plural, dimension.custom_enabled_count], ['Jobber Jobs', 0]);
  const [value] = (await books.get(`/api/tracking-dimensions/${job.id}/values`)).body;
  assert.match(value.name, /^#\d+ Gutter repair$/);
  // Filters travel as JSON in the query string, hence the encoding.
  const filters = encodeURIComponent(JSON.stringify([{ dimension_id: job.id, value_id: value.id }]));
  const period = 'dateFrom=2026-01-01&dateTo=2026-12-31';
  const report = (await books.get(`/api/reports/income-statement?${period}&tracking_filters=${filters}`)).body;
  // The two bills for the gutter job, 250 + 40. The hotel's 100 and the other bill of 60 belong to
  // no job and must stay out.
  assert.match(JSON.stringify(report), /\b290\b/, 'the income of one job');
});

test('a client stays one customer, however often it changes, until that customer is deleted', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  const client = account.addClient({ name: 'Ann Lee', email: 'ann@lee.example' });
  const customers = async () =>
    (await books.get('/api/customers')).body.map((customer: any) => [customer.id, customer.customer_name]);
  // There is no customer to compare with, so the client becomes one at once.
  await runSyncPass(jobber, 'auto');
  const [first, ...others] = await customers();
  assert.equal(others.length, 0);
  // Name and email both change, so neither could lead back to the customer. Only the remembered
  // link can.
  Object.assign(client, { name: 'Ann Lee-Brown', email: 'ann@brown.example', emails: [] });
  account.report('CLIENT_UPDATE', client);
  await runSyncPass(jobber, 'auto');
  // The name in the books stays as it was too: the update neither adds a customer nor renames the
  // one there.
  assert.deepEqual(await customers(), [first]);
  await books.delete(`/api/customers/${first[0]}`);
  // The customer that the link pointed to is gone, so the same client has to get a new one, with a
  // new id and its current name.
  account.report('CLIENT_UPDATE', client);
  await runSyncPass(jobber, 'auto');
  const [[id, name]] = await customers();
  assert.deepEqual([name, id === first[0]], ['Ann Lee-Brown', false]);
});

test('a client from before the connection is asked for once, when something of theirs is billed', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  await chooseJobberAccounts(books);
  const [known, gone] = [account.addClient({ name: 'Ann Lee' }), account.addClient({ name: 'Bo Lee' })];
  // Drops the notices about both clients, as if they had been added before the connection. The
  // pass then learns of them only from their bills.
  relay.events = [];
  // The second client can't be fetched either, like one that was deleted in Jobber.
  relay.records.delete(`jobber client ${gone.id}`);
  for (const client of [known, known, gone]) account.bill('2026-12-28', client, [], 10_00);
  // Requests for clients fail while those for other records go through, so the bills arrive
  // without anybody to put them on.
  relay.fate = (_path, body) => (body.object_type === 'client' ? 'down' : undefined);
  await runSyncPass(jobber, 'auto');
  // The relay is shared with the tests that follow, so its normal behaviour has to return.
  relay.fate = () => undefined;
  const customersOfEntries = async () =>
    (
      await query<{ name: string | null }>(
        `SELECT customer_name AS name FROM transactions LEFT JOIN customers ON customers.id = entity_id
         WHERE transactions.company_id = $1 ORDER BY transactions.id`,
        [books.companyId],
      )
    ).rows.map((row) => row.name);
  assert.deepEqual(await customersOfEntries(), [], 'they wait until the client can be asked for');
  // Counted from here, so the failed requests of the first pass don't matter.
  const before = relay.calls.length;
  await runSyncPass(jobber, 'auto');
  // A later bill for the missing client, which must not lead to another request.
  account.bill('2026-12-29', gone, [], 10_00);
  await runSyncPass(jobber, 'auto');
  // The bills of a client that no longer exists are posted without a customer rather than held for
  // good.
  assert.deepEqual(await customersOfEntries(), ['Ann Lee', 'Ann Lee', null, null]);
  // One request for each client: two bills share the first, and the answer that the other is gone
  // is remembered between passes.
  assert.equal(relay.calls.slice(before).filter(({ body }) => body.object_type === 'client').length, 2);
  assert.deepEqual(await issuesOf(books), []);
});

test('entries of a doubtful client get their customer with the answer, in locked periods too', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  const ann = (await books.post('/api/customers', { customer_name: 'Ann Lee' })).body.id;
  const bo = (await books.post('/api/customers', { customer_name: 'Bo Lee' })).body.id;
  const account = await connectJobber(books, relay);
  await chooseJobberAccounts(books);
  // Only the names agree, so both clients are in doubt and their entries are posted without a
  // customer at first.
  const clients = [account.addClient({ name: 'Ann Lee' }), account.addClient({ name: 'Bo Lee' })] as const;
  // The invoice falls in the period that is locked further down and its payment after it, so one
  // answer has to reach both sides of the lock.
  const invoice = account.bill('2026-11-28', clients[0], [], 80_00);
  account.pay('2026-12-29', invoice, 80_00);
  for (const day of ['2026-12-27', '2026-12-28']) account.bill(day, clients[1], [], 10_00);
  await runSyncPass(jobber, 'auto');
  const entries = async () =>
    (
      await query<{ id: number; customer: number | null }>(
        'SELECT id, entity_id AS customer FROM transactions WHERE company_id = $1 ORDER BY transaction_date, id',
        [companyId],
      )
    ).rows;
  // Ordered by date: the November invoice, the two December bills of the second client, then the
  // payment.
  const before = await entries();
  assert.deepEqual(
    before.map(({ customer }) => customer),
    [null, null, null, null],
  );
  // Taken before the answers, to show that naming a customer moves no money.
  const balances = await readBalances(companyId);
  // Somebody has said whose one of them is.
  await query("UPDATE transactions SET entity_type = 'customer', entity_id = $2 WHERE id = $1", [before[1]!.id, ann]);
  // Locked only after the entries were posted, so that the answers have to change one in a closed
  // period.
  assert.equal((await books.put('/api/settings/lock-date', { lock_date: '2026-11-30' })).status, 200);

  const { matches } = (await books.get('/api/integrations/jobber/client-matches')).body;
  // Relies on the matches being listed in the order in which the clients were added.
  for (const [place, customer_id] of [ann, bo].entries())
    assert.equal(
      (await books.post(`/api/integrations/client-matches/${matches[place].id}/link`, { customer_id })).status,
      200,
    );
  // The second entry keeps the customer chosen by hand, though the answer for its client says
  // otherwise. The others take theirs from the answers.
  assert.deepEqual(
    (await entries()).map(({ customer }) => customer),
    [ann, ann, bo, ann],
  );
  assert.deepEqual(await readBalances(companyId), balances);
  const statement = await books.get(
    `/api/customers/${bo}/statement?statement_type=activity&start_date=2026-12-01&end_date=2026-12-31`,
  );
  // One bill of 10, not two, since the other stands with the first customer.
  assert.equal(statement.body.balance, 10);
  // Nothing may be left waiting for an answer once both clients are settled, including the entry
  // that somebody had assigned.
  assert.equal((await query('SELECT FROM integration_waiting_entries WHERE company_id = $1', [companyId])).rowCount, 0);
});

test('a server that ends behind its postings leaves no entry without its job', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  await chooseJobberAccounts(books);
  const client = account.addClient({ name: 'Ann Lee' });
  account.bill('2026-12-28', client, [account.addJob('Gutter repair', client)], 80_00);
  // Replaces only the step after posting, so the entry is written and the job assignment is not.
  // The pass itself is expected to end without throwing.
  await runSyncPass({ ...jobber, onPosted: () => Promise.reject(new Error('The server has ended')) }, 'auto');
  const jobs = async () =>
    (await query('SELECT FROM tracking_assignments WHERE company_id = $1', [books.companyId])).rowCount;
  assert.equal(await jobs(), 0);
  // No new notice is sent in between: the pass has to pick up the unfinished work from what was
  // stored.
  await runSyncPass(jobber, 'auto');
  assert.equal(await jobs(), 1);
});

test('a tip that comes with the payment of a recorded invoice is booked once', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  const mapping = await chooseJobberAccounts(books);
  const client = account.addClient({ name: 'Ann Lee' });
  // One invoice has its tip from the start, the other gets it after being recorded. Both ways must
  // lead to the same kind of balance.
  const [early, late] = [
    account.bill('2026-12-28', client, [], 100_00, { tip: 3_00 }),
    account.bill('2026-12-28', client, [], 100_00),
  ];
  await runSyncPass(jobber, 'auto');
  // The record holds decimal amounts, unlike the arguments of the helpers, so 5 here is the 5_00
  // that the payment below includes.
  Object.assign(late.amounts, { tipsTotal: 5, total: 105 });
  account.pay('2026-12-30', early, 103_00);
  account.pay('2026-12-30', late, 105_00);
  // The second round repeats the notices of the first, and must not book the late tip again.
  for (let notice = 0; notice < 2; notice += 1) {
    for (const invoice of [early, late]) account.report('INVOICE_UPDATE', invoice);
    await runSyncPass(jobber, 'auto');
  }
  // Rows come back in the order of the ids passed in, so they can be compared by position. An
  // account without lines gives 0 instead of null.
  const { rows } = await query<{ balance: string }>(
    `SELECT (SELECT COALESCE(sum(debit - credit), 0) FROM transaction_entries WHERE account_id = account.id) AS balance
     FROM accounts account WHERE id = ANY ($1) ORDER BY array_position($1, id)`,
    [[mapping.ar_account_id, mapping.revenue_account_id, mapping.tip_liability_account_id]],
  );
  // Payments of 103 and 105 clear the receivables. Revenue is two times 100 and tips are 3 + 5,
  // negative because they are credits.
  assert.deepEqual(
    rows.map(({ balance }) => Number(balance)),
    [0, -200, -8],
  );
});

test('a cheque that the bank feed has brought already is not booked twice, unless somebody says so', async () => {
  const books = await owner.createCompany();
  const account = await connectJobber(books, relay);
  const mapping = await chooseJobberAccounts(books);
  const source = { type: 'csv' as const, ledgerAccountId: mapping.deposit_account_id! };
  const line = { date: '2026-12-30', cents: 80_00, description: 'CHEQUE 1042' };
  // Brings the cheque in as a line of a bank file, before Jobber has reported any payment.
  const { stagedIds } = await transaction((client) => stageBankLines(client, books.companyId, source, [line]));
  // Booking the line to revenue, not to receivables, means that nothing in the books ties it to an
  // invoice.
  await books.patch(`/api/transaction-matching/pending/${stagedIds[0]}`, {
    assigned_account_id: mapping.revenue_account_id,
  });
  const accepted = { action: 'accept', pending_transaction_ids: stagedIds };
  assert.equal((await books.post('/api/transaction-matching/confirm', accepted)).status, 200);

  const client = account.addClient({ name: 'Ann Lee' });
  // The same amount two days before the bank line, so it could be that cheque and is held for
  // somebody to decide.
  account.pay('2026-12-28', account.bill('2026-12-20', client, [], 80_00), 80_00, 'CheckPaymentRecord');
  // No bank line has this amount, so it is posted although its neighbour is held.
  account.pay('2026-12-28', account.bill('2026-12-20', client, [], 90_00), 90_00, 'CheckPaymentRecord');
  await runSyncPass(jobber, 'auto');
  const bank = async () => {
    const accounts = (await books.get('/api/accounts')).body;
    return Number(accounts.find(({ id }: any) => id === mapping.deposit_account_id).balance);
  };
  // 80 from the bank feed and 90 from the second cheque. The held 80 is not in it.
  assert.equal(await bank(), 170);
  const [issue] = (await books.get('/api/integrations/jobber/issues')).body.issues;
  assert.match(
    issue.error_message,
    /^The bank feed has brought a deposit of \$80\.00 already.*If that is this payment/,
  );
  account.pay('2026-12-29', account.bill('2026-12-20', client, [], 70_00), 70_00, 'CheckPaymentRecord');
  // Retrying the issue is how somebody says that this was a different payment, so the next pass
  // posts it despite the equal deposit.
  await books.post(`/api/integrations/issues/${issue.id}/retry`);
  await runSyncPass(jobber, 'auto');
  // 170 before, plus the retried 80 and the new cheque of 70.
  assert.equal(await bank(), 320);
});

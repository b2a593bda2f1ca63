// A firm's year: a conflict check, a matter, hours and costs on an invoice, and a case that settles.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { checkTrust } from '../../../tools/testing/trust.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { drawSettlement } from './settlements/statement.ts';

/**
 * All tests share this server and one company, and run in the order they stand in. Each opens
 * matters of its own so that their sums stay apart, but firm-wide settings carry over from one
 * test to the next.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId } = books;
/**
 * Days in the tests are counted from this one, as the work report counts ages from the local day
 * too.
 */
const today = todayLocal();

/**
 * For steps that have to succeed: it fails with the server's answer in the message. Where a
 * refusal is expected, the tests call `books` directly.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, JSON.stringify(answer.body));
  return answer.body;
};
const account = async (accountName: string, accountType = 'Bank') =>
  (await send('/api/accounts', { accountName, accountType, isBankAccount: accountType === 'Bank' })).id;
const [iolta, operating, filing] = [
  await account('IOLTA'),
  await account('Operating'),
  await account('Filing Fees Paid', 'Expense'),
];
// From here on this bank account can take the trust deposits and pay out the settlement.
await send('/api/trust/accounts', { account_id: iolta });
/**
 * The empty note is expected back as null in the conflict check.
 */
const related = [{ name: 'Grey Holdings', relationship: 'Owner', notes: '' }];
const ann = (await send('/api/customers', { customerName: 'Ann Smith', coi_related_parties: related })).id;
const bob = (await send('/api/customers', { customerName: 'Bob Jones' })).id;
const court = (await send('/api/vendors', { vendorName: 'County Court' })).id;

/**
 * Each bill has one line on the filing account. That matters for hard costs, whose outlay must
 * come back to that account and not to the general one for advanced costs.
 */
const billOf = async (amount: number, matter_id: number, tag: object = { cost_type: 'hard' }) => {
  const items = [{ description: 'Fee', quantity: 1, unit_price: amount, account_id: filing }];
  const { id } = await send('/api/bills', { vendor_id: court, bill_date: today, items });
  const tagged = await books.patch(`/api/bills/${id}/matter-cost`, { matter_id, ...tag });
  assert.equal(tagged.status, 200, JSON.stringify(tagged.body));
  return id as number;
};

test('a conflict check finds a related party, and decides whether the matter counts as cleared', async () => {
  // A search of blanks alone counts as empty.
  await expectRefusal(books.post('/api/conflict-checks', { search_query: ' ' }), 400, 'search_query is required');
  // Part of a name is enough, and upper and lower case don't matter.
  const { check, results, results_count } = await send('/api/conflict-checks', { search_query: 'grey h' });
  assert.equal(results_count, 1);
  assert.deepEqual(results.coi_parties, [
    { customer_id: ann, customer_name: 'Ann Smith', party_name: 'Grey Holdings', relationship: 'Owner', notes: null },
  ]);
  const open = (more: object) => send('/api/matters', { customer_id: bob, matter_name: 'Lease', ...more });
  // The body claims that the check is cleared, but the check itself isn't yet, and that decides.
  const uncleared = await open({ conflict_check_id: check.id, conflict_check_cleared: true });
  assert.equal(uncleared.conflict_check_cleared, false);
  // Clearing the check afterwards also clears the matter that was opened with it, without any
  // change to the matter.
  await books.patch(`/api/conflict-checks/${check.id}`, { cleared_for_engagement: true, cleared_notes: 'Unrelated' });
  const [stored] = (await books.get('/api/conflict-checks')).body;
  assert.deepEqual([stored.cleared_notes, stored.linked_matter_id], ['Unrelated', uncleared.id]);
  assert.equal((await books.get(`/api/matters/${uncleared.id}`)).body.conflict_check_cleared, true);
});

test('matters are numbered by the year of their opening, also when several are opened at once', async () => {
  const open = (matter_number: string | null, opened_date: string) =>
    books.post('/api/matters', { customer_id: bob, matter_name: 'Case', matter_number, opened_date });
  // Opened at once, the four must get four different numbers. They are sorted because it isn't
  // settled which request gets which.
  const opened = await Promise.all(Array.from({ length: 4 }, () => open(null, '2019-05-01')));
  assert.deepEqual(opened.map(({ body }) => body.matter_number).toSorted(), [
    '2019-0001',
    '2019-0002',
    '2019-0003',
    '2019-0004',
  ]);
  await expectRefusal(open('2019-0002', '2019-05-01'), 409, /^Another matter has the number 2019-0002/);
  // A typed number that doesn't end in digits doesn't count for the series, so the year still
  // starts at 0001. The next request without a number is refused and asks for a typed one.
  await open('2018-X', '2018-05-01');
  assert.equal((await open(null, '2018-05-01')).body.matter_number, '2018-0001');
  await expectRefusal(open(null, '2018-05-01'), 409, /Please type one\.$/);
  await expectRefusal(books.post('/api/matters', { customer_id: bob }), 400, 'Enter a matter name');
});

test('a status change is kept with its reason, and a matter with money in trust isn’t withdrawn', async () => {
  const matter = await send('/api/matters', { customer_id: bob, matter_name: 'Divorce' });
  const change = (body: object) => books.patch(`/api/matters/${matter.id}`, body);
  // The number can't be changed later, so a body with nothing else has no field to update.
  await expectRefusal(change({ matter_number: '1' }), 400, 'No fields to update');
  await change({ status: 'on_hold', status_notes: 'Waits for the court' });
  // Sends the same status again with another field. The history below must not get a second row
  // for it.
  await change({ status: 'on_hold', statute_of_limitations_date: addDays(today, 90) });
  // A single cent in trust is enough to block the withdrawal.
  await send('/api/trust/deposit', { trust_account_id: iolta, customer_id: bob, matter_id: matter.id, amount: 0.01 });
  await expectRefusal(books.delete(`/api/matters/${matter.id}`), 422, /^This matter still holds \$0\.01 in trust\./);
  // The deadline lies exactly 90 days ahead, so the limit itself is included.
  const watched = (await books.get('/api/matters?sol_within=90&status=active,on_hold')).body;
  assert.deepEqual(
    watched.map((each: any) => [each.id, each.trust_balance, each.sol_alert]),
    [[matter.id, 0.01, true]],
  );
  // The refund names the customer and no matter, and still the matter can be withdrawn after it.
  await send('/api/trust/refund', { trust_account_id: iolta, customer_id: bob, amount: 0.01 });
  // Withdrawing keeps the matter: it can still be read, with the change as the newest row of its
  // history.
  await books.delete(`/api/matters/${matter.id}`);
  const detail = (await books.get(`/api/matters/${matter.id}`)).body;
  assert.deepEqual(
    detail.status_history.map((each: any) => [each.old_status, each.new_status, each.notes]),
    [
      ['on_hold', 'withdrawn', 'Matter withdrawn (soft delete)'],
      ['active', 'on_hold', 'Waits for the court'],
    ],
  );
  // Without a status filter a withdrawn matter is gone from the deadline list, though its date is
  // still stored.
  assert.equal((await books.get('/api/matters?sol_within=90')).body.length, 0);
});

test('a timekeeper’s new rate ends the one before', async () => {
  const rate = (hourly_rate: number, effective_from: string, role = 'Attorney') =>
    books.post('/api/billing-rates', { user_id: books.userId, role, hourly_rate, effective_from });
  await rate(300, '2026-01-01');
  await rate(350, '2026-07-01');
  // Another role of the same user has its own series, so this rate neither ends the Attorney rates
  // nor is ended by them.
  await rate(500, '2026-03-01', 'Partner');
  await expectRefusal(rate(1, '2026-07-01'), 409, 'A rate for this user/role already starts on that date.');
  await expectRefusal(
    books.post('/api/billing-rates', { user_id: 999_999, role: 'X', hourly_rate: 1 }),
    404,
    /^Timekeeper/,
  );
  // Sorted by role, then newest first. The first Attorney rate ends on the day before the second
  // begins, and the refused rate has left no trace.
  const rates = (await books.get('/api/billing-rates')).body;
  assert.deepEqual(
    rates.map((each: any) => [each.role, each.hourly_rate, each.effective_to]),
    [
      ['Attorney', '350.00', null],
      ['Attorney', '300.00', '2026-06-30'],
      ['Partner', '500.00', null],
    ],
  );
  // One value above the range, one below it, and one that is no number.
  for (const wrong of [999.5, -1, 'x'])
    await expectRefusal(
      books.patch('/api/law-firm/settings', { soft_cost_markup_percent: wrong }),
      400,
      'soft_cost_markup_percent must be between 0 and 999',
    );
  // The next test relies on these 15 percent for its soft costs.
  assert.deepEqual((await books.patch('/api/law-firm/settings', { soft_cost_markup_percent: '15' })).body, {
    soft_cost_markup_percent: 15,
  });
});

test('work and costs of a matter become one draft, and are free again when their lines go', async () => {
  const matter = await send('/api/matters', { customer_id: ann, matter_name: 'Contract', hourly_rate_override: 200 });
  const work = (hours: number, daysAgo: number) =>
    send('/api/time-entries', { matter_id: matter.id, hours, entry_date: addDays(today, -daysAgo) });
  // The ages sit on the edges of the bands. At 200 an hour they give 200, 400, 600 and 800, one
  // amount for each band.
  for (const [hours, daysAgo] of [
    [1, 29],
    [2, 30],
    [3, 89],
    [4, 90],
  ] as const)
    await work(hours, daysAgo);
  // Billed at 80 + 8 = 88. The soft cost after it has no markup of its own and takes the firm's 15
  // percent, 92. The third isn't billable and stays out, so costs come to 180 and the total to
  // 2180.
  const hard = await billOf(80, matter.id, { cost_type: 'hard', markup_percent: 10 });
  await billOf(80, matter.id, { cost_type: 'soft' });
  await billOf(80, matter.id, { cost_type: 'soft', billable: false });
  const [wip] = (await books.get(`/api/reports/wip-by-matter?matter_id=${matter.id}`)).body;
  const { time_0_30, time_31_60, time_61_90, time_90_plus, unbilled_cost_amount, total_wip } = wip;
  assert.deepEqual(
    [time_0_30, time_31_60, time_61_90, time_90_plus, unbilled_cost_amount, total_wip],
    [200, 400, 600, 800, 180, 2180],
  );

  const bill = () => books.post(`/api/matters/${matter.id}/bill-wip`, {});
  // Both requests want the same work. One gets the draft, the other finds nothing left to bill.
  const answers = await Promise.all([bill(), bill()]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [201, 422]);
  // Seven lines: four of hours, two for the hard cost and its markup, one for the soft cost.
  // Nothing calls for a warning, as each entry has a rate and the matter is billed by the hour.
  const { invoice, line_count, warning } = answers.find(({ status }) => status === 201)!.body;
  assert.deepEqual([invoice.total_amount, line_count, warning], ['2180.00', 7, undefined]);
  // Even an empty body, which would take the tag off, is refused while the cost is on an invoice.
  await expectRefusal(
    books.patch(`/api/bills/${hard}/matter-cost`, {}),
    422,
    'This cost was already billed to the client on an invoice. Void or edit that invoice first.',
  );

  const stored = (await books.get(`/api/invoices/${invoice.id}`)).body;
  // Leaves out just the line that names the hard bill. That alone frees the cost, with its markup:
  // 88 is open again.
  const items = stored.items.filter((line: any) => line.cost_bill_id !== hard);
  assert.equal((await books.put(`/api/invoices/${invoice.id}`, { items })).status, 200);
  const open = async () => (await books.get(`/api/reports/wip-by-matter?matter_id=${matter.id}`)).body;
  assert.equal((await open())[0].total_wip, 88);
  // Deleting the draft frees the rest as well, hours and costs alike.
  await books.delete(`/api/invoices/${invoice.id}`);
  assert.equal((await open())[0].total_wip, 2180);

  // What was freed can be billed a second time, and sending that invoice brings the amounts into
  // the books.
  const again = (await bill()).body.invoice;
  await books.post(`/api/invoices/${again.id}/send`, {});
  const balances = await readBalances(companyId);
  // Income is 2000 for ten hours, 8 of markup and 92 for the soft cost. Three bills put 240 on the
  // filing account, and the hard outlay takes 80 off again.
  assert.deepEqual(
    [balances['Legal Fees'], balances['Filing Fees Paid']],
    [2000 + 8 + 92, 240 - 80],
    'The outlay comes back to where it lies, the rest is income',
  );
});

test('a settlement gives back costs once, pays firm and client, and can be done anew', async () => {
  const matter = await send('/api/matters', {
    ...{ customer_id: ann, matter_name: 'Accident', billing_method: 'contingency', contingency_percent: 33.3 },
  });
  // Just these two hard costs, 150 together, are given back by the settlement. The soft one of 30
  // isn't part of the sum.
  const costs = [await billOf(100, matter.id), await billOf(50, matter.id)];
  await billOf(30, matter.id, { cost_type: 'soft' });
  // The body comes last, so a call can name another matter, as the last check does.
  const record = (body: object) => books.post('/api/contingency-recoveries', { matter_id: matter.id, ...body });
  // Where no costs are given, the open 150 are taken. Of 200 that leaves 50, so a fee of 50.01 is
  // one cent too much.
  const refusals: [body: object, error: string][] = [
    [{ gross_recovery: 0 }, 'gross_recovery must be a positive number'],
    [
      { gross_recovery: 10, case_costs_reimbursed: 10.01 },
      'case_costs_reimbursed must be between 0 and the gross recovery',
    ],
    [{ gross_recovery: 200, firm_fee: 50.01 }, 'firm_fee plus costs cannot exceed the gross recovery'],
    [{ gross_recovery: 200, firm_fee: -1 }, 'firm_fee plus costs cannot exceed the gross recovery'],
  ];
  for (const [body, error] of refusals) await expectRefusal(record(body), 400, error);
  const remove = (id: number) => books.delete(`/api/contingency-recoveries/${id}`);
  // Recorded and removed again: the next settlement can claim the same 150 only because the
  // removal has freed them.
  const wrong = (await record({ gross_recovery: 9000 })).body;
  assert.equal((await remove(wrong.id)).status, 200);
  await expectRefusal(remove(wrong.id), 404, 'Settlement not found');
  const recovery = (await record({ gross_recovery: 900 })).body;
  const { case_costs_reimbursed, firm_fee, client_net } = recovery;
  // The fee is taken after costs: 900 - 150 = 750, of which 33.3 percent is 249.75. The client
  // gets the remaining 500.25.
  assert.deepEqual([case_costs_reimbursed, firm_fee, client_net], ['150.00', '249.75', '500.25']);
  // Costs belong to a settlement from its recording on, not just from its distribution.
  assert.equal((await record({ gross_recovery: 10 })).body.case_costs_reimbursed, '0.00', 'The other one has them');

  const distribute = () =>
    books.post(`/api/contingency-recoveries/${recovery.id}/distribute`, {
      ...{ trust_account_id: iolta, operating_account_id: operating, client_check_number: '2001' },
    });
  const money = { trust_account_id: iolta, customer_id: ann };
  // One cent short on purpose. The 500 that follow belong to the same client but to no matter, and
  // must not fill the gap.
  await send('/api/trust/deposit', { ...money, amount: 899.99, matter_id: matter.id });
  await send('/api/trust/deposit', { ...money, amount: 500 });
  await expectRefusal(distribute(), 422, /has \$899.99 in this trust account, less than the \$900.00/);
  await send('/api/trust/deposit', { ...money, amount: 0.01, matter_id: matter.id });
  const before = await readBalances(companyId);
  // Of two requests at once just one may pay out, or the trust money would leave twice.
  const answers = await Promise.all([distribute(), distribute()]);
  assert.deepEqual(answers.map(({ status }) => status).toSorted(), [200, 409]);
  await expectRefusal(remove(recovery.id), 409, /^This settlement was distributed/);
  const after = await readBalances(companyId);
  // Rounded to cents, because differences of floating-point numbers can be off by a tiny fraction.
  const moved = (name: string) => Math.round(((after[name] ?? 0) - (before[name] ?? 0)) * 100) / 100;
  // Trust cash and the debt to clients both fall by 900. The firm receives 150 + 249.75 = 399.75:
  // the fee is income, and the costs go back to the filing account.
  assert.deepEqual(
    ['IOLTA', 'Operating', 'Legal Fees', 'Filing Fees Paid', 'Funds Held in Trust - IOLTA'].map(moved),
    [-900, 399.75, 249.75, -150, -900],
  );
  // The bank account has one line for each payment and not one of 900, so that each can be matched
  // with the bank's own.
  const { rows: lines } = await query(
    `SELECT credit::float FROM transaction_entries WHERE account_id = $1 AND credit > 0
       AND transaction_id = $2 ORDER BY credit`,
    [iolta, answers.find(({ status }) => status === 200)!.body.transaction_id],
  );
  assert.deepEqual(lines, [{ credit: 399.75 }, { credit: 500.25 }], 'As the bank will see it');
  const statement = (await readPdf(await drawSettlement(companyId, recovery.id)))[0]!;
  assert.match(statement, /Less: firm fee \(33.3%\) \$249.75\nNet to client \$500.25/);
  await expectRefusal(books.patch(`/api/bills/${costs[0]}/matter-cost`, {}), 422, /given back by a settlement/);

  // Voiding this one entry undoes the whole distribution: the matter holds 900 again, and the same
  // settlement can be distributed anew.
  const [entry] = (await books.get(`/api/matters/${matter.id}`)).body.trust_activity;
  await send('/api/trust/void', { entry_id: entry.id, reason: 'Wrong account' });
  assert.equal((await books.get(`/api/matters/${matter.id}`)).body.trust_balance, 900);
  assert.equal((await distribute()).status, 200);
  // Checked last, when the books have been through deposits, refunds, a void and a second
  // distribution.
  await checkTrust(companyId);
  await checkReceivables(companyId);

  // Opened without a billing method, which makes it hourly, and such a matter takes no settlement.
  const hourly = await send('/api/matters', { customer_id: ann, matter_name: 'Advice' });
  await expectRefusal(record({ gross_recovery: 1, matter_id: hourly.id }), 422, /is billed hourly, not contingency/);
});

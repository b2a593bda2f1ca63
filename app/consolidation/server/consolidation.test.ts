/*
 * Drives consolidation through the API of a test server, as a user who owns two companies that
 * trade with each other. The main path is group, run, scan, generate, approve and post; the
 * approved eliminations are then laid over the consolidated reports by the table functions, and
 * the figures that remain are compared with sums known from the documents. The server, both users
 * and the books of Mill and Bakery are shared by the tests, so the tests that add up figures keep
 * to a year of their own, open a new company, or compare balances before and after. The rest
 * covers access, transfers, partner links and the tables alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { done, openTradingCompany } from '../../../tools/testing/company-group.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import type { ReportTable } from '../../reports/common/report-table.ts';
import {
  combinedTrialBalanceTable,
  consolidatedBalanceTable,
  consolidatedIncomeTable,
  joinTables,
} from '../common/consolidated-tables.ts';
import type { EliminationEntry, RunDetail } from '../common/runs.ts';
import { schema } from './schema.ts';

/**
 * These top-level awaits finish before the first test is registered, so the tests below can count
 * on the server, both users and both companies.
 */
const server = await startTestServer();
const owner = await server.register();
const stranger = await server.register();
/**
 * The awaits inside the array run one after the other, so Mill is complete before Bakery is
 * opened. What a test books here stays for the tests after it.
 */
const [mill, bakery] = [await openTradingCompany(owner, 'Mill'), await openTradingCompany(owner, 'Bakery')];
const companyIds = [mill.companyId, bakery.companyId];
const year = { period_start: '2026-01-01', period_end: '2026-12-31' };

/** The last columns of a table's rows, by their labels: the sum, what was eliminated, and what is left. */
const ends = ({ rows }: ReportTable, count = 3) =>
  Object.fromEntries(rows.filter((row) => row.values.length > 0).map((row) => [row.label, row.values.slice(-count)]));

// The documents are chosen so that each one ends differently: a clean pair, a pair that differs by
// 0.50 and is paid, a pair without an expense, an invoice without a bill, a draft, and an invoice
// of the next year. Later figures depend on all of these amounts, so a changed one has to be
// carried through to the sums.
test('two companies that bill each other show only their business with others', async () => {
  const flour = await mill.sell(bakery, '2026-03-10', 1000, { tax_rate: 7 });
  // The bill is dated two days after the invoice and still pairs with it without a discrepancy.
  // Both carry 7% tax, so 1,070 is owed while the sale itself is 1,000.
  const flourBill = await bakery.buy(mill, '2026-03-12', 1000, 'Office Expenses', { tax_rate: 7 });
  await mill.sell('Harbour Hotel', '2026-03-15', 300);
  await bakery.sell('Guests', '2026-03-15', 2500);
  // The buyer rounds, and paid before the year's end.
  const rent = await bakery.sell(mill, '2026-05-01', 400.5);
  // The bill is 400 against an invoice of 400.50. Paying it in full leaves the invoice open in
  // Bakery's books, since the payment is entered in Mill's books alone.
  const rentBill = await mill.buy(bakery, '2026-05-01', 400, 'Rent');
  const pay = { payment_date: '2026-05-20', vendor_id: (await mill.get(`/api/bills/${rentBill}`)).body.vendor_id };
  await done(
    await mill.post('/api/bill-payments/batch', {
      ...pay,
      payment_account_id: mill.accounts['Business Checking'],
      allocations: [{ bill_id: rentBill, amount: 400 }],
    }),
  );
  // What lies in stock or is used for years is no expense yet.
  await mill.sell(bakery, '2026-06-01', 5000);
  // Booked to an asset account, so this pair has a debt to cancel but no expense to set against
  // Mill's revenue.
  await bakery.buy(mill, '2026-06-02', 5000, 'Furniture and Equipment');
  // Bakery never enters a bill for this one, so it has to turn up among the unmatched invoices and
  // stay in the consolidated revenue.
  const unmatched = await mill.sell(bakery, '2026-12-31', 77);
  // Neither the draft nor the invoice of 2027-01-01 may count in the run for 2026, whose last day
  // is 2026-12-31. If either did, the 9,277.50 of revenue checked below would be 90 higher.
  await mill.sell(bakery, '2026-04-01', 90, { status: 'draft' });
  await mill.sell(bakery, '2027-01-01', 90);

  const group = done(
    await owner.post('/api/consolidation-groups', {
      name: 'Bread',
      parent_company_id: mill.companyId,
      members: [{ company_id: bakery.companyId, ownership_pct: 60.5 }],
    }),
  );
  // The parent is listed as a member although the request doesn't name it, at 100 percent and
  // before the others.
  assert.deepEqual(
    group.members.map((member: any) => [member.company_name, Number(member.ownership_pct)]),
    [
      ['Mill', 100],
      ['Bakery', 60.5],
    ],
  );
  const run = done(await owner.post('/api/consolidation-runs', { group_id: group.id, ...year }));
  const path = `/api/consolidation-runs/${run.id}`;
  // The pair with the discrepancy is one of the three matched: flour, rent and equipment. The 77
  // is the unmatched invoice.
  assert.deepEqual(done(await owner.post(`${path}/scan-intercompany`)), {
    ...{ matched: 3, discrepancies: 1 },
    ...{ unmatched_a: 1, unmatched_b: 0 },
  });
  const detail: RunDetail = done(await owner.get(path));
  assert.equal(detail.status, 'scanned');
  // Pairs come with the latest first. The slice drops the equipment of June, whose ids weren't
  // kept, and leaves the rent of May and the flour of March.
  assert.deepEqual(
    detail.pairs.map((pair) => [pair.a_company_name, pair.a_source_id, pair.b_source_id, pair.is_discrepancy]).slice(1),
    [
      ['Bakery', rent, rentBill, true],
      ['Mill', flour, flourBill, false],
    ],
  );
  assert.deepEqual(
    detail.unmatched_a.map((invoice) => [invoice.id, invoice.to_company_name]),
    [[unmatched, 'Bakery']],
  );

  await expectRefusal(
    owner.post(`${path}/post`),
    400,
    'Cannot post a run with no elimination entries. Generate or add entries first.',
  );
  // Flour and rent each get an income and expense entry; the equipment is the one skipped, having
  // no expense. Flour and equipment each get a receivable and payable entry; the rent gets none,
  // because its bill is paid. That makes the four entries counted below.
  const generated = { pairs_processed: 3, pl_entries_created: 2, bs_entries_created: 2, skipped_for_missing_data: 1 };
  assert.deepEqual(done(await owner.post(`${path}/generate-eliminations`)), generated);
  const entries = async (): Promise<EliminationEntry[]> => done(await owner.get(`${path}/eliminations`));
  const [first, ...others] = await entries();
  // The entry reverses how each side booked the sale: Mill's revenue is debited and Bakery's
  // expense credited. It takes 1,000 and not the 1,070 on the documents.
  assert.deepEqual(
    first!.lines.map((line) => [line.company_name, line.account_name, Number(line.debit), Number(line.credit)]),
    [
      ['Mill', 'Sales Revenue', 1000, 0],
      ['Bakery', 'Office Expenses', 0, 1000],
    ],
    'The sales tax is business with the state',
  );
  await expectRefusal(
    owner.post(`${path}/post`),
    400,
    'Cannot post: 4 of 4 eliminations are unapproved. Approve every entry first.',
  );
  // Posting needs each entry approved, and approval goes entry by entry. The server records the
  // user of the session as the approver.
  for (const { id } of [first!, ...others]) {
    const approved = done(await owner.patch(`${path}/eliminations/${id}`, { is_approved: true }));
    assert.equal(approved.approved_by, owner.userId);
  }
  // Scanning and generating again leave what hasn't changed, and so what somebody has approved.
  done(await owner.post(`${path}/scan-intercompany`));
  // The counts are the same the second time although the entries are already there. That their
  // approvals survived shows further down, where the run posts without anyone approving again.
  assert.deepEqual(done(await owner.post(`${path}/generate-eliminations`)), generated);
  const change = async (fields: object) => done(await mill.put(`/api/invoices/${flour}`, fields));
  const { customer_id } = (await mill.get(`/api/invoices/${flour}`)).body;
  const { id: stranger_id } = done(await mill.post('/api/customers', { customerName: 'A stranger' }));
  // Each round changes one thing that the match rests on, namely amount, date or customer, and
  // expects posting to be refused. Putting the former value back makes the run fit again without a
  // new scan, so what counts is the present content of the invoice and not that it was saved in
  // between.
  for (const [changed, former] of [
    [{ items: [{ unit_price: 999 }] }, { items: [{ unit_price: 1000 }] }],
    [{ invoice_date: '2027-01-10' }, { invoice_date: '2026-03-10' }],
    [{ customer_id: stranger_id }, { customer_id }],
  ] as const) {
    await change(changed);
    await expectRefusal(owner.post(`${path}/post`), 400, /changed or paid since/);
    await change(former);
  }
  assert.equal(done(await owner.post(`${path}/post`)).status, 'posted');
  const isOutdated = async () => done(await owner.get(path)).is_outdated;
  assert.equal(await isOutdated(), false);
  // A posted run doesn't stop the invoice from being changed; the run reports itself as outdated
  // instead. The price is put back right after, because the reports below read the books as they
  // are now and expect 1,000.
  await change({ items: [{ unit_price: 999 }] });
  assert.equal(await isOutdated(), true);
  await change({ items: [{ unit_price: 1000 }] });
  await expectRefusal(owner.post(`${path}/scan-intercompany`), 400, 'Cannot scan a posted or locked run.');
  await expectRefusal(owner.post(`${path}/generate-eliminations`), 400, /posted or locked run/);
  await expectRefusal(owner.delete(path), 400, /Cannot delete a posted or locked run/);

  const eliminations = done(await owner.get(`${path}/eliminations-by-account`));
  // Half of the lines are Mill's, yet the list is empty when Mill is asked for alone: an
  // elimination between two companies has no place in a report that shows one of them.
  assert.deepEqual(done(await owner.get(`${path}/eliminations-by-account?companyIds=${mill.companyId}`)), []);
  const read = async (report: string, more: object) =>
    done(await owner.post(`/api/reports/consolidated/${report}`, { companyIds, ...more }));
  // The reports themselves come without eliminations. The table functions bring the two together,
  // which is why both are fetched here.
  const income = await read('income-statement', { startDate: '2026-01-01', endDate: '2026-12-31' });
  // Revenue is 1,000 + 300 + 2,500 + 400.50 + 5,000 + 77 = 9,277.50. Flour and rent take out
  // 1,400, the rent at the 400 of the bill and not the 400.50 of the invoice. What is left is 300
  // + 2,500 + 5,000 + 77 + 0.50 = 7,877.50.
  const figures = ends(consolidatedIncomeTable(income, eliminations));
  // What is left of the business between them: the equipment, an invoice without a bill, and half a dollar.
  assert.deepEqual(figures['Sales Revenue'], [9277.5, '(1,400.00)', 7877.5]);
  assert.deepEqual(figures['Office Expenses'], [1000, '(1,000.00)', 0]);
  assert.deepEqual(figures.Rent, [400, '(400.00)', 0]);
  assert.deepEqual(figures['Net Income'], [7807.5, '—', 7807.5], 'Eliminations take no profit away');

  const sheet = await read('balance-sheet', { asOfDate: '2026-12-31' });
  const balances = ends(consolidatedBalanceTable(sheet, eliminations));
  // Payables are 1,070 for the flour and 5,000 for the equipment. Both are owed within the group,
  // so nothing is left.
  assert.deepEqual(balances['Accounts Payable'], [6070, '(6,070.00)', 0]);
  // Receivables are the revenue of 9,277.50 plus 70 of tax. Less 6,070, there remain 300, 2,500
  // and 77, and the 400.50 of rent, which Bakery's books still show as open.
  assert.deepEqual(balances['Accounts Receivable'], [9347.5, '(6,070.00)', 3277.5], 'What is paid is not taken twice');
  assert.deepEqual(balances['Total Assets'], balances['Total Liabilities and Equity']);

  const trial = await read('trial-balance', { asOfDate: '2020-01-01' });
  // The date lies before all documents of this test, and the totals still agree once the
  // eliminations are added, because each elimination balances by itself. The count of 1 keeps just
  // the last column of each row.
  const totals = ends(combinedTrialBalanceTable(trial, eliminations), 1);
  assert.deepEqual(totals['Total Debits'], totals['Total Credits']);
  assert.equal(trial.asOfDate, '2020-01-01');

  // Unposting leads back to scanned, not to draft, and keeps the entries: of the four, one is
  // deleted and three remain.
  assert.equal(done(await owner.post(`${path}/unpost`)).status, 'scanned');
  await done(await owner.delete(`${path}/eliminations/${first!.id}`));
  assert.equal((await entries()).length, 3);

  // What is still unpaid is between them at the end of the next year, too. What it earned belongs to the last one.
  const period = { period_start: '2027-01-01', period_end: '2027-12-31' };
  const next = done(await owner.post('/api/consolidation-runs', { group_id: group.id, ...period }));
  const nextPath = `/api/consolidation-runs/${next.id}`;
  // Flour and equipment were never paid, so they are found again a year later. The rent was the
  // one discrepancy, and with its bill paid it is no longer a pair, which leaves 0 discrepancies.
  const found = { matched: 2, discrepancies: 0, unmatched_a: 1, unmatched_b: 0 };
  assert.deepEqual(done(await owner.post(`${nextPath}/scan-intercompany`)), found);
  // The documents are dated in 2026, so the run for 2027 cancels just their open balances. The
  // equipment isn't counted as skipped this time, since no income and expense entry is due for it.
  const balancesOnly = {
    pairs_processed: 2,
    pl_entries_created: 0,
    bs_entries_created: 2,
    skipped_for_missing_data: 0,
  };
  assert.deepEqual(done(await owner.post(`${nextPath}/generate-eliminations`)), balancesOnly);
  await readBalances(mill.companyId);
});

// Set in 2024, so that reports ending in that year hold none of the documents of 2026. One pair is
// credited in part and the other in full.
test('what one company credits the other is no business with others, either', async () => {
  for (const [charged, credited] of [
    [1000, 200],
    [300, 300],
  ] as const) {
    // The same credit is entered on both sides: Mill credits the invoice in one call, while Bakery
    // first records the vendor credit and then applies it to the bill. Without the second call the
    // bill would stay open in full.
    const invoice_id = await mill.sell(bakery, '2024-03-10', charged);
    const { customer_id } = done(await mill.get(`/api/invoices/${invoice_id}`));
    const credit = { credit_amount: credited, credit_date: '2024-04-01', reason: 'Damp flour' };
    done(await mill.post(`/api/customers/${customer_id}/credits`, { ...credit, invoice_id }));
    const bill_id = await bakery.buy(mill, '2024-03-10', charged, 'Office Expenses');
    const { vendor_id } = done(await bakery.get(`/api/bills/${bill_id}`));
    const { id } = done(await bakery.post('/api/vendor-credits', { ...credit, vendor_id, amount: credited }));
    const application = { bill_id, amount: credited, application_date: '2024-04-01' };
    done(await bakery.post(`/api/vendor-credits/${id}/apply`, application));
  }
  const members = [{ company_id: bakery.companyId }];
  const group = { name: 'With credits', parent_company_id: mill.companyId, members };
  const { id: group_id } = done(await owner.post('/api/consolidation-groups', group));
  const period = { period_start: '2024-01-01', period_end: '2024-12-31' };
  const path = `/api/consolidation-runs/${done(await owner.post('/api/consolidation-runs', { group_id, ...period })).id}`;
  done(await owner.post(`${path}/scan-intercompany`));
  // Both pairs get an income and expense entry. For the balances, 1,000 less 200 leaves 800 to
  // cancel, while 300 less 300 leaves nothing, hence one entry and not two.
  const generated = { pairs_processed: 2, pl_entries_created: 2, bs_entries_created: 1, skipped_for_missing_data: 0 };
  assert.deepEqual(done(await owner.post(`${path}/generate-eliminations`)), generated);
  for (const { id } of done(await owner.get(`${path}/eliminations`)))
    done(await owner.patch(`${path}/eliminations/${id}`, { is_approved: true }));
  const eliminations = done(await owner.get(`${path}/eliminations-by-account`));
  const read = async (report: string) => {
    const dates = { startDate: '2024-01-01', endDate: '2024-12-31', asOfDate: '2024-12-31' };
    return done(await owner.post(`/api/reports/consolidated/${report}`, { companyIds, ...dates }));
  };
  const left = {
    ...ends(consolidatedIncomeTable(await read('income-statement'), eliminations), 1),
    ...ends(consolidatedBalanceTable(await read('balance-sheet'), eliminations), 1),
  };
  // In 2024 the two companies dealt with nobody else, so every row has to come out at zero. A row
  // that doesn't is listed by its label when the test fails.
  assert.deepEqual(
    Object.entries(left).filter(([, [amount]]) => amount !== 0),
    [],
  );
});

// The group has its parent as the sole member, so nothing can be paired and the run holds what is
// entered by hand.
test('an elimination by hand balances, over accounts of the group', async () => {
  const group = done(
    await owner.post('/api/consolidation-groups', { name: 'By hand', parent_company_id: mill.companyId }),
  );
  const run = done(await owner.post('/api/consolidation-runs', { group_id: group.id, ...year }));
  const path = `/api/consolidation-runs/${run.id}/eliminations`;
  const line = (company: typeof mill, account: string, debit: number, credit: number) => {
    return { company_id: company.companyId, account_id: company.accounts[account], debit, credit };
  };
  // Together the lines credit Inventory with 20 and debit Cost of Goods Sold with 20, which takes
  // an unrealized profit out of both stock and earnings.
  const [debit, credit] = [line(mill, 'Inventory', 0, 20), line(mill, 'Cost of Goods Sold', 20, 0)];
  const save = (...lines: object[]) => owner.post(path, { description: '', entry_type: 'unrealized_profit', lines });
  await expectRefusal(save(debit), 400, 'An elimination needs at least 2 lines');
  // A cent of difference, 19.99 against 20, is enough for a refusal.
  await expectRefusal(save(debit, { ...credit, debit: 19.99 }), 400, /must be equal/);
  // These lines balance at 20, so what is refused is the company: Bakery isn't in this group.
  await expectRefusal(save(debit, line(bakery, 'Rent', 20, 0)), 400, /a company of the group/);
  const { id } = done(await save(debit, credit));
  // Generating leaves entries made by hand alone; the one saved above is still listed below.
  assert.equal(done(await owner.post(`/api/consolidation-runs/${run.id}/generate-eliminations`)).pairs_processed, 0);
  await expectRefusal(owner.patch(`${path}/${id}`, {}), 400, 'No fields to update.');
  done(await owner.patch(`${path}/${id}`, { is_approved: true }));
  // A new description doesn't withdraw the approval given just before.
  done(await owner.patch(`${path}/${id}`, { description: 'Flour in stock' }));
  const [entry] = done(await owner.get(path));
  assert.deepEqual(
    [entry.description, entry.is_approved, entry.approved_by_name],
    ['Flour in stock', true, owner.username],
  );

  // The profit that is taken out of the stock is taken out of the equity, too.
  const eliminations = done(await owner.get(`/api/consolidation-runs/${run.id}/eliminations-by-account`));
  const sheet = done(await owner.post('/api/reports/consolidated/balance-sheet', { companyIds: [mill.companyId] }));
  const balances = ends(consolidatedBalanceTable(sheet, eliminations));
  // Index 1 is the column of what was eliminated. The 20 of added cost lowers net income, and with
  // it equity, by as much as the stock, so both sides of the sheet stay equal.
  assert.equal(balances['Net Income']![1], '(20.00)');
  assert.deepEqual(balances['Total Assets'], balances['Total Liabilities and Equity']);
  // A deleted account takes the whole entry with it.
  await query('DELETE FROM elimination_entry_lines WHERE account_id = $1', [mill.accounts.Inventory]);
  // One of the two lines was deleted. The other may not stay behind, as an entry with one line
  // wouldn't balance.
  assert.deepEqual(done(await owner.get(path)), []);
});

// The owner's access to the third company is reduced in steps, first to a lesser role and then to
// no membership at all, to see what the group still shows at each.
test('groups are their owner’s, and tell nothing of companies that the owner has left', async () => {
  const third = await owner.createCompany('Third');
  const foreign = await stranger.createCompany('Foreign');
  const groups = '/api/consolidation-groups';
  const create = (more: object) => owner.post(groups, { name: 'Ours', parent_company_id: mill.companyId, ...more });
  await expectRefusal(create({ parent_company_id: foreign.companyId }), 403, 'You do not own that company');
  await expectRefusal(create({ members: [{ company_id: foreign.companyId }] }), 403, 'You do not own that company');
  const { id, members } = done(await create({}));
  const add = (company_id: number) => owner.post(`${groups}/${id}/members`, { company_id });
  await expectRefusal(add(foreign.companyId), 403, 'You do not own that company');
  const member = done(await add(third.companyId));
  const parent = `${groups}/${id}/members/${members[0].id}`;
  await expectRefusal(owner.delete(parent), 400, 'Cannot remove the parent entity. Delete the group instead.');
  // A null name keeps the old one, the number is taken over, and the string 'true' doesn't switch
  // fund accounting on: the flag has to be a real boolean.
  const renamed = { name: null, match_date_window_days: 3, fund_accounting_enabled: 'true' };
  const changed = done(await owner.put(`${groups}/${id}`, renamed));
  assert.deepEqual([changed.name, changed.match_date_window_days, changed.fund_accounting_enabled], ['Ours', 3, false]);

  const run = done(await owner.post('/api/consolidation-runs', { group_id: id, ...year }));
  // A stranger gets 404 and not 403, so the answer doesn't reveal that a group or run with this id
  // exists.
  await expectRefusal(stranger.get(`${groups}/${id}`), 404, 'Group not found');
  await expectRefusal(stranger.get(`/api/consolidation-runs?groupId=${id}`), 404, 'Group not found');
  await expectRefusal(stranger.post(`/api/consolidation-runs/${run.id}/post`), 404, 'Run not found');

  // Somebody who only clocks in there any more reads no books.
  await query('UPDATE company_users SET role_id = 6 WHERE company_id = $1', [third.companyId]);
  const accounts = `/api/consolidation/companies/${third.companyId}/accounts`;
  await expectRefusal(owner.get(accounts), 403, 'You do not own that company');
  await expectRefusal(owner.get(`/api/consolidation-runs/${run.id}`), 403, /no longer open to you/);
  const asked = { companyIds: [mill.companyId, third.companyId] };
  const report = owner.post('/api/reports/consolidated/trial-balance', asked);
  await expectRefusal(report, 403, 'Access denied to one or more companies');
  // With the membership gone, the company stays in the group but its name comes back as null. Its
  // owner can still remove it by the member's id, and the run, refused until then, opens again.
  await query('DELETE FROM company_users WHERE company_id = $1', [third.companyId]);
  const left = done(await owner.get(`${groups}/${id}`)).members.map((each: any) => each.company_name);
  assert.deepEqual(left, ['Mill', null]);
  done(await owner.delete(`${groups}/${id}/members/${member.id}`));
  assert.equal((await owner.get(`/api/consolidation-runs/${run.id}`)).status, 200);
});

test('a transfer is in both books or in neither', async () => {
  const transfer = {
    transfer_date: '2026-07-01',
    amount: 250,
    source_company_id: mill.companyId,
    source_cash_account_id: mill.accounts['Business Checking'],
    source_offset_account_id: mill.accounts['Prepaid Expenses'],
    dest_company_id: bakery.companyId,
    dest_cash_account_id: bakery.accounts['Business Checking'],
    dest_offset_account_id: bakery.accounts['Long-Term Loan'],
  };
  const send = (more: object = {}) => owner.post('/api/consolidation/transfers', { ...transfer, ...more });
  const both = async () => [await readBalances(mill.companyId), await readBalances(bakery.companyId)];
  // Balances of both companies before anything is sent. Each refused attempt has to leave them as
  // they are, and so does the void at the end.
  const before = await both();

  const foreignAccount = { dest_offset_account_id: mill.accounts['Long-Term Loan'] };
  assert.equal((await send(foreignAccount)).status, 400);
  // The lock is on the receiving company alone, so a transfer that booked the source first and
  // stopped there would show up in the comparison with the earlier balances. It is lifted again
  // for the transfer that has to succeed.
  await query("UPDATE companies SET lock_date = '2026-07-31' WHERE id = $1", [bakery.companyId]);
  assert.ok((await send()).status >= 400, 'The receiving side is locked');
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [bakery.companyId]);
  // With this role in one of the two companies the transfer is refused, although the user may
  // still post in the other. The role is put back before the next transfer.
  await query('UPDATE company_users SET role_id = 5 WHERE company_id = $1', [bakery.companyId]);
  await expectRefusal(send(), 403, 'You cannot post in both of these companies');
  await query('UPDATE company_users SET role_id = 1 WHERE company_id = $1', [bakery.companyId]);
  assert.deepEqual(await both(), before);

  const request_key = 'transfer of July';
  const saved = done(await send({ request_key }));
  // The same key returns the first result, ids included. Mill's checking account being down by 250
  // and not 500 shows that nothing was booked again.
  assert.deepEqual(done(await send({ request_key })), saved, 'Sent twice, booked once');
  const [ofMill, ofBakery] = await both();
  assert.equal(ofMill!['Business Checking'], (before[0]!['Business Checking'] ?? 0) - 250);
  assert.equal(ofBakery!['Long-Term Loan'], 250);

  // Neither side is changed alone.
  const half = `/api/transactions/${saved.dest_transaction_id}`;
  // Deleting one entry through the ordinary route would leave the other company's side standing.
  // Voiding the transfer takes back both.
  await expectRefusal(bakery.delete(half), 400, /belongs to intercompany transfer/);
  await expectRefusal(stranger.post(`/api/consolidation/transfers/${saved.id}/void`), 404, 'Transfer not found');
  done(await owner.post(`/api/consolidation/transfers/${saved.id}/void`));
  assert.deepEqual(await both(), before);
});

test('documents and entries keep the company that they are with', async () => {
  // The table name can't be passed as a query parameter, so it is put into the text; the callers
  // here pass fixed names.
  const partnerOf = async (table: string, id: number) =>
    (await query(`SELECT intercompany_partner_company_id AS partner FROM ${table} WHERE id = $1`, [id])).rows[0]
      .partner;
  const id = await mill.sell(bakery, '2026-08-01', 10);
  assert.equal(await partnerOf('invoices', id), bakery.companyId);
  // As older versions have left it.
  await query('UPDATE invoices SET intercompany_partner_company_id = NULL WHERE id = $1', [id]);
  // The section is looked up by its name and its SQL is run again over the invoice emptied above.
  // Renaming the section in the schema breaks this lookup.
  await query(schema.find((section) => section.name === 'partners of older documents')!.run as string);
  assert.equal(await partnerOf('invoices', id), bakery.companyId);
  const { id: customer_id } = done(await mill.post('/api/customers', { customerName: 'Nobody of ours' }));
  done(await mill.put(`/api/invoices/${id}`, { customer_id }));
  assert.equal(await partnerOf('invoices', id), null, 'Another customer, another partner');
  const link = (partner: number | null) =>
    mill.patch(`/api/customers/${customer_id}/intercompany-partner`, { intercompany_partner_company_id: partner });
  await expectRefusal(link(mill.companyId), 400, 'Partner cannot be the same company');
  assert.deepEqual(done(await link(bakery.companyId)), {
    id: customer_id,
    intercompany_partner_company_id: bakery.companyId,
  });
  // Linking a customer fills in the partner on invoices already written to it. Removing the link
  // doesn't work backwards: the invoice keeps its partner.
  assert.equal(await partnerOf('invoices', id), bakery.companyId, 'What was written before belongs to it, too');
  done(await link(null));
  assert.equal(await partnerOf('invoices', id), bakery.companyId, 'What it was written with, it keeps');

  const entry = {
    transaction_date: '2026-08-01',
    lines: [
      { account_id: mill.accounts.Rent, debit: 5 },
      { account_id: mill.accounts.Cash, credit: 5 },
    ],
  };
  const tagged = { ...entry, intercompanyPartnerCompanyId: bakery.companyId };
  const { id: entryId } = done(await mill.post('/api/transactions', tagged));
  // Leaving the field out of an update keeps the partner, while an explicit null clears it. A
  // client that means to remove the partner therefore has to send the null.
  done(await mill.put(`/api/transactions/${entryId}`, entry));
  assert.equal(await partnerOf('transactions', entryId), bakery.companyId, 'Who says nothing of it, keeps it');
  done(await mill.put(`/api/transactions/${entryId}`, { ...tagged, intercompanyPartnerCompanyId: null }));
  assert.equal(await partnerOf('transactions', entryId), null);

  const partners = done(await mill.get('/api/consolidation/eligible-partners')).map((each: any) => each.name);
  assert.ok(partners.includes('Bakery') && !partners.includes('Mill'));
});

// Needs no server: the report and the elimination are built by hand. The 20 credited comes off the
// balance of 50 and leaves 30 in the same row; an elimination that failed to find its account
// would not change that row.
test('an elimination finds the row of its account, under an older name of its type too', () => {
  const account = { accountName: 'Rent', accountNumber: null, accountType: 'Expenses', balances: { 1: 50 } };
  const elimination = { company_id: 1, account_id: 1, account_name: 'Rent', account_number: null };
  const amounts = { account_type: 'Expenses', debit_total: '0.00', credit_total: '20.00', net_amount: '-20.00' };
  const report = { companies: [{ id: 1, name: 'Mill' }], accounts: [account], totals: {}, asOfDate: '2026-12-31' };
  const { rows } = combinedTrialBalanceTable(report, [{ ...elimination, ...amounts }]);
  assert.deepEqual(
    rows.filter((row) => row.kind === 'account').map((row) => row.values),
    [[50, 30]],
  );
});

// Uses a new company, because the documents of the other tests would be part of the sums for Mill
// and Bakery.
test('the summary of clients is that of today, whatever is dated ahead', async () => {
  const client = await openTradingCompany(owner, 'Client');
  const today = todayLocal();
  for (const [day, amount] of [
    [today, 70],
    [addDays(today, 9), 900],
  ] as const) {
    await client.sell('Harbour Hotel', day, amount);
    await client.buy('Casco Bay Power', day, amount / 10, 'Rent');
  }
  const companyIds = [client.companyId];
  const { companies } = done(await owner.post('/api/reports/consolidated/client-summary', { companyIds }));
  const { receivables, payables, cash, income } = companies[0];
  // With the documents dated nine days ahead, receivables would be 970 and payables 97. Income is
  // 70 and not 63, so the rent isn't taken off it, and cash is 0 because nothing has been paid.
  assert.deepEqual([receivables, payables, cash, income], [70, 7, 0, 70]);
});

// The tables have no rows of their own, so the labels read here are the headings that joining
// adds, one for each company. If the bases agree, the joined table carries the basis; if they
// differ, its basis is null and each heading names its own.
test('on paper, companies side by side keep the basis of their books', () => {
  const table = (title: string, basis: ReportTable['basis']): ReportTable => {
    return { title, company: title, period: '', basis, filters: [], labelTitle: '', columns: [], rows: [] };
  };
  const labels = (...tables: ReportTable[]) => {
    const { basis, rows } = joinTables('Comparative P&L', tables);
    return [basis, ...rows.map((row) => row.label)];
  };
  assert.deepEqual(labels(table('Mill', 'cash'), table('Bakery', 'cash')), ['cash', 'Mill', 'Bakery']);
  assert.deepEqual(labels(table('Mill', 'cash'), table('Bakery', 'accrual')), [
    null,
    'Mill, cash basis',
    'Bakery, accrual basis',
  ]);
});

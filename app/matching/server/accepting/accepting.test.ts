/*
 * Drives the review of bank lines over HTTP and checks what becomes of the lines and of the
 * account balances. The tests share one server and one registered owner, and each opens a review
 * of its own with openReview, whose helpers name lines by their description. Within a test the
 * steps build on each other: balances add up from one assertion to the next, so a step that is
 * moved or added changes the figures after it. A few tests reach into the database for a state
 * that they don't bring about by requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { readBalances } from '../../../../tools/testing/books.ts';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const owner = await server.register();

test('accepting posts a line once, and the other side of a transfer is found', async () => {
  const { companyId, bring, assign, confirm, act, states } = await openReview(owner);
  await bring('Checking', [
    ['2027-01-04', 125, 'Shop takings'],
    ['2027-01-05', -40, 'Bus'],
    ['2027-01-06', -300, 'To savings'],
  ]);
  await bring('Savings', [['2027-01-08', 300, 'From checking']]);
  // The line has no account yet. The request itself still succeeds, and the refusal comes back
  // among the errors of its line.
  assert.deepEqual((await confirm('accept', ['Bus'])).body.errors[0].error, 'Choose an account for this line first');
  await assign('Shop takings', 'Sales');
  await assign('Bus', 'Travel');
  await assign('To savings', 'Savings');
  await assign('From checking', 'Checking');
  // Two requests race for the same two lines. Whichever gets a line first posts it, and the other
  // is told to refresh, so confirmed lines and refresh refusals add up to 2 in each answer,
  // however the race ends.
  const twice = await Promise.all([1, 2].map(() => confirm('accept', ['Shop takings', 'Bus'])));
  assert.deepEqual(
    twice.map(({ body }) => body.confirmed + body.errors.filter((each: any) => each.refresh).length),
    [2, 2],
  );
  // 125 - 40 = 85 in Checking. A line posted by both requests would show here as a doubled amount.
  assert.deepEqual(await readBalances(companyId), { Checking: 85, Sales: 125, Travel: 40 });
  const { body } = await confirm('accept', ['To savings']);
  // Posting the transfer starts a comparison with the lines that still wait, and that finds the
  // deposit in Savings two days later.
  assert.deepEqual([body.confirmed, body.detection.matchesFound], [1, 1]);
  // The line now waits in the stage matches_existing, where accepting is refused: it would post
  // the same 300 a second time.
  assert.equal((await confirm('accept', ['From checking'])).body.errors[0].refresh, true);
  assert.equal((await act('confirm-existing', 'From checking', { action: 'confirm' })).status, 200);
  // Confirming the match posts nothing: Checking goes from 85 to -215 and Savings to 300 through
  // the first line's entry alone.
  assert.deepEqual(await readBalances(companyId), { Checking: -215, Savings: 300, Sales: 125, Travel: 40 });

  // The entry belongs to the first line. The second one returns to review with it.
  await act('undo', 'To savings');
  assert.deepEqual(await states(), {
    'Shop takings': 'imported',
    Bus: 'imported',
    'To savings': 'needs_review',
    'From checking': 'needs_review',
  });
  assert.deepEqual(await readBalances(companyId), { Checking: 85, Sales: 125, Travel: 40 });
});

test('of many lines that are accepted at once each has its own outcome, both sides of a transfer included', async () => {
  // By date the lines fall into four portions: Shop takings with Unassigned, To savings alone, Bus
  // with Dividend, From checking alone. The two transfer lines stand alone because each is
  // assigned to a bank account that other lines of the request belong to.
  const { companyId, bring, assign, confirm, states } = await openReview(owner);
  await bring('Checking', [
    ['2027-01-04', 125, 'Shop takings'],
    ['2027-01-05', -40, 'Unassigned'],
    ['2027-01-06', -300, 'To savings'],
    ['2027-01-07', -9, 'Bus'],
  ]);
  // As much as the transfer, a day after it, and no part of it.
  await bring('Savings', [
    ['2027-01-07', 300, 'Dividend'],
    ['2027-01-08', 300, 'From checking'],
  ]);
  for (const line of ['Shop takings', 'Dividend']) await assign(line, 'Sales');
  await assign('To savings', 'Savings');
  await assign('From checking', 'Checking');
  await assign('Bus', 'Travel');
  // The order is shuffled on purpose of the case: the server sorts by date, so To savings is
  // posted before From checking although it is named after it.
  const lines = ['From checking', 'Bus', 'Dividend', 'To savings', 'Unassigned', 'Shop takings'];
  const { body } = await confirm('accept', lines);
  // Errors follow the order of the dates. Unassigned lacks an account, which doesn't stop Shop
  // takings in the same transaction; From checking was matched to the transfer just before its own
  // turn.
  assert.deepEqual([body.confirmed, body.errors.map((each: any) => each.error.split(' ')[0])], [4, ['Choose', 'This']]);
  assert.deepEqual(await states(), {
    'Shop takings': 'imported',
    Unassigned: 'needs_review',
    'To savings': 'imported',
    Bus: 'imported',
    Dividend: 'imported',
    'From checking': 'matches_existing',
  });
  // Checking is 125 - 300 - 9 = -184. Savings is 300 from the transfer and 300 from the dividend;
  // a posted From checking would make it 900.
  assert.deepEqual(await readBalances(companyId), { Checking: -184, Savings: 600, Sales: 425, Travel: 9 });
});

test('equal fees of one week are lines of their own, whichever of them are booked already', async () => {
  const { books, companyId, accounts, bring, assign, confirm, post, states } = await openReview(owner);
  // The day is put after a literal 0, so this works for days 1 to 9. A fee without an offset
  // account is staged for review instead of being posted on import.
  const fee = (day: number, offsetAccountId?: number) => ({
    date: `2027-01-0${day}`,
    description: `Fee ${day}`,
    amount: -2.5,
    offsetAccountId,
  });
  const imported = await books.post('/api/bank-import/import-transactions', {
    bankAccountId: accounts.Checking,
    transactions: [fee(4, accounts.Travel), fee(5, accounts.Travel), fee(6), fee(7), fee(8)],
  });
  assert.deepEqual([imported.body.imported, imported.body.staged], [2, 3]);
  // Fees 4 and 5 are in the books with the same amount, days away from the staged ones, and still
  // count as none of them.
  assert.equal((await post('detect-existing')).body.matchesFound, 0);
  for (const description of ['Fee 6', 'Fee 7', 'Fee 8']) {
    await assign(description, 'Travel');
    assert.equal((await confirm('accept', [description])).body.confirmed, 1);
  }
  // Five fees of 2.50 make 12.50, so none was swallowed by a match and none was posted twice.
  assert.deepEqual(await readBalances(companyId), { Checking: -12.5, Travel: 12.5 });

  // What was posted from the statement is found when another one brings it again.
  await bring('Checking', [
    ['2027-01-05', -2.5, 'Fee 5 again'],
    ['2027-01-09', -2.5, 'Fee 9'],
  ]);
  // Just one match: Fee 5 again has the day and amount of a booked fee, while Fee 9 has an equal
  // amount on a day without one.
  assert.equal((await post('detect-existing')).body.matchesFound, 1);
  assert.equal((await states())['Fee 5 again'], 'matches_existing');
});

test('what somebody has entered already is never posted again, and stays when the line is taken back', async () => {
  const { books, companyId, accounts, bring, assign, confirm, act, find, post, states } = await openReview(owner);
  // Writes an entry by hand that takes the amount out of Checking for Travel, and returns its id
  // for linking.
  const enter = async (transaction_date: string, amount: number, reference_number = '') => {
    const entries = [
      { account_id: accounts.Travel, debit: amount, credit: 0 },
      { account_id: accounts.Checking, debit: 0, credit: amount },
    ];
    const entry = { transaction_date, reference_number, description: 'By hand', entries };
    const entered = await books.post('/api/transactions', entry);
    assert.equal(entered.status, 201);
    return entered.body.id;
  };
  await bring('Checking', [
    ['2027-03-04', -4.5, 'Coffee'],
    ['2027-03-05', -4.5, 'Another coffee'],
    ['2027-03-20', -900, 'CHECK 1042'],
    ['2027-03-21', -900, 'CHECK 1043'],
  ]);
  for (const line of ['Coffee', 'Another coffee', 'CHECK 1042', 'CHECK 1043']) await assign(line, 'Travel');
  await enter('2027-03-04', 4.5);
  // More than four months before the bank's line, but with the check number as its reference.
  // CHECK 1043 has the same amount and must not be taken for it.
  await enter('2026-11-02', 900, '1042');
  const all = await confirm('accept', ['Coffee', 'Another coffee', 'CHECK 1042', 'CHECK 1043']);
  // One entry answers for one line at most: the coffee entered by hand stops Coffee, and Another
  // coffee of the next day is posted.
  assert.deepEqual([all.body.confirmed, all.body.errors.length], [2, 2]);
  assert.deepEqual(await states(), {
    Coffee: 'matches_existing',
    'Another coffee': 'imported',
    'CHECK 1042': 'matches_existing',
    'CHECK 1043': 'imported',
  });
  // By hand 4.50 + 900, and from the two accepted lines another 4.50 + 900, which makes 1809.
  assert.deepEqual(await readBalances(companyId), { Checking: -1809, Travel: 1809 });

  // An entry that is written for the line instead of the one that was found goes with the line.
  await act('link-journal', 'CHECK 1042', { transaction_id: await enter('2027-03-20', 900) });
  // owns_entry decides what undoing does: an entry that the line owns is taken out of the books
  // with it.
  assert.equal((await find('CHECK 1042')).owns_entry, true);
  await act('undo', 'CHECK 1042');

  // The check is the entry; the coffee isn't, and is not taken for it again.
  await act('confirm-existing', 'CHECK 1042', { action: 'confirm' });
  // Here the entry was there before the line was confirmed, so undoing only lets go of it.
  assert.equal((await find('CHECK 1042')).owns_entry, false);
  await act('undo', 'CHECK 1042');
  await act('confirm-existing', 'Coffee', { action: 'reject' });
  assert.equal((await post('detect-existing')).body.matchesFound, 0);
  // After the rejection there is no match left to confirm, so the page is told to refresh.
  assert.equal((await act('confirm-existing', 'Coffee', { action: 'confirm' })).body.refresh, true);
  assert.equal((await confirm('accept', ['Coffee'])).body.confirmed, 1);
  // The coffee adds 4.50 to 1809. The check entered in November is still counted, while the 900
  // that was linked to the line is gone since the first undo.
  assert.deepEqual(await readBalances(companyId), { Checking: -1813.5, Travel: 1813.5 });
});

test('a locked day keeps its lines in review, and nothing is posted by batch that may be there twice', async () => {
  const { books, companyId, accounts, bring, assign, confirm, act, states } = await openReview(owner);
  await bring('Checking', [
    ['2027-01-31', -1, 'Locked'],
    ['2027-02-01', -2, 'Open'],
    ['2027-02-02', -3, 'Twice'],
  ]);
  for (const line of ['Locked', 'Open', 'Twice']) await assign(line, 'Rent');
  // The lock date is the day of the first line, which shows that the lock includes its own day.
  await query("UPDATE companies SET lock_date = '2027-01-31' WHERE id = $1", [companyId]);
  // Sets the stage directly and without naming a company, so the description has to stay unique
  // among the tests on this server.
  await query("UPDATE pending_transactions SET match_stage = 'duplicate' WHERE source_description = 'Twice'");
  // This answer is used again further down, where its first error supplies the id of the locked
  // line.
  const { body } = await confirm('accept', ['Locked', 'Open', 'Twice']);
  assert.equal(body.confirmed, 1);
  assert.deepEqual(
    body.errors.map(({ locked, duplicate }: any) => [locked, duplicate]),
    [
      [true, undefined],
      [undefined, true],
    ],
  );
  // When every line of a request is refused for a lock, acceptLines throws a 403 for the whole
  // request. In the batch above one line passed, so the lock was reported with its line.
  const refused = await confirm('accept', ['Locked']);
  assert.deepEqual([refused.status, /lock date/.test(refused.body.error)], [403, true]);
  assert.equal((await confirm('accept', ['Twice'])).body.errors[0].duplicate, true);
  // The consent counts because the line is sent alone; among several lines it would be dropped.
  assert.equal((await confirm('accept', ['Twice'], { accept_duplicate: true })).body.confirmed, 1);

  await confirm('ignore', ['Locked']);
  await act('undo', 'Locked');
  const seed = (await books.get(`/api/transaction-matching/journal-seed/${body.errors[0].id}`)).body;
  // Money that left the bank, -1, becomes a credit of 1 on the bank's side: the sign turns into
  // the side, and the amount is positive.
  assert.deepEqual([seed.bank_side, seed.amount, seed.bank_account_id], ['credit', 1, accounts.Checking]);
  assert.deepEqual(await states(), { Locked: 'needs_review', Open: 'imported', Twice: 'imported' });
});

test('whether a closed year is opened again is asked before anything is posted', async () => {
  const { books, bring, assign, find, states } = await openReview(owner);
  await bring('Checking', [
    ['2027-01-05', -5, 'This year'],
    ['2025-12-30', -7, 'Closed year'],
  ]);
  await assign('This year', 'Rent');
  await assign('Closed year', 'Rent');
  // An entry in 2025 gives that year something to close. The account ids are borrowed from the
  // line that was just assigned.
  const entries = [
    { account_id: (await find('Closed year')).assigned_account_id, debit: 9, credit: 0 },
    { account_id: (await find('Closed year')).bank_account_id, debit: 0, credit: 9 },
  ];
  await books.post('/api/transactions', { transaction_date: '2025-06-01', entries });
  await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' });
  // The line of the open year is named first. Without sorting by date it would be posted before
  // the question about 2025 came up.
  const body = {
    action: 'accept',
    pending_transaction_ids: [(await find('This year')).id, (await find('Closed year')).id],
  };
  // The query carries the closed years that the user agrees to open again; an empty value agrees
  // to none.
  const accept = (agreed: string) => books.post(`/api/transaction-matching/confirm?agreed=${agreed}`, body);
  const asked = await accept('');
  // The question ends the whole request with a 409, because no line had been accepted when it came
  // up. Later it would only have kept its own line back.
  assert.deepEqual([asked.status, asked.body.closedYears?.length], [409, 1]);
  assert.deepEqual(await states(), { 'This year': 'needs_review', 'Closed year': 'needs_review' });
  const agreed = await accept('2025-12-31');
  assert.deepEqual([agreed.body.confirmed, agreed.body.reopenedYears.length], [2, 1]);
});

test('a line pays invoices or bills through their own payments, and gives them back', async () => {
  const { books, companyId, accounts, bring, assign, confirm, act, post, find } = await openReview(owner);
  const party = async (kind: string, name: string) =>
    (await books.post(`/api/${kind}s`, { [`${kind}_name`]: name })).body.id as number;
  const [customer_id, vendor_id, other] = [
    await party('customer', 'Harbour Cafe'),
    await party('vendor', 'Paper Mill'),
    await party('vendor', 'Ink Works'),
  ];
  const invoice = async (unit_price: number) => {
    const items = [{ description: 'Beans', quantity: 1, unit_price }];
    return (await books.post('/api/invoices', { customer_id, invoice_date: '2027-02-01', status: 'sent', items })).body
      .id;
  };
  const bill = async (vendor: number, unit_price: number) => {
    const items = [{ description: 'Paper', unit_price, account_id: accounts.Travel }];
    return (await books.post('/api/bills', { vendor_id: vendor, bill_date: '2027-02-01', items })).body.id;
  };
  const invoices = [await invoice(100), await invoice(50)];
  const bills = [await bill(vendor_id, 70), await bill(other, 30)];
  await bring('Checking', [
    ['2027-02-10', 120, 'Deposit'],
    ['2027-02-11', -80, 'Paper and a fee'],
    ['2027-02-12', -40, 'Two vendors'],
  ]);
  // Taken after the invoices and bills are entered, so that undoing the payments can be compared
  // with exactly this state.
  const before = await readBalances(companyId);
  const link = async (kind: string, description: string, allocations: object[]) =>
    post(`link-${kind}`, { pending_transaction_id: (await find(description)).id, allocations });

  const short = [{ invoice_id: invoices[0], amount: 100 }];
  // A deposit has to be used up by its invoices: 100 of 120 is refused, 100 + 20 passes.
  assert.equal((await link('invoices', 'Deposit', short)).body.error, 'Deposit must be fully allocated');
  assert.equal((await link('invoices', 'Deposit', [...short, { invoice_id: invoices[1], amount: 20 }])).status, 200);
  // The bill is for 70, so 80 is too much. A charge may leave a rest, though: of 80, 60 pay the
  // bill and 20 go to the account assigned next, Rent.
  assert.equal((await link('bills', 'Paper and a fee', [{ bill_id: bills[0], amount: 80 }])).status, 400);
  assert.equal((await link('bills', 'Paper and a fee', [{ bill_id: bills[0], amount: 60 }])).status, 200);
  await assign('Paper and a fee', 'Rent');
  // With the 60 from the other charge, these 10 settle the first bill of 70, and 30 settle the
  // second in full.
  const two = bills.map((bill_id, index) => ({ bill_id, amount: [10, 30][index] }));
  assert.equal((await link('bills', 'Two vendors', two)).status, 200);
  assert.equal((await find('Deposit')).linked_amount, '120.00');

  const lines = ['Deposit', 'Paper and a fee', 'Two vendors'];
  assert.deepEqual((await confirm('accept', lines)).body.errors, []);
  await checkReceivables(companyId);
  assert.deepEqual(await readPayables(companyId), {});
  const { Checking, Rent } = await readBalances(companyId);
  // 120 - 80 - 40 leaves nothing in Checking, and the fallback covers a balance that is not
  // listed. Rent holds the 20 that no bill took.
  assert.deepEqual([Checking ?? 0, Rent], [0, 20]);

  for (const line of lines) assert.equal((await act('undo', line)).status, 200);
  await checkReceivables(companyId);
  assert.deepEqual(await readPayables(companyId), { 'Ink Works': 30, 'Paper Mill': 70 });
  assert.deepEqual(await readBalances(companyId), before);
  // Many charges at once: each bill is proposed for the one charge that pays it in full.
  await bring('Checking', [
    ['2027-02-13', -30, 'ACH INK WORKS'],
    ['2027-02-13', -30, 'Something else'],
  ]);
  const [ink] = (await books.get(`/api/transaction-matching/bill-suggestions/${(await find('ACH INK WORKS')).id}`))
    .body;
  assert.deepEqual([ink.vendor_name, ink.balance_due, ink.confidence], ['Ink Works', '30.00', 0.95]);
  const { matches } = (await post('bulk-bill-preview')).body;
  // Both new charges are for 30, the amount of the open bill, but only one has the vendor's name
  // in its description.
  assert.deepEqual(
    matches.map((match: any) => [match.source_description, match.source_amount, match.vendor_name]),
    [['ACH INK WORKS', '30.00', 'Ink Works']],
  );
  const { linked_ids, errors } = (await post('bulk-bill-apply', { matches })).body;
  assert.deepEqual([linked_ids.length, errors], [1, []]);
  await confirm('accept', ['ACH INK WORKS']);
  assert.deepEqual(await readPayables(companyId), { 'Paper Mill': 70 });
  await act('undo', 'ACH INK WORKS');

  // The links are still there, and what they pay is looked at again.
  await books.post(`/api/bill-payments/batch`, {
    vendor_id,
    payment_date: '2027-02-20',
    payment_account_id: accounts.Savings,
    allocations: [{ bill_id: bills[0], amount: 65 }],
  });
  // 65 of the first bill's 70 are paid by now, so the 10 that this line still allots to it no
  // longer fit.
  assert.match((await confirm('accept', ['Two vendors'])).body.errors[0].error, /has only 5.00 left/);
  assert.equal((await find('ACH INK WORKS')).link_type, 'bill');
  assert.equal((await books.delete(`/api/bills/${bills[1]}`)).status, 200);
  // Undoing kept the link, but deleting the bill takes it away from the line.
  assert.equal((await find('ACH INK WORKS')).link_type, null);
});

test('a line says when the books lack it again, and can come back into review', async () => {
  const { books, companyId, bring, find, assign, confirm, act, states } = await openReview(owner);
  const lines = ['Kept', 'Deleted', 'Voided'];
  await bring(
    'Checking',
    lines.map((line, index) => ['2027-02-10', -10 - index, line]),
  );
  for (const line of lines) await assign(line, 'Rent');
  await confirm('accept', lines);
  await books.delete(`/api/transactions/${(await find('Deleted')).imported_transaction_id}`);
  await books.post(`/api/transactions/${(await find('Voided')).imported_transaction_id}/void`);
  const isLost = async (line: string) => (await find(line)).has_lost_entry;
  // Deleting and voiding both count as losing the entry, though neither request touches the bank
  // line itself.
  assert.deepEqual(await Promise.all(lines.map(isLost)), [false, true, true]);
  for (const line of lines.slice(1)) assert.equal((await act('undo', line)).status, 200);
  assert.deepEqual(await states(), { Kept: 'imported', Deleted: 'needs_review', Voided: 'needs_review' });
  // Undoing works without an entry to take back, and only the 10 of the kept line remains.
  assert.deepEqual(await readBalances(companyId), { Checking: -10, Rent: 10 });
});

// From a booking to the agent's check, with the two commission accounts after each step.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';
import { shortCommissionMemo } from '../common/payouts.ts';
import { agentShare, commissionOn } from '../common/shares.ts';

/**
 * One owner serves the tests of this file, and each test opens a company of its own, so the
 * balances of one test never reach another.
 */
const owner = await (await startTestServer()).register();

/**
 * Sets up a company with a bank account, an agent who is also a vendor, and a supplier, and
 * returns short calls bound to them. The agent gets no percent here, so the figures below start
 * from the usual 80.
 */
async function openAgency(name: string) {
  const books = await owner.createCompany(name);
  // Fails the test at once when a request is refused, with the answer in the message. Requests
  // that are meant to fail go through `books` directly instead.
  const send = async (path: string, body: object, method: 'post' | 'patch' = 'post') => {
    const answer = await books[method](path, body);
    assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  const get = async (path: string) => (await books.get(path)).body;
  const { id: bank } = await send('/api/accounts', { accountName: 'Agency Bank', accountType: 'Bank' });
  const ann = await send('/api/sales-reps', { name: 'Ann Advisor', initials: 'AA' });
  const vendor = (await send(`/api/sales-reps/${ann.id}/create-vendor`, {})).vendor.id;
  const { supplier_value_id: cruises } = await send('/api/travel/suppliers', { name: 'Blue Cruises' });
  // The given fields are spread last, so a test can replace a default and can also take it away
  // with null, as the undated trip does with period and supplier.
  const book = (fields: object) =>
    send('/api/travel/bookings', {
      ...{ supplier_value_id: cruises, sales_rep_id: ann.id, commission_period: '2027-05-01' },
      ...fields,
    });
  // The amount is what the supplier really paid, which may differ from the commission that was
  // booked.
  const receive = (id: number, amount_received: number, received_date = '2027-05-20') =>
    send(`/api/travel/bookings/${id}/receive-commission`, { deposit_account_id: bank, received_date, amount_received });
  // Asks the preview which bookings can be paid at this moment and pays just those, so the order
  // of `receive` and `pay` decides what a run contains. The raw answer is returned unchecked,
  // because some callers expect a refusal. Fields given by the caller win, even over
  // `booking_ids`.
  const pay = async (fields: object = {}) => {
    const { bookings } = await get(`/api/travel/payouts/preview?sales_rep_id=${ann.id}`);
    return books.post('/api/travel/payouts', {
      ...{ sales_rep_id: ann.id, payment_date: '2027-06-05', bank_account_id: bank },
      ...{ booking_ids: bookings.map((booking: { id: number }) => booking.id), ...fields },
    });
  };
  /** Due from suppliers, owed to agents, earned, and agents' part of it. */
  const commissions = async () => {
    const balances = await readBalances(books.companyId);
    const names = ['Commissions Receivable', 'Commissions Payable', 'Commission Income', 'Agent Commissions Expense'];
    // The four figures of all later comparisons stand in this order, each positive on the usual
    // side of its account. An account without a balance counts as 0.
    return names.map((each) => balances[each] ?? 0);
  };
  return { books, send, get, bank, vendor, ann, cruises, book, receive, pay, commissions };
}

test('shares are worked out in whole cents', () => {
  // Amounts are cents, and halves go up: 15 percent of 26290 is 3943.5 and gives 3944, and 84550
  // gives 12683 from 12682.5. The percent may be text, as in the second case.
  assert.deepEqual(
    [commissionOn(26290, 15), commissionOn(84550, '15.00'), commissionOn(123456, 12)],
    [3944, 12683, 14815],
  );
  // Half of 3 cents is 1.5 and becomes 2. Without a percent the agent gets 80, and 80 percent of
  // 14815 is exactly 11852.
  assert.deepEqual([agentShare(3, 50), agentShare(14815, null)], [2, 11852]);
  // Start and end of the period come first, and the third value counts when both are null. If that
  // is no date either, the memo has no month at all.
  const memos = [
    ['2026-06', '2026-06', null, 'Commission June 2026'],
    ['2026-06-01', '2026-07-31', null, 'Commission Jun–Jul 2026'],
    ['2026-12', '2027-01', null, 'Commission Dec 2026 – Jan 2027'],
    [null, null, '2026-06-15', 'Commission June 2026'],
    [null, null, 'soon', 'Commission'],
  ] as const;
  for (const [start, end, paid, memo] of memos) assert.equal(shortCommissionMemo(start, end, paid), memo);
});

test('a commission is followed to the agent, who gets a check that is voided and written again', async () => {
  const { books, send, get, ann, vendor, bank, cruises, book, receive, pay, commissions } = await openAgency('Away');
  // The booking below names no commission, so it is worked out from this rate: 10 percent of
  // 10,000 is 1000, and 80 percent of that is the agent's 800.
  await send('/api/travel/supplier-commission-rates', { supplier_value_id: cruises, default_commission_percent: 10 });
  const booked = await book({ guest_name: 'Smith, Eve', gross_trip_cost: 10_000, travel_start: '2027-05-10' });
  assert.deepEqual(booked.computed, { commission: '1000.00', agent_share: '800.00' });
  assert.deepEqual(await commissions(), [1000, 800, 1000, 800]);

  // The share follows the money received: 80 percent of 960 is 768. Nothing stays receivable for
  // the missing 40, and income falls to 960.
  await receive(booked.id, 960);
  assert.deepEqual(await commissions(), [0, 768, 960, 768], 'The supplier pays 40 less, and the agent gets less');
  await send(`/api/travel/bookings/${booked.id}/reverse-receipt`, {});
  assert.deepEqual(await commissions(), [1000, 800, 1000, 800], 'Reversing brings the old figures back');
  await receive(booked.id, 960);

  // The commission has been received but not paid out, so the flag still reaches it: 75 percent of
  // 960 is 720 instead of 768.
  await send(
    `/api/sales-reps/${ann.id}`,
    { default_commission_percent: 75, apply_pct_to_unpaid_bookings: true },
    'patch',
  );
  assert.deepEqual(await commissions(), [0, 720, 960, 720], 'A new percent reaches the books');

  const bonus = [{ description: 'Bonus', amount: 50 }];
  const check = { payment_method: 'Check', reference_number: '1001', adjustments: bonus };
  // The total the caller saw is compared with the current one. 818 is the old share of 768 plus
  // the bonus of 50, while the booking now gives 720 + 50 = 770, so the run is refused and nothing
  // is paid.
  await expectRefusal(pay({ ...check, total_payout: 818 }), 409, /total is now \$770\.00/);
  const first = await pay({ ...check, total_payout: 770 });
  assert.deepEqual([first.status, first.body.total_payout, first.body.booking_count], [201, '770.00', 1]);
  // The run clears the 720 owed. The expense stays at 720, as the bonus of 50 is not posted to the
  // agents' commission expense.
  assert.deepEqual(await commissions(), [0, 0, 960, 720]);
  const paidTo = async () =>
    (await get('/api/1099/summary?taxYear=2027')).vendors.find((each: any) => each.id === vendor)?.total_paid;
  assert.equal(Number(await paidTo()), 770, 'The contractor’s total has it');
  // The booking is named by hand, because the preview no longer offers it and `pay` would send an
  // empty list.
  await expectRefusal(pay({ booking_ids: [booked.id] }), 409, /can't be paid any more/);

  const stub = await readPdf(
    Buffer.from(
      await (await fetch(...pdfOf(books, `/api/travel/payouts/${first.body.run_id}/stub.pdf`))).arrayBuffer(),
    ),
  );
  for (const text of ['Smith, Eve', 'Blue Cruises', '$720.00', 'Bonus', '$770.00'])
    assert.ok(stub[0]!.includes(text), text);

  const voided = await send(`/api/travel/payouts/${first.body.run_id}/void`, {});
  // The three lines fit a check of 770 against 720 owed and 50 of bonus. Once they are gone the
  // 720 is owed again, and the booking can go into another run.
  assert.deepEqual([voided.je_lines_deleted, voided.bookings_returned_to_eligible], [3, 1]);
  assert.deepEqual(await commissions(), [0, 720, 960, 720]);
  await expectRefusal(books.post(`/api/travel/payouts/${first.body.run_id}/void`), 400, 'Already voided');
  const { nextNumber } = await get(`/api/checks/next-number?bankAccountId=${bank}`);
  assert.equal(nextNumber, '1002', 'The number of a voided check stays used');
  const second = await pay({ ...check, reference_number: '1002' });
  assert.equal(second.status, 201);
  assert.deepEqual(await commissions(), [0, 0, 960, 720]);
  // Still 770 and not 1540: the voided check has dropped out of the contractor's total, and the
  // second one has taken its place.
  assert.equal(Number(await paidTo()), 770);
  const history = await get('/api/travel/payouts');
  // The later run is listed first. The voided one keeps its total but counts no bookings, since
  // its booking now belongs to the second run.
  assert.deepEqual(
    history.map((run: any) => [run.status, run.booking_count, run.total_payout]),
    [
      ['paid', 1, '770.00'],
      ['voided', 0, '770.00'],
    ],
  );
});

/**
 * Gives the two arguments of `fetch`, which is used here because the PDF must arrive as bytes. The
 * company goes in a header beside the token.
 */
const pdfOf = (books: { token: string; companyId: number }, path: string): [string, RequestInit] => [
  `${serverUrl}${path}`,
  { headers: { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) } },
];
const serverUrl = (await startTestServer()).url;

test('deleted bookings leave what has moved, and nothing on the accounts of the commissions', async () => {
  const { books, get, book, receive, pay, commissions } = await openAgency('Gone');
  const ids: number[] = [];
  for (const commission_amount of [100, 200, 300]) ids.push((await book({ commission_amount })).id);
  // The three bookings end in the three states a deletion can meet: never paid by the supplier,
  // received but still owed to the agent, and paid out.
  const [open, received, paid] = ids as [number, number, number];
  await receive(paid, 310);
  // Must come before the next receipt, or the run would take that booking too. It holds 80 percent
  // of 310, which is 248, less the fee of 8: 240.
  const run = await pay({ adjustments: [{ description: 'Fee', amount: -8 }] });
  await receive(received, 200);
  // Receivable is the open 100. Owed are 80 + 160 = 240, earned are 100 + 200 + 310 = 610, and the
  // agent's part is 80 + 160 + 248 = 488.
  assert.deepEqual(await commissions(), [100, 240, 610, 488]);

  for (const id of ids) assert.equal((await books.delete(`/api/travel/bookings/${id}`)).status, 200);
  // Income keeps the 200 and 310 that suppliers paid, and expense the 248 that was settled with
  // the agent. The open 100 and both unpaid shares, 80 and 160, are gone.
  assert.deepEqual(await commissions(), [0, 0, 510, 248], 'What came and went was earned and spent');
  const detail = await get(`/api/travel/payouts/${run.body.run_id}`);
  // The payout outlives its booking, with its amount unchanged, because the money has left the
  // bank.
  assert.deepEqual([detail.total_payout, detail.bookings.length], ['240.00', 0]);
  // Deposits without an owner are no longer tied to a booking. There are two, one for each
  // commission that was received.
  const { rows } = await query<{ id: number }>(
    `SELECT id FROM transactions WHERE company_id = $1 AND transaction_type = 'Deposit' AND owner_type IS NULL`,
    [books.companyId],
  );
  assert.equal(rows.length, 2, 'Payments of suppliers are plain entries now');
  await expectRefusal(books.delete(`/api/travel/bookings/${open}`), 404, 'Booking not found');
});

test('what is locked, settled or reconciled keeps its amounts, and the booking says so', async () => {
  const { books, send, get, ann, book, receive, pay, commissions } = await openAgency('Locked');
  const { id } = await book({ commission_amount: 500, booking_reference: 'B-1' });
  const path = `/api/travel/bookings/${id}`;
  const change = (fields: object) => books.patch(path, fields);
  const lock = (lock_date: string | null) => books.put('/api/settings/lock-date', { lock_date });
  assert.equal((await lock('2027-05-31')).status, 200);

  // The change itself is accepted, but the entry of May is locked. The warning therefore names
  // what the books still hold, 500 and 400, and not the new 600 and 480.
  const late = await change({ commission_amount: 600 });
  assert.match(
    late.body.gl_drift_warning,
    /commission of \$500\.00 and an agent share of \$400\.00.*locked up to 2027-05-31/,
  );
  assert.equal((await get('/api/travel/bookings?q=b-')).at(0).books_differ, true);
  // Voiding, deleting and adding would each have to touch entries in the locked month, so these
  // are refused outright rather than saved with a warning. The new booking has no commission
  // period, and its travel date of 2 May puts it under the lock.
  await expectRefusal(change({ status: 'void' }), 403, /lock date/);
  await expectRefusal(books.delete(path), 403, /lock date/);
  await expectRefusal(
    books.post('/api/travel/bookings', { sales_rep_id: ann.id, commission_amount: 5, travel_start: '2027-05-02' }),
    403,
    /lock date/,
  );
  assert.deepEqual(await commissions(), [500, 400, 500, 400]);

  // Received after the lock date, so it can be posted. The journal had 500 receivable where the
  // booking says 600, and the account still ends at 0 rather than below it.
  await receive(id, 600, '2027-06-02');
  assert.deepEqual(await commissions(), [0, 480, 600, 480], 'Money clears what the journal holds');
  const settled = await change({ commission_amount: 650 });
  assert.match(settled.body.gl_drift_warning, /commission of \$600\.00.*locked up to/);
  await lock(null);
  // With the lock gone, even a change of notes brings the share up to date: 80 percent of 650 is
  // 520. The commission stays at the 600 received, so the warning remains with another reason.
  assert.match(
    (await change({ notes: 'x' })).body.gl_drift_warning,
    /\$600\.00 and an agent share of \$520\.00.*supplier has paid/,
  );

  // Marking as paid is refused with 400 whatever the booking's state, while voiding is a conflict,
  // 409, that ends once the receipt is reversed.
  for (const [status, error] of [
    ['paid', 'Only a payout run marks a booking as paid.'],
    ['void', /Reverse the receipt first/],
  ] as const)
    await expectRefusal(change({ status }), status === 'paid' ? 400 : 409, error);
  const run = (await pay()).body;
  // Steps are undone in reverse order: first the payout, then the receipt.
  await expectRefusal(books.post(`${path}/reverse-receipt`), 409, /Void the payout run first/);
  // 90 percent of 650 would be 585, but the agent has already had 520. Notes and percent are
  // saved, and the books keep the amount paid.
  const paid = (await change({ notes: 'Sent a card', agent_commission_percent: 90 })).body;
  assert.deepEqual([paid.booking.notes, paid.booking.status], ['Sent a card', 'paid']);
  assert.match(paid.gl_drift_warning, /agent share of \$520\.00.*the agent has been paid already/);
  assert.deepEqual(await commissions(), [0, 0, 600, 520]);
  // Sets the credit line of the payout, the one on the bank account, as reconciled directly in the
  // table. The refusal below then names that account.
  await query(
    'UPDATE transaction_entries SET is_reconciled = 2 WHERE transaction_id = (SELECT transaction_id FROM commission_payout_runs WHERE id = $1) AND credit > 0',
    [run.run_id],
  );
  await expectRefusal(
    books.post(`/api/travel/payouts/${run.run_id}/void`),
    409,
    /Cannot void this payout run — .*Agency Bank/,
  );

  // A void booking has no entry at all, so the four figures are the same as before it was made.
  // Setting it back to booked posts it anew and adds 40 and 32.
  const other = await book({ commission_amount: 40 });
  assert.equal(
    (await send(`/api/travel/bookings/${other.id}`, { status: 'void' }, 'patch')).booking.transaction_id,
    null,
  );
  assert.deepEqual(await commissions(), [0, 0, 600, 520]);
  const { booking } = await send(`/api/travel/bookings/${other.id}`, { status: 'booked' }, 'patch');
  assert.deepEqual(await commissions(), [40, 32, 640, 552]);
  const form = { request_key: 'an-edit-whose-answer-is-lost', updated_at: booking.updated_at, notes: 'Sent twice' };
  const first = await send(`/api/travel/bookings/${other.id}`, form, 'patch');
  // Sending the same form with the same key again gives the first answer back, although its
  // `updated_at` was read before either request.
  assert.deepEqual(await send(`/api/travel/bookings/${other.id}`, form, 'patch'), first);
});

test('a closed year opens again for a new percent, and not for a new reference', async () => {
  const { send, books, ann, book, commissions } = await openAgency('Closed');
  const { id } = await book({ commission_amount: 100, commission_period: '2025-05-01' });
  assert.equal((await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' })).status, 200);
  // Closing the year empties income and expense, while what is due and owed stays. A new reference
  // changes no amount, so the year remains closed.
  const closed = [100, 80];
  assert.deepEqual(await commissions(), [...closed, 0, 0]);
  const renamed = await send(`/api/travel/bookings/${id}`, { booking_reference: 'B-2' }, 'patch');
  assert.deepEqual([renamed.reopenedYears, await commissions()], [[], [...closed, 0, 0]]);
  const percent = { default_commission_percent: 90, apply_pct_to_unpaid_bookings: true };
  const { reopenedYears, bookings_updated } = await send(`/api/sales-reps/${ann.id}`, percent, 'patch');
  // The share rises from 80 to 90, which changes the expense of the closed year. That year is
  // opened again, so income and expense show their figures once more.
  assert.deepEqual([reopenedYears.length, bookings_updated, await commissions()], [1, 1, [100, 90, 100, 90]]);
  await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' });
  await book({ commission_amount: 10 });
  const late = await send(`/api/sales-reps/${ann.id}`, { ...percent, default_commission_percent: 50 }, 'patch');
  // Both bookings take the 50 percent, but the one of 2025 is locked and keeps its 90 in the
  // books. The other goes from 9 to 5, which makes 90 + 5 = 95.
  assert.deepEqual([late.bookings_updated, late.bookings_differing, await commissions()], [2, 1, [110, 95, 110, 95]]);
});

test('lists, summaries and reports agree on months, shares and void trips', async () => {
  const { books, send, get, ann, cruises, book, receive } = await openAgency('Lists');
  const dimension = (await get('/api/travel/bootstrap')).supplier_dimension_id;
  const category = await send(`/api/tracking-dimensions/${dimension}/values`, { name: 'Cruise lines' });
  await send(`/api/tracking-dimensions/${dimension}/values/${cruises}`, { parent_id: category.id }, 'patch');
  // Travel month and commission month differ on purpose, so the checks below show which of the two
  // a list or report goes by.
  const may = await book({
    ...{ guest_name: 'Able', booking_reference: 'XAB-1', travel_start: '2027-05-31', commission_period: '2027-07-01' },
    ...{ commission_amount: 1000, agent_commission_percent: 90, gross_trip_cost: 9000 },
  });
  // The other spelling of the guest finds the same customer, whose summary below counts both
  // trips.
  await book({ guest_name: 'ABLE', travel_start: '2027-06-01', commission_amount: 100 });
  const undated = await book({
    commission_amount: 0.03,
    agent_commission_percent: 85,
    commission_period: null,
    supplier_value_id: null,
  });
  await send(`/api/travel/bookings/${undated.id}`, { status: 'void' }, 'patch');
  await receive(may.id, 1000, '2027-07-02');

  const ids = async (search: string) => (await get(`/api/travel/bookings?${search}`)).map((each: any) => each.id);
  assert.deepEqual(await ids('travel_from=2027-05&travel_to=2027-05'), [may.id]);
  assert.deepEqual(await ids('period_start=2027-07'), [may.id]);
  // Several states are separated by commas, and the space after a comma does no harm.
  assert.deepEqual(await ids('status=void, paid'), [undated.id]);
  assert.equal((await ids('q=ab')).length, 2);
  await expectRefusal(books.get('/api/travel/bookings?travel_from=May'), 400, 'Months are written as 2026-05');

  const preview = (months: string) =>
    get(`/api/travel/payouts/preview?sales_rep_id=${ann.id}&period_start=${months}&period_end=${months}`);
  // Payouts go by the month of travel: the trip of 31 May is found although its commission belongs
  // to July. A month given as the end becomes its last day.
  assert.deepEqual(
    [(await preview('2027-05')).base_payout, (await preview('2027-05')).period_end],
    ['900.00', '2027-05-31'],
  );
  const july = await preview('2027-07');
  // July has nothing to pay, but the count over all dates tells that one booking is waiting
  // elsewhere.
  assert.deepEqual([july.booking_count, july.total_eligible_for_rep_all_dates], [0, 1]);

  const [guest] = await get('/api/customers');
  const summary = await get(`/api/travel/customer-summary/${guest.id}`);
  // Shares are 900 + 80 = 980 of the 1100 earned, which leaves 100 + 20 = 120 to the agency.
  assert.deepEqual(
    [summary.booking_count, summary.agent_share_total, summary.meridale_keep_total],
    [2, '980.00', '120.00'],
  );

  const statement = await get('/api/travel/reports/agent-statement');
  // Base is the share at 80 percent, and bonus is what a higher percent adds. Every figure is
  // rounded by itself, so the last row does not add up: 0.03 gives 0.024 as base, 0.0015 as bonus
  // and 0.0255 in total.
  assert.deepEqual(
    statement.map((row: any) => [row.base_payable, row.bonus_payable, row.total_payable]),
    [
      ['800.00', '100.00', '900.00'],
      ['80.00', '0.00', '80.00'],
      ['0.02', '0.00', '0.03'],
    ],
  );
  assert.deepEqual(await get('/api/travel/reports/agent-statement?drawn=true&from=2027-05&to=2027-05'), [
    {
      ...{ agent: 'Ann Advisor', owed: '900.00', void_trips: 0 },
      trips: [['2027-05-31', 'Able', 'Blue Cruises', '800.00', '100.00', '900.00']],
    },
  ]);
  const suppliers = await get('/api/travel/reports/by-supplier');
  // Suppliers are grouped under their parent value, and a trip without one falls under Other. The
  // void trip still counts among bookings and commission, with its own column to tell it apart.
  assert.deepEqual(
    suppliers.map((row: any) => [row.parent_name, row.supplier_name, row.bookings, row.void_bookings, row.commission]),
    [
      ['Cruise lines', 'Blue Cruises', 2, 0, '1100.00'],
      ['Other', null, 1, 1, '0.03'],
    ],
  );
  const [agent] = await get('/api/travel/reports/by-agent?from=2027-05&to=2027-05');
  assert.deepEqual([agent.agent_name, agent.agent_owed, agent.gross_sales], ['Ann Advisor', '900.00', '9000.00']);
  const { transactions } = await get(`/api/travel/bookings/${may.id}/diagnose`);
  // The commission has a line on each of the four accounts. The deposit needs just two, as the
  // supplier paid exactly what was due.
  assert.deepEqual(
    transactions.map((entry: any) => [entry.transaction_type, entry.sales_rep_id, entry.entries.length]),
    [
      ['Commission', ann.id, 4],
      ['Deposit', ann.id, 2],
    ],
  );
});

test('suppliers are values of a dimension that only their own routes create', async () => {
  const books = await owner.createCompany('Suppliers');
  const dimensions = async () => (await books.get('/api/tracking-dimensions')).body.dimensions.length;
  const before = await dimensions();
  // Reading must not create the dimension. The first supplier added does that, and the second
  // request finds it again whatever the case of the letters.
  await books.get('/api/travel/customer-summary/1');
  assert.equal(await dimensions(), before);
  const added = await books.post('/api/travel/suppliers', { name: 'Sun Tours' });
  const again = await books.post('/api/travel/suppliers', { name: 'SUN TOURS' });
  assert.deepEqual(
    [added.status, again.status, again.body.supplier_value_id],
    [201, 200, added.body.supplier_value_id],
  );
  assert.equal(await dimensions(), before + 1);
  // A class may share its name with a supplier, and the list then shows that name once.
  assert.ok((await books.post('/api/classes', { name: 'sun tours' })).body.id);
  const listed = (await books.get('/api/travel/suppliers')).body;
  assert.deepEqual(
    listed.map((each: any) => each.name),
    ['Sun Tours'],
  );
  const rate = (fields: object) => books.post('/api/travel/supplier-commission-rates', fields);
  await expectRefusal(rate({}), 400, 'supplier_value_id is required');
  await rate({ supplier_value_id: added.body.supplier_value_id, default_commission_percent: 12 });
  // Leaving the percent out clears it, and the supplier keeps its single row.
  await rate({ supplier_value_id: added.body.supplier_value_id });
  const rates = (await books.get('/api/travel/supplier-commission-rates')).body;
  assert.deepEqual(
    rates.map((each: any) => each.default_commission_percent),
    [null],
  );

  const old = (await books.post('/api/classes', { name: 'Old Tours' })).body.id;
  // An existing class is offered as a supplier too. It can be booked with, but it can't be given a
  // rate.
  const { supplier_value_id } = (await books.get('/api/travel/suppliers')).body.find((each: any) => each.is_class);
  await expectRefusal(rate({ supplier_value_id }), 400, 'supplier_value_id is not a supplier of this company');
  const trip = { supplier_value_id, commission_amount: 10, travel_start: '2027-01-01' };
  const { id, transaction_id: entry } = (await books.post('/api/travel/bookings', trip)).body.booking;
  const tagsOfLines = async () => {
    // DISTINCT folds lines with equal tags into one row, so a single row in the answer proves that
    // all lines of the entry agree.
    const { rows } = await query(
      `SELECT DISTINCT transaction_id, class_id, value_id FROM transaction_entries line
         JOIN tracking_assignments tag ON tag.entity_type = 'transaction' AND tag.entity_id = transaction_id
       WHERE line.company_id = $1`,
      [books.companyId],
    );
    return rows;
  };
  const asClass = { transaction_id: entry, class_id: old, value_id: supplier_value_id };
  assert.deepEqual(await tagsOfLines(), [asClass], 'Reports by class have the commission');
  const other = added.body.supplier_value_id;
  await books.patch(`/api/travel/bookings/${id}`, { supplier_value_id: other });
  // The new supplier is no class, so the lines lose theirs, and the entry keeps its id with the
  // new value as its only tag.
  assert.deepEqual(await tagsOfLines(), [{ transaction_id: entry, class_id: null, value_id: other }]);
});

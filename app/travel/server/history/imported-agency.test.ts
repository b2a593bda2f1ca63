// An agency brings two years from its old program, says who sold what, and has bookings made of the commissions.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import type { BookingCluster } from '../../common/history.ts';
import { percentOf } from './proposals.ts';
import { resolveSalesRepName } from './rep-merge.ts';

/**
 * Server, company and token are made once at load and shared by the helpers below.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Harbor Travel');
const get = async (path: string) => (await books.get(path)).body;
/**
 * Fails on any status from 300 up and names the path, so a broken step shows where it happened.
 * Expected refusals must therefore go through books.post or books.delete directly.
 */
const send = async (path: string, body: object) => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
  return answer.body;
};
/**
 * The form is sent with plain fetch. No Content-Type is set, because fetch has to add the
 * multipart boundary itself.
 */
const upload = async (path: string, text: string) => {
  const form = new FormData();
  form.append('file', new Blob([text]), 'history.csv');
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  const answer = await fetch(`${server.url}${path}`, { method: 'POST', headers, body: form });
  const body = (await answer.json()) as any;
  assert.equal(answer.status, 200, JSON.stringify(body));
  return body;
};

/**
 * Amounts by account name: debits are positive, credits negative, and the lines of an entry sum to
 * zero.
 */
type Lines = Record<string, number>;
/**
 * One entry of the old program. The supplier is exported in the Class column, and rep appears only
 * in the export that has a Rep column.
 */
interface Old {
  head: [type: string, date: string, num: string, name: string];
  supplier?: string;
  rep?: string;
  lines: Lines;
}

/**
 * A commission with its share, balanced in two pairs: 1000 and -1000, then 800 and -800.
 */
const earned = (commission: number, share: number): Lines => ({
  ...{ 'Commissions Receivable': commission, 'Commission Income': -commission },
  ...{ 'Agent Commissions Expense': share, 'Commissions Payable': -share },
});
const old: Old[] = [
  {
    head: ['Journal', '03/10/2025', 'T1', 'Smith, Eve'],
    supplier: 'Cruises:Blue Line',
    rep: 'AL',
    lines: earned(1000, 800),
  },
  {
    head: ['Journal', '04/12/2025', 'T2', 'Jones, Finn'],
    supplier: 'Cruises:Blue Line',
    rep: 'AL',
    lines: earned(500, 400),
  },
  // One payment of the supplier for both trips, and a check that covers the first share alone.
  {
    head: ['Deposit', '09/02/2025', '', ''],
    supplier: 'Cruises:Blue Line',
    lines: { 'Agency Bank': 1500, 'Commissions Receivable': -1500 },
  },
  { head: ['Check', '09/30/2025', '501', 'Ann Lee'], lines: { 'Commissions Payable': 800, 'Agency Bank': -800 } },
  {
    head: ['Journal', '06/01/2026', 'T3', 'Smith, Eve'],
    supplier: 'Sun Tours',
    rep: 'Bob Moss',
    lines: earned(300, 240),
  },
  {
    ...{ head: ['Invoice', '06/20/2026', '77', 'Park, Min'], supplier: 'Sun Tours', rep: 'AL' },
    lines: { 'Accounts Receivable': 5000, 'Commission Income': -400, 'Trips of Clients': -4600 },
  },
];
/**
 * Writes one row for each account line, with the head repeated. A positive amount fills Debit and
 * a negative one Credit, and the other cell stays blank. Cells are quoted because names such as
 * "Smith, Eve" contain a comma.
 */
const exported = (withRep: boolean) =>
  [
    `Type,Date,Num,Name,Class,Account,Debit,Credit${withRep ? ',Rep' : ''}`,
    ...old.flatMap(({ head, supplier = '', rep = '', lines }) =>
      Object.entries(lines).map(([account, amount]) =>
        [...head, supplier, account, Math.max(amount, 0) || '', Math.max(-amount, 0) || '', ...(withRep ? [rep] : [])]
          .map((cell) => `"${cell}"`)
          .join(','),
      ),
    ),
  ].join('\n');

test('a rep is known by initials, then by the whole name, and a percent fits its column', () => {
  const reps = [
    { name: 'Jd', initials: null },
    { name: 'Joan Dee', initials: 'JD' },
    { name: 'Joanna', initials: null },
  ];
  // Here 'jd' fits both the name Jd and the initials of Joan Dee, and the initials win. Case and
  // outer spaces don't matter, but the beginning of a name, such as 'Jo', finds nobody.
  const found = ['jd', ' joanna ', 'Jo', ''].map((written) => resolveSalesRepName(reps, written)?.name);
  assert.deepEqual(found, ['Joan Dee', 'Joanna', undefined, undefined]);
  // Commission and share are in cents. No percent comes of a zero commission, of an unknown share,
  // or of 1200.00 on 100.00, which would be 1200 percent. 333.33 of 1000.00 is 33.333 and is
  // rounded to 33.33.
  const shares: [number, number | null, string | null][] = [
    [0, 50, null],
    [100_00, 1200_00, null],
    [1000_00, 333_33, '33.33'],
    [100_00, null, null],
  ];
  for (const [commission, share, percent] of shares) assert.equal(percentOf({ commission, share }), percent);
});

test('two years become bookings, are taken back, and become the same bookings again', async () => {
  await get('/api/qb-import/sales-rep-merge/status');
  for (const [accountName, accountType] of [
    ['Agency Bank', 'Bank'],
    ['Trips of Clients', 'Expense'],
  ])
    await send('/api/accounts', { accountName, accountType });
  for (const customerName of ['Smith, Eve', 'Jones, Finn', 'Park, Min']) await send('/api/customers', { customerName });
  const ann = await send('/api/sales-reps', { name: 'Ann Lee', initials: 'AL' });
  await send(`/api/sales-reps/${ann.id}/create-vendor`, {});
  // The first import has no Rep column, so the agents have to come from the second export of the
  // same entries.
  const { fileId } = await upload('/api/qb-import/parse-transactions', exported(false));
  const run = await send('/api/qb-import/execute-phase3', { fileId });
  assert.deepEqual([run.imported, run.skipped], [6, 0]);
  await send('/api/qb-import/synthesize-bills-invoices', {});

  const { plan, without_rep } = await upload('/api/qb-import/sales-rep-merge/preview', exported(true));
  // These two are the deposit and the check, whose Rep cell is empty.
  assert.equal(without_rep, 2);
  // Each total is the sum of an entry's debits, such as 1000 and 800 for the first. Bob Moss
  // matches an entry but has no id yet, because no such rep exists at this point.
  assert.deepEqual(
    plan.map((row: any) => [row.rep, row.match, row.candidate_transaction_ids.length, row.sales_rep_id, row.total]),
    [
      ['AL', 'exact', 1, ann.id, '1800.00'],
      ['AL', 'exact', 1, ann.id, '900.00'],
      ['Bob Moss', 'exact', 1, null, '540.00'],
      ['AL', 'exact', 1, ann.id, '5000.00'],
    ],
  );
  const bob = await send('/api/sales-reps', { name: 'Bob Moss' });
  const entries = plan.map((row: any) => ({
    transaction_id: row.candidate_transaction_ids[0],
    sales_rep_id: row.sales_rep_id ?? bob.id,
  }));
  const merge = '/api/qb-import/sales-rep-merge/commit';
  await expectRefusal(books.post(merge, { entries: [] }), 400, 'entries[] is required');
  // The fifth pair names a rep that was never created. It is skipped and doesn't stop the other
  // four.
  const merged = await send(merge, { entries: [...entries, { transaction_id: 1, sales_rep_id: 999 }] });
  assert.deepEqual([merged.updated, merged.unchanged, merged.skipped], [4, 0, 1]);
  assert.equal((await send(merge, { entries })).unchanged, 4);
  const coverage = await get('/api/qb-import/sales-rep-merge/status');
  // The deposit and the check move commission accounts too, so they count in the total although
  // they have no rep.
  assert.deepEqual([coverage.commission_total, coverage.commission_tagged], [6, 4]);

  const preview = async (): Promise<BookingCluster[]> =>
    (await get('/api/qb-import/booking-synthesis/preview?window_days=60')).clusters;
  const tell = (clusters: BookingCluster[]) =>
    clusters.map((each) => [
      ...[each.customer_name, each.supplier_name, each.commission_amount, each.agent_commission_percent, each.status],
    ]);
  const clusters = await preview();
  // The deposit of 1500 covers 1000 and then 500 of Blue Line, so both trips are received. The
  // check of 800 uses itself up on Ann's oldest share, which leaves the 400 for Jones open. Sun
  // Tours has paid nothing, and the invoice says nothing of a share, hence the null percent.
  assert.deepEqual(tell(clusters), [
    ['Smith, Eve', 'Blue Line', '1000.00', '80.00', 'paid'],
    ['Jones, Finn', 'Blue Line', '500.00', '80.00', 'commission_received'],
    ['Smith, Eve', 'Sun Tours', '300.00', '80.00', 'booked'],
    ['Park, Min', 'Sun Tours', '400.00', null, 'booked'],
  ]);
  const before = await readBalances(books.companyId);
  const commit = '/api/qb-import/booking-synthesis/commit';
  const made = await send(commit, { clusters });
  assert.deepEqual([made.created, made.skipped], [4, 0]);
  assert.deepEqual(await preview(), [], 'Nothing is proposed twice');
  assert.equal((await send(commit, { clusters })).created, 0, 'An entry earns one booking');

  const gross = '/api/travel/backfill-gross-from-invoices';
  const shown = await send(gross, { preview: true });
  // Only the trip of Park, Min was posted by an invoice; the other three come from journals.
  assert.deepEqual(
    [shown.bookings.map((each: any) => [each.guest_name, each.invoice_number, each.gross]), shown.without_invoice],
    [[['Park, Min', '77', '5000.00']], 3],
  );
  assert.equal((await send(gross, { preview: false })).updated, 1);
  // The second run finds no booking without a cost that has an invoice, so it changes nothing.
  assert.equal((await send(gross, { preview: false })).updated, 0);

  const revert = `/api/qb-import/booking-synthesis/revert/${made.batch_id}`;
  assert.deepEqual(await send(revert, {}), { success: true, reverted: 4, kept: 0 });
  assert.equal((await send(revert, {})).reverted, 0);
  // Compared by what tell picks out, not as whole clusters.
  assert.deepEqual(tell(await preview()), tell(clusters));
  const again = await send(commit, { clusters: await preview() });
  assert.equal(again.created, 4);
  assert.deepEqual(await readBalances(books.companyId), before, 'Bookings of the history post nothing');

  const offered = await get(`/api/travel/payouts/preview?sales_rep_id=${ann.id}`);
  // The share of 400.00 is 80 percent of 500.00. Ann's first trip is paid already, and the one of
  // Park, Min has no percent.
  assert.deepEqual(
    offered.bookings.map((each: any) => [each.guest_name, each.agent_owed]),
    [['Jones, Finn', '400.00']],
    'Only shares that are still open are offered',
  );

  // What is left over there is settled here, and both accounts end at nothing.
  const [bank] = (await get('/api/travel/deposit-accounts')).filter((each: any) => each.account_name === 'Agency Bank');
  const open = (await get('/api/travel/bookings?status=booked')) as any[];
  // The name is enough here: the other trip of Smith, Eve is paid, so it isn't among the booked
  // ones.
  const ofGuest = (name: string) => open.find((each) => each.guest_name === name).id;
  const received = { deposit_account_id: bank.id, received_date: '2026-12-01', amount_received: 300 };
  await send(`/api/travel/bookings/${ofGuest('Smith, Eve')}/receive-commission`, received);
  const onInvoice = `/api/travel/bookings/${ofGuest('Park, Min')}/receive-commission`;
  // The invoice debited Accounts Receivable, so Commissions Receivable holds nothing for this
  // booking.
  await expectRefusal(books.post(onInvoice, received), 409, /such as on an invoice/);
  // Ann gets the 400 still open, and Bob the 240 for the trip received just now.
  for (const rep of [ann.id, bob.id]) {
    const { bookings } = await get(`/api/travel/payouts/preview?sales_rep_id=${rep}`);
    const booking_ids = bookings.map((each: any) => each.id);
    await send('/api/travel/payouts', {
      ...{ sales_rep_id: rep, payment_date: '2026-12-05', bank_account_id: bank.id, booking_ids },
    });
  }
  const after = await readBalances(books.companyId);
  // Receivable: 1000 + 500 + 300 earned, less 1500 and 300 received. Payable: 800 + 400 + 240
  // owed, less 800, 400 and 240 paid.
  assert.deepEqual([after['Commissions Receivable'], after['Commissions Payable']], [undefined, undefined]);

  const kept = await send(`/api/qb-import/booking-synthesis/revert/${again.batch_id}`, {});
  // The two kept ones have money recorded here: Jones, Finn a payout, and the later trip of Smith,
  // Eve a receipt and a payout.
  assert.deepEqual([kept.reverted, kept.kept], [2, 2]);
  const [batch] = await get('/api/qb-import/booking-synthesis/batches');
  assert.deepEqual([batch.status, batch.active_booking_count], ['completed', 2], 'What was kept can still be reverted');
  const undo = `/api/qb-import-batches/${run.batchId}`;
  await expectRefusal(books.delete(undo), 409, /Commissions of 2 bookings made of this import/);
  // The payouts have to go first, since a receipt can't be reversed while its booking belongs to a
  // payout run.
  for (const { id } of await get('/api/travel/payouts')) await send(`/api/travel/payouts/${id}/void`, {});
  // Both kept bookings are back at commission_received, but only the one received here has a
  // booked_commission; the other was settled by the old deposit and has no receipt to reverse.
  const [last] = (await get('/api/travel/bookings?status=commission_received')).filter(
    (each: any) => each.booked_commission,
  );
  await send(`/api/travel/bookings/${last.id}/reverse-receipt`, {});
  // The same request was refused above. It passes now that no payout or receipt recorded here
  // depends on the import.
  assert.equal((await books.delete(undo)).status, 200);
  const { rows } = await query('SELECT count(*)::integer AS left FROM travel_bookings WHERE company_id = $1', [
    books.companyId,
  ]);
  assert.deepEqual(rows, [{ left: 0 }], 'Bookings go with the history that they were made of');
});

/*
 * Sends vendor transfers through the HTTP routes of a test server, whose bank cloud is under the
 * tests' control. A test prepares a company of its own, plans the cloud's next answers where it
 * needs a failure, and then compares the responses, what the vendor is still owed and what reached
 * the cloud. Server, cloud and user are shared, so transfers and calls add up from test to test:
 * later tests compare with a count taken beforehand, while the first one expects exactly one
 * transfer and so has to run first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { setLockDate } from '../../../ledger/server/year-end/period-lock.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
const owner = await server.register();

/**
 * Counts on over all tests, so each new form has a key of its own. Spreading an existing form
 * keeps its key, which is how a repeated sending is played.
 */
let keys = 0;

/** Books with a linked bank account, and a vendor who is owed 100.00 on each of two bills. */
async function prepare() {
  const books = await owner.createCompany();
  const accounts = (await books.get('/api/accounts')).body;
  const checking = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  const expense = accounts.find((each: any) => each.account_type === 'Expense').id;
  // The company's id makes the bank account different for each set of books.
  const mapping = { localAccountId: checking, tellerAccountId: `acc_${books.companyId}`, connectionId: 7 };
  cloud.connections = [{ id: 7, accounts: [{ id: mapping.tellerAccountId }] }];
  const source_id = (await books.post('/api/bank-sync/mappings', mapping)).body.id;
  const vendor = (await books.post('/api/vendors', { vendorName: 'Oak', zellePhone: '(555) 123-4567' })).body;
  const vendor_id = vendor.vendorId ?? vendor.id;
  const bills: number[] = [];
  for (const bill_number of ['A', 'B']) {
    const items = [{ description: 'Wood', quantity: 1, unit_price: 100, account_id: expense }];
    const bill = await books.post('/api/bills', { vendor_id, bill_number, bill_date: '2026-12-04', items });
    bills.push(bill.body.id);
  }
  // The amount is used for the payment and for its one allocation, so nothing is left unapplied.
  const form = (billId: number, amount = 100) => ({
    vendor_id,
    source_id,
    payment_date: '2026-12-05',
    amount,
    allocations: [{ bill_id: billId, amount }],
    request_key: `transfer-${keys++}`,
  });
  return { books, vendor_id, bills, form, send: (body: object) => books.post('/api/bank-transfers', body) };
}

/**
 * Oak may be missing from the payables, which counts as nothing owed.
 */
const owed = async (books: CompanySession) => (await readPayables(books.companyId)).Oak ?? 0;

test('a transfer pays its bill once, and one that comes back leaves it open again', async () => {
  const { books, vendor_id, bills, form, send } = await prepare();
  const asked = form(bills[0]!);
  const sent = await send(asked);
  // Two bills of 100 make 200; the pending transfer is booked at once, so 100 is left.
  assert.deepEqual([sent.status, sent.body.status, await owed(books)], [201, 'pending', 100]);
  // The answer was lost: the form sends again, and then with another amount.
  assert.equal((await send(asked)).body.id, sent.body.id);
  // Changed notes are enough: the content no longer matches the digest stored under this key.
  assert.equal((await send({ ...asked, notes: 'more' })).status, 409);
  assert.equal(cloud.transfers.size, 1);

  const [transfer] = (await books.get(`/api/bank-transfers?vendor_id=${vendor_id}`)).body;
  assert.deepEqual([transfer.vendor_name, transfer.bill_number, transfer.amount], ['Oak', 'A', '100.00']);
  const check = async () => (await books.post(`/api/bank-transfers/${transfer.id}/check-status`, {})).body;
  // A 503 while the status is read must not become an error for the user; the check still answers
  // 'pending'.
  cloud.planned.push({ path: '/transfer/', status: 503 });
  assert.deepEqual(await check(), { id: transfer.id, status: 'pending' });

  // The lock date lies after the payment date of 2026-12-05, so the reversal can't take the
  // payment's own date.
  await transaction((client) => setLockDate(client, books.companyId, owner.userId, '2026-12-31'));
  const remote = cloud.transfers.get(transfer.teller_transfer_id)!;
  Object.assign(remote, { status: 'returned', status_detail: 'R03', failure_reason: 'No account' });
  assert.partialDeepStrictEqual(await check(), { status: 'returned', status_detail: 'R03' });
  // Both bills are open again, and the next line makes sure that the payment isn't left over as
  // unapplied money of the vendor.
  assert.deepEqual([await owed(books), (await books.get(`/api/bills/${bills[0]}`)).body.status], [200, 'unpaid']);
  assert.deepEqual((await books.get(`/api/vendors/${vendor_id}/unapplied-payments`)).body, []);
  const calls = cloud.calls.length;
  assert.equal((await check()).status, 'returned');
  // 'returned' is final, so the second check answers from the row without a call.
  assert.equal(cloud.calls.length, calls);
  const { rows } = await query<{ failure_reason: string; date: string }>(
    `SELECT failure_reason, entry.transaction_date AS date FROM bank_transfers
       JOIN transactions entry ON entry.id = reversal_transaction_id WHERE bank_transfers.id = $1`,
    [transfer.id],
  );
  assert.equal(rows[0]!.failure_reason, 'No account');
  // Dates written year first compare as text in calendar order.
  assert.ok(rows[0]!.date > '2026-12-31', 'The reversal lies after the lock date');
});

test('an unclear outcome books nothing, and another transfer needs a word', async () => {
  const { books, bills, form, send } = await prepare();
  const asked = form(bills[0]!);
  // 502 is not among the plain refusals, so send can't rule out that the money left.
  cloud.planned.push({ path: '/transfer', status: 502 });
  const calls = cloud.calls.length;
  assert.equal((await send(asked)).body.transferUnclear, true);
  assert.equal((await send(asked)).body.transferUnclear, true);
  // The count must not move over both sendings: the second is answered from the stored row and
  // never reaches the cloud.
  assert.deepEqual([cloud.calls.length, await owed(books)], [calls, 200]);
  const again = form(bills[0]!);
  // A new key but the same bill, so refuseOthers finds the unclear transfer. A form for the other
  // bill isn't held up.
  assert.equal((await send(again)).body.openTransfer, true);
  assert.equal((await send(form(bills[1]!))).status, 201);
  // The key of the refused form is still free, because the refusal came in hold, before a row was
  // inserted.
  assert.equal((await send({ ...again, despite_open_transfers: true })).status, 201);
  assert.equal(await owed(books), 0);
});

test('a transfer that has arrived is booked, though the server stopped right after sending it', async () => {
  const { books, bills, form, send } = await prepare();
  cloud.planned.push({ path: '/transfer', status: 502 });
  await send(form(bills[0]!));
  // Puts the row in the state of a server that stopped after keeping the outcome and before
  // booking: completed, with the bank's id, but not booked.
  const { rows } = await query<{ id: number }>(
    "UPDATE bank_transfers SET status = 'completed', teller_transfer_id = 'tr_1' WHERE company_id = $1 RETURNING id",
    [books.companyId],
  );
  const check = () => books.post(`/api/bank-transfers/${rows[0]!.id}/check-status`, {});
  assert.deepEqual([(await check()).body.status, await owed(books)], ['completed', 100]);
  // The second check finds the transfer booked and must not pay the bill again; otherwise the 100
  // still owed would change.
  await check();
  assert.equal(await owed(books), 100);
});

test('nothing is sent that the bank or the books refuse', async () => {
  const { books, vendor_id, bills, form, send } = await prepare();
  const other = await prepare();
  const sent = cloud.transfers.size;
  const asked = form(bills[0]!);
  const cases: [body: object, error: RegExp][] = [
    [form(bills[0]!, 100.01), /only 100.00 left/],
    [{ ...asked, source_id: other.form(1).source_id }, /choose the bank account/],
    [{ ...asked, vendor_id: other.vendor_id }, /Vendor not found/],
    [{ ...asked, allocations: [{ bill_id: other.bills[0], amount: 100 }] }, /Bill not found/],
    [{ ...asked, request_key: undefined }, /request_key/],
  ];
  for (const [body, error] of cases) assert.match((await send(body)).body.error, error);
  assert.equal((await (await books.addMember('viewer')).post('/api/bank-transfers', asked)).status, 403);
  assert.equal(cloud.transfers.size, sent);

  // What the bank refuses can be sent again from the same form.
  cloud.planned.push({ path: '/transfer', status: 422, body: { error: 'Limit exceeded' } });
  assert.equal((await send(asked)).body.error, 'The transfer was not sent: Limit exceeded');
  // The refused row gave up its key, so the very same form is stored and sent as a new transfer.
  assert.deepEqual([(await send(asked)).status, await owed(books)], [201, 100]);

  const info = async (fields: object) => {
    await books.put(`/api/vendors/${vendor_id}`, { vendorName: 'Oak', ...fields });
    const { has_bank_info, zelle_email_masked, zelle_phone_masked } = (
      await books.get(`/api/vendors/${vendor_id}/bank-info`)
    ).body;
    return [has_bank_info, zelle_email_masked, zelle_phone_masked];
  };
  assert.deepEqual(await info({ zellePhone: '(555) 123-4567' }), [true, '', '***-***-4567']);
  // Three digits are fewer than the four that the mask shows, so the whole number appears.
  assert.deepEqual(await info({ zelleEmail: 'ada@oak.example', zellePhone: '123' }), [
    true,
    'ad***@oak.example',
    '***-***-123',
  ]);
  // With one letter before the @ there is nothing to shorten, and the address comes back as it is.
  assert.deepEqual(await info({ zelleEmail: 'a@oak.example', zellePhone: '' }), [true, 'a@oak.example', '']);
});

/*
 * Pays requests through the HTTP routes of a test server, with an imitated bank cloud behind it,
 * and checks balances, request states, entries and mails. prepare sets up a company with a linked
 * bank account and returns small functions: ask creates a request, pay sends money, record writes
 * the entry by hand, follow lets a transfer's status change at the bank. Server, cloud and owner
 * are shared by the tests, which run in order, so what one leaves in the cloud is there for the
 * next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { readPayables } from '../../../../tools/testing/payables.ts';
import { PayeePortal } from '../../../../tools/testing/payee-portal.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
const portal = new PayeePortal(cloud);
const owner = await server.register();

/** Books with a linked bank account. */
async function prepare() {
  const books = await owner.createCompany();
  const accounts = (await books.get('/api/accounts')).body;
  const checking = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  const expense = accounts.find((each: any) => each.account_type === 'Expense').id;
  // Made from the company's id, so that two companies in one test have different bank accounts.
  const teller_account_id = `acc_${books.companyId}`;
  cloud.connections = [{ id: 7, institution_name: 'Harbour Bank', accounts: [{ id: teller_account_id }] }];
  await books.post('/api/bank-sync/mappings', {
    localAccountId: checking,
    tellerAccountId: teller_account_id,
    connectionId: 7,
  });
  const ask = async (fields: object = {}) => {
    // Names neither an expense account nor a vendor: a Zelle payment of such a request isn't
    // posted until somebody records it.
    const asked = { title: 'Fuel', amount: 50, pay_to_zelle_phone: '555 123 4567', ...fields };
    return (await books.post('/api/tamrix/requests', asked)).body.request.id as number;
  };
  const source = { teller_account_id, source_account_id: checking };
  // Sends no request_key unless the test gives one, so two calls are two separate payments and not
  // a repeat.
  const pay = (id: number, fields: object = {}) =>
    books.post(`/api/tamrix/requests/${id}/pay-via-zelle`, { amount: 50, ...source, ...fields });
  // With no memo the entry's text falls back to the request's title and number.
  const entry = { debit_account_id: expense, credit_account_id: checking, transaction_date: '2026-12-05', memo: null };
  const record = (id: number, fields: object = {}) =>
    books.post(`/api/tamrix/requests/${id}/convert`, { ...entry, ...fields });
  const detail = async (id: number) => (await books.get(`/api/tamrix/requests/${id}`)).body;
  // Changes the transfer on the bank's side first, then has the server ask for its status, which
  // is how a failure or a return reaches the books.
  const follow = async (id: number, status: string) => {
    const { transfer } = await detail(id);
    const { rows } = await query('SELECT teller_transfer_id FROM bank_transfers WHERE id = $1', [transfer.id]);
    Object.assign(cloud.transfers.get(rows[0].teller_transfer_id)!, { status });
    return books.post(`/api/bank-transfers/${transfer.id}/check-status`, {});
  };
  return { books, expense, checking, source, ask, pay, record, detail, follow };
}

const balance = async (books: CompanySession, accountId: number) =>
  Number((await books.get('/api/accounts')).body.find((each: any) => each.id === accountId).balance);

test('a payment is recorded once, and again only when its entry is gone', async () => {
  const { books, expense, checking, ask, record, detail } = await prepare();
  const vendor_id = (await books.post('/api/vendors', { vendorName: 'Oak' })).body.id;
  const id = await ask({ vendor_id });
  assert.match((await record(id, { credit_account_id: expense })).body.error, /must be different/);
  const form = { request_key: 'the first form' };
  const first = await record(id, form);
  // The same key gets the first answer back. Without it the call counts as a new payment and is
  // refused, because the request has its entry.
  assert.deepEqual((await record(id, form)).body, first.body);
  assert.equal((await record(id)).status, 400);
  // Of the four calls so far only one posted, so each account moved by 50.
  assert.deepEqual([await balance(books, expense), await balance(books, checking)], [50, -50]);
  const { request } = await detail(id);
  assert.deepEqual([request.status, request.transaction_id], ['paid', first.body.transaction_id]);
  const { rows } = await query('SELECT description, entity_type, entity_id FROM transactions WHERE id = $1', [
    request.transaction_id,
  ]);
  assert.deepEqual(rows, [{ description: 'Fuel (PR-0001)', entity_type: 'vendor', entity_id: vendor_id }]);
  assert.deepEqual(await portal.mailedTo('Paid: Fuel', 1), [`${owner.username}@example.com`]);

  assert.equal((await books.post(`/api/transactions/${request.transaction_id}/void`, { reason: 'wrong' })).status, 200);
  // Voiding clears only the link to the entry, and recordPayment looks at that link, so the
  // payment can be written again.
  assert.equal((await detail(id)).request.transaction_id, null);
  assert.equal((await record(id)).status, 200);
  assert.equal(await balance(books, expense), 50);
  const cancelled = await ask();
  await books.patch(`/api/tamrix/requests/${cancelled}/status`, { status: 'cancelled' });
  assert.match((await record(cancelled)).body.error, /was cancelled/);
});

test('a payment on the payable lowers what its vendor is owed', async () => {
  const { books, expense, ask, record } = await prepare();
  const payable = (await books.get('/api/accounts')).body.find((each: any) => each.account_type === 'Accounts Payable');
  const vendor_id = (await books.post('/api/vendors', { vendorName: 'Oak' })).body.id;
  const items = [{ description: 'Wood', quantity: 1, unit_price: 80, account_id: expense }];
  await books.post('/api/bills', { vendor_id, bill_number: 'A', bill_date: '2026-12-04', items });
  // Debits the payable instead of an expense. The bill of 80 less the 50 paid leaves 30, because
  // the payable's line carries the vendor.
  await record(await ask({ vendor_id }), { debit_account_id: payable.id });
  assert.deepEqual(await readPayables(books.companyId), { Oak: 30 });
});

test('money leaves once, approved as it is, and one that comes back is owed again', async () => {
  const { books, expense, ask, pay, record, detail, follow } = await prepare();
  const manager = await books.addMember('manager');
  const steps = [{ approver_user_id: manager.userId }];
  await books.post('/api/tamrix/approval-chains', { name: 'All', is_default: true, steps });
  const id = await ask({ account_id: expense });
  assert.deepEqual((await pay(id)).body.missing_approvals, [manager.username]);
  const approve = () => manager.patch(`/api/tamrix/requests/${id}/status`, { status: 'approved' });
  await approve();
  // Approval holds for the terms it was given for. A new phone number changes them, so the payment
  // is refused until the manager approves again.
  await books.patch(`/api/tamrix/requests/${id}`, { pay_to_zelle_phone: '555 999 9999' });
  assert.equal((await pay(id)).status, 409);
  await approve();
  assert.match((await pay(id, { amount: 50.01 })).body.error, /asks for \$50.00/);
  // Whoever looked before the payee changed doesn't pay somebody else.
  for (const settle of [pay, record])
    assert.equal((await settle(id, { terms_version: 1 })).body.changedMeanwhile, true);
  const clerk = await books.addMember('bookkeeper');
  assert.equal((await clerk.post(`/api/tamrix/requests/${id}/pay-via-zelle`, { amount: 50 })).status, 403);
  // Counts the transfers of all tests so far. It is 0 because the tests before this one only
  // record payments, so one that sends money has to come after.
  assert.equal(cloud.transfers.size, 0);

  const form = { request_key: 'the lost answer' };
  const sent = await pay(id, form);
  assert.equal(sent.status, 200, JSON.stringify(sent.body));
  assert.equal((await pay(id, form)).body.id, sent.body.id);
  assert.match((await pay(id)).body.error, /paid already/);
  assert.deepEqual([cloud.transfers.size, await balance(books, expense)], [1, 50]);
  assert.deepEqual([...cloud.transfers.values()][0]!.recipient, {
    name: owner.username,
    type: 'person',
    email: null,
    phone: '555 999 9999',
  });
  assert.equal((await books.delete(`/api/tamrix/requests/${id}`)).status, 409);

  assert.equal((await follow(id, 'returned')).body.status, 'returned');
  // The entry is taken back and the request returns to approved, so it can be paid again without a
  // new approval.
  assert.deepEqual([(await detail(id)).request.status, await balance(books, expense)], ['approved', 0]);
  assert.equal((await pay(id)).status, 200);
  assert.equal(await balance(books, expense), 50);
});

test('without an account the payment waits for its entry, which goes with the transfer', async () => {
  const { books, expense, ask, pay, record, detail, follow } = await prepare();
  // A title of its own lets this test find its mail among those of the others.
  const id = await ask({ title: 'Part of it' });
  // Sends 40 of the 50 asked for. With no account on the request nothing is posted, so it ends up
  // paid without an entry.
  await pay(id, { amount: 40 });
  await portal.mailedTo('Paid: Part of it', 1);
  assert.match(portal.mails.find((mail) => mail.subject.endsWith('Paid: Part of it'))!.html, /\$40\.00/);
  const { request } = await detail(id);
  assert.deepEqual([request.status, request.transaction_id], ['paid', null]);
  // No amount is given here: recordPayment takes the 40 from the transfer, not the 50 from the
  // request.
  await record(id);
  assert.equal(await balance(books, expense), 40);
  // recordPayment tied its entry to the transfer, so the entry goes when the transfer fails.
  await follow(id, 'failed');
  const after = (await detail(id)).request;
  assert.deepEqual([after.status, after.transaction_id, await balance(books, expense)], ['approved', null, 0]);
  assert.equal((await record(id)).status, 200);
  // The failed transfer no longer sets the amount, so the full 50 is recorded.
  assert.equal(await balance(books, expense), 50);
});

test('an entry written while the bank is asked is the only one', async () => {
  const { books, expense, ask, pay, record, detail } = await prepare();
  const id = await ask({ account_id: expense });
  let recorded: { status: number } | undefined;
  // Answers in the bank's place and records the payment before it does, so the entry exists by the
  // time the transfer is booked.
  cloud.services.set('bank', async () => {
    recorded = await record(id);
    return { status: 200, body: { transfer_id: 'tr_1', status: 'pending' } };
  });
  const sent = await pay(id);
  // The cloud is shared, so the next tests would otherwise go through this handler too.
  cloud.services.delete('bank');
  assert.deepEqual([sent.status, recorded?.status], [200, 200]);
  // Both calls succeed, yet the balance is 50 and not 100: book finds the entry and posts none.
  assert.equal(await balance(books, expense), 50);
  assert.equal((await detail(id)).request.status, 'paid');
});

test('nobody pays twice by accident, nor from what the bank or another company has', async () => {
  const { books, source, ask, pay } = await prepare();
  const other = await prepare();
  const id = await ask();
  // First the bank account of the other company, then the right bank account with the other
  // company's ledger account. Neither may be paid from.
  assert.match((await pay(id, other.source)).body.error, /choose the bank account/);
  assert.match((await pay(id, { source_account_id: other.checking })).body.error, /choose the bank account/);
  cloud.planned.push({ path: '/transfer', status: 502 });
  // After the 502 nobody knows whether the money left. The next attempt is stopped by that open
  // transfer, and one goes through once the user insists.
  assert.equal((await pay(id)).body.transferUnclear, true);
  assert.equal((await pay(id)).body.openTransfer, true);
  assert.equal((await pay(id, { despite_open_transfers: true })).status, 200);

  const second = await ask();
  const refusal = { error: 'No outbound Zelle', errorType: 'unsupported_institution' };
  // Here the bank says no outright. payViaZelle keeps the institution's name in the settings,
  // where the checks below find it.
  cloud.planned.push({ path: '/transfer', status: 422, body: refusal });
  assert.equal((await pay(second)).body.errorType, 'unsupported_institution');
  const { settings } = (await books.get('/api/tamrix/settings')).body;
  const mappings = (await books.get('/api/bank-sync/mappings')).body;
  assert.deepEqual(settings.zelle_unsupported_institutions, [mappings[0].institution_name]);
  assert.equal(mappings[0].teller_account_id, source.teller_account_id);
});

test('a payment stands in the register once, also after the bank line has come in', async () => {
  const { books, accounts, bring, find, act } = await openReview(owner);
  const { id } = (await books.post('/api/tamrix/requests', { title: 'Planks', amount: 640 })).body.request;
  const day = todayLocal();
  const entry = { debit_account_id: accounts.Travel, credit_account_id: accounts.Checking, transaction_date: day };
  const { transaction_id } = (await books.post(`/api/tamrix/requests/${id}/convert`, { ...entry, memo: 'Oak' })).body;
  // The bank's own line for the same 640, dated the same day, is to be matched with the entry and
  // not become another.
  await bring('Checking', [[day, -640, 'CHECK 1042']]);
  await books.post('/api/transaction-matching/run-matching', {});
  await books.post('/api/transaction-matching/detect-existing', {});
  const line = await find('CHECK 1042');
  assert.equal(line.match_stage, 'matches_existing');
  assert.equal((await act('confirm-existing', 'CHECK 1042', { action: 'confirm' })).status, 200);
  const { rows } = await query('SELECT id FROM transactions WHERE company_id = $1', [books.companyId]);
  assert.deepEqual(rows, [{ id: transaction_id }]);
});

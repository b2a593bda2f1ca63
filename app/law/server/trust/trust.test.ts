/*
 * Drives the trust API over HTTP against a started test server, and looks into the database where
 * the API doesn't show enough. All tests share one company with two clients, two matters and a few
 * bank accounts, and they must run in order. The first flags the IOLTA account that the next ones
 * post to; the second leaves 500, 300, 200 and 900 in it, and the third starts from those sums.
 * Helpers from the testing tools check the books as a whole after the larger steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { readBalances } from '../../../../tools/testing/books.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { checkTrust } from '../../../../tools/testing/trust.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { companyId } = books;

/**
 * Fails at once on a status of 300 or more and shows the answer's body, so that a broken setup
 * isn't mistaken for a failure of the test that uses the id.
 */
const createdId = async (path: string, body: object): Promise<number> => {
  const answer = await books.post(path, body);
  assert.ok(answer.status < 300, JSON.stringify(answer.body));
  return answer.body.id;
};
const newAccount = (accountName: string) =>
  createdId('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true });
/**
 * The first test flags IOLTA as a trust account. Operating stays an ordinary bank account, so
 * invoices can be paid into it.
 */
const [iolta, operating] = [await newAccount('IOLTA'), await newAccount('Operating')];
const [ann, bob] = [
  await createdId('/api/customers', { customerName: 'Ann Smith' }),
  await createdId('/api/customers', { customerName: 'Bob Jones' }),
];
const newMatter = (customer_id: number, matter_name: string) => createdId('/api/matters', { customer_id, matter_name });
/**
 * Both matters are Ann's, which lets a deposit for Bob under Will serve as the mismatch below.
 */
const [will, estate] = [await newMatter(ann, 'Will'), await newMatter(ann, 'Estate')];

/**
 * A posting for Ann in IOLTA under no matter, unless `more` says otherwise: it is spread last, so
 * its customer_id replaces hers.
 */
const money = (amount: number, entry_date: string, more: object = {}) => ({
  trust_account_id: iolta,
  customer_id: ann,
  amount,
  entry_date,
  ...more,
});
const post = (kind: string, body: object) => books.post(`/api/trust/${kind}`, body);
/**
 * Gives balances other than zero as text such as "Ann Smith/Will 150", with nothing after the
 * slash for money under no matter. That money sorts first within a client, then matters by id, so
 * Will comes before Estate. The cast to float makes it 150 and not 150.00.
 */
const held = async () => {
  const { rows } = await query(
    `SELECT customer_name AS client, matter_name AS matter, balance::float
     FROM v_trust_client_balances held JOIN customers ON customers.id = held.customer_id
       LEFT JOIN matters ON matters.id = matter_id
     WHERE held.company_id = $1 AND balance <> 0 ORDER BY 1, held.matter_id NULLS FIRST`,
    [companyId],
  );
  return rows.map(({ client, matter, balance }) => `${client}/${matter ?? ''} ${balance}`);
};

test('a bank account holds clients’ money once it is flagged, and is paired with one liability account', async () => {
  const { rows } = await query('SELECT id FROM accounts WHERE company_id = $1 AND NOT is_bank_account LIMIT 1', [
    companyId,
  ]);
  await expectRefusal(books.post('/api/trust/accounts', {}), 400, 'account_id is required');
  await expectRefusal(books.post('/api/trust/accounts', { account_id: rows[0].id }), 400, /^Only bank accounts can be/);
  // Has to come before the flagging below, while IOLTA is still an ordinary bank account.
  await expectRefusal(post('deposit', money(5, '2027-01-05')), 400, /^Not a trust account/);
  // The state is sent as "nyc" and read back as "NY": it is kept as two capital letters.
  const flag = () => books.post('/api/trust/accounts', { account_id: iolta, trust_regulatory_state: 'nyc' });
  // The calls run one after the other, and the second must answer just as the first did: flagging
  // twice changes nothing.
  const [first, again] = [await flag(), await flag()];
  assert.equal(first.status, 201);
  assert.deepEqual(first.body, again.body);
  const [account] = (await books.get('/api/trust/accounts')).body;
  const { account_name, trust_regulatory_state, liability_account_name, client_count } = account;
  assert.deepEqual(
    { account_name, trust_regulatory_state, liability_account_name, client_count },
    {
      account_name: 'IOLTA',
      trust_regulatory_state: 'NY',
      liability_account_name: 'Funds Held in Trust - IOLTA',
      client_count: 0,
    },
  );
});

test('money leaves from where it lies, never more than a client has on any day', async () => {
  const deposit = await post('deposit', money(500, '2027-01-10', { check_number: '77', source_of_funds: 'Wire' }));
  assert.equal(deposit.status, 201);
  assert.equal(deposit.body.entry.entry_type, 'deposit');
  assert.equal(deposit.body.client_trust_balance, 500);
  // The answer is 300 and not 800: a deposit tells the balance of the matter it went to, not of
  // all the client's money.
  assert.equal((await post('deposit', money(300, '2027-01-12', { matter_id: will }))).body.client_trust_balance, 300);
  await post('deposit', money(200, '2027-01-20', { matter_id: estate }));
  // Bob's 900 lie in the same bank account from 1 January. Ann has nothing before the 10th, so the
  // refusal of even 1 on the 9th shows that she can't draw on his money.
  await post('deposit', money(900, '2027-01-01', { customer_id: bob }));

  // Ann has 500 from the 10th, 300 from the 12th and 200 from the 20th. So 1000.01 is a cent too
  // much at the end of the month, and 801 is 1 too much on the 15th, when only 800 had come in.
  // With a matter named, only its own money counts: 301 is refused for Will, which has 300. An
  // amount of 0.004 rounds to no cents at all.
  const refusals: [kind: string, body: object, status: number, error: string | RegExp][] = [
    ['deposit', money(0.004, '2027-01-10'), 400, 'amount must be a positive number'],
    ['deposit', { amount: 5 }, 400, 'trust_account_id and customer_id are required'],
    ['deposit', money(5, '2027-01-10', { customer_id: bob, matter_id: will }), 422, /^Matter does not belong/],
    ['deposit', money(5, '2027-01-10', { matter_id: 999_999 }), 404, 'Matter not found'],
    ['refund', money(1000.01, '2027-01-31'), 422, /^Ann Smith has \$1000.00 in this trust account/],
    ['refund', money(801, '2027-01-15'), 422, /^Ann Smith has \$800.00/],
    ['disbursement', money(1, '2027-01-09'), 422, /^Ann Smith has \$0.00/],
    ['disbursement', money(301, '2027-01-31', { matter_id: will }), 422, /\$300.00 for 2\d{3}-0001/],
  ];
  for (const [kind, body, status, error] of refusals) await expectRefusal(post(kind, body), status, error);

  // No matter is named, so the payment takes the 500 under no matter first and the other 150 from
  // Will. Will keeps 150 and Estate 200, which makes the 350 in the answer.
  const paid = await post('disbursement', money(650, '2027-01-31', { payee: 'County Clerk', check_number: '101' }));
  assert.equal(paid.status, 201, JSON.stringify(paid.body));
  assert.equal(paid.body.client_trust_balance, 350);
  assert.deepEqual(await held(), ['Ann Smith/Will 150', 'Ann Smith/Estate 200', 'Bob Jones/ 900']);
  // Ann had 800 on the 13th and has 350 at the end, yet only 150 can leave on that day. What
  // counts is the lowest balance of each place from then on: 0 under no matter after the 31st, 150
  // for Will, and 0 for Estate, whose money came on the 20th.
  await expectRefusal(post('refund', money(200, '2027-01-13')), 422, /\$150.00/);
  const { rows } = await query('SELECT reference_number, total_amount FROM transactions WHERE id = $1', [
    paid.body.transaction_id,
  ]);
  assert.deepEqual(rows, [{ reference_number: '101', total_amount: '650.00' }]);
  await checkTrust(companyId);

  // The payment of 650 used up these 500, so taking the deposit back would leave the money under
  // no matter at -500.
  await expectRefusal(
    post('void', { entry_id: deposit.body.entry.id, reason: 'Bounced' }),
    422,
    /^This money was used since/,
  );
  // The payment was split over two places and so has two entries with successive ids. Naming the
  // second must void both.
  const voided = await post('void', { entry_id: paid.body.entry.id + 1, reason: ' Wrong clerk ' });
  assert.equal(voided.status, 200, JSON.stringify(voided.body));
  assert.ok(voided.body.reversal_transaction_id);
  assert.deepEqual(await held(), ['Ann Smith/ 500', 'Ann Smith/Will 300', 'Ann Smith/Estate 200', 'Bob Jones/ 900']);
  // The first entry was never named in a void, but it went with its posting and so counts as
  // voided.
  await expectRefusal(post('void', { entry_id: paid.body.entry.id, reason: 'x' }), 409, /voided already/);
  await checkTrust(companyId);
});

test('an invoice is paid by its own client, and owed again when the posting is voided', async () => {
  const invoice = { customer_id: ann, invoice_date: '2027-02-01', matter_id: estate };
  const invoice_id = await createdId('/api/invoices', { ...invoice, items: [{ unit_price: 350 }] });
  const draft_id = await createdId('/api/invoices', { ...invoice, status: 'draft', items: [{ unit_price: 350 }] });
  // `more` is spread last, so a test can swap the invoice or the receiving account and keep the
  // rest.
  const pay = (amount: number, more: object = {}) =>
    post('transfer-to-operating', {
      ...{ trust_account_id: iolta, invoice_id, operating_account_id: operating, amount, entry_date: '2027-02-02' },
      ...more,
    });
  await expectRefusal(pay(351), 400, /owes 350.00 only/);
  await expectRefusal(pay(10, { invoice_id: draft_id }), 400, /is draft and cannot take a payment/);
  await expectRefusal(pay(10, { operating_account_id: iolta }), 400, /^Choose the firm's own bank account/);
  // The invoice belongs to Estate, so its 200 go first and the other 150 come from the money under
  // no matter. Will isn't touched. The 650 in the answer is all that Ann has left: 350 + 300.
  const paid = await pay(350);
  assert.equal(paid.status, 201, JSON.stringify(paid.body));
  assert.equal(paid.body.client_trust_balance, 650);
  assert.equal(paid.body.notice_pdf_url, `/api/trust/entries/${paid.body.entry.id}/notice.pdf`);
  assert.deepEqual(await held(), ['Ann Smith/ 350', 'Ann Smith/Will 300', 'Bob Jones/ 900']);
  assert.equal((await books.get(`/api/invoices/${invoice_id}`)).body.status, 'paid');

  // Nothing before this made a customer payment, so the one row found is the payment that the
  // transfer recorded.
  const [payment] = (await query('SELECT id FROM customer_payments WHERE company_id = $1', [companyId])).rows;
  await expectRefusal(
    books.delete(`/api/customer-payments/${payment.id}`),
    400,
    /came from the client's money in trust/,
  );
  // The payment can't be changed from the receivables side either, as that would part the invoice
  // from the trust ledger. Voiding the posting is the way back, as shown below.
  await expectRefusal(books.put(`/api/payments/${payment.id}`, { applications: [] }), 400, /money in trust/);
  await expectRefusal(books.put(`/api/payments/${payment.id}`, { payment_date: '2027-02-03' }), 400, /money in trust/);
  await checkReceivables(companyId);
  await checkTrust(companyId);

  // One void undoes both sides: the invoice owes 350.00 again, and the money returns to the places
  // it was taken from, 200 to Estate and 150 to no matter.
  assert.equal((await post('void', { entry_id: paid.body.entry.id, reason: 'Wrong invoice' })).status, 200);
  assert.equal((await books.get(`/api/invoices/${invoice_id}`)).body.balance_due, '350.00');
  assert.deepEqual(await held(), ['Ann Smith/ 500', 'Ann Smith/Will 300', 'Ann Smith/Estate 200', 'Bob Jones/ 900']);
  await checkReceivables(companyId);
  await checkTrust(companyId);
});

test('nobody else moves the account, by new entries or old ones', async () => {
  const oldAccount = await newAccount('Old trust');
  // Debits `bank` and credits the operating account, so the amount arrives in `bank`.
  const entry = (transaction_date: string, bank: number, amount: number) => ({
    transaction_date,
    entries: [
      { account_id: bank, debit: amount },
      { account_id: operating, credit: amount },
    ],
  });
  // Posted while the account is still an ordinary one. Once it is flagged, the 400 are in the bank
  // but belong to no client in the trust ledger.
  const before = await createdId('/api/transactions', entry('2027-01-02', oldAccount, 400));
  await books.post('/api/trust/accounts', { account_id: oldAccount });
  const names = /^"Old trust" holds clients' money. It is moved on the Trust Account tab/;
  await expectRefusal(books.post('/api/transactions', entry('2027-01-02', oldAccount, 5)), 400, names);
  // A changed amount is refused, and so is a changed date with the same amount, since either would
  // alter what the account held on some day.
  await expectRefusal(books.put(`/api/transactions/${before}`, entry('2027-01-02', oldAccount, 5)), 400, names);
  await expectRefusal(books.put(`/api/transactions/${before}`, entry('2027-01-03', oldAccount, 400)), 400, names);
  await expectRefusal(books.delete(`/api/transactions/${before}`), 400, names);
  await expectRefusal(books.post(`/api/transactions/${before}/void`, {}), 400, names);
  // Same date, accounts and amounts, so no money moves: the description of an old entry may still
  // be edited.
  const described = { ...entry('2027-01-02', oldAccount, 400), description: 'Old retainers' };
  assert.equal((await books.put(`/api/transactions/${before}`, described)).status, 200);

  // Adjustments tell whose those 400 are. What they come to beyond that is nobody's.
  const adjust = (customer_id: number, amount: number, memo = 'Brought over') =>
    post('adjustment', { ...money(amount, '2027-01-03', { customer_id, memo }), trust_account_id: oldAccount });
  // A memo of blanks counts as none.
  await expectRefusal(adjust(ann, 5, ' '), 400, 'memo (reason) is required for a trust adjustment');
  await expectRefusal(adjust(ann, 0.001), 400, 'amount must be a non-zero number');
  assert.equal((await adjust(ann, 300)).body.client_trust_balance, 300);
  // Adjustments only say whose money it is, so 600 can be claimed against the 400 in the bank.
  // Ann's refund is then held to what Bob's claim leaves, 400 - 300 = 100, though her own ledger
  // shows 300.
  const tooMuch = await adjust(bob, 300);
  await expectRefusal(adjust(ann, -300.01), 422, /below zero \(current: \$300.00\)\.$/);
  const refund = (amount: number) => post('refund', { ...money(amount, '2027-01-04'), trust_account_id: oldAccount });
  await expectRefusal(refund(101), 422, /\$100.00/);
  const undone = await post('void', { entry_id: tooMuch.body.entry.id, reason: 'Not his' });
  // An adjustment has no transaction in the general ledger, so voiding it has nothing to reverse.
  assert.equal(undone.body.reversal_transaction_id, null);
  // With Bob's claim gone, Ann's whole 300 can be paid out. The last 100 stay in the account as
  // nobody's.
  assert.equal((await refund(300)).status, 201);
  await expectRefusal(
    books.patch(`/api/trust/accounts/${oldAccount}`, { is_trust_account: false }),
    422,
    /^Cannot unflag a trust account/,
  );
  await checkTrust(companyId);
  await readBalances(companyId);
});

test('what is locked or reconciled isn’t voided', async () => {
  const deposit = (await post('deposit', money(40, '2027-03-01'))).body;
  // Only the debit line is marked, straight in the table, so the refusal lists exactly one entry.
  await query('UPDATE transaction_entries SET is_reconciled = 2 WHERE transaction_id = $1 AND debit > 0', [
    deposit.transaction_id,
  ]);
  const refused = await post('void', { entry_id: deposit.entry.id, reason: 'x' });
  assert.equal(refused.status, 409);
  assert.equal(refused.body.reconciledEntries.length, 1);
  const later = (await post('deposit', money(40, '2027-03-02'))).body;
  // The lock date is set to the day of the deposit itself, which shows that this day is already
  // closed, both for voiding and for new postings.
  await query("UPDATE companies SET lock_date = '2027-03-02' WHERE id = $1", [companyId]);
  await expectRefusal(post('void', { entry_id: later.entry.id, reason: 'x' }), 403, /lock date/);
  await expectRefusal(post('deposit', money(5, '2027-03-02')), 403, /lock date/);
  // The company is shared, so the lock is lifted again for whatever runs next.
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [companyId]);
});

test('a bank account that is being flagged is free while others create accounts', async () => {
  const escrow = await newAccount('Escrow');
  const barrier = await raiseBarrier(`SELECT pg_advisory_xact_lock(hashtext('posting accounts'), ${companyId})`);
  // Not awaited here: the call can't finish until the barrier is lifted.
  const flagging = books.post('/api/trust/accounts', { account_id: escrow });
  // Makes sure that the flagging has got as far as the advisory lock. Otherwise the check below
  // could pass merely because the flagging hadn't begun. With NOWAIT, a row lock in the way fails
  // the query at once, where it would otherwise hang.
  await barrier.reachedBy(flagging);
  // As the closing of a year does, which would wait for the flagging, and the flagging for it.
  await query('SELECT FROM accounts WHERE company_id = $1 FOR NO KEY UPDATE NOWAIT', [companyId]);
  await barrier.lift();
  assert.equal((await flagging).status, 201);
});

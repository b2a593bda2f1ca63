/*
 * Checks that lines imported from a bank are matched to trust postings that exist already and do
 * not make new ones. One test runs against a company registered on a test server: it posts a
 * deposit and a check through the trust routes, brings in bank lines, matches them, and then
 * reconciles the account. The steps share state and build on each other, so their order counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { checkTrust } from '../../../../tools/testing/trust.ts';
import { query } from '../../../frame/server/database.ts';

const { books, companyId, accounts, act, bring, confirm, assign, states, post } = await openReview(
  await (await startTestServer()).register(),
);

test('the bank’s lines find the postings of clients’ money, and make none', async () => {
  await query('UPDATE accounts SET is_bank_account = TRUE WHERE id = $1', [accounts.Savings]);
  await books.post('/api/trust/accounts', { account_id: accounts.Savings });
  const customer_id = (await books.post('/api/customers', { customerName: 'Ann' })).body.id;
  const money = { trust_account_id: accounts.Savings, customer_id };
  await books.post('/api/trust/deposit', { ...money, amount: 500, entry_date: '2027-01-04' });
  const check = { ...money, amount: 120, entry_date: '2027-01-05', check_number: '1001', payee: 'Court' };
  await books.post('/api/trust/disbursement', check);
  // The deposit is dated one day after its posting and the check 74 days after, yet both are
  // expected to match. The service charge has no posting behind it.
  await bring('Savings', [
    ['2027-01-05', 500, 'DEPOSIT'],
    ['2027-03-20', -120, 'CHECK 1001'],
    ['2027-01-31', -15, 'SERVICE CHARGE'],
  ]);
  await post('run-matching');
  await assign('SERVICE CHARGE', 'Rent');
  const found = await states();
  assert.deepEqual([found.DEPOSIT, found['CHECK 1001']], ['matches_existing', 'matches_existing']);
  for (const line of ['DEPOSIT', 'CHECK 1001']) await act('confirm-existing', line, { action: 'confirm' });
  await confirm('accept', ['SERVICE CHARGE']);
  const { DEPOSIT, 'CHECK 1001': cleared, 'SERVICE CHARGE': charge } = await states();
  assert.deepEqual([DEPOSIT, cleared], ['imported', 'imported']);
  // Accepting the charge must not import it, even with an account assigned.
  assert.notEqual(charge, 'imported');

  const accountId = accounts.Savings;
  // 500 in less 120 out is 380; the charge of 15 is not part of it.
  const statement = { accountId, statementDate: '2027-03-31', statementBalance: 380 };
  const { sessionId } = (await books.post('/api/reconciliation/start', statement)).body;
  // Tries the same charge another way, as a reconciliation adjustment, which has to be refused as
  // well.
  const adjustment = {
    ...{ sessionId, bankAccountId: accountId, adjustmentType: 'fee', amount: 15 },
    ...{ transactionDate: '2027-01-31', offsetAccountId: accounts.Rent },
  };
  await expectRefusal(
    books.post('/api/reconciliation/adjustment', adjustment),
    400,
    /Trust Account tab of Law Firm or .* of Real Estate, for a client that stands for the firm/,
  );
  // Takes every entry on the account, so the reconciled entries come to the 380 of the statement.
  const { rows } = await query<{ id: number }>('SELECT id FROM transaction_entries WHERE account_id = $1', [accountId]);
  const transactionEntryIds = rows.map(({ id }) => id);
  const reconciliationBatchId = `session_${sessionId}_1`;
  await books.post('/api/reconciliation/mark-transactions', {
    ...{ transactionEntryIds, isReconciled: true, reconciliationBatchId },
  });
  const proved = await books.post('/api/reconciliation/complete', { sessionId, accountId, mustBalance: true });
  assert.equal(proved.body.isBalanced, true, JSON.stringify(proved.body));
  await checkTrust(companyId);
});

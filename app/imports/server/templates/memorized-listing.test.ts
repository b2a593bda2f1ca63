/*
 * Sends four memorized transactions in one request and checks which of them become templates, and
 * with which lines. The accounts come from a new company, whose own bank and expense accounts are
 * looked up first. The answer is compared as a whole, then the stored templates are read back
 * through the server.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';

const session = await (await (await startTestServer()).register()).createCompany();

test('memorized transactions arrive once, and create nothing by themselves', async () => {
  const accounts = (await session.get('/api/accounts')).body;
  const bank = accounts.find((account: any) => account.account_type === 'Bank');
  const rent = accounts.find((account: any) => account.account_type === 'Expense');
  const row = {
    sourceAccount: bank.account_name,
    sourceAccountId: null,
    categoryAccountId: null,
    nextDate: '2026-02-01',
  };
  // Rent and Gifts arrive. RENT differs from Rent only in its capitals and is skipped, and Lost
  // names a bank account that does not exist here, so it comes back as an error.
  const transactions = [
    { ...row, name: 'Rent', type: 'Check', amount: -1200.5, frequency: 'monthly', categoryAccountId: rent.id },
    { ...row, name: 'Gifts', type: 'Deposit', amount: 40, frequency: 'weekly' },
    { ...row, name: 'RENT', type: 'Check', amount: -1, frequency: 'monthly' },
    { ...row, name: 'Lost', type: 'Check', amount: -1, frequency: 'monthly', sourceAccount: 'Old Bank' },
  ];
  const path = '/api/memorized-transactions';
  const { body } = await session.post(`${path}/import-qb`, { transactions, request_key: 'memorized-1' });
  assert.deepEqual(body, {
    ...{ success: true, imported: 2, skipped: 1 },
    errors: [{ name: 'Lost', error: 'Choose the account that "Old Bank" is here' }],
  });

  const templates = (await session.get(path)).body;
  // Checks on the way that the template doesn't run by itself and keeps its next date.
  const linesOf = (name: string) => {
    const template = templates.find((each: any) => each.template_name === name);
    assert.deepEqual([template.auto_create, template.next_date], [false, '2026-02-01']);
    return template.template_data.entries.map((line: any) => [line.account_id, line.debit, line.credit]);
  };
  // A check of -1200.5 credits the bank and debits the chosen category, both with the positive
  // amount.
  assert.deepEqual(linesOf('Rent'), [
    [bank.id, 0, 1200.5],
    [rent.id, 1200.5, 0],
  ]);
  // Gifts has no category, so the import has to supply this account. The lines are compared by its
  // id.
  const income = (await session.get('/api/accounts')).body.find(
    (account: any) => account.account_name === 'Uncategorized Income',
  );
  assert.deepEqual(linesOf('Gifts')[1], [income.id, 0, 40]);
});

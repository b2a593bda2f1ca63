/*
 * Checks in a test database that a company ends up with tagged receivable and payable accounts,
 * whether it starts with no accounts, with imported ones or with the default chart. Each test
 * inserts its own company, runs the account setup in a transaction and then reads the tables back.
 * The count that the setup answers matters as well: 2 while both tags are still to be given, 0
 * once they are there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { createDefaultChart } from './default-chart.ts';
import { createMandatorySystemAccounts } from './posting-accounts.ts';

useTestDatabase();

async function newCompany(): Promise<number> {
  const { rows } = await query("INSERT INTO companies (name) VALUES ('Acme') RETURNING id");
  return rows[0].id;
}

/**
 * Sorting by number gives deepEqual a fixed sequence: in these tests the receivable account comes
 * before the payable one.
 */
async function taggedAccounts(companyId: number): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT system_account_type AS tag, account_number AS number, account_name AS name
     FROM accounts WHERE company_id = $1 AND system_account_type IS NOT NULL ORDER BY account_number`,
    [companyId],
  );
  return rows;
}

const ensureSystemAccounts = (companyId: number) =>
  transaction((client) => createMandatorySystemAccounts(client, companyId));

test('a company without a chart gets its two system accounts, once', async () => {
  const companyId = await newCompany();
  assert.equal(await ensureSystemAccounts(companyId), 2);
  assert.equal(await ensureSystemAccounts(companyId), 0);
  assert.deepEqual(await taggedAccounts(companyId), [
    { tag: 'accounts_receivable', number: '1200', name: 'Accounts Receivable' },
    { tag: 'accounts_payable', number: '2000', name: 'Accounts Payable' },
  ]);
});

test('accounts that were imported become the system accounts under their own name and number', async () => {
  const companyId = await newCompany();
  // The name counts before the type: 11 wins although it is an Other Current Asset, and 12 is
  // passed over despite its fitting type. No account is named like the payable one, so 20 is found
  // by its type.
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type) VALUES
       ($1, '10', 'Allowance for doubtful debts', 'Accounts Receivable'),
       ($1, '11', 'accounts receivable', 'Other Current Asset'),
       ($1, '12', 'Trade debts', 'Accounts Receivable'),
       ($1, '20', 'Trade creditors', 'Accounts Payable')`,
    [companyId],
  );
  // Tagging an account that exists counts like creating one.
  assert.equal(await ensureSystemAccounts(companyId), 2);
  assert.deepEqual(await taggedAccounts(companyId), [
    { tag: 'accounts_receivable', number: '11', name: 'accounts receivable' },
    { tag: 'accounts_payable', number: '20', name: 'Trade creditors' },
  ]);
});

test('the default chart brings the system accounts, retained earnings and where sales go', async () => {
  const companyId = await newCompany();
  await transaction((client) => createDefaultChart(client, companyId));
  assert.equal(await ensureSystemAccounts(companyId), 0);
  const { rows } = await query(
    `SELECT account_type FROM accounts WHERE company_id = $1 AND account_subtype = 'retained_earnings'`,
    [companyId],
  );
  assert.deepEqual(rows, [{ account_type: 'Equity' }]);
  // Sales Revenue (4000) stands before Services (4010) in the chart, so it is the first entry of
  // type Income.
  const sales = await query(
    'SELECT account_name FROM companies JOIN accounts ON accounts.id = default_income_account_id WHERE companies.id = $1',
    [companyId],
  );
  assert.deepEqual(sales.rows, [{ account_name: 'Sales Revenue' }]);
});

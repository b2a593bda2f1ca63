// Small books for tests of whatever posts to the journal.
import assert from 'node:assert/strict';
import { query } from '../../app/frame/server/database.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../app/ledger/common/account-types.ts';

const chart = {
  Checking: 'Bank',
  Savings: 'Bank',
  Receivable: 'Accounts Receivable',
  Card: 'Credit Card',
  Equity: 'Equity',
  Sales: 'Income',
  Rent: 'Expense',
  Travel: 'Expense',
} as const;

export type AccountName = keyof typeof chart;

/** Gives a new company, or one without entries, a small chart. Answers the accounts' ids by name. */
export async function openBooks(
  companyId?: number,
): Promise<{ companyId: number; accounts: Record<AccountName, number> }> {
  const owner = companyId ?? (await query("INSERT INTO companies (name) VALUES ('Acme') RETURNING id")).rows[0].id;
  await query('DELETE FROM accounts WHERE company_id = $1', [owner]);
  const { rows } = await query<{ id: number; account_name: AccountName }>(
    `INSERT INTO accounts (company_id, account_name, account_type)
     SELECT $1, name, type FROM unnest($2::text[], $3::text[]) AS account (name, type) RETURNING id, account_name`,
    [owner, Object.keys(chart), Object.values(chart)],
  );
  const accounts = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
  return { companyId: owner, accounts: accounts as Record<AccountName, number> };
}

/**
 * The company's balances other than 0, by account name. Fails when an entry is out of balance or a cached balance isn't
 * the sum of its lines.
 */
export async function readBalances(companyId: number): Promise<Record<string, number>> {
  const { rows: unbalanced } = await query(
    `SELECT transaction_id, sum(debit) AS debits, sum(credit) AS credits FROM transaction_entries
     WHERE company_id = $1 GROUP BY transaction_id HAVING sum(debit) <> sum(credit)`,
    [companyId],
  );
  assert.deepEqual(unbalanced, [], 'Every entry balances');
  const { rows } = await query<{ account_name: string; balance: string; summed: string }>(
    `SELECT account_name, balance, COALESCE(sum(
       CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN debit - credit ELSE credit - debit END), 0) AS summed
     FROM accounts LEFT JOIN transaction_entries line ON line.account_id = accounts.id
     WHERE accounts.company_id = $1 GROUP BY accounts.id ORDER BY accounts.id`,
    [companyId],
  );
  const stale = rows.filter((account) => Number(account.balance) !== Number(account.summed));
  assert.deepEqual(stale, [], 'Cached balances equal the sums of their lines');
  const used = rows.filter((account) => Number(account.balance) !== 0);
  return Object.fromEntries(used.map((account) => [account.account_name, Number(account.balance)]));
}

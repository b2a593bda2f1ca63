// What must always hold of clients' money, for tests of whatever moves it.
import assert from 'node:assert/strict';
import { query } from '../../app/frame/server/database.ts';

/**
 * Fails unless, at the end of every day, each trust account holds in the books what the clients' ledgers say beyond its
 * opening balance, and no client is below zero, at client level or for any matter. Adjustments move no money.
 */
export async function checkTrust(companyId: number): Promise<void> {
  const { rows: days } = await query(
    `SELECT account_name, day, sum(books) OVER past AS books, sum(ledgers) OVER past AS ledgers
     FROM (
       SELECT account_name, day, sum(books) AS books, sum(ledgers) AS ledgers
       FROM accounts account JOIN (
         SELECT account_id, transaction_date AS day, debit - credit AS books, 0 AS ledgers FROM transaction_entries
         UNION ALL
         SELECT trust_account_id, entry_date, 0, signed_amount FROM trust_ledger_entries WHERE entry_type <> 'adjustment'
         UNION ALL
         SELECT id, '1900-01-01', 0, trust_opening_balance FROM accounts
       ) moved ON account_id = account.id
       WHERE is_trust_account AND company_id = $1 GROUP BY account_name, day
     ) daily WINDOW past AS (PARTITION BY account_name ORDER BY day)`,
    [companyId],
  );
  const apart = days.filter((day) => Number(day.books) !== Number(day.ledgers) && day.day !== '1900-01-01');
  assert.deepEqual(apart, [], "Books and clients' ledgers agree on every day");
  const { rows: overdrawn } = await query(
    `SELECT * FROM (
       SELECT trust_account_id, customer_id, matter_id, entry_date, sum(sum(signed_amount)) OVER (
         PARTITION BY trust_account_id, customer_id, matter_id ORDER BY entry_date
       ) AS balance
       FROM trust_ledger_entries WHERE company_id = $1 GROUP BY trust_account_id, customer_id, matter_id, entry_date
     ) held WHERE balance < 0`,
    [companyId],
  );
  assert.deepEqual(overdrawn, [], 'No client and no matter is below zero on any day');
}

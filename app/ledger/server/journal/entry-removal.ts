// Takes entries out of the journal with all that hangs on them. Whether they may go is decided by the callers.
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { noteBalanceChange } from './balances.ts';

export async function removeEntries(client: Transaction, transactionIds: readonly number[]): Promise<void> {
  if (transactionIds.length === 0) return;
  // PostgreSQL runs all four deletes to their end, though only `line` is read. Its RETURNING is
  // the last chance to learn what the lines had added to each account.
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `WITH line AS (
       DELETE FROM transaction_entries WHERE transaction_id = ANY ($1) RETURNING account_id, debit - credit AS amount
     ), assignment AS (
       DELETE FROM tracking_assignments WHERE entity_type = 'transaction' AND entity_id = ANY ($1)
     ), field_value AS (
       DELETE FROM custom_field_values WHERE entity_type = 'transaction' AND entity_id = ANY ($1)
     ), entry AS (
       DELETE FROM transactions WHERE id = ANY ($1)
     )
     SELECT account_id, sum(amount) AS amount FROM line GROUP BY account_id`,
    [transactionIds],
  );
  // The sign turns to undo the lines: debits of 100.00 and credits of 30.00 sum to 70.00, noted as
  // -7000 cents. `settle` writes it before the commit.
  for (const { account_id, amount } of rows) noteBalanceChange(client, account_id, -toCents(amount)!);
}

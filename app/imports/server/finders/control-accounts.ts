// The accounts on which customers owe and vendors are owed. A company that moves in brings its own, beside those that its new
// chart began with.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { contraReceivableSql } from '../../../ledger/server/accounts/posting-accounts.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import type { PartyType } from './parties.ts';

/** By their tag; where none has it, by their type, and else by their name, which is a pattern of LIKE in lower case. */
export async function qbControlAccountIds(
  client: Runner,
  companyId: number,
  systemType: string,
  accountType: string,
  namePattern: string,
): Promise<number[]> {
  const { rows } = await client.query<{ id: number; step: number }>(
    `SELECT id, CASE WHEN system_account_type = $2 THEN 1 WHEN account_type = $3 THEN 2 ELSE 3 END AS step
     FROM accounts
     WHERE company_id = $1 AND (system_account_type = $2 OR account_type = $3 OR lower(account_name) LIKE $4)
     ORDER BY step, id`,
    [companyId, systemType, accountType, namePattern],
  );
  return rows.filter((row) => row.step === rows[0]!.step).map((row) => row.id);
}

/** Whether customers owe, or vendors are owed, on accounts of this type. */
export const isControlType = (type: string): boolean => type === 'Accounts Receivable' || type === 'Accounts Payable';

/** All accounts whose lines say what this kind of party owes or is owed. */
export async function controlAccounts(client: Runner, companyId: number, kind: PartyType): Promise<number[]> {
  if (kind === 'vendor')
    return qbControlAccountIds(client, companyId, 'accounts_payable', 'Accounts Payable', '%accounts payable%');
  const type = 'Accounts Receivable';
  const known = await qbControlAccountIds(client, companyId, 'accounts_receivable', type, '%accounts receivable%');
  // Invoices may be posted to any account of this type.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Accounts Receivable' AND NOT ${contraReceivableSql()}`,
    [companyId],
  );
  return [...new Set([...known, ...rows.map((row) => row.id)])];
}

/**
 * Lets new invoices and bills go to the accounts that the company brought. What vendors are owed is read by the tag, so all of
 * its payable accounts have it.
 */
export async function alignControlAccounts(client: Transaction, companyId: number): Promise<void> {
  const { rowCount } = await client.query(
    `WITH brought AS (
       SELECT DISTINCT ON (account_type) account.id, account_type,
         CASE account_type WHEN 'Accounts Payable' THEN 'accounts_payable' ELSE 'accounts_receivable' END AS tag
       FROM accounts account JOIN import_records record ON record_type = 'account' AND record_id = account.id
       WHERE account.company_id = $1 AND account_type IN ('Accounts Payable', 'Accounts Receivable')
         AND system_account_type IS NULL AND is_active IS NOT FALSE AND NOT ${contraReceivableSql()}
       ORDER BY account_type, account.id
     ), unused AS (
       UPDATE accounts SET system_account_type = NULL FROM brought
       WHERE company_id = $1 AND system_account_type = tag
         AND NOT EXISTS (SELECT FROM transaction_entries WHERE account_id = accounts.id)
       RETURNING tag
     )
     UPDATE accounts SET system_account_type = tag, updated_at = now() FROM brought
     WHERE accounts.id = brought.id AND (tag = 'accounts_payable' OR tag IN (SELECT tag FROM unused))`,
    [companyId],
  );
  const further = await client.query(
    `UPDATE accounts SET system_account_type = 'accounts_payable', updated_at = now()
     WHERE company_id = $1 AND account_type = 'Accounts Payable' AND system_account_type IS NULL
       AND id IN (SELECT record_id FROM import_records WHERE company_id = $1 AND record_type = 'account')`,
    [companyId],
  );
  if (rowCount + further.rowCount > 0) await invalidateReportCache(companyId, client);
}

// The journal as somebody may read it. Entries of payroll tell what colleagues earn. Whoever may not know gets them as
// "Payroll", without a name or memo, and with their lines on bank accounts alone: those are on the bank's statement.
//
// Both tables have a column that says so, which is empty for all other entries: looked up in the entries, what a line may
// tell would cost more than the line.
import type { Runner } from '../../../frame/server/database.ts';
import { payrollOwner, seesPay } from '../../common/pay-readers.ts';

/** What stands after FROM and JOIN in statements that show single entries or lines. Sums read the tables themselves. */
export interface JournalView {
  /** In place of `transactions`. */
  entries: string;
  /** In place of `transaction_entries`. */
  lines: string;
  /** The same with all lines, for balances after each of them. Those that `is_hidden` count, and are shown to nobody. */
  countedLines: string;
  /** Holds for rows of `transaction_entries` whose names and memos may be read. */
  tellsText: string;
}

/** Of somebody whose role isn't known, nothing is. */
export function journalFor(role: string | undefined): JournalView {
  return role !== undefined && seesPay(role) ? wholeJournal : journalWithoutPay;
}

export const wholeJournal: JournalView = {
  entries: 'transactions',
  lines: 'transaction_entries',
  countedLines: '(SELECT *, FALSE AS is_hidden FROM transaction_entries)',
  tellsText: 'TRUE',
};

const lineColumnsSql = `id, company_id, transaction_id, account_id, debit, credit, transaction_date, class_id, location_id,
  is_reconciled, reconciled_date, reconciliation_batch_id, is_public,
  CASE WHEN is_public IS NULL THEN memo END AS memo,
  CASE WHEN is_public IS NULL THEN entity_type END AS entity_type,
  CASE WHEN is_public IS NULL THEN entity_id END AS entity_id,
  CASE WHEN is_public IS NULL THEN entity_name END AS entity_name`;

export const journalWithoutPay: JournalView = {
  entries: `(
    SELECT id, company_id, transaction_date, reference_number, transaction_type, class_id, location_id, owner_type, owner_id,
      is_voided, void_transaction_id, reconciled, print_later, review_status, reviewed_by, reviewed_at, created_by,
      created_at, updated_at, approval_status, approved_by, approved_at, approval_notes, intercompany_partner_company_id,
      import_batch_id, matter_id, sales_rep_id, public_amount,
      COALESCE(public_amount, total_amount) AS total_amount,
      CASE WHEN public_amount IS NULL THEN description ELSE 'Payroll' END AS description,
      CASE WHEN public_amount IS NULL THEN entity_type END AS entity_type,
      CASE WHEN public_amount IS NULL THEN entity_id END AS entity_id,
      CASE WHEN public_amount IS NULL THEN payee_address END AS payee_address
    FROM transactions WHERE public_amount IS DISTINCT FROM 0)`,
  lines: `(SELECT ${lineColumnsSql} FROM transaction_entries WHERE is_public IS NOT FALSE)`,
  countedLines: `(SELECT ${lineColumnsSql}, is_public IS FALSE AS is_hidden FROM transaction_entries)`,
  tellsText: 'is_public IS NULL',
};

/** Says of the entries of payroll among `chosen`, and of those that take one back, what everybody may know. */
export const markPaySql = (chosen: string) => `
  WITH pay AS (
    SELECT id FROM transactions entry WHERE ${chosen} AND (
      owner_type = '${payrollOwner}' OR owner_type = 'voided transaction' AND EXISTS (
        SELECT FROM transactions WHERE id = entry.owner_id AND owner_type = '${payrollOwner}'
      )
    )
  ), line AS (
    UPDATE transaction_entries line SET is_public = account_type = 'Bank' OR is_bank_account IS TRUE
    FROM pay, accounts WHERE line.transaction_id = pay.id AND accounts.id = account_id
    RETURNING pay.id, CASE WHEN is_public THEN debit + credit ELSE 0 END AS amount
  )
  UPDATE transactions SET public_amount = line.amount
  FROM (SELECT id, sum(amount) AS amount FROM line GROUP BY id) line WHERE transactions.id = line.id`;

/** For entries that are written past the journal, as out of a company's file. */
export async function markPayOfCompany(client: Runner, companyId: number): Promise<void> {
  await client.query(markPaySql('company_id = $1'), [companyId]);
}

export async function markPay(client: Runner, entryIds: readonly number[]): Promise<void> {
  await client.query(markPaySql('id = ANY ($1)'), [entryIds]);
}

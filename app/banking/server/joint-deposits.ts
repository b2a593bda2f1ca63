// What reaches the bank as one deposit, while the books have an entry for each part of it: an offering, by what its givers have
// restricted. The area that posts such entries says how its records are found.
import { centsToDecimal } from '../../frame/common/money.ts';
import type { Runner } from '../../frame/server/database.ts';
import type { ExistingEntry } from '../common/bank-lines.ts';

/** A journal line that no bank line has taken, or several that are one deposit. */
export interface Candidate extends Omit<ExistingEntry, 'confidence'> {
  account_id: number;
  amount: string;
  /** The statement of this account from which it was posted, if it was. */
  statement_id: number | null;
  statement_type: string | null;
  /** All accounts that the entry moves. */
  account_ids: number[];
}

const records = new Map<string, string>();

/**
 * The entries of one owner of this type are one bank line on each day. `sql` answers the `id` of the records of the company $1
 * that may have posted between the days $2 and $3.
 */
export function depositTogether(ownerType: string, sql: string): void {
  records.set(ownerType, sql);
}

/** Their entries are no bank lines by themselves. */
export const jointOwners = (): string[] => [...records.keys()];

/** Those of the given accounts and amounts that no bank line has taken. */
export async function findJointDeposits(
  client: Runner,
  companyId: number,
  [from, to]: readonly [string, string],
  accountIds: readonly number[],
  amounts: readonly string[],
): Promise<Candidate[]> {
  const found: Candidate[] = [];
  for (const [ownerType, sql] of records) {
    const { rows } = await client.query<Candidate>(
      `SELECT account_id, sum(debit - credit) AS amount, NULL::integer AS statement_id, NULL::text AS statement_type,
         min(entry.id) AS transaction_id, entry.transaction_date, min(transaction_type) AS transaction_type,
         min(entry.description) AS description, min(reference_number) AS reference_number, NULL::text AS party_name,
         '{}'::integer[] AS account_ids
       FROM (${sql}) record
       JOIN transactions entry ON owner_id = record.id AND owner_type = $4 AND NOT is_voided
       JOIN transaction_entries line ON line.transaction_id = entry.id AND account_id = ANY ($5)
       WHERE entry.transaction_date BETWEEN $2 AND $3
       GROUP BY account_id, owner_id, entry.transaction_date
       HAVING sum(debit - credit) = ANY ($6) AND NOT EXISTS (
         SELECT FROM pending_transactions other
         WHERE (imported_transaction_id = ANY (array_agg(entry.id))
             OR matched_transaction_id = ANY (array_agg(entry.id)) AND status = 'pending' AND match_stage = 'matches_existing')
           AND bank_account_id = account_id
       )`,
      [companyId, from, to, ownerType, accountIds, amounts],
    );
    found.push(...rows);
  }
  return found;
}

/** Whether the entry is part of a deposit of this amount that no accepted bank line has taken. */
export async function isJointDepositFree(
  client: Runner,
  entryId: number,
  accountId: number,
  cents: number,
): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM transactions entry
     JOIN transactions part ON part.owner_id = entry.owner_id AND part.owner_type = entry.owner_type
       AND part.transaction_date = entry.transaction_date AND NOT part.is_voided
     JOIN transaction_entries line ON line.transaction_id = part.id AND account_id = $2
     WHERE entry.id = $1 AND entry.owner_type = ANY ($4)
     HAVING sum(debit - credit) = $3 AND NOT EXISTS (
       SELECT FROM pending_transactions WHERE imported_transaction_id = ANY (array_agg(part.id)) AND bank_account_id = $2
     )`,
    [entryId, accountId, centsToDecimal(cents), jointOwners()],
  );
  return rowCount > 0;
}

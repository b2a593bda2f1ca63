// What is left of donors' restrictions, read from the journal and kept nowhere else: so refunds, voids and corrections need no
// care. Gifts add to it, releases take off, and closings only move it from income to equity.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { INCOME_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { restrictionKey } from '../../../ledger/server/dimensions/restriction-tags.ts';
import { netAssetClassSql } from './net-asset-accounts.ts';

/** Later than any entry. */
export const everything = 'infinity';

/**
 * The entries of the company $1 that belong to a restriction, as `restriction_id` and `entry_id`: those that carry it, and
 * those that its invoices and bills have posted.
 */
export const restrictedEntriesSql = `
  SELECT legacy_id AS restriction_id, entity_id AS entry_id
  FROM tracking_dimension_values value JOIN tracking_assignments tag ON tag.value_id = value.id
  WHERE value.company_id = $1 AND legacy_kind = '${restrictionKey}' AND tag.entity_type = 'transaction'
  UNION
  SELECT legacy_id, entry.id
  FROM tracking_dimension_values value JOIN tracking_assignments tag ON tag.value_id = value.id
  JOIN transactions entry ON entry.owner_id = tag.entity_id AND entry.owner_type = tag.entity_type
  WHERE value.company_id = $1 AND legacy_kind = '${restrictionKey}' AND tag.entity_type IN ('invoice', 'bill')`;

/** An entry releases what it takes from restricted equity. A year in which more went back to donors than came in closes so, too. */
export const isReleaseSql = "taken > 0 AND NOT is_voided AND transaction_type IS DISTINCT FROM 'Year-End Close'";

/** Whole cents. */
export interface RestrictionBalance {
  /** What is left by the books. */
  left: number;
  released: number;
}

/** At the end of a day, by restriction. Those without entries are missing. */
export async function readRestrictionBalances(
  client: Runner,
  companyId: number,
  day: string,
  restrictionId: number | null = null,
): Promise<Map<number, RestrictionBalance>> {
  const { rows } = await client.query<{ restriction_id: number; left: string; released: string }>(
    `WITH restricted AS MATERIALIZED (
       SELECT * FROM (${restrictedEntriesSql}) each WHERE $3::integer IS NULL OR restriction_id = $3
     ), counted AS MATERIALIZED (
       SELECT id, account_type = 'Equity' AS is_equity FROM accounts
       WHERE company_id = $1 AND (account_type IN ${INCOME_TYPES_SQL}
         OR account_type = 'Equity' AND ${netAssetClassSql} <> 'without_donor_restrictions')
     ), entry AS (
       -- Entry by entry, since few of the books' entries are restricted, while their accounts may hold most lines.
       SELECT restriction_id, entry_id, added, taken
       FROM restricted CROSS JOIN LATERAL (
         SELECT sum(credit - debit) AS added,
           sum(debit - credit) FILTER (WHERE account_id = ANY (ARRAY (SELECT id FROM counted WHERE is_equity))) AS taken
         FROM transaction_entries
         WHERE transaction_id = entry_id AND transaction_date <= $2 AND account_id = ANY (ARRAY (SELECT id FROM counted))
       ) line
       WHERE added IS NOT NULL
     )
     SELECT restriction_id, sum(added) AS left, COALESCE(sum(taken) FILTER (WHERE ${isReleaseSql}), 0) AS released
     FROM entry
     CROSS JOIN LATERAL (SELECT is_voided, transaction_type FROM transactions WHERE id = entry_id OFFSET 0) header
     GROUP BY restriction_id`,
    [companyId, day, restrictionId],
  );
  return new Map(
    rows.map((row) => [row.restriction_id, { left: toCents(row.left)!, released: toCents(row.released)! }]),
  );
}

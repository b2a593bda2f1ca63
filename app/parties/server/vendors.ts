// Vendors: from whom the company buys.
import { type BodyColumns, readColumns, readText } from '../../frame/common/body-columns.ts';
import { textOrNull } from '../../frame/common/field-rules.ts';
import type { Runner } from '../../frame/server/database.ts';
import { type Pagination, type Paging, paginationOf } from '../../frame/server/paging.ts';
import { readId } from '../../frame/server/routes.ts';
import type { Columns } from '../../frame/server/rows.ts';
import { vendorKind } from '../common/party-kinds.ts';
import { contactColumns, countParties, type PartyFilter, type PartyRow, partyFilterSql, rangeOf } from './parties.ts';
import { unappliedVendorPaymentsAllSql } from './unapplied-payments.ts';

/** By vendor, over the company as $1. What was paid on a bill in another currency counts as it was booked. */
const owedOnBillsSql = `
  SELECT vendor_id, sum(CASE
    WHEN COALESCE(currency, 'USD') = 'USD' THEN total_amount - amount_paid
    ELSE base_currency_total - COALESCE(
      (SELECT sum(COALESCE(base_amount, amount)) FROM bill_payments WHERE bill_id = bills.id), 0)
  END) AS balance
  FROM bills WHERE company_id = $1 AND status <> 'paid' AND lower(status) NOT IN ('void', 'voided', 'cancelled')
  GROUP BY vendor_id`;

/** Vendors with what the company owes them, in US dollars. Without paging all of them, and no pagination. */
export async function readVendors(
  client: Runner,
  companyId: number,
  filter: PartyFilter,
  paging: Paging | null,
): Promise<{ vendors: PartyRow[]; pagination: Pagination | null }> {
  const pagination = paging && paginationOf(paging, await countParties(client, vendorKind, companyId, filter));
  const { rows } = await client.query<PartyRow>(
    `SELECT vendors.*, COALESCE(owed.balance, 0)::float8 - COALESCE(waiting.unapplied, 0)::float8 AS balance
     FROM vendors LEFT JOIN (${owedOnBillsSql}) owed ON owed.vendor_id = vendors.id
       LEFT JOIN (
         SELECT vendor_id, sum(unapplied) AS unapplied FROM (${unappliedVendorPaymentsAllSql()}) payment GROUP BY vendor_id
       ) waiting ON waiting.vendor_id = vendors.id
     WHERE ${partyFilterSql(vendorKind)}
     ORDER BY vendor_name LIMIT $4 OFFSET $5`,
    [companyId, filter.includeInactive, filter.search, ...rangeOf(paging)],
  );
  return { vendors: rows, pagination };
}

/**
 * The columns that a request to create or update a vendor stores: what is absent becomes null, since callers send the
 * whole record. Business name, terms and tax id change only when the request carries them.
 */
export async function vendorColumns(
  client: Runner,
  companyId: number,
  fields: Record<string, unknown>,
): Promise<Columns> {
  return {
    vendor_name: fields.vendorName,
    ...contactColumns(fields),
    zelle_recipient_name: textOrNull(fields.zelleRecipientName),
    zelle_recipient_type: textOrNull(fields.zelleRecipientType) ?? 'business',
    zelle_email: textOrNull(fields.zelleEmail),
    zelle_phone: textOrNull(fields.zellePhone),
    default_expense_account_id: await resolveVendorDefaultExpenseAccount(
      client,
      fields.defaultExpenseAccountId,
      companyId,
    ),
    ...readColumns(fields, furtherColumns),
  };
}

const furtherColumns: BodyColumns = {
  company_name: [readText, 'companyName'],
  payment_terms: [readText, 'paymentTerms'],
  tax_id: [readText, 'taxId'],
};

/** The id of an expense account of the company. Anything else means no default and doesn't keep a vendor from being saved. */
export async function resolveVendorDefaultExpenseAccount(
  client: Runner,
  rawId: unknown,
  companyId: number,
): Promise<number | null> {
  const accountId = readId(rawId);
  if (accountId === null) return null;
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts
     WHERE id = $1 AND company_id = $2
       AND (account_type ILIKE 'expense%' OR account_type IN ('Cost of Goods Sold', 'COGS'))`,
    [accountId, companyId],
  );
  return rows[0]?.id ?? null;
}

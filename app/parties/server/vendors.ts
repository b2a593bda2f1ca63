// Vendors: from whom the company buys.
import { type BodyColumns, readColumns, readText } from '../../frame/common/body-columns.ts';
import { textOrNull } from '../../frame/common/field-rules.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import type { Pagination } from '../../frame/common/pagination.ts';
import type { Runner } from '../../frame/server/database.ts';
import { type Paging, paginationOf } from '../../frame/server/paging.ts';
import { readId } from '../../frame/server/routes.ts';
import type { Columns } from '../../frame/server/rows.ts';
import { KeptFigures } from '../../ledger/server/journal/kept-figures.ts';
import type { PartyTotals } from '../common/party-account.ts';
import { vendorKind } from '../common/party-kinds.ts';
import { contactColumns, type PartyFilter, type PartyRow, partyFilterSql, rangeOf } from './parties.ts';
import { maskTaxNumber, taxNumberColumns } from './tax-numbers.ts';

/**
 * By vendor, what the payable accounts of the company $1 say: the open bills less payments that pay no bill yet. A line without
 * a party belongs to its entry's vendor.
 */
const payableSql = `
  WITH payable AS MATERIALIZED (
    SELECT entity_type, entity_id, CASE WHEN entity_type IS NULL THEN transaction_id END AS transaction_id,
      sum(credit - debit) AS amount
    FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
    WHERE account.company_id = $1 AND system_account_type = 'accounts_payable'
    GROUP BY 1, 2, 3
  )
  SELECT vendor_id, sum(amount) AS balance
  FROM (
    SELECT entity_id AS vendor_id, amount FROM payable WHERE entity_type = 'vendor'
    UNION ALL
    SELECT entry.entity_id, amount FROM payable JOIN transactions entry ON entry.id = payable.transaction_id
    WHERE payable.entity_type IS NULL AND entry.entity_type = 'vendor'
  ) owed
  WHERE vendor_id IS NOT NULL GROUP BY vendor_id`;

/**
 * What those accounts don't know: imported bills and payments may have no journal entry, and count by themselves. Others
 * stand for a line of one.
 */
const unpostedSql = `
  SELECT vendor_id, total_amount - amount_paid AS balance, 0 AS overdue FROM bills
  WHERE company_id = $1 AND transaction_id IS NULL AND journal_line_id IS NULL AND lower(status) NOT IN ('paid', 'void', 'voided', 'cancelled')
  UNION ALL
  SELECT vendor_id, payment.amount, 0 FROM bills bill JOIN bill_payments payment ON payment.bill_id = bill.id
  WHERE bill.company_id = $1 AND bill.transaction_id IS NULL AND bill.journal_line_id IS NULL AND payment.transaction_id IS NOT NULL
  UNION ALL
  SELECT vendor_id, -payment.amount, 0 FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
  WHERE payment.company_id = $1 AND payment.transaction_id IS NULL AND bill.transaction_id IS NOT NULL`;

/** Holds for bills that count as owed. */
export const isOwedBillSql = "lower(status) NOT IN ('void', 'voided', 'cancelled')";

/** What is still owed on a bill, in US dollars. What was paid on one in another currency counts as it was booked. */
export const billBalanceSql = `(CASE
    WHEN COALESCE(currency, 'USD') = 'USD' THEN total_amount - amount_paid
    ELSE base_currency_total - COALESCE(
      (SELECT sum(COALESCE(base_amount, amount)) FROM bill_payments WHERE bill_id = bills.id), 0)
  END)`;

export interface VendorPage {
  vendors: PartyRow[];
  /** Both are left out of a list without pages. */
  pagination: Pagination | null;
  summary: PartyTotals | null;
}

/** Vendors with what the company owes them, in US dollars. Without paging all of them. */
export async function readVendors(
  client: Runner,
  companyId: number,
  filter: PartyFilter,
  paging: Paging | null,
): Promise<VendorPage> {
  const sums = await readSums(client, companyId);
  const { rows } = await client.query<PartyRow>(
    `SELECT * FROM vendors WHERE ${partyFilterSql(vendorKind)} ORDER BY vendor_name LIMIT $4 OFFSET $5`,
    [companyId, filter.includeInactive, filter.search, ...rangeOf(paging)],
  );
  const vendors = rows.map((vendor) => ({
    ...maskTaxNumber(vendor),
    balance: 0,
    overdue: 0,
    ...sums.get(vendor.id as number),
  }));
  if (!paging) return { vendors, pagination: null, summary: null };
  const { rows: matching } = await client.query<{ id: number }>(
    `SELECT id FROM vendors WHERE ${partyFilterSql(vendorKind)}`,
    [companyId, filter.includeInactive, filter.search],
  );
  const total = (column: keyof VendorSums) =>
    matching.reduce((sum, { id }) => sum + (toCents(sums.get(id)?.[column]) ?? 0), 0);
  return {
    vendors,
    pagination: paginationOf(paging, matching.length),
    summary: {
      count: matching.length,
      outstanding: centsToNumber(total('balance')),
      overdue: centsToNumber(total('overdue')),
    },
  };
}

interface VendorSums {
  balance: number;
  overdue: number;
}

/** In cents, by vendor. */
const keptPayables = new KeptFigures<ReadonlyMap<number, number>>(50);

/** Joined to the vendors here: PostgreSQL can't know how many rows the sums have, and would compare each with each. */
async function readSums(client: Runner, companyId: number): Promise<Map<number, VendorSums>> {
  const payables = await keptPayables.read(client, companyId, null, () => sumPayables(client, companyId));
  const { rows } = await client.query<{ vendor_id: number; balance: string; overdue: string }>(
    `SELECT vendor_id, sum(balance) AS balance, COALESCE(sum(overdue), 0) AS overdue
     FROM (
       ${unpostedSql}
       UNION ALL
       SELECT vendor_id, 0, ${billBalanceSql} FROM bills
       WHERE company_id = $1 AND due_date < $2 AND status <> 'paid' AND ${isOwedBillSql}
     ) part
     WHERE vendor_id IS NOT NULL GROUP BY vendor_id`,
    [companyId, todayLocal()],
  );
  const sums = new Map([...payables].map(([id, cents]) => [id, { balance: centsToNumber(cents), overdue: 0 }]));
  for (const { vendor_id, balance, overdue } of rows) {
    const cents = (payables.get(vendor_id) ?? 0) + toCents(balance)!;
    sums.set(vendor_id, { balance: centsToNumber(cents), overdue: centsToNumber(toCents(overdue)!) });
  }
  return sums;
}

async function sumPayables(client: Runner, companyId: number): Promise<Map<number, number>> {
  const { rows } = await client.query<{ vendor_id: number; balance: string }>(payableSql, [companyId]);
  return new Map(rows.map(({ vendor_id, balance }) => [vendor_id, toCents(balance)!]));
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
    ...taxNumberColumns(fields.taxId),
  };
}

const furtherColumns: BodyColumns = {
  company_name: [readText, 'companyName'],
  payment_terms: [readText, 'paymentTerms'],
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

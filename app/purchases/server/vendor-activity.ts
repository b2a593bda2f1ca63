// What a company spends with a vendor without a bill: checks, card charges and journal entries that name the vendor.
import { query } from '../../frame/server/database.ts';
import { type CompanyCall, pathId, type Route } from '../../frame/server/routes.ts';
import type { DirectExpenses, VendorEntry } from '../common/vendor-activity.ts';

const vendorId = (call: CompanyCall) => pathId(call, 'Vendor not found');

/**
 * Both handlers take the company from the call and only the vendor from the path. An id that no
 * entry of this company names gives an empty list and a total of 0.
 */
export const vendorActivityRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/vendors/:id/transactions',
    failure: 'Failed to fetch vendor transactions',
    handle: (call) => listVendorEntries(call.companyId, vendorId(call)),
  },
  {
    method: 'GET',
    path: '/api/vendors/:id/direct-expense-total',
    failure: 'Failed to fetch vendor direct expense total',
    handle: (call) => sumDirectExpenses(call.companyId, vendorId(call)),
  },
];

/** Entries that name the vendor in their header or in a line, over the parameters company and vendor. */
const entriesOfVendor = `
  SELECT transaction_id FROM transaction_entries WHERE entity_id = $2 AND entity_type = 'vendor' AND company_id = $1
  UNION
  SELECT id FROM transactions WHERE entity_id = $2 AND entity_type = 'vendor' AND company_id = $1`;

/** One row for each entry, from the line that says most: the vendor's own, else the first debit. */
async function listVendorEntries(companyId: number, vendorId: number): Promise<VendorEntry[]> {
  // The lateral join ends in LIMIT 1, so an entry with several lines for the vendor still gives
  // one row. IS TRUE matters in its order: a line without a party compares as null, and PostgreSQL
  // puts nulls first when sorting downwards, ahead of the vendor's own line. Payments of bills and
  // invoices are recognised by their payment rows, not by their type.
  const { rows } = await query<VendorEntry>(
    `SELECT entry.id AS transaction_id, entry.transaction_date, entry.description, entry.reference_number,
       line.memo, line.debit AS debit_amount, line.credit AS credit_amount, line.account_name
     FROM transactions entry CROSS JOIN LATERAL (
       SELECT memo, debit, credit, account_name
       FROM transaction_entries JOIN accounts account ON account.id = account_id
       WHERE transaction_id = entry.id
       ORDER BY (entity_type = 'vendor' AND entity_id = $2) IS TRUE DESC, debit > 0 DESC, transaction_entries.id LIMIT 1
     ) line
     WHERE entry.company_id = $1 AND NOT entry.is_voided AND entry.id IN (${entriesOfVendor})
       AND entry.transaction_type NOT IN ('Invoice', 'Bill')
       AND NOT EXISTS (SELECT FROM bill_payments WHERE transaction_id = entry.id)
       AND NOT EXISTS (SELECT FROM invoice_payments WHERE transaction_id = entry.id)
     ORDER BY entry.transaction_date DESC, entry.id DESC`,
    [companyId, vendorId],
  );
  return rows;
}

/**
 * Adds up lines, not entries, and only those on expense accounts. A line that names a party counts
 * for that party alone; a line that names none falls back on the header. With a header for vendor
 * A, a bare line of 5 and a line of 30 for vendor B, A gets 5 and B gets 30. An entry that credits
 * accounts payable is left out whole, since it records a debt and not money spent.
 */
async function sumDirectExpenses(companyId: number, vendorId: number): Promise<DirectExpenses> {
  // Credits are subtracted, so a refund lowers the total. Several lines of one entry count as one
  // transaction, hence DISTINCT. The casts deliver plain numbers, whereas the amounts in the list
  // above arrive as text such as '10.00'.
  const { rows } = await query<DirectExpenses>(
    `SELECT COALESCE(sum(debit - credit), 0)::float8 AS total, count(DISTINCT entry.id)::integer AS "transactionCount"
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
       JOIN accounts account ON account.id = line.account_id
     WHERE entry.company_id = $1 AND NOT entry.is_voided AND entry.id IN (${entriesOfVendor})
       AND account_type IN ('Expense', 'Other Expense', 'Cost of Goods Sold')
       AND entry.transaction_type IS DISTINCT FROM 'Bill'
       AND CASE WHEN line.entity_type IS NULL
         THEN entry.entity_type = 'vendor' AND entry.entity_id = $2
         ELSE line.entity_type = 'vendor' AND line.entity_id = $2
       END
       AND NOT EXISTS (SELECT FROM bill_payments WHERE transaction_id = entry.id)
       AND NOT EXISTS (
         SELECT FROM transaction_entries owed JOIN accounts payable ON payable.id = owed.account_id
         WHERE owed.transaction_id = entry.id AND owed.credit > 0 AND payable.system_account_type = 'accounts_payable'
       )`,
    [companyId, vendorId],
  );
  // An aggregate without GROUP BY returns one row even when nothing matches, so the first row
  // exists.
  return rows[0]!;
}

// Money that was paid to vendors and pays no bill yet: what a journal entry took off the payable account for a vendor, less
// what bills got of it. Whoever sums up payables takes it off the open bills, or the sum isn't what the ledger says.

/** A parameter of the query that holds a date, or no bound. */
type AsOf = 'NULL' | `$${number}::date`;

/** Lines that may be such payments, over the company as $1. A line without a party belongs to its entry's vendor. */
const paidLines = `
  SELECT entry.id AS transaction_id, debit - credit AS amount,
    CASE WHEN line.entity_type = 'vendor' THEN line.entity_id ELSE entry.entity_id END AS vendor_id
  FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
    JOIN transactions entry ON entry.id = line.transaction_id
  WHERE account.company_id = $1 AND account.system_account_type = 'accounts_payable' AND NOT entry.is_voided
    AND COALESCE(entry.transaction_type, '') NOT IN ('Bill', 'Vendor Credit', 'Vendor Refund')
    AND (line.entity_type = 'vendor' OR (line.entity_type IS NULL AND entry.entity_type = 'vendor'))
    AND NOT EXISTS (SELECT FROM vendor_credit_applications WHERE transaction_id = entry.id)`;

/** What bills got of entries, in US dollars. */
const usedAmounts = `
  SELECT payment.transaction_id, bill.vendor_id, COALESCE(base_amount, amount) AS amount
  FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
  WHERE payment.company_id = $1 AND payment.transaction_id IS NOT NULL`;

function unappliedSql(lines: string, used: string): string {
  return `SELECT paid.vendor_id, entry.id AS transaction_id, entry.transaction_date, entry.reference_number,
      entry.transaction_type, paid.amount - COALESCE(used.amount, 0) AS unapplied
    FROM (
      SELECT vendor_id, transaction_id, sum(amount) AS amount FROM (${lines}) line
      WHERE vendor_id IS NOT NULL GROUP BY vendor_id, transaction_id HAVING sum(amount) > 0
    ) paid
    LEFT JOIN (
      SELECT vendor_id, transaction_id, sum(amount) AS amount FROM (${used}) part GROUP BY vendor_id, transaction_id
    ) used USING (vendor_id, transaction_id)
    JOIN transactions entry ON entry.id = paid.transaction_id
    WHERE paid.amount - COALESCE(used.amount, 0) > 0.005`;
}

/** Every unapplied payment of the company, which is $1: one row for each entry and vendor. */
export function unappliedVendorPaymentsAllSql(asOf: AsOf = 'NULL'): string {
  const lines = asOf === 'NULL' ? paidLines : `${paidLines} AND entry.transaction_date <= ${asOf}`;
  return unappliedSql(lines, usedAmounts);
}

/** The same for the vendor $2. */
export const UNAPPLIED_VENDOR_PAYMENTS_SQL = unappliedSql(
  `SELECT * FROM (${paidLines} AND line.transaction_id IN (
     SELECT transaction_id FROM transaction_entries WHERE entity_id = $2 AND entity_type = 'vendor'
     UNION ALL
     SELECT id FROM transactions WHERE entity_id = $2 AND entity_type = 'vendor'
   )) line WHERE vendor_id = $2`,
  `${usedAmounts} AND bill.vendor_id = $2`,
);

/** The same for one entry, $2. */
export const unappliedOfEntrySql = unappliedSql(
  `${paidLines} AND entry.id = $2`,
  `${usedAmounts} AND payment.transaction_id = $2`,
);

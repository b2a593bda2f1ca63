// Money that was paid to vendors and pays no bill yet: what a journal entry took off the payable account for a vendor, less
// what bills got of it. Whoever sums up open bills takes it off, or the sum isn't what the ledger says.

/** A parameter of the query that holds a date, or no bound. */
type AsOf = 'NULL' | `$${number}::date`;

const payables = "(SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_payable')";

/** A journal entry may owe a vendor something, for which a bill stands, and pay another bill at once. */
const isOfNoBillSql = 'NOT EXISTS (SELECT FROM bills WHERE journal_line_id = line.id)';

/** What entries took off the payable. A line without a party belongs to its entry's vendor. */
const paidLines = (ofLine = '', ofEntry = '') => `
  SELECT transaction_id, line.entity_id AS vendor_id, debit - credit AS amount
  FROM transaction_entries line
  WHERE account_id IN ${payables} AND line.entity_type = 'vendor' ${ofLine} AND ${isOfNoBillSql}
  UNION ALL
  SELECT transaction_id, entry.entity_id, debit - credit
  FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
  WHERE account_id IN ${payables} AND line.entity_type IS NULL AND entry.entity_type = 'vendor' ${ofEntry}
    AND ${isOfNoBillSql}`;

/**
 * What bills got of entries, in US dollars. Money for a bill of a later day was still unapplied, and so was a credit, which has
 * an entry for each use.
 */
const usedAmounts = (asOf: AsOf = 'NULL', narrowed = '') => {
  const ofBills = `JOIN bills bill ON bill.id = use.bill_id
    WHERE use.company_id = $1 AND use.transaction_id IS NOT NULL AND (${asOf}::date IS NULL OR bill_date <= ${asOf}) ${narrowed}`;
  return `
    SELECT use.transaction_id, bill.vendor_id, COALESCE(base_amount, amount) AS amount FROM bill_payments use ${ofBills}
    UNION ALL
    SELECT use.transaction_id, bill.vendor_id, amount FROM vendor_credit_applications use ${ofBills}`;
};

/** Few entries have something left: only these are looked at more closely. */
const unappliedSql = (lines: string, used: string, asOf: AsOf = 'NULL') => `
  SELECT vendor_id, entry.id AS transaction_id, entry.transaction_date, entry.reference_number, entry.transaction_type,
    unapplied
  FROM (
    SELECT paid.vendor_id, paid.transaction_id, paid.amount - COALESCE(used.amount, 0) AS unapplied
    FROM (
      SELECT vendor_id, transaction_id, sum(amount) AS amount FROM (${lines}) line
      GROUP BY vendor_id, transaction_id HAVING sum(amount) > 0
    ) paid
    LEFT JOIN (
      SELECT vendor_id, transaction_id, sum(amount) AS amount FROM (${used}) part GROUP BY vendor_id, transaction_id
    ) used USING (vendor_id, transaction_id)
    WHERE paid.amount - COALESCE(used.amount, 0) > 0.005
    OFFSET 0
  ) waiting
  JOIN transactions entry ON entry.id = waiting.transaction_id
  WHERE NOT entry.is_voided
    -- Of vendor credits only those are money that waits that were imported, or put on a bill of a later day.
    AND (entry.import_batch_id IS NOT NULL OR entry.owner_type = 'vendor credit'
      OR COALESCE(entry.transaction_type, '') NOT IN ('Bill', 'Vendor Credit', 'Vendor Refund'))
    -- A transfer that came back has paid the vendor nothing.
    AND NOT EXISTS (
      SELECT FROM bank_transfers transfer JOIN transactions reversal ON reversal.id = reversal_transaction_id
      WHERE transfer.transaction_id = entry.id AND (${asOf}::date IS NULL OR reversal.transaction_date <= ${asOf})
    )
    AND (${asOf}::date IS NULL OR entry.transaction_date <= ${asOf})`;

/** Every unapplied payment of the company, which is $1: one row for each entry and vendor. */
export function unappliedVendorPaymentsAllSql(asOf: AsOf = 'NULL'): string {
  return unappliedSql(paidLines(), usedAmounts(asOf), asOf);
}

/** The same for the vendor $2. */
export const UNAPPLIED_VENDOR_PAYMENTS_SQL = unappliedSql(
  paidLines('AND line.entity_id = $2', 'AND entry.entity_id = $2'),
  usedAmounts('NULL', 'AND bill.vendor_id = $2'),
);

/** The same for one entry, $2. */
export const unappliedOfEntrySql = unappliedSql(
  paidLines('AND transaction_id = $2', 'AND entry.id = $2'),
  usedAmounts('NULL', 'AND use.transaction_id = $2'),
);

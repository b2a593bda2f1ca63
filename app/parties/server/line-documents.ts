// Documents that post nothing, since they stand for a line of an entry that was there before them: what a customer owed when
// the company moved in, or a credit within a journal entry. Whoever counts entries beside documents leaves these lines out.

/** Says of a row of `transaction_entries` that no document stands for it. */
export const isLineOfNoDocumentSql = (line = 'line'): string =>
  `(NOT EXISTS (SELECT FROM invoices WHERE journal_line_id = ${line}.id)
    AND NOT EXISTS (SELECT FROM customer_payments WHERE journal_line_id = ${line}.id)
    AND NOT EXISTS (SELECT FROM bills WHERE journal_line_id = ${line}.id))`;

/** Older versions left the entries of documents without an owner: the documents still name them. */
export const isEntryOfNoDocumentSql = (entry = 'entry'): string =>
  [
    ...['invoices', 'invoice_payments', 'customer_payments', 'customer_credits', 'customer_refunds', 'payment_refunds'],
    ...['bills', 'bill_payments', 'vendor_credit_applications', 'vendor_credit_refunds'],
  ]
    .map((table) => `NOT EXISTS (SELECT FROM ${table} WHERE transaction_id = ${entry}.id)`)
    .join(' AND ');

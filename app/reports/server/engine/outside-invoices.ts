// Invoices that customers got from another program. Their entries are ordinary ones, which name no document that could be paid. On
// the cash basis their income counts as they are paid all the same, so whoever posts them says here what they are, and what pays them.
import type { Runner } from '../../../frame/server/database.ts';
import { isEntryOfNoDocumentSql, isLineOfNoDocumentSql } from '../../../parties/server/line-documents.ts';

export interface OutsideInvoice {
  /** By it payments find the invoice, whichever of them is recorded first. */
  name: string;
  transactionId: number;
}

export interface OutsidePayment {
  transactionId: number;
  /** The name of the invoice that gets so much of it. */
  invoice: string;
  cents: number;
}

/** Belongs into the transaction that posts the entries. */
export async function noteOutsideInvoices(
  client: Runner,
  companyId: number,
  invoices: readonly OutsideInvoice[],
  payments: readonly OutsidePayment[],
): Promise<void> {
  if (invoices.length > 0)
    await client.query(
      `INSERT INTO outside_invoices (transaction_id, company_id, name)
       SELECT id, $1, name FROM unnest($2::integer[], $3::text[]) AS invoice (id, name) ON CONFLICT DO NOTHING`,
      [companyId, invoices.map((invoice) => invoice.transactionId), invoices.map((invoice) => invoice.name)],
    );
  if (payments.length > 0)
    await client.query(
      `INSERT INTO outside_invoice_payments (transaction_id, company_id, invoice_name, amount)
       SELECT id, $1, name, sum(cents) / 100 FROM unnest($2::integer[], $3::text[], $4::numeric[]) AS payment (id, name, cents)
       GROUP BY id, name`,
      [
        companyId,
        payments.map((payment) => payment.transactionId),
        payments.map((payment) => payment.invoice),
        payments.map((payment) => payment.cents),
      ],
    );
}

/** What an entry moves on receivables, by customer. Grouped, it is looked up one by one: most entries are of no interest. */
const onReceivables = (entryId: string, condition = '') => `LATERAL (
  SELECT entry.transaction_date AS day, sum(debit - credit) AS debits, CASE 'customer'
    WHEN line.entity_type THEN line.entity_id
    WHEN entry.entity_type THEN entry.entity_id END AS customer_id
  FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
  WHERE entry.id = ${entryId} AND NOT is_voided ${condition}
    AND account_id = ANY (ARRAY (SELECT id FROM accounts WHERE company_id = $1 AND account_type = 'Accounts Receivable'))
  GROUP BY 1, 3
)`;

/**
 * Common table expressions for the company $1. `outside_part` has what is unpaid of the invoices that were written up to a day,
 * and each payment, by the id of the invoice's entry.
 *
 * What a customer pays without naming an invoice pays the oldest ones that are still open: payments from trust, lines of the bank
 * that were accepted to receivables, bad debts, and payments entered here that no invoice of this system has used.
 */
export const outsideParts = (to: string) => `
  outside AS MATERIALIZED (
    SELECT transaction_id AS id, name, day AS dated, min(customer_id) AS customer_id, sum(debits) AS total
    FROM outside_invoices invoice CROSS JOIN ${onReceivables('invoice.transaction_id')} entry
    WHERE company_id = $1 AND day <= ${to} GROUP BY 1, 2, 3
  ), named AS MATERIALIZED (
    SELECT outside.id, day, LEAST(amount, -debits) AS amount
    FROM outside_invoice_payments payment JOIN outside ON name = invoice_name
    CROSS JOIN ${onReceivables('payment.transaction_id')} entry
    WHERE company_id = $1 AND debits < 0
  ), owed AS MATERIALIZED (
    SELECT id, customer_id, amount, sum(amount) OVER (PARTITION BY customer_id ORDER BY dated, id) AS up_to
    FROM (
      SELECT id, customer_id, dated, total - COALESCE(paid, 0) AS amount
      FROM outside LEFT JOIN (SELECT id, sum(amount) AS paid FROM named GROUP BY id) payment USING (id)
    ) invoice WHERE amount > 0 AND customer_id IS NOT NULL
  ), customer AS MATERIALIZED (
    SELECT DISTINCT customer_id AS id FROM owed
  ), unnamed AS (
    SELECT customer_id, day, amount, sum(amount) OVER (PARTITION BY customer_id ORDER BY day, id) AS up_to
    FROM (
      SELECT found.id, customer_id, day, -debits - COALESCE((
          SELECT sum(amount) FROM outside_invoice_payments WHERE transaction_id = found.id
        ), 0) AS amount
      FROM (
        SELECT transaction_id AS id FROM customer
        JOIN transaction_entries ON entity_id = customer.id AND entity_type = 'customer'
        UNION
        SELECT entry.id FROM customer JOIN transactions entry ON entity_id = customer.id AND entity_type = 'customer'
      ) found CROSS JOIN ${onReceivables('found.id', `AND owner_type IS NULL AND (SELECT ${isLineOfNoDocumentSql()})`)} entry
      WHERE debits < 0 AND (SELECT ${isEntryOfNoDocumentSql('found')})
      UNION ALL
      SELECT transaction_id, customer_id, payment_date, unapplied_amount FROM customer_payments
      WHERE company_id = $1 AND unapplied_amount > 0 AND voided_at IS NULL
    ) payment WHERE amount > 0
  ), outside_payment AS (
    SELECT id, day, amount FROM named
    UNION ALL
    SELECT owed.id, day, LEAST(owed.up_to, unnamed.up_to) - GREATEST(owed.up_to - owed.amount, unnamed.up_to - unnamed.amount)
    FROM owed JOIN unnamed USING (customer_id)
    WHERE owed.up_to - owed.amount < unnamed.up_to AND unnamed.up_to - unnamed.amount < owed.up_to
  ), outside_part AS (
    SELECT id, total, dated, day AS settled, outside_payment.amount FROM outside JOIN outside_payment USING (id)
    UNION ALL
    SELECT id, total, dated, 'infinity', total - COALESCE(paid, 0)
    FROM outside LEFT JOIN (SELECT id, sum(amount) AS paid FROM outside_payment GROUP BY id) payment USING (id)
    WHERE total <> COALESCE(paid, 0)
  )`;

// The cash basis: what invoices, bills and credit memos bring to income and expenses counts as far as they are paid. It
// is the accrual basis less the unpaid part of each of their lines at a day. Entries of nobody count on their day.
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import type { ReportScope } from './report-scope.ts';

/**
 * The unpaid part of income and expenses at the end of a day, by account: debits less credits in cents. Payments that
 * are dated before their document pay it on its own day, so that a past day doesn't change when an invoice is written.
 */
export async function readUnpaid(client: Runner, scope: ReportScope, day: string): Promise<Map<number, number>> {
  const filter = scope.filterFrom(4);
  // Years of payments are kept in memory.
  await client.query("SET LOCAL work_mem = '64MB'");
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `WITH ${unpaidDocuments}
     SELECT line.account_id, sum(CASE WHEN unpaid >= total THEN line.debit - line.credit
       ELSE line.debit - line.credit - round((line.debit - line.credit) * (total - unpaid) / total, 2) END) AS amount
     FROM document
     JOIN transactions entry ON entry.owner_id = document.id AND entry.owner_type = document.type AND NOT entry.is_voided
     JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = line.account_id AND account_type = ANY ($3)
     WHERE true ${filter.sql}
     GROUP BY line.account_id`,
    [scope.companyId, day, incomeStatementTypes, ...filter.params],
  );
  return new Map(rows.map((row) => [row.account_id, toCents(row.amount)!]));
}

/** What is open by now, and what was paid after the day. What an import has marked as paid without a payment is paid. */
const unpaidDocuments = `
  part AS (
    SELECT 'invoice' AS type, id, total_amount AS total, total_amount - amount_paid AS amount
    FROM invoices WHERE company_id = $1 AND total_amount > amount_paid AND invoice_date <= $2
    UNION ALL
    SELECT 'invoice', invoice.id, total_amount, payment.amount
    FROM invoice_payment_rows payment JOIN invoices invoice ON invoice.id = payment.invoice_id
    WHERE payment.company_id = $1 AND payment_date > $2 AND invoice_date <= $2
    UNION ALL
    SELECT 'invoice', invoice.id, total_amount, amount_applied
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id
    JOIN invoices invoice ON invoice.id = application.invoice_id
    WHERE application.company_id = $1 AND NOT is_reversed AND credit_date > $2 AND invoice_date <= $2
    UNION ALL
    SELECT 'invoice', invoice.id, invoice.total_amount, -refund_amount
    FROM payment_refunds refund
    JOIN transactions entry ON entry.id = refund.transaction_id
    JOIN invoices invoice ON invoice.id = refund.invoice_id
    WHERE refund.company_id = $1 AND transaction_date > $2 AND invoice_date <= $2
    UNION ALL
    SELECT 'bill', id, total_amount, total_amount - amount_paid
    FROM bills WHERE company_id = $1 AND status <> 'paid' AND bill_date <= $2
    UNION ALL
    SELECT 'bill', bill.id, total_amount, payment.amount
    FROM bill_payments payment JOIN bills bill ON bill.id = payment.bill_id
    WHERE payment.company_id = $1 AND payment_date > $2 AND bill_date <= $2
    UNION ALL
    SELECT 'bill', bill.id, bill.total_amount, application.amount
    FROM vendor_credit_applications application
    JOIN transactions entry ON entry.id = application.transaction_id
    JOIN bills bill ON bill.id = application.bill_id
    WHERE application.company_id = $1 AND transaction_date > $2 AND bill_date <= $2
    UNION ALL
    SELECT 'credit', id, credit_amount, remaining_balance
    FROM customer_credits WHERE company_id = $1 AND remaining_balance > 0 AND credit_date <= $2
    UNION ALL
    SELECT 'credit', credit.id, credit_amount, application.base_currency_amount
    FROM customer_credit_applications application
    JOIN customer_credits credit ON credit.id = application.credit_id
    JOIN invoices invoice ON invoice.id = application.invoice_id
    WHERE application.company_id = $1 AND NOT is_reversed AND invoice_date > $2 AND credit_date <= $2
    UNION ALL
    SELECT 'credit', credit.id, credit_amount, refund_amount
    FROM customer_refunds refund JOIN customer_credits credit ON credit.id = refund.credit_id
    WHERE refund.company_id = $1 AND refund_date > $2 AND credit_date <= $2
  ), document AS (
    SELECT type, id, total, sum(amount) AS unpaid FROM part WHERE total > 0 GROUP BY type, id, total HAVING sum(amount) > 0
  )`;

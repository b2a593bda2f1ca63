// What one customer owes, and every entry that has changed it.

import { todayLocal } from '../../frame/common/local-dates.ts';
import { type Runner, readSnapshot } from '../../frame/server/database.ts';
import type { CustomerBalance, DueInvoice } from '../../parties/common/party-account.ts';
import { customerKind } from '../../parties/common/party-kinds.ts';
import { invoiceBalanceSql, invoiceDollarsSql } from '../../parties/server/customers.ts';
import { isLineOfNoDocumentSql } from '../../parties/server/line-documents.ts';
import { findParty } from '../../parties/server/parties.ts';
import type { HistorySources } from '../../parties/server/party-history.ts';

/** Void invoices were never owed; a draft counts as it is written. */
const isCounted = "lower(status) NOT IN ('void', 'voided', 'cancelled')";

/**
 * These aliases name the columns of the whole history, because a UNION takes its names from the
 * first SELECT. The other kinds are matched to them by position alone, so this one has to stay
 * first, and a column added here needs a counterpart at the same place in each of the others. `$1`
 * is the company and `$2` the customer throughout.
 */
const invoiceEntries = `
  SELECT 'invoice' AS type, id AS record_id, invoice_date AS date, created_at, invoice_number AS reference, notes AS memo,
    status, NULL AS transaction_type, ${invoiceDollarsSql} AS amount, ${invoiceBalanceSql} AS balance, true AS affects_balance
  FROM invoices WHERE company_id = $1 AND customer_id = $2 AND ${isCounted}`;

/**
 * Payments lower what is owed, so both the amount and the part not yet applied are negated: a
 * payment of 50 enters the running balance as -50. Where there is no memo, the method and
 * reference number stand in for it; `concat_ws` skips whichever of them is NULL.
 */
const paymentEntries = `
  SELECT 'payment', id, payment_date, created_at, payment_number, COALESCE(memo, concat_ws(' ', payment_method, reference_number)),
    COALESCE(gateway_status, status), NULL, -base_currency_amount, -unapplied_amount, true
  FROM customer_payments WHERE company_id = $1 AND customer_id = $2 AND voided_at IS NULL`;

/**
 * `IS DISTINCT FROM` keeps credits whose status is NULL, which a plain `<>` would drop; they are
 * then shown as 'open'. Signs are negated as for payments.
 */
const creditEntries = `
  SELECT 'credit', id, credit_date, created_at, credit_number, COALESCE(reason, notes), COALESCE(status, 'open'), NULL,
    -credit_amount, -remaining_balance, true
  FROM customer_credits WHERE company_id = $1 AND customer_id = $2 AND status IS DISTINCT FROM 'voided'`;

/**
 * Journal entries that name the customer, unless another kind of entry above lists the record that posted them. Refunds are
 * among them, of both kinds, and open by their entry.
 */
const otherEntries = `
  SELECT entry.* FROM (
    SELECT transaction_id AS id FROM transaction_entries WHERE entity_id = $2 AND entity_type = 'customer'
    UNION
    SELECT id FROM transactions WHERE entity_id = $2 AND entity_type = 'customer'
    EXCEPT
    SELECT transaction_id FROM invoices WHERE customer_id = $2
    EXCEPT
    SELECT transaction_id FROM customer_payments WHERE customer_id = $2
  ) named CROSS JOIN LATERAL (
    SELECT CASE WHEN owner_type IN ('refund', 'gateway refund') THEN 'refund' ELSE 'other' END,
      id, transaction_date, created_at,
      COALESCE(NULLIF(reference_number, ''), NULLIF(description, ''), 'Transaction #' || id), description,
      'completed', transaction_type, COALESCE(receivable.amount, total_amount), 0, receivable.amount IS NOT NULL
    FROM transactions CROSS JOIN LATERAL (
      SELECT sum(debit - credit) AS amount
      FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
      WHERE transaction_id = transactions.id AND account_type = 'Accounts Receivable'
        AND (line.entity_id IS NULL OR (line.entity_id = $2 AND line.entity_type = 'customer'))
        AND ${isLineOfNoDocumentSql()}
    ) receivable
    WHERE id = named.id AND company_id = $1 AND NOT is_voided
      AND COALESCE(owner_type, '') NOT IN ('invoice', 'payment', 'credit')
    LIMIT 1 -- looks these few up, instead of reading all entries of the company
  ) entry`;

/** A further kind takes its place here, and in the owners that `otherEntries` leaves out. */
export const customerHistory: HistorySources = {
  kind: customerKind,
  entries: `${invoiceEntries} UNION ALL ${paymentEntries} UNION ALL ${creditEntries} UNION ALL ${otherEntries}`,
  typesByTab: { invoices: ['invoice'], payments: ['payment', 'credit', 'refund'], transactions: ['other'] },
  owedOnly: 'receivables_only',
};

/**
 * Caps the list of due invoices only; the totals beside it still count every open invoice.
 */
const dueAtMost = 5;

/**
 * Both queries run on the client of one snapshot, so the list of due invoices cannot disagree with
 * the totals when an invoice is saved in between.
 */
export function readCustomerBalance(companyId: number, customerId: number): Promise<CustomerBalance> {
  return readSnapshot(async (client) => {
    // Comes first so that a customer of another company is refused as not found, rather than
    // answered with zeros.
    await findParty(client, customerKind, companyId, customerId);
    // A sum over no rows is NULL, hence the COALESCE to 0, and the casts make the driver return
    // numbers where it would give strings for numeric sums and counts. An invoice due today is not
    // overdue yet, as the comparison with `$3` is strict. `paid` adds up the full totals of
    // invoices with status 'paid', so part payments on open invoices do not show in it.
    const { rows } = await client.query<Omit<CustomerBalance, 'due'>>(
      `SELECT COALESCE(sum(balance) FILTER (WHERE is_open), 0)::float8 AS outstanding,
         COALESCE(sum(balance) FILTER (WHERE is_open AND due_date < $3), 0)::float8 AS overdue,
         COALESCE(sum(total) FILTER (WHERE status = 'paid'), 0)::float8 AS paid,
         (count(*) FILTER (WHERE is_open))::integer AS open_invoices
       FROM (
         SELECT status, due_date, ${invoiceDollarsSql} AS total, ${invoiceBalanceSql} AS balance,
           status <> 'paid' AND total_amount > amount_paid AS is_open
         FROM invoices WHERE company_id = $1 AND customer_id = $2 AND ${isCounted}
       ) invoice`,
      [companyId, customerId, todayLocal()],
    );
    // An aggregate without GROUP BY returns exactly one row, even for a customer without invoices,
    // so `rows[0]` exists.
    return { ...rows[0]!, due: await readDueInvoices(client, companyId, customerId) };
  });
}

/**
 * The earliest due dates come first, with the id deciding between equal dates so that the cut at
 * the limit is stable. The conditions repeat `is_open` from the totals above: change one and the
 * other must follow, or the list will name invoices that the count leaves out.
 */
async function readDueInvoices(client: Runner, companyId: number, customerId: number): Promise<DueInvoice[]> {
  const { rows } = await client.query<DueInvoice>(
    `SELECT id, invoice_number, due_date, ${invoiceBalanceSql}::float8 AS balance
     FROM invoices
     WHERE company_id = $1 AND customer_id = $2 AND total_amount > amount_paid AND status <> 'paid' AND ${isCounted}
     ORDER BY due_date, id LIMIT $3`,
    [companyId, customerId, dueAtMost],
  );
  return rows;
}

// Payments that an older version has kept beside the invoice. Reports read them only where an invoice has no others.
import { dollarCents } from '../../../../documents/common/totals.ts';
import { centsToDecimal, toCents } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import { holdRecord, insertRow } from '../../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../../ledger/server/journal/balances.ts';
import { setEntryOwner } from '../../../../ledger/server/journal/entry-owner.ts';
import { takePaymentNumber } from '../../../../receivables/server/payments/customer-payments.ts';
import { paymentOwner } from '../../../../receivables/server/payments/payment-entry.ts';
import { isPaidBackSql } from '../../../../receivables/server/refunds/refund-source.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { keepAdded, keepRows } from '../snapshot.ts';

/**
 * One older payment with what its invoice knows of it. `amount` is in the invoice's currency, and
 * `entry_id` is null if the payment was never posted.
 */
interface OlderPayment extends FoundRow {
  date: string;
  invoice_id: number;
  invoice_number: string;
  customer_id: number | null;
  currency: string | null;
  exchange_rate: string | null;
  amount_paid: string;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
  deposit_account_id: number | null;
  gateway_payment_id: string | null;
  entry_id: number | null;
  /** What was paid through Receive Payment from the start. */
  modern_total: string;
  /** What all payments, credits and refunds of the invoice come to. */
  counted: string;
}

/**
 * Each sum has its own subquery, because joining applications, credits and refunds directly would
 * repeat rows and inflate the totals. `counted` takes in all older payments of the invoice, not
 * just this one, and deducts what was paid back. A payment without an entry can't match on
 * `transaction_id`, so it is found as long as its row is still in `invoice_payments`.
 */
export const olderPayments: RepairKind<OlderPayment> = {
  key: 'legacy_invoice_payment',
  title: 'Payments that reports leave out',
  what: 'Payments kept in the older payment model, on invoices that also have payments through Receive Payment.',
  why: 'Earlier versions recorded payments on the invoice itself, and those were never moved.',
  prefix: 'lip',
  itemType: 'invoice payment',
  // Some were moved already and left behind: their entry belongs to the payment that took their place. Those that this
  // repair has moved don't count as modern, so that it tells the same of each payment, whichever comes first.
  find: `
    SELECT older.id, older.payment_date AS date, older.amount, ${customerNameSql} AS party, older.transaction_id AS source_transaction_id,
      invoice.id AS invoice_id, invoice_number, invoice.customer_id, currency, exchange_rate, amount_paid, payment_method,
      reference_number, older.notes, deposit_account_id, gateway_payment_id, older.transaction_id AS entry_id,
      modern_total, applied + credited - refunded + (
        SELECT sum(amount) FROM invoice_payments WHERE invoice_id = invoice.id
      ) AS counted
    FROM invoice_payments older
    JOIN invoices invoice ON invoice.id = older.invoice_id
    LEFT JOIN customers customer ON customer.id = invoice.customer_id
    CROSS JOIN LATERAL (
      SELECT COALESCE(sum(amount_applied), 0) AS applied, COALESCE(sum(amount_applied) FILTER (WHERE NOT EXISTS (
        SELECT FROM review_repair_log
        WHERE company_id = $1 AND category = 'legacy_invoice_payment' AND source_transaction_id = payment.transaction_id
      )), 0) AS modern_total
      FROM customer_payment_applications application JOIN customer_payments payment ON payment.id = payment_id
      WHERE invoice_id = invoice.id AND NOT is_reversed AND voided_at IS NULL
    ) modern
    CROSS JOIN LATERAL (
      SELECT COALESCE(sum(amount_applied), 0) AS credited FROM customer_credit_applications
      WHERE invoice_id = invoice.id AND NOT is_reversed
    ) credit
    CROSS JOIN LATERAL (
      SELECT COALESCE(sum(refund_amount), 0) AS refunded FROM payment_refunds
      WHERE invoice_id = invoice.id AND ${isPaidBackSql('payment_refunds')}
    ) refund
    WHERE older.company_id = $1 AND older.amount > 0 AND ($2::integer[] IS NULL OR older.id = ANY ($2))
      AND EXISTS (SELECT FROM customer_payment_applications WHERE invoice_id = invoice.id AND NOT is_reversed)
      AND NOT EXISTS (SELECT FROM customer_payments WHERE transaction_id = older.transaction_id)`,
  told: {
    history: 'Payment moved to Receive Payment (no journal entry)',
    undo: 'The payment goes back to the older payment model, and the item appears in the scan again.',
  },
  describe: ({ invoice_id, invoice_number, amount, date, modern_total }) => ({
    document: invoiceDocument(invoice_id, invoice_number),
    problem: `A payment of ${usd(amount)} on ${date} is recorded in the older payment model, which cash-basis reports skip because this invoice also has ${usd(modern_total)} paid through Receive Payment.`,
  }),
  async plan(client, scope, older) {
    const { companyId, userId } = scope;
    // Guards against moving a payment that exists in both models. If an invoice has 100 paid, and
    // 100 stands in the older model and again in Receive Payment, `counted` is 200 and the plan is
    // refused. Only an excess is refused: payments that come to less than the amount paid go
    // through.
    if (toCents(older.counted)! > toCents(older.amount_paid)!)
      throw badRequest(
        `The invoice counts ${usd(older.amount_paid)} as paid, less than its payments come to, so this one may have been recorded twice. Open it to review.`,
      );
    // The entry keeps its lines and only changes its owner, so there is nothing to post and no
    // date to adjust for a lock.
    return {
      action: 'metadata',
      date: null,
      adjusted: false,
      note: 'The payment is moved to Receive Payment together with its journal entry. Nothing is posted, and the invoice stays as it is.',
      description: `Move the payment of ${usd(older.amount)} on Invoice ${older.invoice_number} to Receive Payment`,
      lines: [],
      changes: [{ field: 'Recorded in', from: 'Older payment model', to: 'Receive Payment' }],
      async carryOut() {
        const number = await takePaymentNumber(client, companyId);
        await holdRecord(client, 'invoices', companyId, older.invoice_id);
        // Worked out once, in cents, and used for the payment as well as its application, so the
        // two can't differ by a rounded cent. The amounts in the invoice's currency are carried
        // over unchanged beside it.
        const dollars = centsToDecimal(dollarCents(toCents(older.amount)!, older.exchange_rate));
        // A payment without an entry leaves this empty, and the change of owner below is skipped
        // too.
        const entryIds = older.entry_id === null ? [] : [older.entry_id];
        // The row in `invoice_payments` is watched without a list of columns because it is deleted
        // below, while of the entry only the owner changes.
        const watched = [
          { table: 'transactions', ids: entryIds, columns: ['owner_type', 'owner_id'] },
          { table: 'invoice_payments', ids: [older.id] },
        ];
        // All the writing happens inside this callback, so that `keepRows` sees the watched rows
        // both before and after it.
        const { result: payment, rows } = await keepRows(client, watched, async () => {
          // Inserted first, because the application and the entry's owner need the new id. A blank
          // currency is stored as USD. The provider is told from the gateway id: one that starts
          // with `pi_`, `ch_` or `py_` is Stripe, any other is PayPal, and without an id the field
          // is left out. The new payment takes over the `transaction_id`, by which `find`
          // recognizes payments that were moved.
          const saved = await insertRow<{ id: number }>(client, 'customer_payments', companyId, {
            customer_id: older.customer_id,
            payment_number: number,
            payment_date: older.date,
            payment_amount: older.amount,
            currency: older.currency || 'USD',
            base_currency_amount: dollars,
            deposited_amount: dollars,
            payment_method: older.payment_method,
            reference_number: older.reference_number,
            deposit_to_account_id: older.deposit_account_id,
            memo: older.notes,
            status: 'applied',
            gateway_transaction_id: older.gateway_payment_id,
            ...(older.gateway_payment_id && {
              gateway_provider: /^(pi|ch|py)_/.test(older.gateway_payment_id) ? 'stripe' : 'paypal',
            }),
            transaction_id: older.entry_id,
            created_by: userId,
          });
          // The invoice counts this payment already.
          await insertRow(client, 'customer_payment_applications', companyId, {
            payment_id: saved.id,
            invoice_id: older.invoice_id,
            amount_applied: older.amount,
            base_currency_amount: dollars,
          });
          // The old row has to go once the new ones exist, or the same money would stand in both
          // models. As the full amount was applied above, it moves from one part of `counted` to
          // another and the sum stays the same.
          await client.query('DELETE FROM invoice_payments WHERE id = $1', [older.id]);
          // The entry must follow the payment, since its former owner has just been deleted.
          if (older.entry_id !== null) await setEntryOwner(client, older.entry_id, paymentOwner(saved.id));
          await invalidateReportCache(companyId, client);
          return saved;
        });
        // The id exists only after the insert, so these rows can't be among the watched ones and
        // are recorded afterwards.
        const ids = [payment.id];
        const added = [
          await keepAdded(client, { table: 'customer_payment_applications', by: 'payment_id', ids }),
          await keepAdded(client, { table: 'customer_payments', ids }),
        ];
        // Added rows come before the changed ones, and among them the application before the
        // payment it refers to.
        return { reopenedYears: [], snapshot: { rows: [...added, ...rows] } };
      },
    };
  },
};

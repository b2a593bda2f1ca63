// What was paid for an appointment pays its invoice, whichever of the two was there first.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { readLiveApplications } from '../../../receivables/server/payments/applications.ts';
import { changeCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';

/** As far as the money still waits: somebody may have used it for another invoice, or paid it back. */
export async function applyPayment(
  client: Transaction,
  author: Author,
  paymentId: number,
  invoiceId: number,
): Promise<void> {
  const { rows } = await client.query<{ unapplied_amount: string; balance_due: string }>(
    `SELECT unapplied_amount, balance_due FROM customer_payments payment
       JOIN invoices invoice ON invoice.id = $2 AND invoice.customer_id = payment.customer_id
     WHERE payment.id = $1 AND voided_at IS NULL FOR UPDATE OF payment`,
    [paymentId, invoiceId],
  );
  const cents = Math.min(toCents(rows[0]?.unapplied_amount) ?? 0, toCents(rows[0]?.balance_due) ?? 0);
  if (cents <= 0) return;
  const live = await readLiveApplications(client, { column: 'payment_id', id: paymentId });
  const applications = [...live, { invoice_id: invoiceId, cents }].map((each) => ({
    invoice_id: each.invoice_id,
    amount_applied: centsToDecimal(each.cents),
  }));
  await changeCustomerPayment(client, author, paymentId, { applications });
}

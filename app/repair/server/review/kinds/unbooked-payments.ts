// Money that a gateway has taken and that could not be recorded at that moment.
import type { Transaction } from '../../../../frame/server/database.ts';
import { type Booked, bookListedPayment } from '../../../../receivables/server/gateways/bookings.ts';
import { providerNames } from '../../../../receivables/server/gateways/gateway-settings.ts';
import { rehearseEntry } from '../booking.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { planDate } from '../plans.ts';
import { keepRows } from '../snapshot.ts';

/**
 * A row is one payment that still waits on the list. The invoice fields are null for money that
 * was not paid towards an invoice, and the error is what the failed booking left behind, if
 * anything.
 */
interface UnbookedPayment extends FoundRow {
  date: string;
  gateway_provider: string;
  gateway_transaction_id: string;
  error: string | null;
  invoice_id: number | null;
  invoice_number: string | null;
}

/**
 * Whatever is not "paypal" is shown under the name of Stripe, so a third provider would need a
 * case of its own here.
 */
const providerOf = ({ gateway_provider }: UnbookedPayment) =>
  gateway_provider === 'paypal' ? providerNames.paypal : providerNames.stripe;

/**
 * The customer comes from the invoice where there is one, else from the customerId stored in the
 * booking's JSON. The join also asks for the same company, so an id from elsewhere yields no name.
 */
export const unbookedPayments: RepairKind<UnbookedPayment> = {
  key: 'portal_payment_unbooked',
  title: 'Portal payments missing from the books',
  what: 'Payments that Stripe or PayPal has taken from customers, and that are not in your books yet.',
  why: 'They could not be recorded when they arrived, for instance because no deposit account was set.',
  prefix: 'unbooked',
  itemType: 'unbooked payment',
  find: `
    SELECT payment.id, payment.created_at::date AS date, amount, ${customerNameSql} AS party, gateway_provider,
      gateway_transaction_id, error, invoice_id, invoice_number
    FROM gateway_payments_unbooked payment
    LEFT JOIN invoices invoice ON invoice.id = invoice_id
    LEFT JOIN customers customer ON customer.id = COALESCE(customer_id, (booking -> 'booking' ->> 'customerId')::integer)
      AND customer.company_id = $1
    WHERE payment.company_id = $1 AND ($2::integer[] IS NULL OR payment.id = ANY ($2))`,
  describe: (payment) => {
    const { invoice_id, invoice_number, gateway_transaction_id: id, error } = payment;
    const document =
      invoice_id !== null
        ? invoiceDocument(invoice_id, invoice_number!)
        : { type: 'transaction', id: null, label: `Payment ${id}` };
    // The stored error ends up inside a sentence that brings its own full stop, so one at its end
    // is removed first.
    const reason = error ? `: ${error.replace(/\.$/, '')}` : '';
    const problem = `${providerOf(payment)} has taken ${usd(payment.amount)} (${id}), but this could not be recorded${reason}.`;
    return { document, problem };
  },
  // The preview does not work out the entry a second time. It hands the booking itself to
  // rehearseEntry and shows the lines that come of it; carryOut then runs the same function for
  // good.
  async plan(client, scope, payment) {
    const book = () => bookListedPayment(client, scope, payment.id);
    // This is set inside the callback, so it can be read only after the rehearsal has been
    // awaited.
    let isKnown = false;
    const entry = await rehearseEntry(client, async () => {
      const booked = await book();
      isKnown = booked.alreadyRecorded;
      // A payment that was recorded meanwhile brings no new entry, and null says so. The plan then
      // has no lines and falls back to the planned date.
      return isKnown ? null : entryOf(client, booked);
    });
    const planned = planDate(payment.date, scope.lockDate);
    // The date and note below must follow the spread, or the planned values would overwrite them.
    // The date of the rehearsed entry wins, because that is the day the booking really uses.
    return {
      action: 'post',
      ...planned,
      date: entry?.date ?? planned.date,
      note: isKnown ? 'This payment was recorded meanwhile. It is only taken off the list.' : planned.note,
      description: `${providerOf(payment)} payment ${payment.gateway_transaction_id}`,
      lines: entry?.lines ?? [],
      async carryOut() {
        // Booking touches the listed payment and, for a payment towards an invoice, the invoice's
        // last payment date. Without an invoice the list of ids is empty, so no invoice row is
        // kept.
        const watched = [
          { table: 'gateway_payments_unbooked', ids: [payment.id] },
          { table: 'invoices', ids: payment.invoice_id ? [payment.invoice_id] : [], columns: ['last_payment_date'] },
        ];
        const { result, rows } = await keepRows(client, watched, book);
        const { type, id, alreadyRecorded, reopenedYears } = result;
        // The payment on record was not made by this repair, so neither an entry nor a booked
        // document is reported, only the rows that changed.
        if (alreadyRecorded) return { reopenedYears, snapshot: { rows } };
        const correctingId = (await entryOf(client, result)) ?? undefined;
        return { correctingId, reopenedYears, snapshot: { rows, booked: { type, id } } };
      },
    };
  },
};

/**
 * Finds the journal of a document just booked. The table name is one of two fixed words, never
 * input. The row must exist, so this has to run on the client that did the booking; its
 * transaction_id may still be null.
 */
async function entryOf(client: Transaction, { type, id }: Booked): Promise<number | null> {
  const table = type === 'payment' ? 'customer_payments' : 'sales_receipts';
  const { rows } = await client.query<{ transaction_id: number | null }>(
    `SELECT transaction_id FROM ${table} WHERE id = $1`,
    [id],
  );
  return rows[0]!.transaction_id;
}

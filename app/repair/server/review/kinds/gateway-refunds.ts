// Money that a gateway has given back to customers, and that the books still count as received.
import { badRequest } from '../../../../frame/server/refusal.ts';
import { providerNames } from '../../../../receivables/server/gateways/gateway-settings.ts';
import { postLostRefund } from '../../../../receivables/server/refunds/gateway-refunds.ts';
import { findRefundSource, isPaidBackSql } from '../../../../receivables/server/refunds/refund-source.ts';
import { rehearseEntry } from '../booking.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { planDate } from '../plans.ts';
import { keepRows } from '../snapshot.ts';

/**
 * One row of the query in `find`, so its field names have to match the column aliases there. Nulls
 * are ordinary here: a refund may lack a gateway id, and one without `payment_id` has no customer
 * payment to watch when it is carried out.
 */
interface LostRefund extends FoundRow {
  date: string;
  gateway_refund_id: string | null;
  gateway_provider: string;
  gateway_payment_id: string | null;
  payment_id: number | null;
  invoice_id: number;
  invoice_number: string;
}

/**
 * Any provider other than exactly `paypal` is named as Stripe, in the problem text as well as in
 * the description of the entry.
 */
const providerOf = ({ gateway_provider }: LostRefund) =>
  gateway_provider === 'paypal' ? providerNames.paypal : providerNames.stripe;
const idOf = ({ gateway_refund_id: id }: LostRefund) => (id ? ` (${id})` : '');

/**
 * An unvoided transaction whose reference number equals the gateway's refund id also counts as
 * posted, even while the refund itself has no `transaction_id`. A refund without a gateway id
 * matches no reference, so for it the missing `transaction_id` decides. A null `$2` scans the
 * whole company, a list narrows the scan to those refunds.
 */
export const gatewayRefunds: RepairKind<LostRefund> = {
  key: 'gateway_refund_no_journal',
  title: 'Gateway refunds missing from the books',
  what: 'Refunds that were sent to customers through Stripe or PayPal and never posted.',
  why: 'Earlier versions took refunds off the invoice only, and a refund that the books refuse is kept the same way.',
  prefix: 'refund',
  itemType: 'gateway refund',
  find: `
    SELECT refund.id, refunded_at::date AS date, refund_amount AS amount, ${customerNameSql} AS party, gateway_refund_id,
      gateway_provider, gateway_payment_id, payment_id, invoice_id, invoice_number
    FROM payment_refunds refund
    JOIN invoices invoice ON invoice.id = invoice_id AND invoice.company_id = $1
    LEFT JOIN customers customer ON customer.id = customer_id
    WHERE refund.company_id = $1 AND refund.transaction_id IS NULL AND refund_amount > 0
      AND ($2::integer[] IS NULL OR refund.id = ANY ($2)) AND ${isPaidBackSql('refund')}
      AND NOT EXISTS (
        SELECT FROM transactions WHERE company_id = $1 AND reference_number = gateway_refund_id AND NOT is_voided
      )`,
  describe: (refund) => ({
    document: invoiceDocument(refund.invoice_id, refund.invoice_number),
    problem: `A ${providerOf(refund)} refund of ${usd(refund.amount)}${idOf(refund)} was sent and taken off the invoice, but never posted to the ledger.`,
  }),
  async plan(client, scope, refund) {
    const { invoice_id, gateway_payment_id, gateway_provider, gateway_refund_id } = refund;
    const source = await findRefundSource(client, scope.companyId, invoice_id, gateway_payment_id, gateway_provider);
    // Tested before the rehearsal, so that the user reads what to set up instead of an error from
    // the posting.
    if (source.depositAccountId === null)
      throw badRequest(
        'The account the refunded payment was deposited to cannot be found. Set a deposit account on the payment gateway (or add an Undeposited Funds account), then scan again.',
      );
    const description = `Correction: ${providerOf(refund)} refund missing from the books on Invoice ${refund.invoice_number}${idOf(refund)}`;
    // Refund 41 without a gateway id gets CORR-REFUND-41. The prefix also means that the reference
    // check in `find` doesn't match this entry.
    const reference_number = `CORR-${gateway_refund_id || `REFUND-${refund.id}`}`;
    // A function and not a promise, because it runs twice: once for the preview and once in
    // `carryOut`. Both thus build the entry from the same description and reference.
    const post = () => postLostRefund(client, scope, refund.id, { description, reference_number });
    const entry = (await rehearseEntry(client, async () => (await post()).id))!;
    return {
      action: 'post',
      ...planDate(refund.date, scope.lockDate),
      description,
      lines: entry.lines,
      async carryOut() {
        const columns = ['deposited_amount', 'withdrawn_amount', 'gateway_status', 'bank_deposit_id', 'updated_at'];
        // A refund without a payment gets an empty id list, which keeps the shape of the list the
        // same in both cases.
        const watched = [
          { table: 'payment_refunds', ids: [refund.id], columns: ['transaction_id'] },
          { table: 'customer_payments', ids: refund.payment_id === null ? [] : [refund.payment_id], columns },
        ];
        const { result, rows } = await keepRows(client, watched, post);
        // The new entry is named with the refund as its owner, beside the changed rows, so the
        // snapshot covers both what was altered and what was added.
        const posted = [{ id: result.id, owner: { type: 'gateway refund', id: refund.id } }];
        return { correctingId: result.id, reopenedYears: result.reopenedYears, snapshot: { rows, posted } };
      },
    };
  },
};

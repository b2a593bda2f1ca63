// A refund as it stands, for whoever comes from its entry.
import { factList } from '../../../documents/browser/document-view.ts';
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { ask, messageDialog } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { GatewayRefund } from '../../common/gateways.ts';
import type { CustomerRefund } from '../../common/refunds.ts';
import { formatRefundReason } from './refund-reasons.ts';

/** Money that was paid back from an own account. It can be deleted, which gives the customer the credit again. */
export async function openCustomerRefund(id: number): Promise<void> {
  // latest gets this function itself beside the request and may come back with nothing, in which
  // case no dialog opens.
  const refund = await latest(openCustomerRefund, request<CustomerRefund>('GET', `/api/customer-refunds/${id}`));
  if (!refund) return;
  const title = `Refund ${refund.refund_number}`;
  // Resolves to true through the Delete button alone; Close and dismissing both give false. Method
  // and check number share one row, and filter drops an empty part: "Check" with number "1042"
  // reads "Check 1042", and "Cash" without a number stays "Cash".
  const deletes = await ask<boolean>({ id: 'customerRefundView', title, dismissed: false }, (answer) => ({
    body: factList([
      ['Customer', refund.customer_name],
      ['Amount', formatCurrencyWithSymbol(refund.refund_amount)],
      ['Date', formatDateDisplay(refund.refund_date)],
      ['Paid from', refund.refund_account_name],
      ['Method', [refund.refund_method, refund.check_number].filter(Boolean).join(' ')],
      ['Reason', refund.refund_reason ?? ''],
      ['Memo', refund.memo ?? ''],
    ]),
    footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${() => answer(true)}>Delete</button>
      <span class="spacer"></span>
      <button type="button" class="btn btn-primary" autofocus @click=${() => answer(false)}>Close</button>`,
  }));
  // The deletion starts after the view has been answered, so its question is not asked from inside
  // this dialog.
  if (deletes) await deleteRefund(refund);
}

/**
 * Takes the whole refund because three of its fields are needed: the id for the path, the number
 * for the wording, and the transaction id for the ledger side.
 */
async function deleteRefund({
  id,
  refund_number: number,
  transaction_id: transactionId,
}: CustomerRefund): Promise<void> {
  const question = `Delete refund ${number}? The customer has the money to their credit again.`;
  // deleteRecord gets the question and the closing notice along with the path. The request goes
  // through toBooks with the refund's transaction, because deleting the refund also touches the
  // ledger.
  await deleteRecord(`/api/customer-refunds/${id}`, 'refund', question, {
    done: `Refund ${number} deleted`,
    send: toBooks('delete', transactionId),
  });
}

/** Money that went back through a gateway stays as it went. */
export async function openGatewayRefund(id: number): Promise<void> {
  // The id belongs to another set of records than in openCustomerRefund, with its own path, so the
  // two kinds of id must not be mixed up.
  const refund = await latest(openGatewayRefund, request<GatewayRefund>('GET', `/api/refunds/${id}`));
  if (!refund) return;
  // Offers facts and no action. The amount is shown in the refund's own currency, and a provider
  // other than "paypal" is labelled Stripe.
  await messageDialog(
    `Refund of invoice ${refund.invoice_number}`,
    factList([
      ['Amount', formatCurrencyWithSymbol(refund.refund_amount, refund.currency)],
      ['Through', refund.gateway_provider === 'paypal' ? 'PayPal' : 'Stripe'],
      ['Status', refund.gateway_status ?? ''],
      ['Reason', formatRefundReason(refund.refund_reason)],
      ['Notes', refund.refund_notes ?? ''],
      ['By', refund.refunded_by_username ?? ''],
    ]),
  );
}

// Money that was paid to a vendor and pays no bill yet, offered in the view of a bill that still owes something.

import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { UnappliedPayment } from '../../common/bill-payments.ts';
import type { BillDetail } from '../../common/bills.ts';
import { balanceCents, isPayable } from '../bills/bill-status.ts';

/** `isShown` says whether the view still shows this bill when the answer arrives. */
export async function loadBillUnappliedPayments(bill: BillDetail, isShown: () => boolean): Promise<void> {
  // The place is looked up before the request, so a view without it costs no call. The same line
  // of checks stops for a bill without a vendor, one that is not payable, or one in a foreign
  // currency.
  const place = document.getElementById('billDetailUnappliedPayments');
  const isForeign = bill.currency && bill.currency !== 'USD';
  if (!place || !bill.vendor_id || !isPayable(bill) || isForeign) return;
  try {
    const payments = await request<UnappliedPayment[]>('GET', `/api/vendors/${bill.vendor_id}/unapplied-payments`);
    // While the request runs, the user may have gone on to another bill, and a late answer must
    // not be drawn into that view. An empty list draws nothing, which also clears what an earlier
    // bill left in this place.
    if (isShown()) draw(place, payments.length > 0 ? blockTemplate(bill, payments) : nothing);
  } catch (error) {
    // The block is an extra to the bill, so a failed read is logged and the rest of the view stays
    // usable. Callers never see this error.
    console.warn('The unapplied payments could not be read:', error);
  }
}

function blockTemplate(bill: BillDetail, payments: readonly UnappliedPayment[]): Content {
  return html`<section><h3>UNAPPLIED PAYMENTS FROM THIS VENDOR</h3>
    <p class="text-muted">Payments already in your books that are not paying any bill. Apply one here instead of entering the payment again.</p>
    <div class="table-wrap"><table class="table"><tbody>${payments.map((payment) => rowTemplate(bill, payment))}</tbody></table></div></section>`;
}

function rowTemplate(bill: BillDetail, payment: UnappliedPayment): Content {
  const { transaction_id: id, reference_number: reference, transaction_type: type } = payment;
  const unapplied = toCents(payment.unapplied) ?? 0;
  // The button offers the smaller of the two sums. With $100.00 unapplied and $66.66 still due,
  // the row reads "$100.00 unapplied" and the button "Apply $66.66"; the remaining $33.34 stays
  // with the vendor.
  const cents = Math.min(unapplied, balanceCents(bill));
  // Without a reference number the row falls back to the transaction type, and without that to
  // "Payment". The click sends the amount worked out when the row was drawn, the same one that the
  // button shows.
  return html`<tr><td class="col-date">${formatDateDisplay(payment.transaction_date)}</td>
    <td>${reference ? `No. ${reference}` : type || 'Payment'}</td>
    <td class="amount">${formatMoney(unapplied)} unapplied</td>
    <td class="row-actions"><button type="button" class="btn btn-small writes"
      @click=${() => applyUnappliedPaymentToBill(bill.id, id, centsToDecimal(cents))}>Apply ${formatMoney(cents)}</button></td></tr>`;
}

/**
 * The amount is a decimal string in dollars, as the server gets it; it is turned into cents just
 * to word the question.
 */
export async function applyUnappliedPaymentToBill(
  billId: number,
  transactionId: number,
  amount: string,
): Promise<void> {
  const isDone = await askAndSend({
    title: 'Apply payment',
    message: `Apply ${formatMoney(toCents(amount) ?? 0)} of this payment to the bill? The payment stays in your bank register as it is.`,
    confirmText: 'Apply',
    method: 'POST',
    path: `/api/bills/${billId}/apply-unapplied-payment`,
    body: { transaction_id: transactionId, amount },
    done: 'Payment applied to the bill',
  });
  // When askAndSend does not report success, the books are taken as unchanged and nothing is
  // refreshed. Otherwise the journal is told first, then the bill is loaded again so that its
  // balance and this list match the new state.
  if (!isDone) return;
  journalChanged();
  await findOwner('bill')?.(billId);
}

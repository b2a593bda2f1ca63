// Puts a payment on the bill that it was meant for, or leaves it with the vendor. The check stays in the bank register as it is.

import { draw, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { BillDetail, ListedBill, PaymentOfBill } from '../../common/bills.ts';
import { balanceCents } from '../bills/bill-status.ts';

const modalId = 'moveBillPaymentModal';

/**
 * Shared by the whole dialog: fill sets all three at each opening, and syncTarget and save read
 * them afterwards. Before the first fill has finished, payment and bill are undefined, so nothing
 * may call those functions earlier.
 */
let payment: PaymentOfBill;
let bill: BillDetail;
let others: ListedBill[] = [];

const modal = mountModal({
  id: modalId,
  title: 'Move payment',
  size: 'small',
  saveText: 'Move Payment',
  body: html`<div class="stack" id="moveBillPaymentBody">
    <label class="checkbox"><input type="radio" name="moveTo" value="bill" @change=${showChoice}> Move to another bill</label>
    <div class="stack" id="moveBillPaymentTarget">
      <label class="field"><span>Bill</span><select class="form-select" id="moveBillPaymentBill" @change=${syncTarget}></select></label>
      <label class="field"><span>Amount</span><input class="form-input amount-field" id="moveBillPaymentAmount" inputmode="decimal" autocomplete="off"></label>
      <p class="text-muted text-small" id="moveBillPaymentHint"></p></div>
    <label class="checkbox"><input type="radio" name="moveTo" value="vendor" @change=${showChoice}>
      Leave it unapplied as the vendor's credit</label></div>`,
  onOpen: fill,
  save,
});

export function openMoveBillPaymentModal(paymentId: number, billId: number): Promise<boolean> {
  return openModal(modalId, paymentId, billId);
}

const isMoving = () => modal.querySelector<HTMLInputElement>('[value="bill"]')!.checked;
/**
 * An amount that cannot be read as money counts as 0. The range check in save then refuses any
 * entry, because no positive number of cents is within 0.
 */
const allocatedCents = () => toCents(payment.amount) ?? 0;

async function fill(paymentId: number, billId: number): Promise<void> {
  // The bill has to come first, since its vendor_id is needed to ask for the vendor's other open
  // bills.
  bill = await request<BillDetail>('GET', `/api/bills/${billId}`);
  // The payment must belong to the bill that was passed along. find gives undefined for a foreign
  // id, and the exclamation mark is no check at runtime.
  payment = bill.payments.find(({ id }) => id === paymentId)!;
  const open = await request<ListedBill[]>('GET', `/api/bills?status=open&vendor_id=${bill.vendor_id}`);
  // A bill without a currency counts as USD. The bill that the payment is on now is left out, as
  // moving it there would change nothing.
  others = open.filter(({ id, currency }) => id !== billId && (currency ?? 'USD') === 'USD');
  draw(
    field('moveBillPaymentBill'),
    others.map(
      (other) =>
        html`<option value=${other.id}>${other.bill_number} — ${formatMoney(balanceCents(other))} due</option>`,
    ),
  );
  const [toBill, toVendor] = modal.querySelectorAll<HTMLInputElement>(
    '[name="moveTo"]',
  ) as unknown as HTMLInputElement[];
  // With no other bill to choose, the first radio is locked and the vendor's credit is
  // preselected, so the dialog can still be saved.
  toBill!.disabled = others.length === 0;
  (others.length > 0 ? toBill! : toVendor!).checked = true;
  // Setting checked or filling the select from code fires no change event, so both handlers are
  // called by hand. Without them the target block, amount and hint would still show the previous
  // opening.
  showChoice();
  syncTarget();
}

function showChoice(): void {
  document.getElementById('moveBillPaymentTarget')!.classList.toggle('hidden', !isMoving());
}

/** No more moves than the other bill still owes. */
function syncTarget(): void {
  const target = others.find(({ id }) => String(id) === field('moveBillPaymentBill').value);
  const left = target ? balanceCents(target) : 0;
  const cents = allocatedCents();
  // A payment of $700.00 and a bill that owes $900.00 propose $700.00 and no hint. If the bill
  // owes $300.00, the field gets $300.00 and the hint says that $400.00 stays. Without a target,
  // left is 0 and so is the proposal.
  writeAmountField(field('moveBillPaymentAmount'), Math.min(cents, left));
  document.getElementById('moveBillPaymentHint')!.textContent =
    target && left < cents
      ? `That bill has only ${formatMoney(left)} left to pay. The other ${formatMoney(cents - left)} stays on bill ${bill.bill_number ?? ''}.`
      : '';
}

async function save(request_key: string): Promise<boolean> {
  const path = `/api/bill-payments/${payment.id}`;
  if (isMoving()) {
    const amount = field('moveBillPaymentAmount');
    const cents = readAmountField(amount) ?? 0;
    // An empty or unreadable amount has become 0 and is refused here, before anything is sent.
    // Less than the whole payment is allowed.
    if (cents <= 0 || cents > allocatedCents())
      return complainAbout(amount, `Enter an amount between $0.01 and ${formatMoney(allocatedCents())}`);
    const target_bill_id = Number(field('moveBillPaymentBill').value);
    await request('POST', `${path}/move`, { target_bill_id, amount: centsToDecimal(cents), request_key });
    showNotice('Payment moved', 'success');
  } else {
    await request('POST', `${path}/unapply`, { request_key });
    showNotice('Payment left unapplied on the vendor', 'success');
  }
  // Reached after the server has accepted either choice; a failed request throws and skips both
  // refreshes. The bill that is redrawn is the one the payment came from, not the target.
  journalChanged();
  await findOwner('bill')?.(bill.id);
  return true;
}

// Using up a vendor's credit: it pays a bill, or the vendor pays it back.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { ListedBill } from '../../common/bills.ts';
import type { UsedVendorCredit, VendorCreditDetail } from '../../common/vendor-credits.ts';
import { balanceCents } from '../bills/bill-status.ts';
import { loadPaymentAccounts, methodOptions } from '../payments/payment-fields.ts';

/**
 * The credit that both forms work on. readCredit sets it before either form opens, and the submit
 * functions take its id from here, so it must not change while a form is open.
 */
let credit: VendorCreditDetail;
/**
 * The bills on offer in the apply form. applyVendorCredit fills this before opening the modal; the
 * options and followBill both read it.
 */
let openBills: ListedBill[] = [];

mountModal({
  id: 'applyCreditModal',
  title: 'Apply Credit to Bill',
  size: 'small',
  saveText: 'Apply',
  body: html`<div class="stack">
    <label class="field"><span>Bill</span><select class="form-select" id="acBillId" @change=${followBill}></select></label>
    <label class="field"><span>Amount to Apply</span>
      <input class="form-input amount-field" id="acAmount" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Date</span><input class="form-input" type="date" id="acDate" required></label>
    <p class="text-muted text-small">The bill keeps its original total; its balance due drops by this amount.</p></div>`,
  // Draws the options from openBills at each opening, because the modal is mounted once and the
  // bills differ from credit to credit.
  onOpen() {
    draw(
      field('acBillId'),
      openBills.map(
        (bill) =>
          html`<option value=${bill.id}>${bill.bill_number || `Bill #${bill.id}`} — ${formatMoney(balanceCents(bill))} due</option>`,
      ),
    );
    field('acDate').value = todayLocal();
    // Drawing the options fires no change event, so the amount for the bill selected at first has
    // to be proposed by hand.
    followBill();
  },
  save: submitApplyCredit,
});

mountModal({
  id: 'vendorRefundModal',
  title: 'Record a refund',
  size: 'medium',
  saveText: 'Record refund',
  body: html`<div class="form-grid">
    <label class="field"><span>Amount</span><input class="form-input amount-field" id="vrAmount" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Date</span><input class="form-input" type="date" id="vrDate" required></label>
    <div class="field"><label class="field-label" for="vrAccount">Paid into</label><select id="vrAccount"></select></div>
    <label class="field"><span>Method</span><select class="form-select" id="vrMethod">${methodOptions()}</select></label>
    <label class="field"><span>Reference</span><input class="form-input" id="vrReference" maxlength="50" autocomplete="off"></label>
    <label class="field wide"><span>Memo</span><input class="form-input" id="vrMemo" autocomplete="off"></label></div>`,
  onOpen() {
    // The modal keeps its fields between openings. Clearing them keeps the account, reference and
    // memo of one refund out of the next.
    for (const id of ['vrAccount', 'vrMethod', 'vrReference', 'vrMemo']) field(id).value = '';
    // Proposes all that is left of the credit. The field stays open to typing, for a vendor who
    // pays back only a part.
    writeAmountField(field('vrAmount'), remainingCents());
    field('vrDate').value = todayLocal();
  },
  save: submitVendorRefund,
});
// Has to follow the mounting above, which creates the select that it names.
loadPaymentAccounts('vrAccount');

const remainingCents = () => toCents(credit.remaining_amount) ?? 0;

/** False when another credit was asked for since: the form that opens for it must not spend this one. */
async function readCredit(creditId: number): Promise<boolean> {
  // The function itself serves as the key for latest, here and in applyVendorCredit. A newer
  // question under that key makes this answer undefined, and credit then keeps its value.
  const answer = await latest(readCredit, request<VendorCreditDetail>('GET', `/api/vendor-credits/${creditId}`));
  if (answer) credit = answer;
  return answer !== undefined;
}

/**
 * Reads the credit first, since its vendor decides which bills to ask for. The result is false
 * when another credit was asked for meanwhile or when there is no bill to pay.
 */
export async function applyVendorCredit(creditId: number): Promise<boolean> {
  if (!(await readCredit(creditId))) return false;
  const path = `/api/bills?status=open&vendor_id=${credit.vendor_id}`;
  // This uses the same key as readCredit, so asking for another credit during this second request
  // also stops this one. Otherwise the form could show one vendor's bills next to the credit of
  // another.
  const bills = await latest(readCredit, request<ListedBill[]>('GET', path));
  if (!bills) return false;
  // Only bills in US dollars are offered, and a bill without a currency counts as one. The amounts
  // are compared cent for cent in followBill, which would make no sense across currencies.
  openBills = bills.filter(({ currency }) => (currency || 'USD') === 'USD');
  if (openBills.length > 0) return openModal('applyCreditModal');
  showNotice('No unpaid bills for this vendor', 'info');
  return false;
}

/**
 * The form opens only if the credit read is still the one last asked for.
 */
export async function openVendorRefundModal(creditId: number): Promise<boolean> {
  return (await readCredit(creditId)) && openModal('vendorRefundModal');
}

/** Deletes the credit after asking. True when it is gone. */
export async function deleteVendorCredit(creditId: number): Promise<boolean> {
  const question = 'Delete this vendor credit? Anything it was applied to goes back to owing the full amount.';
  return deleteRecord(`/api/vendor-credits/${creditId}`, 'vendor credit', question, { send: toBooks('delete') });
}

/**
 * Proposes as much as both sides allow. With 8000 cents left, a bill that owes 5000 gets 50.00 and
 * one that owes 12000 gets 80.00. The ids are compared as text, because a select's value is text.
 * Without a matching bill null is written in place of an amount.
 */
function followBill(): void {
  const bill = openBills.find(({ id }) => String(id) === field('acBillId').value);
  writeAmountField(field('acAmount'), bill ? Math.min(remainingCents(), balanceCents(bill)) : null);
}

/**
 * Sends the amount as it stands in the field, which may differ from the one followBill proposed.
 * False means that nothing was saved.
 */
async function submitApplyCredit(requestKey: string): Promise<boolean> {
  const amount = field('acAmount');
  if (!readAmountField(amount)) return complainAbout(amount, 'Bill and amount required');
  const body = {
    bill_id: Number(field('acBillId').value),
    amount: amount.value,
    application_date: field('acDate').value,
    request_key: requestKey,
  };
  if (!(await saveToBooks<UsedVendorCredit>('POST', `/api/vendor-credits/${credit.id}/apply`, body))) return false;
  showNotice('Credit applied to bill', 'success');
  return true;
}

async function submitVendorRefund(requestKey: string): Promise<boolean> {
  const [amount, account] = [field('vrAmount'), field('vrAccount')];
  // An unreadable or empty field counts as 0, so one comparison turns down empty, zero and
  // negative amounts.
  if ((readAmountField(amount) ?? 0) <= 0) return complainAbout(amount, 'Enter the amount refunded');
  if (!account.value) return complainAbout(account, 'Choose the account the refund went into');
  // The method, reference and memo may stay empty and are then sent as null, not as empty text.
  // The account has been checked above, so its number is a real choice.
  const body = {
    amount: amount.value,
    refund_date: field('vrDate').value,
    payment_method: field('vrMethod').value || null,
    deposit_to_account_id: Number(account.value),
    reference_number: field('vrReference').value.trim() || null,
    memo: field('vrMemo').value.trim() || null,
    request_key: requestKey,
  };
  const path = `/api/vendor-credits/${credit.id}/refund`;
  // The server may send its own message with the saved refund; it goes before the fixed text,
  // which also stands in for an empty one.
  const saved = await saveToBooks<UsedVendorCredit & { message?: string }>('POST', path, body);
  if (!saved) return false;
  showNotice(saved.message || 'Refund recorded', 'success');
  return true;
}

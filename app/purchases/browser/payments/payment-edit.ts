// Corrects a recorded payment: when and how it was made, and what it pays on each of its bills.
import { NumberSuggestion } from '../../../checks/browser/checks/number-suggestion.ts';
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { confirmReconciledEdit } from '../../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BillPaymentRow } from '../../common/bill-payments.ts';
import { deleteBillPaymentByTransaction, readPayment } from './payment-actions.ts';
import { loadPaymentAccounts, methodOptions } from './payment-fields.ts';

const modalId = 'editBillPaymentModal';

/**
 * The input listener sits on the table's body, so it also hears the amount fields that fill draws
 * there later.
 */
const modal = mountModal({
  id: modalId,
  title: 'Payment',
  size: 'large',
  body: html`
    <div class="form-grid">
      <label class="field"><span>Payment date</span><input class="form-input" type="date" id="editBillPaymentDate" required></label>
      <div class="field"><label class="field-label" for="editPaymentAccountId">Paid from</label><select id="editPaymentAccountId"></select></div>
      <label class="field"><span>Method</span><select class="form-select" id="editBillPaymentMethod">${methodOptions()}</select></label>
      <label class="field"><span>Reference</span><input class="form-input" id="editBillPaymentReference" maxlength="50" autocomplete="off"></label>
    </div>
    <div class="table-wrap record-sheet"><table class="table">
      <thead><tr><th>Bill</th><th class="col-date roomy">Date</th><th class="col-amount amount roomy">Total</th>
        <th class="amount">Room</th><th class="col-amount amount">Payment</th></tr></thead>
      <tbody id="editPaymentAllocationsContainer" @input=${updateEditPaymentTotals}></tbody></table></div>
    <div class="form-end">
      <label class="field"><span>Notes</span><textarea class="form-textarea" id="editBillPaymentNotes" rows="2"></textarea></label>
      <dl class="totals"><div class="total"><dt>Payment</dt><dd id="editBillPaymentTotalAmount"></dd></div>
        <div class="payment-status" id="editPaymentAllocationStatus" role="status"></div></dl>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${remove}>Delete</button><span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button><button type="submit" class="btn btn-primary writes">Save</button>`,
  onOpen: fill,
  save,
});
// Has to follow mountModal, since the select that it looks up is part of that body.
loadPaymentAccounts('editPaymentAccountId');
const checkNumber = new NumberSuggestion({
  numberId: 'editBillPaymentReference',
  // A number is looked for only when the method is a check, and then for the account chosen at
  // that moment.
  bankAccountId: () => (field('editBillPaymentMethod').value === 'Check' ? field('editPaymentAccountId').value : ''),
});

/**
 * The payment being edited, one row for each bill it pays. Set by fill and read by the totals, by
 * save and by remove. What belongs to the payment as a whole, such as its account, is read from
 * the first row.
 */
let allocations: BillPaymentRow[] = [];

/** Opens a payment by its journal entry. */
export async function openEditBillPaymentModal(transactionId: number | string): Promise<boolean> {
  const rows = await readPayment(Number(transactionId));
  // The form needs at least one row, because it takes the payment's date, account and notes from
  // the first.
  if (rows.length > 0) return openModal(modalId, rows);
  showNotice('This payment pays no bill any more', 'info');
  return false;
}

function fill(rows: BillPaymentRow[]): void {
  // Set before anything is drawn: the row for the rest and the totals below both read it.
  allocations = rows;
  const [payment] = rows as [BillPaymentRow];
  modal.querySelector('.modal-title')!.textContent = `Payment to ${payment.vendor_name ?? 'vendor'}`;
  field('editBillPaymentDate').value = payment.payment_date;
  field('editPaymentAccountId').value = String(payment.payment_account_id ?? '');
  chooseStored(document.getElementById('editBillPaymentMethod') as HTMLSelectElement, payment.payment_method);
  field('editBillPaymentReference').value = payment.reference_number ?? '';
  field('editBillPaymentNotes').value = payment.notes ?? '';
  draw(document.getElementById('editPaymentAllocationsContainer')!, [...rows.map(rowTemplate), restTemplate()]);
  // Values written by code fire no input event, so the first totals are worked out here.
  updateEditPaymentTotals();
}

const otherCents = ({ bill_other_applied: other }: BillPaymentRow) => toCents(other) ?? 0;
/**
 * What this payment may put on the bill at most. A bill of 500.00 with 200.00 from elsewhere has
 * room for 300.00; this payment's own amount is not taken off. The result is negative when the
 * others exceed the total.
 */
const roomCents = (row: BillPaymentRow) => (toCents(row.bill_total) ?? 0) - otherCents(row);
/**
 * The id is that of the payment's part and not of the bill. The same id goes to the server with
 * the amount.
 */
const amountField = ({ id }: BillPaymentRow) => field(`editPaymentAlloc_${id}`);

/**
 * Each bill is shown in its own currency, and the hint explains why the room may be smaller than
 * the total.
 */
function rowTemplate(row: BillPaymentRow): Content {
  const money = (cents: number) => formatCurrencyWithSymbol(centsToDecimal(cents), row.currency);
  const other = otherCents(row);
  const hint =
    other > 0
      ? `${money(other)} of this bill is already covered by another payment or a vendor credit`
      : 'Nothing else has been applied to this bill';
  return html`<tr><td>${row.bill_number || 'N/A'}</td><td class="date roomy">${formatDateDisplay(row.bill_date)}</td>
    <td class="amount roomy">${money(toCents(row.bill_total) ?? 0)}</td>
    <td class="amount" title=${hint}>${money(roomCents(row))}${
      other > 0 ? html` <small class="text-muted">(${money(other)} elsewhere)</small>` : nothing
    }</td>
    <td><input class="form-input amount amount-field edit-payment-alloc-amount" id="editPaymentAlloc_${row.id}" inputmode="decimal"
      value=${centsToDecimal(toCents(row.amount) ?? 0)} aria-label="Payment for bill ${row.bill_number}" autocomplete="off"></td></tr>`;
}

/** What the same money paid beside the bills, or left with the vendor: it stays, whatever the bills get. */
const restCents = () => toCents(allocations[0]?.entry_rest) ?? 0;

/**
 * The rest has no input, as it can't be changed here. With no rest, nothing is drawn for it.
 */
function restTemplate(): Content {
  if (restCents() === 0) return undefined;
  return html`<tr><td>On no bill</td><td class="roomy"></td><td class="roomy"></td><td></td>
    <td class="amount">${formatMoney(restCents())}</td></tr>`;
}

/** A bill that got too much already may be corrected downwards. The server decides; this only warns. */
function updateEditPaymentTotals(): void {
  // While somebody types, an empty or unreadable amount counts as 0; save is what refuses it.
  const centsOf = (row: BillPaymentRow) => readAmountField(amountField(row)) ?? 0;
  // The limit is the room or the stored amount, whichever is larger. With room for 300.00 and
  // 350.00 stored, 330.00 passes and 360.00 is marked.
  const tooMuch = allocations.filter((row) => centsOf(row) > Math.max(roomCents(row), toCents(row.amount) ?? 0));
  // The mark is set or taken off on each row, so a corrected amount loses it at once.
  for (const row of allocations) amountField(row).classList.toggle('invalid-entry', tooMuch.includes(row));
  // The first row's currency stands for the whole payment. In dollars, 100.00 and 50.00 on bills
  // with a rest of 25.00 make 175.00; in another currency the rest is left out and the total is
  // 150.00.
  const currency = allocations[0]?.currency;
  const money = (cents: number) => formatCurrencyWithSymbol(centsToDecimal(cents), currency);
  // The rest is in dollars.
  const total = allocations.reduce((sum, row) => sum + centsOf(row), currency === 'USD' ? restCents() : 0);
  document.getElementById('editBillPaymentTotalAmount')!.textContent = money(total);
  const status = document.getElementById('editPaymentAllocationStatus')!;
  // Only the first bill with too much is named, though each of them is marked. Room below zero is
  // shown as 0.
  const [first] = tooMuch;
  status.className = `payment-status ${first ? 'text-danger' : 'text-success'}`;
  const text = first
    ? `${first.bill_number} has only ${money(Math.max(roomCents(first), 0))} left to apply`
    : 'Balanced';
  draw(status, html`${icon(first ? 'warning' : 'complete')}${text}`);
}

/**
 * The checks that need only the form come first, then the ones that may ask or wait, and the books
 * are written last. Each early way out answers false with nothing saved.
 */
async function save(requestKey: string): Promise<boolean> {
  const account = field('editPaymentAccountId');
  if (!account.value) return complainAbout(account, 'Choose the account that the money comes from');
  // An amount of 0 is refused, so a bill can't be taken out of the payment this way; removing a
  // payment from a bill is an action of its own.
  const empty = allocations.find((row) => (readAmountField(amountField(row)) ?? 0) <= 0);
  if (empty)
    return complainAbout(amountField(empty), `Enter an amount greater than zero for bill ${empty.bill_number ?? ''}`);
  // These are the stored values, from before the edit. The number and the account are compared
  // with what the form holds now.
  const { transaction_id: transactionId, reference_number: number, payment_account_id: accountId } = allocations[0]!;
  // The number is checked only when it or the account has changed, because an unchanged one is
  // this payment's own. The account counts too: the same number drawn on another account is
  // another check.
  const isSameCheck = field('editBillPaymentReference').value.trim() === number && Number(account.value) === accountId;
  if (!isSameCheck && !(await checkNumber.mayUse(requestKey))) return false;
  if (!(await confirmReconciledEdit(transactionId, 'edit'))) return false;
  // Each part keeps its id and carries its amount as it stands in the field. Text fields left
  // blank are sent as null, not as empty text.
  const body = {
    allocations: allocations.map((row) => ({ id: row.id, amount: amountField(row).value })),
    payment_date: field('editBillPaymentDate').value,
    payment_method: field('editBillPaymentMethod').value || null,
    reference_number: field('editBillPaymentReference').value.trim() || null,
    payment_account_id: Number(account.value),
    notes: field('editBillPaymentNotes').value.trim() || null,
    request_key: requestKey,
  };
  const path = `/api/bill-payments/transaction/${transactionId}`;
  if (!(await saveToBooks<{ reopenedYears: ReopenedYear[] }>('PUT', path, body))) return false;
  showNotice('Payment updated successfully', 'success');
  return true;
}

async function remove(): Promise<void> {
  // When the question is declined or the deletion fails, the form stays open with what was typed.
  if (!(await deleteBillPaymentByTransaction(allocations[0]!.transaction_id!))) return;
  // A deletion doesn't pass through save, so the modal is told here, before it closes, that its
  // content is dealt with.
  markModalSaved(modalId);
  await closeModal(modalId);
}

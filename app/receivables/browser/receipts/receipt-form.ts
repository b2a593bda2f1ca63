// The form for a sale that is paid at once.
import { DocumentForm } from '../../../documents/browser/document-form.ts';
import type { SavedDocument } from '../../../documents/common/documents.ts';
import type { DocumentTotals } from '../../../documents/common/totals.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { ReceiptDetails } from '../../common/sales-receipts.ts';
import { takesMoney } from '../deposit-accounts.ts';
import { methodOptions } from '../payments/payment-methods.ts';

/**
 * Sets up the shared document form for a sale that is paid at once, and adds how it was paid,
 * which account took the money, and a sales tax typed by hand. The form calls back into this
 * module: on opening, when totals change, to check, to read the extra tax and to announce the
 * result. The account and tax fields are looked up after the form is built, because building it
 * puts them on the page. The callbacks may name them earlier, as they run later.
 */
type SavedReceipt = SavedDocument & { receipt_number: string };

const form = new DocumentForm<ReceiptDetails, SavedReceipt>({
  prefix: 'receipt',
  type: 'sales receipt',
  path: '/api/sales-receipts',
  party: 'customer',
  unnamed: 'Left empty for walk-ins',
  posts: true,
  isUnnumbered: true,
  ids: { modal: 'salesReceiptModal' },
  totals: { taxCodes: true, discount: true },
  head: html`<label class="field"><span>Name on the receipt</span>
      <input class="form-input" id="receiptCustomerName" name="customer_name" maxlength="200" autocomplete="off"></label>
    <label class="field"><span>Paid by</span>
      <select class="form-select" id="receiptMethod" name="payment_method">${methodOptions()}</select></label>
    <div class="field"><label class="field-label" for="receiptDepositAccount">Put into</label>
      <select id="receiptDepositAccount" name="deposit_account_id"></select></div>`,
  besideTotals: html`<div class="form-grid"><label class="field"><span>Sales tax as charged</span>
    <input class="form-input amount amount-field" id="receiptTypedTax" inputmode="decimal" autocomplete="off">
    <span class="field-hint">Only where the till came to another cent</span></label><span></span></div>`,
  lines: {
    // Offers accounts whose type ends in "income" in any case, so "Other Income" fits and "Income
    // Tax" does not. An account that does not say whether it is active counts as active.
    accounts: ({ account_type: type, is_active: isActive }) => isActive !== false && /income$/i.test(type),
    onTotals: showTypedTax,
  },
  onOpen: begin,
  // True when an account is chosen, otherwise whatever the complaint answers, which stops the
  // saving.
  check: () =>
    depositAccount.value !== '' ||
    complainAbout(depositAccount, 'Choose where the money went — the account it was deposited into.'),
  readMore: () => {
    // Null means that nothing was typed, and then no tax is set here. A typed 0 is different: it
    // goes out as a tax of zero and is not replaced by the calculated one.
    const typed = readAmountField(typedTax);
    return { tax_amount: typed === null ? undefined : centsToDecimal(typed) };
  },
  announce({ receipt_number: number, total_amount: total, inventory_warning: warning }) {
    showNotice(`Sales receipt ${number} recorded — ${formatMoney(toCents(total) ?? 0)}`, 'success');
    // The receipt stands even if its stock could not be adjusted, so the warning comes in addition
    // to the success and not in its place.
    if (warning) showNotice(`Receipt saved, but stock was not adjusted: ${warning}`, 'warning', null, 10_000);
  },
});

const depositAccount = document.getElementById('receiptDepositAccount') as HTMLSelectElement;
const typedTax = field('receiptTypedTax');

accountPicker(depositAccount, { placeholder: 'Choose…', where: takesMoney, remembers: 'salesReceipt' });
// Typing a tax changes no line, so the lines are told to work out the totals again, which in turn
// calls `showTypedTax`.
typedTax.addEventListener('input', () => form.lines.changed());

export const openSalesReceiptModal = (): Promise<boolean> => form.open();

function begin(): void {
  field('receiptMethod').value = 'Cash';
  depositAccount.value = '';
}

/** A tax that was typed stands in place of the calculated one. */
function showTypedTax({ subtotalCents, discountCents, taxCents }: DocumentTotals): void {
  const typed = readAmountField(typedTax);
  // Keeps the calculated tax in sight as a hint while the field is empty.
  typedTax.placeholder = centsToDecimal(taxCents);
  // With nothing typed, the totals the form has drawn are left alone.
  if (typed === null) return;
  document.getElementById('receiptTaxAmount')!.textContent = formatMoney(typed);
  // The total is built again from its parts, since the given one contains the calculated tax. With
  // 10000 cents of goods, 1000 discount and 721 typed as tax, it comes to 9721.
  document.getElementById('receiptTotal')!.textContent = formatMoney(subtotalCents + typed - discountCents);
}

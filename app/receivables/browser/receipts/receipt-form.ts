// The form for a sale that is paid at once.
import {
  DocumentLines,
  documentSheet,
  figureOf,
  type LineClasses,
  lineButtons,
} from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import type { DocumentTotals } from '../../../documents/common/totals.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { customerChoice, customerSelect, fillCustomerChoice } from '../../../sales/browser/customer-choice.ts';
import { fillTaxFields } from '../../../tax/browser/tax-codes.ts';
import type { SalesReceipt } from '../../common/sales-receipts.ts';
import { takesMoney } from '../deposit-accounts.ts';
import { methodOptions } from '../payments/payment-methods.ts';

const modalId = 'salesReceiptModal';
const rememberedAs = 'salesReceipt';
const classes: LineClasses = {
  product: 'receipt-product',
  description: 'receipt-description',
  account: 'receipt-account',
  quantity: 'receipt-quantity',
  price: 'receipt-price',
  tax: 'receipt-tax',
  amount: 'receipt-amount',
};

const modal = mountModal({
  id: modalId,
  title: 'New sales receipt',
  size: 'full',
  body: html`
    <div class="form-head">
      <div class="field wide"><label class="field-label" for="receiptCustomer">Customer</label>
        ${customerSelect('receiptCustomer', 'customer_id')}<span class="field-hint">Left empty for walk-ins</span></div>
      <label class="field"><span>Name on the receipt</span>
        <input class="form-input" id="receiptCustomerName" maxlength="200" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="receiptDate" required></label>
      <label class="field"><span>Paid by</span><select class="form-select" id="receiptMethod">${methodOptions()}</select></label>
      <div class="field"><label class="field-label" for="receiptDepositAccount">Put into</label>
        <select id="receiptDepositAccount"></select></div>
    </div>
    ${documentSheet('receipt', classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Notes</span><textarea class="form-textarea" id="receiptNotes" rows="2"></textarea></label>
        <div class="form-grid"><label class="field"><span>Sales tax as charged</span>
          <input class="form-input amount amount-field" id="receiptTypedTax" inputmode="decimal" autocomplete="off">
          <span class="field-hint">Only where the till came to another cent</span></label><span></span></div>
      </div>
      ${totalsFields('receipt', { taxCodes: 'receipt', discount: true })}
    </div>`,
  footer: html`${lineButtons(() => lines)}<span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save receipt</button>`,
  onOpen: fill,
  save,
});

const customer = document.getElementById('receiptCustomer') as HTMLSelectElement;
const depositAccount = document.getElementById('receiptDepositAccount') as HTMLSelectElement;
const typedTax = field('receiptTypedTax');
const lines = new DocumentLines({
  prefix: 'receipt',
  classes,
  accounts: ({ account_type: type, is_active: isActive }) => isActive !== false && /income$/i.test(type),
  onTotals: showTypedTax,
});

customer.required = false;
customerChoice(customer);
accountPicker(depositAccount, { placeholder: 'Choose…', where: takesMoney });
typedTax.addEventListener('input', () => lines.changed());
saveByCtrlEnter(modal);
publish({ calculateReceiptTotals: () => lines.changed() });

export async function openSalesReceiptModal(): Promise<boolean> {
  return requireCompanySelection('sales receipts') && openModal(modalId);
}

async function fill(): Promise<void> {
  modal.querySelector('form')!.reset();
  field('receiptDate').value = todayLocal();
  field('receiptMethod').value = 'Cash';
  customer.value = '';
  const [accounts] = await Promise.all([
    accountList.load(),
    fillCustomerChoice(customer, null),
    fillTaxFields('receipt'),
  ]);
  depositAccount.value = '';
  if (!LastUsedAccounts.applyToSelect(depositAccount.id, rememberedAs)) {
    const [only, ...others] = accounts.filter(takesMoney);
    if (only && others.length === 0) depositAccount.value = String(only.id);
  }
  lines.fill();
}

/** A tax that was typed stands in place of the calculated one. */
function showTypedTax({ subtotalCents, discountCents, taxCents }: DocumentTotals): void {
  const typed = readAmountField(typedTax);
  typedTax.placeholder = centsToDecimal(taxCents);
  if (typed === null) return;
  document.getElementById('receiptTaxAmount')!.textContent = formatMoney(typed);
  document.getElementById('receiptTotal')!.textContent = formatMoney(subtotalCents + typed - discountCents);
}

type Saved = SalesReceipt & { reopenedYears?: ReopenedYear[]; inventory_warning?: string };

async function save(requestKey: string): Promise<boolean> {
  if (!lines.isComplete()) return false;
  if (!depositAccount.value)
    return complainAbout(depositAccount, 'Choose where the money went — the account it was deposited into.');
  const typed = readAmountField(typedTax);
  const body = {
    receipt_date: field('receiptDate').value,
    customer_id: Number(customer.value) || null,
    customer_name: field('receiptCustomerName').value.trim() || null,
    payment_method: field('receiptMethod').value,
    deposit_account_id: Number(depositAccount.value),
    tax_code_id: Number(field('receiptTaxCode').value) || null,
    tax_rate: figureOf(field('receiptTaxRate')) ?? 0,
    tax_amount: typed === null ? undefined : centsToDecimal(typed),
    discount_amount: field('receiptDiscount').value,
    notes: field('receiptNotes').value.trim() || null,
    items: lines.items(),
    request_key: requestKey,
  };
  const saved = await saveToBooks<Saved>('POST', '/api/sales-receipts', body);
  if (!saved) return false;
  LastUsedAccounts.remember(rememberedAs, depositAccount.value);
  const total = formatMoney(toCents(saved.total_amount) ?? 0);
  showNotice(`Sales receipt ${saved.receipt_number} recorded — ${total}`, 'success');
  const { inventory_warning: warning } = saved;
  if (warning) showNotice(`Receipt saved, but stock was not adjusted: ${warning}`, 'warning', null, 10_000);
  return true;
}

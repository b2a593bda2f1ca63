// Writes a credit memo: for goods that came back, for a mistake on an invoice, or out of goodwill.
import { getCurrencySymbol } from '../../../documents/common/currency-symbols.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { customerChoice, customerSelect, fillCustomerChoice } from '../../../parties/browser/customer-choice.ts';
import { getTaxCodeById, loadTaxCodes, populateTaxCodeSelects } from '../../../tax/browser/tax-codes.ts';
import { creditReasons } from '../../common/credits.ts';
import type { UnpaidInvoice } from '../../common/payments.ts';

/**
 * Collects a credit for one customer, shows its total with tax while the user types, and posts it.
 * Opening resets the form, then waits for the customers and tax codes before it loads the unpaid
 * invoices of the chosen customer, because each step reads what the one before has put in place. A
 * later change of customer loads the invoices again. The credit can be taken off one of those
 * invoices or held for later, and the total on screen is only shown, not sent.
 */
const modalId = 'creditMemoModal';

const modal = mountModal({
  id: modalId,
  title: 'New credit memo',
  body: html`<div class="field"><label class="field-label" for="creditMemoCustomer">Customer</label>
      ${customerSelect('creditMemoCustomer', 'customer_id')}</div>
    <div class="form-grid">
      <label class="field"><span>Amount before tax</span>
        <input class="form-input amount amount-field" id="creditMemoAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Sales tax</span><select class="form-select" id="creditMemoTaxCode"></select></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="creditMemoDate" required></label>
      <label class="field"><span>Kind</span><select class="form-select" id="creditMemoReasonCode">${Object.entries(
        creditReasons,
      ).map(([code, text]) => html`<option value=${code}>${text}</option>`)}</select></label>
      <label class="field wide"><span>Reason</span>
        <input class="form-input" id="creditMemoReason" maxlength="500" autocomplete="off" required></label>
      <label class="field wide"><span>Take it off invoice</span><select class="form-select" id="creditMemoInvoice"></select></label>
      <label class="field wide"><span>Notes</span><textarea class="form-textarea" id="creditMemoNotes" rows="2"></textarea></label>
    </div>`,
  footer: html`<span>Credit <strong id="creditMemoTotal" role="status"></strong></span><span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button><button type="submit" class="btn btn-primary">Create credit memo</button>`,
  onOpen: fill,
  save: submitCreditMemo,
});

/**
 * The fields are looked up after mountModal, because they are part of its body.
 */
const customer = document.getElementById('creditMemoCustomer') as HTMLSelectElement;
const [amount, taxCode] = [field('creditMemoAmount'), field('creditMemoTaxCode')];
/** Of several customers chosen quickly, the invoices of the last one are offered. */

customerChoice(customer);
// The arrow keeps the change event from arriving as the chosen invoice id.
customer.addEventListener('change', () => loadInvoicesForCreditMemo());
// Listens to input and not to change, so the total follows every keystroke.
amount.addEventListener('input', recomputeCreditMemoTax);
taxCode.addEventListener('change', recomputeCreditMemoTax);

/**
 * Opens nothing unless a company is selected. Ids left out become null, which fill takes as
 * nothing chosen beforehand.
 */
export async function openCreditMemoModal(customerId?: number | null, invoiceId?: number | null): Promise<boolean> {
  return requireCompanySelection('credit memos') && openModal(modalId, customerId ?? null, invoiceId ?? null);
}

async function fill(customerId: number | null, invoiceId: number | null): Promise<void> {
  // Comes first, so that the date and the choices set below aren't wiped out again.
  modal.querySelector('form')!.reset();
  field('creditMemoDate').value = todayLocal();
  // The two don't depend on each other and load side by side. Both must be done before the lines
  // below: the tax selects are filled from the codes, and the invoices are asked for by the
  // customer then selected.
  await Promise.all([fillCustomerChoice(customer, customerId), loadTaxCodes()]);
  populateTaxCodeSelects();
  // Cleared after the select is filled, so a new memo starts without a tax code.
  taxCode.value = '';
  // Neither the reset nor a value set from code fires the listeners above, so the total of the
  // last memo would stay without this call.
  recomputeCreditMemoTax();
  await loadInvoicesForCreditMemo(invoiceId);
  // When the customer is already given, the amount is the next thing to enter.
  if (customerId) amount.focus();
}

/**
 * Draws the invoices that the credit can be taken off. Called by the change listener without an
 * argument, it falls back to holding the credit; fill passes the invoice that the form was opened
 * for.
 */
async function loadInvoicesForCreditMemo(chosen: number | null = null): Promise<void> {
  // Taken before the customer is read and the request goes out, so that this asking can be told
  // from a later one.
  const asking = askFor(customer);
  const id = Number(customer.value);
  const path = `/api/customers/${id}/unpaid-invoices`;
  // Without a customer the value is empty, Number makes it 0, and no request is sent. The empty
  // list is still drawn, which removes the invoices of the customer chosen before.
  const unpaid = id ? await asking.answer(request<UnpaidInvoice[]>('GET', path)) : [];
  // An answer that was overtaken must not replace the newer list.
  if (!unpaid) return;
  const select = field('creditMemoInvoice');
  draw(select, [
    html`<option value="">-- Hold for later --</option>`,
    ...unpaid.map((invoice) => {
      const due = formatMoney(toCents(invoice.balance_due) ?? 0, getCurrencySymbol(invoice.currency));
      return html`<option value=${invoice.id}>${invoice.invoice_number} — ${due} due</option>`;
    }),
  ]);
  // The wanted invoice is selected only if it is in the list. An id that isn't there, such as that
  // of an invoice with nothing left to pay, falls back to holding the credit, where setting it
  // directly would leave the select with no option chosen.
  select.value = unpaid.some((invoice) => invoice.id === chosen) ? String(chosen) : '';
}

/** Shows what the customer gets, tax included. */
function recomputeCreditMemoTax(): void {
  const cents = readAmountField(amount) ?? 0;
  const code = getTaxCodeById(taxCode.value);
  // An amount of 100.00 with a total rate of 8.25 gives 10000 cents and 825 cents of tax, shown as
  // $108.25 ($100.00 + $8.25 tax). Without a code the tax is 0 and the amount stands alone.
  const tax = code ? sumPercentages([{ cents, percent: code.total_rate ?? 0 }]) : 0;
  const parts = `${formatMoney(cents)} + ${formatMoney(tax)} tax`;
  const total = document.getElementById('creditMemoTotal')!;
  total.textContent = code ? `${formatMoney(cents + tax)} (${parts})` : formatMoney(cents);
  total.title = code ? `${parts} (${code.code})` : '';
}

async function submitCreditMemo(requestKey: string): Promise<boolean> {
  // An unreadable amount counts as 0 and is refused along with zero and negative ones.
  const [cents, reason] = [readAmountField(amount) ?? 0, field('creditMemoReason')];
  if (cents <= 0) return complainAbout(amount, 'Please enter a valid credit amount');
  // Trimmed before the test, since spaces alone would satisfy the required attribute of the field.
  if (reason.value.trim() === '') return complainAbout(reason, 'Please enter a reason for the credit');
  // The amount goes out before tax, along with the id of the tax code. An empty invoice or tax
  // choice becomes 0 through Number and then null, so the credit is held for later or carries no
  // tax code.
  const body = {
    credit_amount: centsToDecimal(cents),
    credit_date: field('creditMemoDate').value,
    reason: reason.value.trim(),
    reason_code: field('creditMemoReasonCode').value,
    notes: field('creditMemoNotes').value.trim() || null,
    invoice_id: Number(field('creditMemoInvoice').value) || null,
    tax_code_id: Number(taxCode.value) || null,
    request_key: requestKey,
  };
  type Answer = { message: string; reopenedYears: ReopenedYear[] };
  const saved = await saveToBooks<Answer>('POST', `/api/customers/${customer.value}/credits`, body);
  // The form's save reports false, and no notice of success is shown.
  if (!saved) return false;
  showNotice(saved.message, 'success');
  return true;
}

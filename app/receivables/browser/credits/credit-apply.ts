// Uses a credit on one of the customer's invoices.
import { getCurrencySymbol } from '../../../documents/common/currency-symbols.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { CustomerCredit } from '../../common/credits.ts';
import type { UnpaidInvoice } from '../../common/payments.ts';

/**
 * Puts what is left of a credit towards an unpaid invoice of the same customer. The invoices are
 * fetched before the modal opens and kept in a module variable; opening then stores the credit in
 * a second one and draws the choices. Proposing an amount and saving both read these two
 * variables, so the form depends on being opened through openApplyCreditForm. The modal is mounted
 * once, when the module loads, and is filled anew for each credit.
 */
const modalId = 'applyCustomerCreditModal';

const modal = mountModal({
  id: modalId,
  title: 'Apply credit',
  size: 'small',
  body: html`<label class="field"><span>Invoice</span><select class="form-select" id="creditInvoice" required></select></label>
    <label class="field"><span>Amount</span>
      <input class="form-input amount amount-field" id="creditAppliedAmount" inputmode="decimal" autocomplete="off">
      <span class="field-hint" id="creditAvailable"></span></label>`,
  saveText: 'Apply',
  onOpen: fill,
  save: submitCreditApplication,
});

/**
 * Looked up after mountModal, because the select is part of the modal's body.
 */
const invoice = document.getElementById('creditInvoice') as HTMLSelectElement;
/**
 * Unassigned until fill runs; after that it holds the credit of the latest opening.
 */
let applied: CustomerCredit;
let unpaid: readonly UnpaidInvoice[] = [];

invoice.addEventListener('change', proposeAmount);

/** Without an invoice to pay there is nothing to open. */
export async function openApplyCreditForm(credit: CustomerCredit): Promise<boolean> {
  const path = `/api/customers/${credit.customer_id}/unpaid-invoices`;
  // Without an answer the form stays closed and the invoices kept from before are left as they
  // were.
  const answer = await latest(openApplyCreditForm, request<UnpaidInvoice[]>('GET', path));
  if (!answer) return false;
  // Stored before openModal, since fill draws the options from this list.
  unpaid = answer;
  if (unpaid.length > 0) return openModal(modalId, credit);
  showNotice('This customer has no unpaid invoices', 'info');
  return false;
}

/**
 * Read from the credit on each call, so it follows whichever credit is in the form. A balance that
 * gives no cents counts as 0.
 */
const availableCents = (): number => toCents(applied.remaining_balance) ?? 0;

function fill(credit: CustomerCredit): void {
  applied = credit;
  // The reset has to come before the invoice and the amount are set, or it would wipe them out
  // again.
  modal.querySelector('form')!.reset();
  modal.querySelector('.modal-title')!.textContent = `Apply credit ${credit.credit_number}`;
  draw(invoice, [
    html`<option value="">-- Select invoice --</option>`,
    ...unpaid.map(({ id, invoice_number: number, balance_due, currency }) => {
      const due = formatMoney(toCents(balance_due) ?? 0, getCurrencySymbol(currency));
      return html`<option value=${id}>${number} - ${due} due</option>`;
    }),
  ]);
  // A single invoice is chosen at once. Setting the value from code fires no change event, which
  // is why fill calls proposeAmount itself at the end.
  if (unpaid.length === 1) invoice.value = String(unpaid[0]!.id);
  document.getElementById('creditAvailable')!.textContent = `Available: ${formatMoney(availableCents())}`;
  proposeAmount();
}

/** As much as both have left. In another currency the server tells what the credit is worth there. */
function proposeAmount(): void {
  // Option values are text and ids are numbers, hence the conversion. The empty choice becomes 0.
  const chosen = unpaid.find(({ id }) => id === Number(invoice.value));
  // An invoice that names no currency is treated as one in USD.
  const isForeign = chosen?.currency && chosen.currency !== 'USD';
  // With 120.00 due and 80.00 left on the credit, the smaller of 12000 and 8000 cents is proposed:
  // 80.00. No choice or a foreign currency gives null in place of a number.
  const cents = chosen && !isForeign ? Math.min(toCents(chosen.balance_due) ?? 0, availableCents()) : null;
  writeAmountField(field('creditAppliedAmount'), cents);
}

async function submitCreditApplication(requestKey: string): Promise<boolean> {
  const amount = field('creditAppliedAmount');
  // An amount that can't be read becomes 0 and so meets the same complaint as zero.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return complainAbout(amount, 'Please enter a valid amount');
  const body = {
    invoice_id: Number(invoice.value),
    amount_applied: centsToDecimal(cents),
    request_key: requestKey,
  };
  const path = `/api/customers/${applied.customer_id}/credits/${applied.id}/apply`;
  // False tells the modal that nothing was saved, and the success notice is skipped.
  if (!(await saveToBooks<{ reopenedYears?: ReopenedYear[] }>('POST', path, body))) return false;
  showNotice(`Credit applied successfully! ${formatMoney(cents)} applied to invoice`, 'success');
  return true;
}

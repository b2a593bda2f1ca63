// What the company owes a customer and takes off what they pay: the open credits, with all that can be done with them.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { fillCustomerChoice } from '../../../parties/browser/customer-choice.ts';
import type { CustomerCredit } from '../../common/credits.ts';
import { voidCustomerCredit } from './credit-actions.ts';

/**
 * Lists the open credits of a chosen customer with their total, and leads on to viewing, applying,
 * voiding or writing one. The customer select holds the state: opening the modal, choosing another
 * customer and a change in the journal all end in loadCustomerCredits, which reads the select and
 * draws total and table afresh. The views and forms behind the buttons are imported when first
 * clicked, except for voiding, which is loaded along with the list.
 */
const modalId = 'customerCreditsModal';

mountModal({
  id: modalId,
  title: 'Customer credits',
  size: 'large',
  body: html`<div class="form-grid"><div class="field"><label class="field-label" for="creditsCustomer">Customer</label>
      <select id="creditsCustomer"></select></div>
      <div class="field"><span class="field-label">Total Available</span><strong class="stat" id="creditsTotal">$0.00</strong></div></div>
    <div class="table-wrap" id="customerCreditsList"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary writes" @click=${showCreateCreditMemo}>${icon('add')}New credit memo</button>`,
  onOpen: fill,
});

/**
 * Looked up after mountModal, because the select is part of its body.
 */
const customer = document.getElementById('creditsCustomer') as HTMLSelectElement;
/** Of several customers chosen quickly, the credits of the last one are shown. */

customerPicker(customer, { placeholder: '-- Select a customer --', waits: true });
// Reads the customer from the select, so the event itself isn't passed on.
customer.addEventListener('change', () => loadCustomerCredits());
// A credit written, applied or voided changes what is left, so an open list is loaded again. A
// closed one is skipped, since fill loads it on the next opening. Nothing awaits this call, so its
// failure is shown here.
onJournalChanged(() => {
  if (isModalOpen(modalId)) void loadCustomerCredits().catch(showFailure);
});

/** Shows the open credits of a customer, or lets the user choose one. */
export async function openCustomerCreditsModal(customerId?: number | string | null): Promise<boolean> {
  // Takes the id as number or text. Undefined becomes NaN, and null or empty text becomes 0; all
  // of them end as null, which opens the list without a customer.
  return requireCompanySelection('customer credits') && openModal(modalId, Number(customerId) || null);
}

export const closeCustomerCreditsModal = (): Promise<boolean> => closeModal(modalId);

async function fill(customerId: number | null): Promise<void> {
  // Has to finish first, because the load below reads the customer from the select.
  await fillCustomerChoice(customer, customerId);
  await loadCustomerCredits();
  // The customer is known: the next step is with the credits.
  if (customerId) document.querySelector<HTMLElement>(`#${modalId} .btn-primary`)!.focus();
}

export async function loadCustomerCredits(): Promise<void> {
  // Marks this asking before the request is sent, so that a slower answer for an earlier customer
  // can be told apart.
  const asking = askFor(customer);
  const id = Number(customer.value);
  const path = `/api/customers/${id}/credits`;
  // With no customer the id is 0: nothing is requested, and the empty list clears the table and
  // total left by the last one.
  const credits = id ? await asking.answer(request<CustomerCredit[]>('GET', path)) : [];
  // An overtaken answer leaves the newer list alone.
  if (!credits) return;
  // Added up in whole cents to avoid rounding errors: 80.00 and 45.50 are 8000 + 4550 = 12550,
  // shown as $125.50. An amount that gives no cents adds 0.
  const total = credits.reduce((sum, credit) => sum + (toCents(credit.available_amount) ?? 0), 0);
  document.getElementById('creditsTotal')!.textContent = formatMoney(total);
  // An empty table has two causes, and the id tells which one to explain.
  const nothing = id ? 'This customer has no open credits' : 'Select a customer above to view their credits';
  draw(
    document.getElementById('customerCreditsList')!,
    credits.length > 0 ? creditTable(credits) : html`<p class="text-muted">${nothing}</p>`,
  );
}

/**
 * The headings must keep the same order and number of columns as the cells in creditRow.
 */
function creditTable(credits: readonly CustomerCredit[]): Content {
  return html`<table class="table"><thead><tr><th class="col-number">Number</th><th class="col-date">Date</th>
      <th class="roomy">Reason</th><th class="col-amount amount roomy">Amount</th><th class="col-amount amount">Available</th>
      <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${credits.map(creditRow)}</tbody></table>`;
}

/**
 * Each handler holds on to the credit of its own row, so it works on the data that was loaded with
 * the list.
 */
function creditRow(credit: CustomerCredit): Content {
  const { credit_number: number, reason } = credit;
  const view = async () => (await import('./credit-view.ts')).viewCustomerCredit(credit.id);
  const apply = async () => (await import('./credit-apply.ts')).openApplyCreditForm(credit);
  // No handler here redraws the list after its work; that is left to the journal listener. The
  // amounts are formatted with an empty currency symbol.
  return html`<tr><td><button type="button" class="btn-link row-link" @click=${view}>${number}</button></td>
    <td class="date">${formatDateDisplay(credit.credit_date)}</td><td class="clip roomy" title=${reason ?? ''}>${reason}</td>
    <td class="amount roomy">${formatMoney(toCents(credit.credit_amount) ?? 0, '')}</td>
    <td class="amount leads">${formatMoney(toCents(credit.available_amount) ?? 0, '')}</td>
    <td class="amount"><button type="button" class="btn-link writes" @click=${apply}>Apply</button>
      <button type="button" class="btn-link text-danger writes" @click=${() => voidCustomerCredit(credit)}>Void</button></td></tr>`;
}

async function showCreateCreditMemo(): Promise<void> {
  // Passes on the customer now selected, or null when there is none, so the memo starts with the
  // same one.
  await (await import('./credit-memo.ts')).openCreditMemoModal(Number(customer.value) || null);
}

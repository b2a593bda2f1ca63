// The company's own terms of sale: by when an invoice is due, what paying early saves and what being late costs.
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { namedTerms } from '../../../sales/browser/invoices/payment-terms.ts';
import type { PaymentTerm } from '../../common/payment-plans.ts';
import { lateFeeFields, readLateFee } from './late-fee-fields.ts';
import { lateFeeText } from './plan-detail.ts';

/**
 * Mounts two dialogs: the list of payment terms, and the form for a new one that opens from the
 * list's footer. Each opening of the list reads the terms again. Saving the form posts it, drops
 * the terms that the invoices' side holds, and draws the list anew beneath. Both dialogs are
 * mounted once, when the module loads.
 */
const modalId = 'paymentTermsModal';
const formId = 'createPaymentTermModal';

mountModal({
  id: modalId,
  title: 'Payment terms',
  body: html`<div id="paymentTermsList"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary writes" @click=${() => openModal(formId)}>${icon('add')}New Payment Term</button>`,
  onOpen: loadPaymentTermsList,
});

/**
 * Kept in a constant because its own opening has to reach the form element inside it.
 */
const form = mountModal({
  id: formId,
  title: 'New payment term',
  body: html`<div class="form-grid">
      <label class="field"><span>Name</span>
        <input class="form-input" id="termName" maxlength="100" placeholder="2/10 net 30" autocomplete="off" required></label>
      <label class="field"><span>Due after days</span>
        <input class="form-input amount" type="number" id="termNetDays" min="0" step="1" value="30" required></label>
      <label class="field"><span>Discount in percent</span>
        <input class="form-input amount" type="number" id="termDiscount" min="0" max="100" step="any"></label>
      <label class="field"><span>If paid within days</span>
        <input class="form-input amount" type="number" id="termDiscountDays" min="0" step="1"></label>
    </div>${lateFeeFields('term')}
    <label class="checkbox"><input type="checkbox" id="termDefault"> Usual terms</label>`,
  // Puts the written defaults back, 30 days net and no grace, and clears what an earlier term left
  // behind. It is a function so that `form` is read on opening, when the constant has its value.
  onOpen: () => form.querySelector('form')!.reset(),
  save,
});

export function openPaymentTermsModal(): Promise<boolean> {
  return openModal(modalId);
}

export async function loadPaymentTermsList(): Promise<void> {
  // The function itself serves as the key that tells its calls apart. When `latest` gives nothing,
  // the list stays as it was drawn.
  const terms = await latest(loadPaymentTermsList, request<PaymentTerm[]>('GET', '/api/payment-terms'));
  if (terms) displayPaymentTermsList(terms);
}

function displayPaymentTermsList(terms: readonly PaymentTerm[]): void {
  draw(
    document.getElementById('paymentTermsList')!,
    terms.length > 0
      ? terms.map(termRow)
      : html`<p class="text-muted">No payment terms defined yet. Click "New Payment Term" to create one.</p>`,
  );
}

function termRow(term: PaymentTerm): Content {
  const { net_days: days, discount_percentage: discount, discount_days: within } = term;
  // Going through Number drops trailing zeros and treats null and "0.00" alike, as no discount. A
  // discount of "2.00" within 10 days reads " | 2% discount if paid within 10 days".
  const early = Number(discount) ? ` | ${Number(discount)}% discount if paid within ${within} days` : '';
  return html`<div class="setting"><span><strong>${term.term_name}</strong>
    ${term.is_default ? html`<span class="badge">DEFAULT</span>` : nothing}<p>Net ${days} days${early}</p>
    ${term.late_fee_enabled ? html`<p>Late fee: ${lateFeeText(term)}</p>` : nothing}</span></div>`;
}

/**
 * Passes on the key that the dialog hands over and answers true once the term is stored. A failed
 * request throws before the notice and the redraw.
 */
async function save(request_key: string): Promise<boolean> {
  const fee = readLateFee('term');
  // Discount fields that are empty or zero go out as null. Whether there is a late fee follows
  // from the amount alone: a flat fee of 25 is sent as enabled, while a fee typed beside "None"
  // has a null amount and is sent as not enabled.
  await request('POST', '/api/payment-terms', {
    term_name: field('termName').value.trim(),
    net_days: Number(field('termNetDays').value),
    discount_percentage: Number(field('termDiscount').value) || null,
    discount_days: Number(field('termDiscountDays').value) || null,
    late_fee_enabled: fee.late_fee_amount !== null,
    is_default: field('termDefault').checked,
    ...fee,
    request_key,
  });
  showNotice('Payment term created successfully!', 'success');
  // Comes after the post, so that whoever asks for the named terms next gets a list with the new
  // one in it.
  namedTerms.invalidate();
  await loadPaymentTermsList();
  return true;
}

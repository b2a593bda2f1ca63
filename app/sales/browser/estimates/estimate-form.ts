// The form in which an estimate is written or corrected, with the payment schedule that the customer agrees to.
import { currencyOf, type DocumentCurrency } from '../../../documents/browser/document-currency.ts';
import {
  DocumentLines,
  documentSheet,
  figureOf,
  type LineClasses,
  lineButtons,
} from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import {
  collectCustomFieldValues,
  populateTemplateDropdown,
  renderCustomFieldInputs,
} from '../../../documents/browser/templates/templates.ts';
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publish, publishedFunction } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import {
  renderCustomFieldsForEntity,
  saveCustomFieldValues,
} from '../../../ledger/browser/dimensions/custom-fields.ts';
import {
  fillTrackingFields,
  readTrackingFields,
  trackingFields,
} from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { dpPopulateSalesRepDropdown } from '../../../parties/browser/sales-rep-picker.ts';
import { fillTaxFields } from '../../../tax/browser/tax-codes.ts';
import type { SavedEstimate, StoredEstimate } from '../../common/estimates.ts';
import { customerChoice, customerSelect, fillCustomerChoice, showChosenCustomer } from '../customer-choice.ts';
import { fillDocumentNumber } from '../document-number.ts';
import { ScheduleTable, scheduleSheet } from '../schedule/schedule-table.ts';
import { estimateChanged } from './estimate-actions.ts';
import styles from './estimate-form.css' with { type: 'text' };

addStyles(styles);

const modalId = 'estimateFormModal';
const classes: LineClasses = {
  product: 'est-item-product',
  description: 'est-item-desc',
  quantity: 'est-item-qty',
  price: 'est-item-price',
  tax: 'est-item-tax',
  amount: 'est-item-amount',
  foreignPrice: 'est-item-price-foreign',
  foreignAmount: 'est-item-amount-foreign',
};

interface FormContent {
  /** A stored estimate to be changed. */
  estimate?: StoredEstimate;
  customerId?: number | null;
}

const modal = mountModal({
  id: modalId,
  formId: 'estimateForm',
  title: 'New estimate',
  size: 'full',
  body: html`
    <div class="message hidden" id="estimateConsequence"></div>
    <div class="form-head">
      <div class="field wide"><label class="field-label" for="estimateCustomer">Customer</label>
        ${customerSelect('estimateCustomer', 'customerId')}<span class="field-hint" id="estimateCustomerAddress"></span></div>
      <label class="field"><span>Estimate number</span>
        <input class="form-input" id="estimateNumber" maxlength="50" autocomplete="off"></label>
      <label class="field"><span>Estimate date</span>
        <input class="form-input" type="date" id="estimateDate" required></label>
      <label class="field"><span>Expires</span><input class="form-input" type="date" id="estimateExpirationDate"></label>
      <label class="field dp-sales-rep-row hidden"><span>Sales rep</span>
        <select class="form-select" id="estimateSalesRep"></select></label>
      <label class="field tpl-selector-row hidden" style="display: none"><span>Template</span>
        <select class="form-select" id="estimateTemplateId" @change=${showTemplateFields}></select></label>
    </div>
    ${trackingFields('estimate')}
    <div id="estimateCustomFieldInputs"></div>
    ${documentSheet('estimate', classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Message to the customer</span>
          <textarea class="form-textarea" id="estimateNotes" rows="2"></textarea></label>
        <label class="checkbox"><input type="checkbox" id="estimateScheduleEnabled" @change=${toggleEstimateSchedule}>
          Payment schedule</label>
        <div class="stack hidden" id="estimateScheduleSection">${scheduleSheet('estimateSchedule', () => schedule)}</div>
        <div class="hidden" id="estimateCustomFields"></div>
      </div>
      ${totalsFields('estimate', { taxCodes: 'estimate', discount: true, currency: true })}
    </div>`,
  footer: html`${lineButtons(() => lines)}
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save estimate</button>`,
  onOpen: fill,
  save: saveEstimateForm,
  openSaved: showEstimate,
  onClose: () => {
    const next = afterClose;
    afterClose = null;
    void next?.();
  },
});

const form = document.getElementById('estimateForm') as HTMLFormElement;
const customer = document.getElementById('estimateCustomer') as HTMLSelectElement;
let totalCents = 0;
const schedule: ScheduleTable = new ScheduleTable({
  prefix: 'estimateSchedule',
  classPrefix: 'sched',
  totalCents: () => totalCents,
  currency: () => currency.code,
});
const lines = new DocumentLines({
  prefix: 'estimate',
  classes,
  onProduct: (item) => publishedFunction('pcApplyClassFromProduct')?.(item),
  onTotals: (totals) => {
    totalCents = totals.totalCents;
    schedule.changed();
  },
});
const currency: DocumentCurrency = currencyOf('estimate', lines);

/** The estimate that is being changed; null while a new one is written. */
let edited: StoredEstimate | null = null;
let afterClose: (() => unknown) | null = null;

customerChoice(customer);
customer.addEventListener('change', showAddress);
saveByCtrlEnter(modal);
publish({ calculateEstimateTotals: () => lines.changed() });

/** Opens the form for a new estimate and resolves once it can be filled. */
export function openNewEstimateModal(customerId?: number | null): Promise<boolean> {
  return openForm({ customerId: Number(customerId) || null });
}

/** Opens a stored estimate to be changed. Whoever comes from its view is led back there. */
export async function editEstimate(id: number, isFromView = false): Promise<boolean> {
  const isOpen = await openForm({ estimate: await request<StoredEstimate>('GET', `/api/estimates/${id}`) });
  if (isOpen && isFromView) afterClose = () => showEstimate(id);
  return isOpen;
}

async function showEstimate(id: number): Promise<void> {
  await (await import('./estimate-view.ts')).openEstimateDetailModal(id);
}

async function openForm(content: FormContent): Promise<boolean> {
  if (!requireCompanySelection('estimates')) return false;
  if (isModalOpen(modalId) && !(await closeModal(modalId))) return false;
  return openModal(modalId, content);
}

async function fill({ estimate, customerId }: FormContent = {}): Promise<void> {
  edited = estimate ?? null;
  form.reset();
  modal.querySelector('.modal-title')!.textContent = estimate ? `Estimate ${estimate.estimate_number}` : 'New estimate';
  showConsequence(estimate);
  field('estimateDate').value = estimate?.estimate_date ?? todayLocal();
  field('estimateExpirationDate').value = estimate?.expiration_date ?? '';
  field('estimateNotes').value = estimate?.notes ?? '';
  writeAmountField(field('estimateDiscount'), toCents(estimate?.discount_amount) || null);
  await Promise.all([
    fillCustomerChoice(customer, estimate?.customer_id ?? customerId ?? null, estimate?.customer_name),
    fillDocumentNumber('estimate', estimate?.estimate_number),
    fillTaxFields('estimate', estimate),
    fillTemplate(estimate),
    currency.fill(estimate),
    dpPopulateSalesRepDropdown('estimateSalesRep', estimate?.sales_rep_id ?? null),
    fillTrackingFields('estimate', estimate),
    renderCustomFieldsForEntity('estimateCustomFields', 'estimate', estimate?.id),
  ]);
  showAddress();
  lines.fill(estimate?.items);
  const draws = estimate?.scheduleItems ?? [];
  schedule.fill(draws);
  field('estimateScheduleEnabled').checked = draws.length > 0;
  showSchedule();
  // Where the customer is known, the work begins further down.
  if (estimate) field('estimateDate').focus();
  else if (customer.value !== '') lines.focusNext();
}

/** Says beforehand what a change means to a customer who knows the estimate already. */
function showConsequence(estimate: StoredEstimate | undefined): void {
  const place = document.getElementById('estimateConsequence')!;
  const hasLink = estimate?.has_link && estimate.status === 'sent';
  place.textContent =
    estimate?.status === 'accepted'
      ? 'The customer has accepted this estimate. Set it back to draft before you change lines, prices or taxes.'
      : hasLink
        ? 'The customer has a link to sign this estimate. When you change what it offers, that link ends: send it anew.'
        : '';
  place.classList.toggle('hidden', place.textContent === '');
}

function showAddress(): void {
  void showChosenCustomer(customer, 'estimateCustomerAddress');
}

async function fillTemplate(estimate: StoredEstimate | undefined): Promise<void> {
  await populateTemplateDropdown('estimateTemplateId', 'estimate', estimate?.template_id);
  await showTemplateFields();
}

function showTemplateFields(): Promise<void> {
  const templateId = Number(field('estimateTemplateId').value) || null;
  return renderCustomFieldInputs('estimateCustomFieldInputs', templateId, edited?.custom_fields);
}

function toggleEstimateSchedule(): void {
  showSchedule();
  if (field('estimateScheduleEnabled').checked && schedule.filledLines().length === 0) schedule.addDraw();
}

function showSchedule(): void {
  const isOn = field('estimateScheduleEnabled').checked;
  document.getElementById('estimateScheduleSection')!.classList.toggle('hidden', !isOn);
}

async function saveEstimateForm(requestKey: string): Promise<boolean> {
  const [date, end] = [field('estimateDate'), field('estimateExpirationDate')];
  if (end.value !== '' && end.value < date.value) return complainAbout(end, 'Lies before the estimate date');
  const hasSchedule = field('estimateScheduleEnabled').checked;
  if (!lines.isComplete() || (hasSchedule && !schedule.isComplete()) || !(await currency.isCertain())) return false;
  const body = {
    ...readBody(),
    // Rows that are out of sight are not meant any more.
    scheduleItems: hasSchedule ? schedule.items() : [],
    request_key: requestKey,
    updated_at: edited?.updated_at,
  };
  const [method, path] = edited ? ['PUT', `/api/estimates/${edited.id}`] : ['POST', '/api/estimates'];
  const saved = await sendUnlessChanged(body, (sent) => request<SavedEstimate>(method!, path!, sent));
  if (!saved) return false;
  await saveCustomFieldValues('estimateCustomFields', 'estimate', saved.id);
  const isDraftAgain = edited?.status === 'sent' && saved.status === 'draft';
  showNotice(`Estimate ${saved.estimate_number} saved${isDraftAgain ? ' as a draft again' : ''}`, 'success');
  // From there it is sent.
  if (!edited) afterClose = () => showEstimate(saved.id);
  void estimateChanged();
  return true;
}

function readBody() {
  const number = field('estimateNumber').value.trim();
  return {
    customer_id: Number(customer.value),
    estimate_number: number && number !== edited?.estimate_number ? number : undefined,
    estimate_date: field('estimateDate').value,
    expiration_date: field('estimateExpirationDate').value,
    notes: field('estimateNotes').value,
    tax_code_id: Number(field('estimateTaxCode').value) || null,
    tax_rate: figureOf(field('estimateTaxRate')),
    discount_amount: field('estimateDiscount').value,
    sales_rep_id: Number(field('estimateSalesRep').value) || null,
    template_id: Number(field('estimateTemplateId').value) || null,
    custom_fields: collectCustomFieldValues('estimateCustomFieldInputs'),
    ...currency.read(),
    ...readTrackingFields('estimate'),
    items: lines.items(),
  };
}

// The form in which an estimate is written or corrected, with the payment schedule that the customer agrees to.

import { DocumentForm, type FormContent } from '../../../documents/browser/document-form.ts';
import {
  collectCustomFieldValues,
  populateTemplateDropdown,
  renderCustomFieldInputs,
} from '../../../documents/browser/templates/templates.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { pcApplyClassFromProduct } from '../../../inventory/browser/categories.ts';
import {
  renderCustomFieldsForEntity,
  saveCustomFieldValues,
} from '../../../ledger/browser/dimensions/custom-fields.ts';
import { dpPopulateSalesRepDropdown } from '../../../parties/browser/sales-rep-picker.ts';
import type { SavedEstimate, StoredEstimate } from '../../common/estimates.ts';
import { estimatesChanged } from '../changes.ts';
import { ScheduleTable, scheduleSheet } from '../schedule/schedule-table.ts';
import styles from './estimate-form.css' with { type: 'text' };

// Builds the estimate form from the shared DocumentForm and adds a sales rep, a template with its
// fields, custom fields and a payment schedule. On opening, fill puts the stored values in place;
// while lines are edited, each new total is kept in totalCents and passed on to the schedule. On
// saving, check guards the schedule, readMore adds the extra fields, and onSaved stores the custom
// field values under the id that the server returned. The form and the schedule refer to each
// other, and do so through functions that run later.
addStyles(styles);

/**
 * Last total reported by the form, in cents. The schedule reads it through a callback.
 */
let totalCents = 0;

const form: DocumentForm<StoredEstimate, SavedEstimate> = new DocumentForm<StoredEstimate, SavedEstimate>({
  prefix: 'estimate',
  type: 'estimate',
  path: '/api/estimates',
  party: 'customer',
  isTagged: true,
  ids: { modal: 'estimateFormModal', form: 'estimateForm' },
  totals: { taxCodes: true, discount: true, currency: true },
  classes: {
    product: 'est-item-product',
    description: 'est-item-desc',
    quantity: 'est-item-qty',
    price: 'est-item-price',
    tax: 'est-item-tax',
    amount: 'est-item-amount',
    foreignPrice: 'est-item-price-foreign',
    foreignAmount: 'est-item-amount-foreign',
  },
  head: html`<label class="field"><span>Expires</span>
      <input class="form-input" type="date" id="estimateExpirationDate" name="expiration_date"></label>
    <label class="field dp-sales-rep-row hidden"><span>Sales rep</span>
      <select class="form-select" id="estimateSalesRep"></select></label>
    <label class="field tpl-selector-row hidden" style="display: none"><span>Template</span>
      <select class="form-select" id="estimateTemplateId" @change=${showTemplateFields}></select></label>`,
  aboveLines: html`<div class="message hidden" id="estimateConsequence"></div>
    <div id="estimateCustomFieldInputs"></div>`,
  notesTitle: 'Message to the customer',
  besideTotals: html`<label class="checkbox">
      <input type="checkbox" id="estimateScheduleEnabled" @change=${toggleEstimateSchedule}> Payment schedule</label>
    <div class="stack hidden" id="estimateScheduleSection">${scheduleSheet('estimateSchedule', () => schedule)}</div>
    <div class="hidden" id="estimateCustomFields"></div>`,
  lines: {
    onProduct: pcApplyClassFromProduct,
    // The total must be stored before the schedule is told, because the schedule fetches it from
    // totalCents.
    onTotals: (totals) => {
      totalCents = totals.totalCents;
      schedule.changed();
    },
  },
  endsOn: 'estimateExpirationDate',
  onOpen: fill,
  // A schedule that is switched off never blocks saving, even with unfinished rows left in it.
  check: () => !field('estimateScheduleEnabled').checked || schedule.isComplete(),
  // The sales rep and the template go out as null when their choice holds no usable number.
  readMore: () => ({
    sales_rep_id: Number(field('estimateSalesRep').value) || null,
    template_id: Number(field('estimateTemplateId').value) || null,
    custom_fields: collectCustomFieldValues('estimateCustomFieldInputs'),
    // Rows that are out of sight are not meant any more.
    scheduleItems: field('estimateScheduleEnabled').checked ? schedule.items() : [],
  }),
  announce({ estimate_number: number, status }) {
    // form.edited still holds the estimate as it was before saving. If that was sent and the
    // answer says draft, the save took it back to draft, and the notice says so.
    const isDraftAgain = form.edited?.status === 'sent' && status === 'draft';
    showNotice(`Estimate ${number} saved${isDraftAgain ? ' as a draft again' : ''}`, 'success');
  },
  // Custom field values are saved second because they are stored under the estimate's id, which a
  // new estimate gets only from the save. Only a new estimate is given a next step here; for a
  // stored one, editEstimate has already decided whether to lead back to the view.
  async onSaved({ id }) {
    await saveCustomFieldValues('estimateCustomFields', 'estimate', id);
    // From there it is sent.
    if (!form.edited) form.next = () => showEstimate(id);
    // Not awaited, so the form does not wait for the other screens to catch up.
    void estimatesChanged();
  },
  show: showEstimate,
});
/**
 * Created after the form, whose options mention it only inside functions. Using it directly up
 * there would throw, as a const cannot be read before its declaration has run.
 */
const schedule: ScheduleTable = new ScheduleTable({
  prefix: 'estimateSchedule',
  classPrefix: 'sched',
  totalCents: () => totalCents,
  currency: () => form.currency!.code,
});

/** Opens the form for a new estimate and resolves once it can be filled. */
export function openNewEstimateModal(customerId?: number | null): Promise<boolean> {
  // A missing, null or zero id becomes null, so the form opens without a customer.
  return form.open({ partyId: Number(customerId) || null });
}

/** Opens a stored estimate to be changed. Whoever comes from its view is led back there. */
export async function editEstimate(id: number, isFromView = false): Promise<boolean> {
  // The way back is set only after the form has really opened, and only for callers who came from
  // the view.
  const isOpen = await form.edit(id);
  if (isOpen && isFromView) form.next = () => showEstimate(id);
  return isOpen;
}

/**
 * Goes through the registered owner instead of importing the view, whose module in turn loads this
 * form. Without a registered owner it does nothing.
 */
async function showEstimate(id: number): Promise<void> {
  await findOwner('estimate')?.(id);
}

/**
 * Runs for new and stored estimates alike; stored is undefined for a new one, which leaves an
 * empty schedule switched off. The schedule is set up before the first await, and the three parts
 * that may have to wait then run side by side.
 */
async function fill({ stored }: FormContent<StoredEstimate>): Promise<void> {
  showConsequence(stored);
  const draws = stored?.scheduleItems ?? [];
  schedule.fill(draws);
  // The box is not stored itself: it is ticked exactly when the estimate has draws.
  field('estimateScheduleEnabled').checked = draws.length > 0;
  showSchedule();
  await Promise.all([
    fillTemplate(stored),
    dpPopulateSalesRepDropdown('estimateSalesRep', stored?.sales_rep_id ?? null),
    renderCustomFieldsForEntity('estimateCustomFields', 'estimate', stored?.id),
  ]);
}

/** Says beforehand what a change means to a customer who knows the estimate already. */
function showConsequence(estimate: StoredEstimate | undefined): void {
  const place = document.getElementById('estimateConsequence')!;
  // Only a sent estimate counts here. A draft that still has a link gets no warning.
  const hasLink = estimate?.has_link && estimate.status === 'sent';
  // Acceptance comes first, so an accepted estimate shows that message whether or not it has a
  // link.
  place.textContent =
    estimate?.status === 'accepted'
      ? 'The customer has accepted this estimate. Set it back to draft before you change lines, prices or taxes.'
      : hasLink
        ? 'The customer has a link to sign this estimate. When you change what it offers, that link ends: send it anew.'
        : '';
  place.classList.toggle('hidden', place.textContent === '');
}

/**
 * The dropdown must be filled and its choice set first, since showTemplateFields reads the
 * template from it.
 */
async function fillTemplate(estimate: StoredEstimate | undefined): Promise<void> {
  await populateTemplateDropdown('estimateTemplateId', 'estimate', estimate?.template_id);
  await showTemplateFields();
}

/**
 * Also runs when another template is chosen. The stored values are passed along each time, and a
 * new estimate has none.
 */
function showTemplateFields(): Promise<void> {
  const templateId = Number(field('estimateTemplateId').value) || null;
  return renderCustomFieldInputs('estimateCustomFieldInputs', templateId, form.edited?.custom_fields);
}

/**
 * Switching on with no filled line adds a draw to start from. Switching off only hides the rows,
 * so they are there again if the box is ticked once more.
 */
function toggleEstimateSchedule(): void {
  showSchedule();
  if (field('estimateScheduleEnabled').checked && schedule.filledLines().length === 0) schedule.addDraw();
}

function showSchedule(): void {
  const isOn = field('estimateScheduleEnabled').checked;
  document.getElementById('estimateScheduleSection')!.classList.toggle('hidden', !isOn);
}

// The dialog in which a document becomes a template: its name, how often it repeats, and from when on.
import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { firstDateAfter } from '../../common/template-dates.ts';
import type { ListedTemplate, TemplateBody } from '../../common/templates.ts';
import { templatesChanged } from '../changes.ts';
import { fillSchedule, followFrequency, readSchedule, scheduleFields, showSchedule } from './schedule-fields.ts';

const modalId = 'memorizeTransactionModal';
const prefix = 'memorize';
const previewId = 'memorizeFirstProcessingDatePreview';
const path = '/api/memorized-transactions';

/** What is memorized, without its name and its schedule. */
export type Memorized = Pick<TemplateBody, 'transaction_type' | 'entity_type' | 'entity_id' | 'template_data'>;

/**
 * The dialog's working state. openMemorizeDialog sets it, fill copies it into the form, and save
 * clears it once the template is stored.
 */
let currentMemorizeData: Memorized | null = null;
// The getter and the setter work on the module's own variable, so a value set under the published
// name is the one that the next fill reads.
publishValue(
  'currentMemorizeData',
  () => currentMemorizeData,
  (data: Memorized | null) => (currentMemorizeData = data),
);

mountModal({
  id: modalId,
  title: 'Memorize transaction',
  formId: 'memorizeTransactionForm',
  body: html`${['TransactionType', 'EntityType', 'EntityId', 'TemplateData'].map(
    (name) => html`<input type="hidden" id="${prefix}${name}">`,
  )}
    <label class="field"><span>Name of the template</span>
      <input class="form-input" id="memorizeTemplateName" maxlength="255" required autocomplete="off"></label>
    ${scheduleFields(prefix, previewId)}`,
  saveText: 'Memorize',
  onOpen: fill,
  save,
});

/** The day of the document in the books that is memorized; null for one that was only written into its form. */
let bookedOn: string | null = null;
/**
 * The date that proposeDate last wrote into the start field. While the field still holds it, the
 * user hasn't chosen a date of their own.
 */
let proposedDate = '';

// A new frequency moves the start date only while the proposal stands untouched. For a document of
// 2026-03-01, going from monthly to annually proposes a new date, whereas a date typed by hand
// stays as it is.
field('memorizeFrequency').addEventListener('change', () => {
  if (field('memorizeStartDate').value === proposedDate) proposeDate();
});

/**
 * Both variables have to be set before openModal, because fill runs on opening and reads them.
 * Leaving out documentDate resets bookedOn to null, so the day of an earlier document can't leak
 * into this proposal.
 */
export function openMemorizeDialog(
  memorized: Memorized,
  name: string,
  documentDate: string | null = null,
): Promise<boolean> {
  currentMemorizeData = memorized;
  bookedOn = documentDate;
  return openModal(modalId, name);
}

/**
 * A booked document is followed by the next date of its rhythm, counted from its own day with
 * today as the reference. One that isn't booked yet starts today, whatever the frequency.
 */
function proposeDate(): void {
  const today = todayLocal();
  proposedDate = bookedOn ? firstDateAfter(bookedOn, field('memorizeFrequency').value, today) : today;
  field('memorizeStartDate').value = proposedDate;
}

/**
 * The order matters: proposeDate reads the frequency and overwrites the start date, so it comes
 * after fillSchedule has reset the schedule, and the preview comes last because it is worked out
 * from the final fields.
 */
function fill(name = ''): void {
  // Without data the fallbacks still leave a form that save can read: an empty type, the entity
  // 'none' with id 0, and '{}' as content, which JSON.parse accepts.
  const { transaction_type, entity_type, entity_id, template_data } = currentMemorizeData ?? {};
  field('memorizeTransactionType').value = transaction_type ?? '';
  field('memorizeEntityType').value = entity_type ?? 'none';
  field('memorizeEntityId').value = String(entity_id ?? 0);
  // The content travels through the form as JSON text and save parses it again. Keys whose value
  // is undefined, such as the party of an entry without one, disappear on the way.
  field('memorizeTemplateData').value = JSON.stringify(template_data ?? {});
  field('memorizeTemplateName').value = name;
  fillSchedule(prefix, {}, previewId);
  proposeDate();
  updateMemorizeDatePreview();
}

/**
 * Does nothing as long as the preview element isn't on the page, so it may be called before the
 * dialog is drawn.
 */
export function updateMemorizeDatePreview(): void {
  if (document.getElementById(previewId)) showSchedule(prefix, previewId);
}

export function onMemorizeFrequencyChange(): void {
  followFrequency(prefix);
}

/**
 * Builds the template from the form fields, not from currentMemorizeData. That variable is cleared
 * only after storing succeeded; if the user cancels at the question about the name, or the request
 * fails, it stays for another attempt.
 */
async function save(requestKey: string): Promise<boolean> {
  const body = {
    transaction_type: field('memorizeTransactionType').value as TemplateBody['transaction_type'],
    entity_type: field('memorizeEntityType').value as TemplateBody['entity_type'],
    entity_id: Number(field('memorizeEntityId').value) || 0,
    template_data: JSON.parse(field('memorizeTemplateData').value),
    template_name: field('memorizeTemplateName').value.trim(),
    ...readSchedule(prefix),
  };
  if (!(await storeTemplate(body, requestKey))) return false;
  currentMemorizeData = null;
  return true;
}

/** Stores a new template. If its name is taken, the user says whether it replaces the other one; false when they'd rather not. */
export async function storeTemplate(body: TemplateBody, requestKey: string): Promise<boolean> {
  // Case doesn't count, nor do spaces around the stored name: "rent " is a namesake of "Rent". The
  // new name is only lowercased here, so callers have to trim it, as save does.
  const same = (text: string) => text.trim().toLowerCase() === body.template_name.toLowerCase();
  // The list is read afresh for each save. If several templates share the name, the first one
  // found is the one offered for replacement.
  const namesake = (await request<ListedTemplate[]>('GET', path)).find((template) => same(template.template_name));
  const answer = namesake ? await promptDuplicateMemorizedTemplate(namesake.template_name) : 'new';
  if (answer === 'cancel') return false;
  // The answer 'replace' can only come from the question, which is asked only if there is a
  // namesake, hence the assertion. A free name and a deliberate copy both go on without an id.
  const replace_id = answer === 'replace' ? namesake!.id : undefined;
  // A failed request throws here, so neither the notice nor the refresh claims a template that
  // wasn't stored.
  await request('POST', path, { ...body, replace_id, request_key: requestKey });
  showNotice(`${body.template_name} memorized`, 'success');
  templatesChanged();
  return true;
}

type Choice = 'replace' | 'new' | 'cancel';

/**
 * Closing the dialog without pressing a button counts as 'cancel', so nothing is stored or
 * replaced by dismissing it.
 */
export function promptDuplicateMemorizedTemplate(existingName: string): Promise<Choice> {
  return ask<Choice>(
    { id: 'duplicateTemplateDialog', title: 'Template name already exists', dismissed: 'cancel' },
    (answer) => ({
      body: html`<p class="dialog-message">A memorized template named "<strong>${existingName}</strong>" already exists. Would you like to replace it, or save this as a new copy?</p>`,
      footer: html`<button type="button" class="btn" @click=${() => answer('cancel')}>Cancel</button>
      <button type="button" class="btn" @click=${() => answer('new')}>Save as new copy</button>
      <button type="button" class="btn btn-primary" autofocus @click=${() => answer('replace')}>Replace existing</button>`,
    }),
  );
}

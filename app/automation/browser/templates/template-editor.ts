// Changing a template. Memorized checks and deposits are changed in their own forms, the lines of invoices and bills in that
// for recurring transactions.
import type { TemplateKeeper } from '../../../checks/browser/template-editing.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { StoredEntry } from '../../../ledger/browser/journal/journal-lines.ts';
import type { ListedTemplate, TemplateData } from '../../common/templates.ts';
import { EntryLines, entrySheet } from './entry-lines.ts';
import { findOwnForm, readMemorizedEntry } from './memorized-entry.ts';
import { contentOfEntry } from './memorizing.ts';
import { endManual, fillTemplateFields, readTemplateFields, showNextDate, templateFields } from './template-fields.ts';
import { partyOfKind, showPartyChoice } from './template-party.ts';
import { saveTemplate } from './template-saving.ts';
import { kindOf } from './template-words.ts';

/**
 * Finds the right form for changing a template and serves as that form where no other one fits.
 * Invoices and bills open here without lines and can be passed on to the recurring form; other
 * kinds are first read as an entry, which may have a form of its own. Such a form gets a keeper
 * that draws, fills and saves the template's fields inside it. In this dialog, fill remembers the
 * template in `edited`, and save and editItems rely on it. Saved content is laid over the stored
 * content, so what isn't shown is kept.
 */
const modalId = 'editMemorizedModal';
const prefix = 'editMemorized';
const linesPrefix = 'editRJE';
/**
 * The types offered for a plain transaction; setupEditType adds the template's own if it isn't
 * among them.
 */
const usualTypes = ['General Journal', 'Check', 'Deposit', 'Expense', 'Payroll', 'Transfer'];

const modal = mountModal({
  id: modalId,
  title: 'Edit memorized transaction',
  size: 'large',
  body: html`${templateFields(prefix)}
    <div class="form-grid">
      <label class="field" id="editMemorizedTypeField"><span>Type</span>
        <select class="form-select" id="editMemorizedType"></select></label>
      <div class="field" id="editMemorizedTypeText"><span>Type</span><output></output></div>
      <div class="field wide" id="editMemorizedEntityField"><label class="field-label" for="editMemorizedEntity"></label>
        <div id="editMemorizedEntityChoice"></div><small class="field-hint"></small></div>
      <label class="field wide" id="editMemorizedDescriptionField"><span>Description</span>
        <input class="form-input" id="editMemorizedDescription" autocomplete="off"></label>
    </div>
    <div id="editMemorizedLines">${entrySheet(linesPrefix)}</div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="editMemorizedItems" @click=${editItems}>Edit lines…</button>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
});

const lines = new EntryLines(linesPrefix);
let edited: ListedTemplate | null = null;

export async function editMemorizedTransaction(id: number): Promise<void> {
  const path = `/api/memorized-transactions/${id}`;
  // The function itself is the key for latest. If it gives undefined, nothing opens.
  const template = await latest(editMemorizedTransaction, request<ListedTemplate>('GET', path));
  if (!template) return;
  const { transaction_type: kind, calculated_dates: dates } = template;
  // No entry is passed on, and its absence is what later makes fill hide the lines and show the
  // button for editing them elsewhere.
  if (kind === 'invoice' || kind === 'bill') {
    await openModal(modalId, template);
    return;
  }
  // Read with the next date, and before a form is chosen, since findOwnForm judges by the entry.
  const entry = await readMemorizedEntry(template, dates.invoice_date);
  const form = findOwnForm(entry);
  if (form) await form.open(entry, keeperOf(template, `${form.modalId}Template`));
  else await openModal(modalId, template, entry);
}

/**
 * Lets another form edit a template without knowing how it is stored. The prefix is made from that
 * form's modal id, and drawing, filling and reading must share it, because the ids of the fields
 * begin with it.
 */
function keeperOf(template: ListedTemplate, fieldsPrefix: string): TemplateKeeper {
  return {
    schedule: templateFields(fieldsPrefix),
    fill: () => fillTemplateFields(fieldsPrefix, template),
    // The entry's content goes over the stored one, so properties that contentOfEntry doesn't give
    // stay as they were.
    save: (entry) =>
      saveTemplate(template, {
        ...readTemplateFields(fieldsPrefix),
        template_data: { ...template.template_data, ...contentOfEntry(entry) },
      }),
  };
}

/**
 * Runs at each opening, with an entry for all but invoices and bills. The old lines are cleared
 * before the loads, so none from an earlier template stay in sight meanwhile; the new ones come
 * after the accounts are loaded.
 */
async function fill(template: ListedTemplate, entry?: StoredEntry): Promise<void> {
  edited = template;
  fillTemplateFields(prefix, template);
  setupEditType(template);
  show('editMemorizedLines', entry !== undefined);
  show('editMemorizedDescriptionField', entry !== undefined);
  show('editMemorizedItems', entry === undefined);
  field('editMemorizedDescription').value = template.template_data.description ?? '';
  resetEditRJEEntries();
  await Promise.all([populateEditMemorizedEntity(template), accountList.load()]);
  // A line that says the same as the entry follows its description.
  if (entry)
    lines.fill(entry.entries.map((line) => ({ ...line, memo: line.memo === entry.description ? '' : line.memo })));
}

const show = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);

/**
 * Only a template of the kind "transaction" may change its type, so it gets the select and the
 * others get plain text.
 */
function setupEditType(template: ListedTemplate): void {
  const type = kindOf(template);
  const isChosen = template.transaction_type === 'transaction';
  show('editMemorizedTypeField', isChosen);
  show('editMemorizedTypeText', !isChosen);
  document.querySelector('#editMemorizedTypeText output')!.textContent = type;
  // A type outside the usual six is added as a seventh option. Without it the select could not
  // take the value and would stand empty.
  const offered = usualTypes.includes(type) ? usualTypes : [...usualTypes, type];
  draw(
    document.getElementById('editMemorizedType')!,
    offered.map((text) => html`<option>${text}</option>`),
  );
  // Must follow the drawing, since a select accepts only values that it has options for.
  field('editMemorizedType').value = type;
}

export async function populateEditMemorizedEntity(template: ListedTemplate): Promise<void> {
  const { transaction_type: kind } = template;
  const type = partyOfKind(kind);
  const name = type === 'customer' ? 'Customer' : 'Vendor';
  const place = document.getElementById('editMemorizedEntityField')!;
  // Without a party the whole field is hidden, so the texts set below don't matter in that case.
  show(place.id, type !== null);
  place.querySelector('label')!.textContent = `${name}:`;
  place.querySelector('.field-hint')!.textContent =
    `Saved on the template, so the next ${kind} is pre-filled with this ${type}`;
  const choice = {
    id: 'editMemorizedEntity',
    type,
    placeholder: type ? `-- No ${name} --` : '-- None --',
    failure: `-- Could not load ${type}s --`,
  };
  await showPartyChoice(document.getElementById('editMemorizedEntityChoice')!, choice, template);
}

async function save(): Promise<boolean> {
  const { transaction_type, entity_type, template_data } = edited!;
  // Decides what save reads: documents have a party but no lines here, other kinds have lines to
  // collect.
  const isDocument = transaction_type === 'invoice' || transaction_type === 'bill';
  // The empty object lets a document pass the check below; null means that the lines could not be
  // taken over, and nothing is saved.
  const entry = isDocument ? {} : collectEditRJEEntries();
  if (!entry) return false;
  // Spread last into the content, so the chosen type wins over the stored one. Other kinds keep
  // what they have.
  const type = transaction_type === 'transaction' ? { original_type: field('editMemorizedType').value } : {};
  // For a document, no chosen party gives an empty value, then 0, then null. For other kinds
  // entity_id is undefined, so no party is stated at all.
  return saveTemplate(edited!, {
    transaction_type,
    entity_type,
    entity_id: isDocument ? Number(field('editMemorizedEntity').value) || null : undefined,
    ...readTemplateFields(prefix),
    template_data: { ...template_data, ...entry, ...type },
  });
}

async function editItems(): Promise<void> {
  const { id } = edited!;
  // The other form opens only if this dialog did close. Its module is loaded on demand, at the
  // first use of the button.
  if (await closeModal(modal.id)) await (await import('./recurring-form.ts')).editRecurringTransaction(id);
}

export const onEditFrequencyChange = (): void => endManual(prefix);
export const updateEditDatePreview = (): void => showNextDate(prefix);

/**
 * The call of changed follows the clearing, so that the balance is worked out for the emptied
 * lines.
 */
export function resetEditRJEEntries(): void {
  lines.clear();
  lines.changed();
}

export function addEditRJELine(account_id?: number, debit?: number, credit?: number): void {
  lines.append({ account_id, debit, credit });
  lines.changed();
}

export function removeEditRJELine(line: Element): void {
  lines.remove(line);
}

export const handleEditRJEDebitCredit = (input: HTMLInputElement, side: 'debit' | 'credit'): void =>
  lines.keepOneSide(input, side);
export const updateEditRJEBalance = (): void => lines.changed();

/** Null after the user was told what is wrong with the lines. */
export const collectEditRJEEntries = (): TemplateData | null =>
  lines.readEntry(field('editMemorizedDescription').value.trim());

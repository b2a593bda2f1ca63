// The block of the settings where a company defines fields of its own for its records. The forms show them, see
// custom-fields.ts.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, drawInPlace, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { type CustomFieldDefinition, customFields } from './custom-fields.ts';

/**
 * The same dialog adds and edits: fill receives a definition or nothing, and the hidden
 * customFieldId tells save which of the two it was.
 */
const modalId = 'customFieldModal';

/**
 * The keys are the values sent to the server, both as the filter and as the kind of a new field.
 * The labels are only for display.
 */
const entityLabels = {
  invoice: 'Invoice',
  estimate: 'Estimate',
  bill: 'Bill',
  customer: 'Customer',
  vendor: 'Vendor',
  transaction: 'Transaction',
};

/**
 * The keys also make up the choice of types in the dialog, in this order, so a type added here is
 * offered at once.
 */
const typeIcons: Record<string, IconName> = {
  text: 'edit',
  number: 'total',
  date: 'calendar',
  dropdown: 'down',
  checkbox: 'done',
  url: 'link',
  email: 'mail',
  textarea: 'journal',
};

/**
 * Shared by the filter and the dialog. Each puts its own empty option in front, which means all
 * records in the one and no choice yet in the other.
 */
const entityOptions = Object.entries(entityLabels).map(
  ([value, label]) => html`<option value=${value}>${label}</option>`,
);

mountModal({
  id: modalId,
  title: html`<span id="customFieldModalTitle"></span>`,
  size: 'small',
  body: html`<input type="hidden" id="customFieldId">
    <label class="field"><span>For</span>
      <select class="form-select" id="cfEntityType" required>
        <option value="">Choose a kind of record</option>${entityOptions}</select></label>
    <label class="field"><span>Field name</span>
      <input class="form-input" id="cfFieldName" maxlength="100" autocomplete="off"></label>
    <label class="field"><span>Type</span>
      <select class="form-select" id="cfFieldType" @change=${toggleCustomFieldOptions}>${Object.keys(typeIcons).map(
        (type) => html`<option>${type}</option>`,
      )}</select></label>
    <label class="field" id="cfOptionsField"><span>Options, one per line</span>
      <textarea class="form-input" id="cfFieldOptions" rows="4"></textarea></label>
    <label class="field"><span>Position among the fields</span>
      <input class="form-input" id="cfDisplayOrder" inputmode="numeric" autocomplete="off"></label>
    <label class="checkbox"><input type="checkbox" id="cfIsRequired"> Required</label>`,
  onOpen: fill,
  save,
});

/** As last listed. */
let definitions: CustomFieldDefinition[] = [];

// After this, editCustomFieldDefinition can't find a definition of the company that was open
// before.
onCompanyChanged(() => {
  definitions = [];
});

/** Draws the block of the settings. */
export async function showCustomFieldDefinitions(container: HTMLElement): Promise<void> {
  // Must come before the loading, which looks up the filter and the list's container in the page.
  draw(
    container,
    html`<div class="stack">
      <div class="toolbar">
        <label class="toolbar-field"><span>Show</span>
          <select class="form-select" id="customFieldEntityFilter" @change=${loadCustomFieldDefinitions}>
            <option value="">All records</option>${entityOptions}</select></label>
        <span class="spacer"></span>
        <button type="button" class="btn writes" @click=${openAddCustomFieldModal}>${icon('add')}Add Custom Field</button></div>
      <div id="customFieldsList"></div>
      <p id="noCustomFieldsMessage" class="text-muted hidden">No custom fields yet. Add one to record what your business needs
        to know about its customers, vendors, documents or transactions.</p>
    </div>`,
  );
  await loadCustomFieldDefinitions();
}

/** Lists the fields of the kind of record that the filter names. */
export async function loadCustomFieldDefinitions(): Promise<void> {
  // It is called after each change here.
  customFields.forget();
  // The lookup follows the forgetting on purpose: forms get fresh definitions even when this block
  // isn't on the page and there is nothing to list.
  const container = document.getElementById('customFieldsList');
  if (!container) return;
  const entityType = field('customFieldEntityFilter').value;
  // Choosing invoices gives ?entityType=invoice; the empty choice sends no query and lists all
  // kinds.
  const query = entityType ? `?entityType=${entityType}` : '';
  const reading = request<CustomFieldDefinition[]>('GET', `/api/custom-fields/definitions${query}`);
  const listed = await latest(container, reading);
  // Without an answer from latest, the table and definitions stay as they are. An empty array
  // still counts as an answer and is drawn, since arrays are truthy.
  if (listed) renderCustomFieldDefinitions(container, listed);
}

/**
 * Replaces definitions together with the table, so that the edit button of each row finds its
 * record. Under a filter, definitions therefore holds only the kind listed.
 */
function renderCustomFieldDefinitions(container: HTMLElement, listed: CustomFieldDefinition[]): void {
  definitions = listed;
  document.getElementById('noCustomFieldsMessage')?.classList.toggle('hidden', listed.length > 0);
  drawInPlace(
    container,
    listed.length === 0
      ? null
      : html`<div class="table-wrap"><table class="table">
          <thead><tr><th>Field Name</th><th>Entity</th><th>Type</th><th class="roomy">Required</th><th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${listed.map(rowTemplate)}</tbody></table></div>`,
  );
}

/**
 * Takes no argument, so the click event that the button passes doesn't reach fill as if it were a
 * definition.
 */
export const openAddCustomFieldModal = () => openModal(modalId);

/**
 * Works from the definitions last listed, without asking the server. An id that isn't among them
 * opens nothing.
 */
export async function editCustomFieldDefinition(id: number): Promise<void> {
  const definition = definitions.find((each) => each.id === id);
  if (definition) await openModal(modalId, definition);
}

/**
 * Only hides the options and doesn't empty them, so switching the type away from dropdown and back
 * keeps what was typed. Save leaves them out for other types.
 */
export function toggleCustomFieldOptions(): void {
  document.getElementById('cfOptionsField')!.classList.toggle('hidden', field('cfFieldType').value !== 'dropdown');
}

export const saveCustomFieldDefinition = () => saveModal(modalId);

/**
 * The id alone identifies the field; the name serves the question and the notice. The list is read
 * again only when the deletion went through.
 */
export async function deleteCustomFieldDefinition(id: number, name: string): Promise<void> {
  const isGone = await deleteRecord(
    `/api/custom-fields/definitions/${id}`,
    'custom field',
    `Delete custom field "${name}"? This will also remove all saved values for this field.`,
    { done: `Custom field "${name}" deleted` },
  );
  if (isGone) await loadCustomFieldDefinitions();
}

/** A field that isn't active keeps its values, but forms and details leave it out. */
async function setActive(id: number, isActive: boolean): Promise<void> {
  // Sends nothing but the new state. If this fails, the list isn't read again and the row keeps
  // its old look.
  await request('PUT', `/api/custom-fields/definitions/${id}`, { isActive });
  await loadCustomFieldDefinitions();
}

function fill(definition?: CustomFieldDefinition): void {
  document.getElementById('customFieldModalTitle')!.textContent = `${definition ? 'Edit' : 'Add'} Custom Field`;
  field('customFieldId').value = String(definition?.id ?? '');
  field('cfEntityType').value = definition?.entity_type ?? '';
  // Values belong to records of this kind.
  field('cfEntityType').disabled = definition !== undefined;
  field('cfFieldName').value = definition?.field_name ?? '';
  field('cfFieldType').value = definition?.field_type ?? 'text';
  // Writes one option per line, the form that save splits again: Red and Blue become two lines.
  field('cfFieldOptions').value = definition?.field_options?.join('\n') ?? '';
  field('cfDisplayOrder').value = String(definition?.display_order ?? 0);
  field('cfIsRequired').checked = definition?.is_required ?? false;
  // Setting a value from code fires no change event, so the options field has to be adjusted here,
  // after the type is set.
  toggleCustomFieldOptions();
}

/**
 * An empty name stops the save before any request. A failed request throws, so neither the notice
 * nor the true that reports success is reached.
 */
async function save(): Promise<boolean> {
  const id = field('customFieldId').value;
  const fieldName = field('cfFieldName').value.trim();
  const fieldType = field('cfFieldType').value;
  if (fieldName === '') return complainAbout(field('cfFieldName'), 'Name is required');
  const options = field('cfFieldOptions').value.split('\n');
  // A blank id means POST, otherwise the id is added to the path for a PUT. Options are trimmed
  // and blank lines dropped, so " Red ", "" and "Blue" are sent as Red and Blue. A position of "3"
  // becomes 3, while an empty or unreadable one gives NaN and falls back to 0.
  await request(id ? 'PUT' : 'POST', `/api/custom-fields/definitions${id ? `/${id}` : ''}`, {
    entityType: field('cfEntityType').value,
    fieldName,
    fieldType,
    fieldOptions: fieldType === 'dropdown' ? options.map((line) => line.trim()).filter(Boolean) : undefined,
    isRequired: field('cfIsRequired').checked,
    displayOrder: Number.parseInt(field('cfDisplayOrder').value, 10) || 0,
  });
  showNotice(`Custom field "${fieldName}" saved`, 'success');
  // Not awaited, so the dialog doesn't wait for the list to be read again.
  void loadCustomFieldDefinitions();
  return true;
}

/**
 * A kind of record without a label shows its raw value. The icon has no such fallback: each type
 * that can be listed needs an entry in typeIcons.
 */
function rowTemplate(definition: CustomFieldDefinition) {
  const { id, field_name: name, field_type: type, is_active: isActive } = definition;
  return html`<tr class=${isActive ? '' : 'text-muted'}>
    <td class="clip" title=${name}>${name}</td>
    <td>${entityLabels[definition.entity_type] ?? definition.entity_type}</td>
    <td class="with-icon">${icon(typeIcons[type]!)}${type}</td>
    <td class="roomy">${definition.is_required ? 'Yes' : 'No'}</td>
    <td class="row-actions writes">
      ${rowButton('delete', 'Delete', () => deleteCustomFieldDefinition(id, name))}
      ${rowButton(isActive ? 'void' : 'undo', isActive ? 'Deactivate' : 'Activate', () => setActive(id, !isActive))}
      ${rowButton('edit', 'Edit', () => editCustomFieldDefinition(id))}
    </td>
  </tr>`;
}

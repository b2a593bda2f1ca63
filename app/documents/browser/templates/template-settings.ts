// The blocks of the settings where a company keeps its templates for invoices and estimates, and the fields that it adds to
// them.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { type InvoiceTemplate, type TemplateField, TPL_FIELD_TYPES } from '../../common/paper/templates.ts';
import { templateFieldList, templateList } from './templates.ts';

/**
 * Not exported: other modules reach this modal through saveCustomField and closeCustomFieldModal,
 * and the Add field button opens it from here.
 */
const fieldModalId = 'templateFieldModal';

/**
 * Only the select in the modal uses these labels. The rows from fieldRow print the stored type as
 * it is, so a field chosen as "Choice from a list" shows there as dropdown.
 */
const typeLabels: Record<(typeof TPL_FIELD_TYPES)[number], string> = {
  text: 'Text',
  textarea: 'Text of several lines',
  number: 'Number',
  date: 'Date',
  dropdown: 'Choice from a list',
  checkbox: 'Yes or no',
};

// Runs once, when the module loads. It can name toggleOptions and saveField above their
// definitions because function declarations are hoisted; as const arrows they would throw here.
// fieldModalId and typeLabels are consts and so have to stay above this call.
mountModal({
  id: fieldModalId,
  title: 'Add custom field',
  size: 'small',
  body: html`<label class="field"><span>Label</span>
      <input class="form-input" id="cfModalLabel" maxlength="100" autocomplete="off" placeholder="Booking #"></label>
    <label class="field"><span>Type</span>
      <select class="form-select" id="cfModalType" @change=${toggleOptions}>${TPL_FIELD_TYPES.map(
        (type) => html`<option value=${type}>${typeLabels[type]}</option>`,
      )}</select></label>
    <label class="field" id="cfModalOptionsField"><span>Choices, with commas between them</span>
      <input class="form-input" id="cfModalOptions" autocomplete="off"></label>
    <label class="field"><span>Where it prints</span>
      <select class="form-select" id="cfModalScope">
        <option value="header">In the head of the document</option><option value="line">With its lines</option></select></label>`,
  saveText: 'Add field',
  // The inputs are mounted once and used for every field that is added, so what was typed the last
  // time would still stand in them without this reset.
  onOpen() {
    for (const id of ['cfModalLabel', 'cfModalOptions']) field(id).value = '';
    field('cfModalType').value = 'text';
    field('cfModalScope').value = 'header';
    // Setting a value from code fires no change event, so the choices have to be hidden by hand to
    // match the type 'text'.
    toggleOptions();
  },
  save: saveField,
});

// Registered once for the life of the module, not at each showing. The listeners can run while
// their block is not on the page, which is why both look up their container anew and return
// without it.
templateList.onChange(renderInvoiceTemplatesList);
templateFieldList.onChange(renderInvoiceCustomFieldsList);

/** Reads both lists anew. Every change ends with it. */
export async function initInvoiceTemplatesSettings(): Promise<void> {
  // Both requests run side by side. If either fails, this rejects, while the other still runs to
  // its end.
  await Promise.all([templateList.reload(), templateFieldList.reload()]);
}

export async function showTemplates(container: HTMLElement): Promise<void> {
  drawInPlace(
    container,
    html`<div class="stack">
      <div class="toolbar"><span class="text-muted">Which fields print, and in whose look.</span><span class="spacer"></span>
        <button type="button" class="btn writes" @click=${() => openTemplateEditor()}>${icon('add')}New Template</button></div>
      <div id="invoiceTemplatesList"></div></div>`,
  );
  // The frame above has to be drawn first, since the renderer finds its container by id. The
  // explicit call below fills that new container whether or not the reload tells the listeners of
  // a change.
  await templateList.reload();
  renderInvoiceTemplatesList();
}

export async function showTemplateFields(container: HTMLElement): Promise<void> {
  drawInPlace(
    container,
    html`<div class="stack">
      <div class="toolbar"><span class="text-muted">What templates can add to your documents.</span><span class="spacer"></span>
        <button type="button" class="btn writes" @click=${() => openModal(fieldModalId)}>${icon('add')}Add field</button></div>
      <div id="invoiceCustomFieldsList"></div></div>`,
  );
  await templateFieldList.reload();
  renderInvoiceCustomFieldsList();
}

export function renderInvoiceTemplatesList(): void {
  const container = document.getElementById('invoiceTemplatesList');
  const templates = templateList.current();
  // The block may have been left while the list was loading; then there is nothing to draw into.
  if (!container) return;
  drawInPlace(
    container,
    templates.length > 0
      ? html`<div class="table-wrap"><table class="table"><thead><tr><th>Name</th><th class="col-number">For</th>
          <th class="col-status roomy">Status</th><th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${templates.map(templateRow)}</tbody></table></div>`
      : html`<p class="text-muted"><strong>No invoice templates yet</strong><br>Click + New Template to create one. You can choose which
          standard fields print on the invoice and add custom fields like Booking # or Rep.</p>`,
  );
}

export function renderInvoiceCustomFieldsList(): void {
  const container = document.getElementById('invoiceCustomFieldsList');
  const fields = templateFieldList.current();
  if (!container) return;
  drawInPlace(
    container,
    fields.length > 0
      ? html`<div class="table-wrap"><table class="table"><thead><tr><th>Label</th><th class="roomy">Key</th><th class="col-number">Type</th>
          <th class="col-number roomy">Scope</th><th class="col-status">Status</th>
          <th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${fields.map(fieldRow)}</tbody></table></div>`
      : html`<p class="text-muted">No custom fields yet. Add one to include it on a template (e.g. Booking #, PO #, Job Site).</p>`,
  );
}

export async function openTemplateEditor(templateId?: number | string): Promise<void> {
  // The editor's module is fetched at the first call that needs it; later calls get the same
  // loaded module.
  const { _openTemplateEditor } = await import('./template-editor.ts');
  if (templateId === undefined) return _openTemplateEditor();
  const id = Number(templateId);
  // A text such as '12' becomes 12 and passes, while 'abc' gives NaN and '1.5' a fraction, so
  // neither gets into the path of the request.
  if (!Number.isInteger(id)) {
    showNotice('Template not found. Please refresh the Templates list and try again.', 'error');
    return;
  }
  // Read singly by id and not taken from templateList, whose path asks for its rows with
  // logos=false.
  await _openTemplateEditor(await request<InvoiceTemplate>('GET', `/api/invoice-templates/${id}`));
}

export async function setTemplateDefault(id: number): Promise<void> {
  await request('PATCH', `/api/invoice-templates/${id}`, { is_default: true });
  showNotice('Default template updated', 'success');
  // The request names only the new default. Reading the lists again shows whatever the server
  // changed in the other rows.
  await initInvoiceTemplatesSettings();
}

export async function deleteInvoiceTemplate(id: number, name: string): Promise<void> {
  // The name serves only the question; the id alone decides what is deleted.
  const isGone = await deleteRecord(`/api/invoice-templates/${id}`, 'template', `Delete template "${name}"?`);
  if (isGone) await initInvoiceTemplatesSettings();
}

export const saveCustomField = () => saveModal(fieldModalId);
export const closeCustomFieldModal = () => closeModal(fieldModalId);

/**
 * Takes the wanted state and does not flip the present one, so a repeated call changes nothing
 * more. An inactive field stays in the list, and renderCustomFieldInputs still shows it for a
 * document that holds a value for it.
 */
export async function toggleCustomFieldActive(id: number, makeActive: boolean): Promise<void> {
  await request('PATCH', `/api/invoice-template-fields/${id}`, { is_active: makeActive });
  await initInvoiceTemplatesSettings();
}

export async function deleteCustomField(id: number, label: string): Promise<void> {
  const question = `Delete custom field "${label}"?`;
  const isGone = await deleteRecord(`/api/invoice-template-fields/${id}`, 'custom field', question);
  if (isGone) await initInvoiceTemplatesSettings();
}

/**
 * Both checks come before the request, so a complaint leaves nothing stored. True is reached only
 * once the server has accepted the field.
 */
async function saveField(): Promise<boolean> {
  const label = field('cfModalLabel').value.trim();
  const type = field('cfModalType').value;
  const choices = field('cfModalOptions').value.split(',');
  // ' Red, ,Blue,' becomes ['Red', 'Blue']. An empty input splits into one empty text, which the
  // filter drops, so the length check below sees 0. A choice cannot itself contain a comma.
  const values = choices.map((choice) => choice.trim()).filter(Boolean);
  if (!label) return complainAbout(field('cfModalLabel'), 'Label is required');
  if (type === 'dropdown' && values.length === 0)
    return complainAbout(field('cfModalOptions'), 'Dropdown needs at least one option');
  // Choices typed before switching to another type remain in the hidden input, so options is null
  // for all but a dropdown.
  await request('POST', '/api/invoice-template-fields', {
    field_label: label,
    field_type: type,
    field_scope: field('cfModalScope').value,
    options: type === 'dropdown' ? { values } : null,
  });
  showNotice('Custom field added', 'success');
  // Not awaited: the result is returned without waiting for the lists to be read again.
  void initInvoiceTemplatesSettings();
  return true;
}

function toggleOptions(): void {
  const isDropdown = field('cfModalType').value === 'dropdown';
  // The second argument sets the class instead of flipping it, so repeated calls with the same
  // type agree. Hiding keeps the typed choices, which reappear when the type goes back to
  // dropdown.
  document.getElementById('cfModalOptionsField')!.classList.toggle('hidden', !isDropdown);
}

/**
 * The default template gets the badge but no star button, as there is nothing left to set. The
 * filter keeps an empty description from adding a blank line to the tooltip.
 */
function templateRow({ id, name, description, template_kind: kind, is_default: isDefault }: InvoiceTemplate) {
  return html`<tr>
    <td class="clip" title=${[name, description].filter(Boolean).join('\n')}><span class="leads">${name}</span>
      ${description ? html` <span class="text-muted">${description}</span>` : nothing}</td>
    <td>${kind}</td>
    <td class="roomy">${isDefault ? html`<span class="status status-paid">DEFAULT</span>` : nothing}</td>
    <td class="row-actions writes">
      ${isDefault ? nothing : rowButton('star', `Set Default: ${name}`, () => setTemplateDefault(id))}
      ${rowButton('delete', `Delete: ${name}`, () => deleteInvoiceTemplate(id, name))}
      ${rowButton('edit', `Edit: ${name}`, () => openTemplateEditor(id))}
    </td></tr>`;
}

/**
 * In here field means the rest of the row's data and hides the imported form helper of the same
 * name.
 */
function fieldRow({ id, is_active: isActive, ...field }: TemplateField): TemplateResult {
  const { field_key: key, field_label: label, field_type: type, field_scope: scope } = field;
  // Inactive fields are greyed, not left out, since their row holds the button that reactivates
  // them.
  return html`<tr class=${isActive ? '' : 'text-muted'}>
    <td class="clip" title=${label}>${label}</td><td class="clip roomy" title=${key}>${key}</td><td>${type}</td>
    <td class="roomy">${scope}</td>
    <td><span class="status ${isActive ? 'status-paid' : 'status-void'}">${isActive ? 'Active' : 'Inactive'}</span></td>
    <td class="row-actions writes">
      ${rowButton('delete', `Delete: ${label}`, () => deleteCustomField(id, label))}
      ${
        isActive
          ? rowButton('void', `Deactivate: ${label}`, () => toggleCustomFieldActive(id, false))
          : rowButton('undo', `Reactivate: ${label}`, () => toggleCustomFieldActive(id, true))
      }
    </td></tr>`;
}

/**
 * The button shows only an icon, so the label is both its tooltip and its name for screen readers.
 * Callers pass arrows that already hold the row's id, because a click hands over just the event.
 */
function rowButton(symbol: IconName, label: string, run: () => unknown): TemplateResult {
  return html`<button type="button" class="row-button" title=${label} aria-label=${label} @click=${run}>${icon(symbol)}</button>`;
}

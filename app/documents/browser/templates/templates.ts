// The company's templates in the forms of invoices and estimates: the choice among them, and the fields that they add.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { SharedList } from '../../../frame/browser/lists.ts';
import { fieldsOfTemplate, type InvoiceTemplate, type TemplateField } from '../../common/paper/templates.ts';

/** Without the logos, which no form needs and which may be large. */
export const templateList = new SharedList<InvoiceTemplate>({ path: '/api/invoice-templates?logos=false' });
/** Inactive ones too. */
export const templateFieldList = new SharedList<TemplateField>({ path: '/api/invoice-template-fields' });

type Values = Record<string, unknown>;

/** What the document in a form holds, by the container of its fields. */
const shownValues = new WeakMap<Element, Values | null>();

/** A company without any is asked for them once a minute at most. */
export function loadInvoiceTemplates(): Promise<InvoiceTemplate[]> {
  return templateList.isFresh ? Promise.resolve(templateList.current()) : templateList.load();
}

export function loadInvoiceTemplateFields(): Promise<TemplateField[]> {
  return templateFieldList.isFresh ? Promise.resolve(templateFieldList.current()) : templateFieldList.load();
}

/** Offers the templates of that kind of document, and chooses the document's own or else the default. */
export async function populateTemplateDropdown(
  selectId: string,
  kind: 'invoice' | 'estimate',
  selectedId?: number | null,
): Promise<void> {
  const templates = await loadInvoiceTemplates();
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  if (!select) return;
  const offered = templates.filter(({ template_kind: serves }) => serves === kind || serves === 'both');
  const row = select.closest<HTMLElement>('.tpl-selector-row');
  row?.classList.toggle('hidden', offered.length === 0);
  if (row) row.style.display = offered.length === 0 ? 'none' : '';
  draw(select, [
    html`<option value="">${offered.length === 0 ? 'No templates' : '(default rendering)'}</option>`,
    ...offered.map(
      ({ id, name, is_default: isDefault }) =>
        html`<option value=${id}>${name}${isDefault ? ' (default)' : ''}</option>`,
    ),
  ]);
  const chosen = offered.find(({ id }) => id === selectedId) ?? offered.find((template) => template.is_default);
  select.value = String(chosen?.id ?? '');
}

/**
 * Draws the fields that the template adds. What was typed, and what the document holds besides them, stays in the form, so
 * that trying another template loses nothing. A form for a new document is reset before.
 */
export async function renderCustomFieldInputs(
  containerId: string,
  templateId?: number | null,
  values?: Values | null,
): Promise<void> {
  const [templates, fields] = await Promise.all([loadInvoiceTemplates(), loadInvoiceTemplateFields()]);
  const container = document.getElementById(containerId);
  if (!container) return;
  const template = templates.find(({ id }) => id === Number(templateId)) ?? null;
  const isSameDocument = shownValues.get(container) === (values ?? null);
  shownValues.set(container, values ?? null);
  const stored = { ...values, ...(isSameDocument && collectCustomFieldValues(containerId)) };
  const shown = fieldsOfTemplate(template, fields).filter((field) => field.is_active || stored[field.field_key]);
  const others = Object.entries(stored).filter(
    ([key, value]) => value !== '' && value !== false && !shown.some((field) => field.field_key === key),
  );
  draw(
    container,
    shown.length === 0 && others.length === 0
      ? null
      : html`<div class="form-grid">${shown.map((field) => fieldTemplate(field, stored[field.field_key]))}</div>
          <div hidden>${others.map(([key, value]) => keptTemplate(key, value))}</div>`,
  );
}

/** By the keys of the fields: ticks as true or false, everything else as its text. */
export function collectCustomFieldValues(containerId: string): Values {
  const inputs = document.getElementById(containerId)?.querySelectorAll<HTMLInputElement>('.tpl-cf-input') ?? [];
  return Object.fromEntries(
    [...inputs].map((input) => [input.dataset.cfKey!, input.type === 'checkbox' ? input.checked : input.value]),
  );
}

/** Follows the template that was chosen for an invoice. A new one also takes the template's receivable account. */
export async function onInvoiceTemplateChange(): Promise<void> {
  const templateId = Number((document.getElementById('invoiceTemplateId') as HTMLSelectElement).value) || null;
  const { _invoiceEditingCustomFields: values } = window as { _invoiceEditingCustomFields?: Values | null };
  await renderCustomFieldInputs('invoiceCustomFieldInputs', templateId, values);
  if (document.getElementById('newInvoiceForm')!.dataset.invoiceId) return;
  const account = document.getElementById('invoiceArAccountId') as HTMLSelectElement;
  const template = templateList.current().find(({ id }) => id === templateId);
  const wanted = String(template?.field_config.default_ar_account_id ?? '');
  if (!template || (wanted && [...account.options].some(({ value }) => value === wanted))) account.value = wanted;
}

function fieldTemplate(field: TemplateField, value: unknown): TemplateResult {
  const { field_key: key, field_label: label, field_type: type } = field;
  const text = typeof value === 'string' ? value : '';
  if (type === 'checkbox')
    return html`<label class="checkbox"><input type="checkbox" class="tpl-cf-input" data-cf-key=${key} .checked=${value === true}>
      ${label}</label>`;
  return html`<label class="field ${type === 'textarea' ? 'wide' : ''}"><span>${label}</span>${inputTemplate(field, text)}</label>`;
}

function inputTemplate({ field_key: key, field_type: type, options }: TemplateField, text: string): TemplateResult {
  if (type === 'textarea')
    return html`<textarea class="form-textarea tpl-cf-input" data-cf-key=${key} rows="2" .value=${text}></textarea>`;
  if (type !== 'dropdown')
    return html`<input class="form-input tpl-cf-input" data-cf-key=${key} type=${type} step="any" .value=${text}>`;
  // A choice that is no longer offered stays the document's.
  const choices = [...new Set(['', ...(options?.values ?? []), text])];
  return html`<select class="form-select tpl-cf-input" data-cf-key=${key}>
    ${choices.map((choice) => html`<option .selected=${choice === text}>${choice}</option>`)}</select>`;
}

function keptTemplate(key: string, value: unknown): TemplateResult {
  return typeof value === 'boolean'
    ? html`<input type="checkbox" class="tpl-cf-input" data-cf-key=${key} .checked=${value}>`
    : html`<input class="tpl-cf-input" data-cf-key=${key} .value=${String(value)}>`;
}

// The company's own fields on record forms and in their details. What they are stands in the settings, see
// custom-field-definitions.ts.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { KeptAnswer } from '../../../frame/browser/kept-answer.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';

export type CustomFieldEntity = 'invoice' | 'estimate' | 'bill' | 'customer' | 'vendor' | 'transaction';

export interface CustomFieldDefinition {
  id: number;
  entity_type: CustomFieldEntity;
  field_name: string;
  field_type: string;
  field_options: string[] | null;
  is_required: boolean;
  is_active: boolean;
  display_order: number;
}

export interface FilledCustomField {
  field_name: string;
  field_value: string;
  field_type: string;
}

/** Those of all kinds of records, in their order. */
export const customFields = new KeptAnswer<CustomFieldDefinition[]>('/api/custom-fields/definitions');

interface StoredValue {
  definition_id: number;
  field_value: string | null;
}

type CustomFieldInput = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/**
 * Fills a form's container with the active fields of this kind of record, with the values of the stored record or empty
 * for a new one. It never fails: fields that could not be loaded are left out, and so keep their stored values.
 */
export async function renderCustomFieldsForEntity(
  containerId: string,
  entityType: CustomFieldEntity,
  entityId: number | null = null,
): Promise<void> {
  const container = document.getElementById(containerId);
  if (!container) return;
  container.classList.add('hidden');
  draw(container, nothing);
  try {
    const answers = await latest(container, readFields(entityType, entityId));
    if (!answers) return;
    const [definitions, values] = answers;
    container.className = definitions.length === 0 ? 'hidden' : 'form-grid';
    draw(
      container,
      definitions.map((definition) => fieldTemplate(definition, values.get(definition.id) ?? '')),
    );
  } catch (error) {
    console.error('The custom fields could not be loaded:', error);
  }
}

/**
 * Sends what stands in the container for a record that has been saved. The record stays saved when this fails; the user
 * is told, and the answer is false.
 */
export async function saveCustomFieldValues(
  containerId: string,
  entityType: CustomFieldEntity,
  entityId: number | null | undefined,
): Promise<boolean> {
  const inputs = [...(document.getElementById(containerId)?.querySelectorAll<CustomFieldInput>('.cf-input') ?? [])];
  if (!entityId || inputs.length === 0) return true;
  const fields = inputs.map((input) => ({ definitionId: Number(input.dataset.defId), value: readInput(input) }));
  try {
    await request('POST', `/api/custom-fields/values/${entityType}/${entityId}`, { fields });
    return true;
  } catch (error) {
    showFailure(error, `The ${entityType} is saved, but its custom fields are not: `);
    return false;
  }
}

/** The active fields in which a record holds something, in their order. Empty when they can't be read. */
export async function getCustomFieldValuesForEntity(
  entityType: CustomFieldEntity,
  entityId: number,
): Promise<FilledCustomField[]> {
  try {
    const [definitions, values] = await readFields(entityType, entityId);
    return definitions
      .map(({ id, field_name, field_type }) => {
        const value = values.get(id) ?? '';
        const isTick = field_type === 'checkbox' && value !== '';
        return { field_name, field_type, field_value: isTick ? (value === 'true' ? 'Yes' : 'No') : value };
      })
      .filter(({ field_value }) => field_value.trim() !== '');
  } catch (error) {
    console.error('The custom field values could not be loaded:', error);
    return [];
  }
}

/** Shows a record's filled fields in its details; without any the container is hidden. */
export async function renderCustomFieldValuesReadOnly(
  containerId: string,
  entityType: CustomFieldEntity,
  entityId: number,
): Promise<void> {
  const container = document.getElementById(containerId);
  if (!container) return;
  const fields = await latest(container, getCustomFieldValuesForEntity(entityType, entityId));
  if (!fields) return;
  container.classList.toggle('hidden', fields.length === 0);
  draw(
    container,
    fields.length === 0
      ? nothing
      : html`<h4>Custom Fields</h4>
        <dl class="form-grid">${fields.map(
          (field) => html`<div><dt class="field-label">${field.field_name}</dt><dd>${valueTemplate(field)}</dd></div>`,
        )}</dl>`,
  );
}

async function readFields(
  entityType: CustomFieldEntity,
  entityId: number | null,
): Promise<[CustomFieldDefinition[], Map<number, string>]> {
  const definitions = await readActiveDefinitions(entityType);
  const hasValues = definitions.length > 0 && entityId !== null;
  return [definitions, hasValues ? await readValues(entityType, entityId) : new Map()];
}

async function readActiveDefinitions(entityType: CustomFieldEntity): Promise<CustomFieldDefinition[]> {
  return (await customFields.read()).filter(
    (definition) => definition.entity_type === entityType && definition.is_active,
  );
}

async function readValues(entityType: CustomFieldEntity, entityId: number): Promise<Map<number, string>> {
  const values = await request<StoredValue[]>('GET', `/api/custom-fields/values/${entityType}/${entityId}`);
  return new Map(values.map((value) => [value.definition_id, value.field_value ?? '']));
}

const keyboards: Record<string, string> = { number: 'decimal', url: 'url', email: 'email' };

function fieldTemplate(definition: CustomFieldDefinition, value: string) {
  const { id, field_name: name, field_type: type, is_required: isRequired } = definition;
  const label = html`<span>${name}${isRequired ? html` <span class="text-danger">*</span>` : nothing}</span>`;
  if (type === 'checkbox')
    return html`<label class="checkbox">
      <input type="checkbox" class="cf-input" data-def-id=${id} ?checked=${value === 'true'}>${label}</label>`;
  if (type === 'dropdown')
    return html`<label class="field">${label}
      <select class="form-select cf-input" data-def-id=${id} ?required=${isRequired}>
        <option value=""></option>${offeredOptions(definition, value).map(
          (option) => html`<option value=${option} ?selected=${option === value}>${option}</option>`,
        )}</select></label>`;
  // Also a text of several lines from before the field became a shorter one.
  if (type === 'textarea' || value.includes('\n'))
    return html`<label class="field wide">${label}
      <textarea class="form-input cf-input" data-def-id=${id} rows="2" ?required=${isRequired}>${value}</textarea></label>`;
  // A calendar field would show nothing for a text of before the field became a date, and a save would lose it.
  const isDate = type === 'date' && (value === '' || isCalendarDate(value));
  return html`<label class="field">${label}
    <input class="form-input cf-input" data-def-id=${id} type=${isDate ? 'date' : 'text'} value=${value}
      inputmode=${keyboards[type] ?? nothing} ?required=${isRequired}></label>`;
}

/** A record keeps the option that it has when the field no longer offers it. */
function offeredOptions({ field_options: options }: CustomFieldDefinition, value: string): string[] {
  const offered = options ?? [];
  return value === '' || offered.includes(value) ? offered : [...offered, value];
}

function readInput(input: CustomFieldInput): string {
  return input.type === 'checkbox' ? String((input as HTMLInputElement).checked) : input.value;
}

function valueTemplate({ field_type: type, field_value: value }: FilledCustomField) {
  if (type === 'url' && /^https?:$/.test(URL.parse(value)?.protocol ?? ''))
    return html`<a href=${value} target="_blank" rel="noopener noreferrer">${value}</a>`;
  return type === 'email' ? html`<a href="mailto:${value}">${value}</a>` : value;
}

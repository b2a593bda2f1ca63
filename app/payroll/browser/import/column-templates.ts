// Which column of a register holds what: found by the columns' names, or kept from an earlier import in a template.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { type ColumnMapping, type ColumnTemplate, PAYROLL_FIELDS } from '../../common/payroll-import.ts';
import { PAYROLL_PROVIDERS } from '../../common/payroll-providers.ts';

/** By them other code finds the button of a provider. */
const buttonIds: Record<string, string> = { quickbooks: 'providerQB', adp: 'providerADP' };
/**
 * A provider without an entry in the table gets its id from its key: 'custom' gives
 * 'providerCustom'. The buttons are drawn and found again through this one function, so the two
 * can't drift apart.
 */
const buttonId = (provider: string) => buttonIds[provider] ?? `provider${capitalizeFirst(provider)}`;

/**
 * This state belongs to the module and outlives a visit to the screen. The mapping goes from field
 * to column name, and it is changed by picking a provider or template, by a parsed file and by
 * hand.
 */
let templates: readonly ColumnTemplate[] = [];
let provider: string | null = null;
let mapping: ColumnMapping = {};

export const chosenProvider = (): string | null => provider;
/**
 * The empty option gives Number('') = 0, which becomes null, while '12' gives 12.
 */
export const chosenTemplateId = (): number | null => Number(field('payrollTemplateSelect').value) || null;

/**
 * All buttons start unpressed; selectPayrollProvider sets the pressed state on the elements
 * themselves.
 */
export function providerTemplate(): TemplateResult {
  return html`<div class="payroll-providers" role="group" aria-label="Payroll provider">${PAYROLL_PROVIDERS.map(
    ({ id, name }) => html`<button type="button" class="btn" id=${buttonId(id)} aria-pressed="false"
      @click=${() => selectPayrollProvider(id)}>${name}</button>`,
  )}</div>`;
}

/** The list keeps what it held when it can't be read. */
export async function loadPayrollTemplates(): Promise<void> {
  try {
    templates = (await request<{ templates: ColumnTemplate[] }>('GET', '/api/payroll/import/templates')).templates;
    populatePayrollTemplateDropdown();
  } catch (error) {
    showNotice(`Could not load payroll column templates: ${(error as Error).message}`, 'error');
  }
}

export function populatePayrollTemplateDropdown(): void {
  const select = field('payrollTemplateSelect');
  // Noted before the options are redrawn, so that the choice can be put back afterwards.
  const chosen = select.value;
  draw(select, [
    html`<option value="">-- No template (auto-detect columns) --</option>`,
    ...templates.map(
      ({ id, template_name: name, is_default: isBuiltIn }) =>
        html`<option value=${id}>${name} ${isBuiltIn ? '(built-in)' : '(saved)'}</option>`,
    ),
  ]);
  // The choice is kept only if its template is still in the list; otherwise the select falls back
  // to the empty option.
  select.value = templates.some(({ id }) => String(id) === chosen) ? chosen : '';
}

/** The company's own template for a provider goes before the one that everybody has. */
export function selectPayrollProvider(key: string, isFromTemplate = false): void {
  provider = key;
  // Skipped when loadPayrollTemplate calls, since it has already set the mapping and the select,
  // and this search could put another template of the same provider in their place.
  if (!isFromTemplate) {
    const suiting = templates.filter((template) => template.provider_name === key);
    const template = suiting.find((each) => !each.is_default) ?? suiting[0];
    // The copy keeps later changes out of the template in the list. A provider without a template
    // gets an empty mapping and the empty option.
    mapping = { ...template?.column_mapping };
    field('payrollTemplateSelect').value = String(template?.id ?? '');
  }
  for (const { id } of PAYROLL_PROVIDERS) field(buttonId(id)).ariaPressed = String(id === key);
}

export function loadPayrollTemplate(id: number | string): void {
  // The empty option drops the mapping, so the next file goes by its detected columns alone. The
  // provider stays.
  if (!id) {
    mapping = {};
    return;
  }
  // The select gives the id as text, hence the Number. An unknown id changes nothing.
  const template = templates.find((each) => each.id === Number(id));
  if (!template) return;
  mapping = { ...template.column_mapping };
  field('payrollTemplateSelect').value = String(id);
  selectPayrollProvider(template.provider_name || 'custom', true);
}

/** What the file's columns seem to be, but as the template says where the file has its columns. */
export function effectiveMapping(headers: readonly string[], detected: ColumnMapping): ColumnMapping {
  // Say that gross_wages is mapped to 'Gross Pay' and detected as 'Gross'. If the file has a
  // column 'Gross Pay', that one wins; if it hasn't, the entry is dropped here and 'Gross' stands.
  const known = Object.entries(mapping).filter(([, column]) => column && headers.includes(column));
  mapping = { ...detected, ...Object.fromEntries(known) };
  return mapping;
}

/**
 * Draws one select for each payroll field. Its id ends in the field's key, by which
 * getCurrentMapping finds it again, and a change by hand is also kept in the mapping for the next
 * file.
 */
export function buildMappingUI(headers: readonly string[], shown: ColumnMapping): void {
  draw(
    document.getElementById('payrollMappingGrid')!,
    PAYROLL_FIELDS.map(
      ({ key, label, required }) => html`<label class="field"><span>${label}${required ? ' *' : ''}</span>
        <select class="form-select" id="payrollMap_${key}"
          @change=${({ target }: Event) => (mapping = { ...mapping, [key]: (target as HTMLSelectElement).value })}>
          <option value="">-- Skip --</option>
          ${headers.map((header) => html`<option value=${header} ?selected=${header === shown[key]}>${header}</option>`)}
        </select></label>`,
    ),
  );
}

/**
 * Reads the selects and not the stored mapping, so that what is sent is what the screen shows.
 * Skipped fields are left out altogether, and a caller can test for a missing key.
 */
export function getCurrentMapping(): ColumnMapping {
  const columns = PAYROLL_FIELDS.map(({ key }) => [key, field(`payrollMap_${key}`)?.value ?? ''] as const);
  return Object.fromEntries(columns.filter(([, column]) => column));
}

/** True when the template was saved. */
export async function savePayrollTemplate(name: string, columnMapping: ColumnMapping): Promise<boolean> {
  try {
    const { template } = await request<{ template: ColumnTemplate }>('POST', '/api/payroll/import/templates', {
      templateName: name,
      providerName: provider,
      columnMapping,
      request_key: newRequestKey(),
    });
    // The list is read again first, because a select can only take the value of an option it has.
    // A failure of that reading is caught in there, so the template still counts as saved.
    await loadPayrollTemplates();
    field('payrollTemplateSelect').value = String(template.id);
    showNotice(`Template "${name}" saved — pick it under Column Template next time`, 'success');
    return true;
  } catch (error) {
    showNotice(`Could not save the template: ${(error as Error).message}`, 'error');
    return false;
  }
}

/** After a post: the next file is looked at afresh. */
export function forgetMapping(): void {
  mapping = {};
  field('payrollTemplateSelect').value = '';
}

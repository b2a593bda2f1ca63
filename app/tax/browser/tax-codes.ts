// The company's tax codes in the page: one shared list, the pickers of the forms that choose from it, and what a code makes
// of an amount while it is typed. What is posted the server works out.
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { SharedList } from '../../frame/browser/lists.ts';
import { chooseStored } from '../../frame/browser/picker.ts';
import { onCompanyChanged, state } from '../../frame/browser/state.ts';
import { centsToNumber, toCents } from '../../frame/common/money.ts';
import { formatTaxRate, type TaxCode } from '../common/tax-codes.ts';
import { splitAmount } from '../common/tax-split.ts';

export const taxCodesCache = new SharedList<TaxCode>({ path: '/api/tax-codes' });

/** The fields of a form in which a code takes over the rate. `form` begins their ids: 'invoice'. */
const partsOf = (form: string) => ({ picker: `${form}TaxCode`, rate: `${form}TaxRate` });

/** Forms ask at every key: a server that fails is left alone for a while. */
const TAX_CODE_RETRY_COOLOFF_MS = 30_000;

/** When the next attempt may follow a failed one; 0 while all is well. */
let taxCodesFailedUntil = 0;

taxCodesCache.onChange(populateTaxCodeSelects);
onCompanyChanged(() => {
  taxCodesFailedUntil = 0;
});

/** Never fails: forms work without codes, with a rate typed by hand. */
export async function loadTaxCodes(): Promise<TaxCode[]> {
  const { companyId } = state;
  if (companyId === null) return [];
  // Most companies have no codes, and the register asks for them with each new row.
  if (taxCodesCache.isFresh || Date.now() < taxCodesFailedUntil) return taxCodesCache.current();
  try {
    const codes = await taxCodesCache.load();
    if (taxCodesCache.isFresh) {
      taxCodesFailedUntil = 0;
      return codes;
    }
  } catch (error) {
    if (companyId !== state.companyId) return [];
    if (taxCodesFailedUntil === 0) console.error('Error loading tax codes:', error);
  }
  taxCodesFailedUntil = Date.now() + TAX_CODE_RETRY_COOLOFF_MS;
  return [];
}

export function getActiveTaxCodes(): TaxCode[] {
  return taxCodesCache.current().filter((code) => code.is_active);
}

export function getTaxCodeById(id: unknown): TaxCode | null {
  return taxCodesCache.current().find(hasId(id)) ?? null;
}

/** Offers the active codes in every picker that stands in the page. What was chosen stays while it is offered. */
export function populateTaxCodeSelects(): void {
  const codes = getActiveTaxCodes();
  const offered = codes.map((code) => html`<option value=${code.id}>${labelOf(code)}</option>`);
  const hint = html`<option value="" disabled>Set up codes: Settings > Sales Tax Codes</option>`;
  for (const picker of document.querySelectorAll<HTMLSelectElement>('select[id$="TaxCode"]')) {
    const { value } = picker;
    // The code of a stored document may not be offered any more, and yet the document keeps it.
    const kept = [...picker.options].filter(
      (option) => option.dataset.stored !== undefined && !codes.some(hasId(option.value)),
    );
    draw(picker, html`<option value="">None (manual rate)</option>${codes.length > 0 ? offered : hint}${kept}`);
    picker.value = value;
    if (picker.selectedIndex < 0) picker.selectedIndex = 0;
  }
}

/** The options of the picker in a line of the register. */
export function registerTaxCodeOptions(selectedId?: unknown): TemplateResult[] {
  return [
    html`<option value="">No tax</option>`,
    ...getActiveTaxCodes().map(
      ({ id, code, total_rate: rate }) =>
        html`<option value=${id} ?selected=${String(id) === String(selectedId)}>${code} (${formatTaxRate(rate)}%)</option>`,
    ),
  ];
}

/** The form's rate follows the code that was just chosen. Without a code it stays as it is, to be typed over. */
export function onTaxCodeSelectChange(form: string): void {
  const { picker, rate } = partsOf(form);
  if (!field(picker) || !field(rate)) return;
  const code = getTaxCodeById(field(picker).value);
  if (code) field(rate).value = formatTaxRate(code.total_rate);
  lockRate(field(rate), code !== null);
  // The form works out its totals as if the rate had been typed.
  field(rate).dispatchEvent(new Event('input', { bubbles: true }));
}

/** Shows the code of a stored document, also one that is no longer offered. The rate stays the document's. */
export async function setTaxCodeSelection(form: string, taxCodeId: number | null): Promise<void> {
  if (taxCodesCache.current().length === 0) await loadTaxCodes();
  const { picker: pickerId, rate } = partsOf(form);
  const picker = document.getElementById(pickerId) as HTMLSelectElement | null;
  if (!picker) return;
  populateTaxCodeSelects();
  const code = getTaxCodeById(taxCodeId);
  chooseStored(picker, code?.id, code && `${labelOf(code)} [inactive]`);
  if (field(rate)) lockRate(field(rate), code !== null);
}

/** Rate and code of a stored document, or for a new one the code that the company usually takes. */
export async function fillTaxFields(
  form: string,
  stored?: { tax_rate: string | null; tax_code_id: number | null },
): Promise<void> {
  await loadTaxCodes();
  const usual = stored ? undefined : getActiveTaxCodes().find((code) => code.is_default);
  field(partsOf(form).rate).value = String(usual?.total_rate ?? (Number(stored?.tax_rate) || ''));
  await setTaxCodeSelection(form, usual?.id ?? stored?.tax_code_id ?? null);
}

/** What a code makes of an amount, in the figures of the register; null when there is nothing to divide. */
export function splitAmountByTaxCode(amount: unknown, taxCodeId: unknown, amountIncludesTax = true) {
  const cents = toCents(amount as number | string);
  const code = getTaxCodeById(taxCodeId);
  const split = cents && code && splitAmount(cents, code, amountIncludesTax);
  if (!split) return null;
  const { netCents, componentCents } = split;
  const taxCents = componentCents.reduce((sum, each) => sum + each, 0);
  return {
    net: centsToNumber(netCents),
    totalTax: centsToNumber(taxCents),
    gross: centsToNumber(netCents + taxCents),
    components: code.components.map(({ name, rate, liability_account_id, itc_account_id, recoverable }, index) => {
      const component = { name, rate, liability_account_id, itc_account_id, recoverable };
      return { ...component, amount: centsToNumber(componentCents[index]!) };
    }),
    code,
  };
}

/** Fields give ids as text. */
function hasId(id: unknown): (code: TaxCode) => boolean {
  return (code) => String(code.id) === String(id);
}

function labelOf({ code, name, total_rate: rate }: TaxCode): string {
  return `${code} - ${name} (${formatTaxRate(rate)}%)`;
}

function lockRate(rate: HTMLInputElement, isLocked: boolean): void {
  rate.readOnly = isLocked;
  rate.title = isLocked ? 'Rate is set by the selected tax code' : '';
}

// What the list of transactions is narrowed down by.

import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { parseAmount } from '../../../frame/common/money.ts';

/** By the names that the server reads; an empty text sets no condition. */
export type TransactionFilters = Partial<Record<FilterName, string>>;

const fieldIds = {
  dateFrom: 'transactionDateFrom',
  dateTo: 'transactionDateTo',
  accountId: 'transactionAccountFilter',
  entityFilter: 'transactionEntityFilter',
  amountFrom: 'amountFrom',
  amountTo: 'amountTo',
  amountExact: 'amountExact',
  amountMatchAnyLine: 'amountMatchAnyLine',
  search: 'transactionSearch',
} as const;
type FilterName = keyof typeof fieldIds;

const amounts = ['amountFrom', 'amountTo', 'amountExact'] as const;

export const filterFields: TemplateResult = html`
  <input type="search" id="transactionSearch" class="form-input" placeholder="Search transactions"
    aria-label="Search transactions">
  <span class="filter-group">
    <input type="date" id="transactionDateFrom" class="form-input" aria-label="From">
    – <input type="date" id="transactionDateTo" class="form-input" aria-label="To"></span>
  <select id="transactionAccountFilter" aria-label="Account"></select>
  <select id="transactionEntityFilter" aria-label="Customer or vendor"><option value="">All Entities</option></select>
  <span class="filter-group">Amount
    ${amountField('amountFrom', 'Lowest amount', 'from')}${amountField('amountTo', 'Highest amount', 'to')}
    or ${amountField('amountExact', 'Exact amount', 'exactly')}
    <label class="checkbox" title="Compare with the amounts of the lines instead of the total">
      <input type="checkbox" id="amountMatchAnyLine"> of any line</label></span>`;

/** To be called once, when the fields stand in the page. */
export function wireFilterFields(): void {
  accountPicker(field('accountId') as unknown as HTMLSelectElement, { placeholder: 'All accounts' });
  ComboSelect.attach(field('entityFilter') as unknown as HTMLSelectElement, { placeholder: 'All Entities' });
  for (const list of [customerList, vendorList]) list.onChange(fillEntityFilter);
}

export function readFilters(): Required<TransactionFilters> {
  const names = Object.keys(fieldIds) as FilterName[];
  const filters = Object.fromEntries(names.map((name) => [name, field(name).value.trim()]));
  const hasExactAmount = filters.amountExact !== '';
  return {
    ...(filters as Required<TransactionFilters>),
    ...(hasExactAmount && { amountFrom: '', amountTo: '' }),
    amountMatchAnyLine: field('amountMatchAnyLine').checked ? 'true' : '',
  };
}

export function emptyFilters(): void {
  for (const name of Object.keys(fieldIds) as FilterName[]) {
    if (name === 'amountMatchAnyLine') field(name).checked = false;
    else field(name).value = '';
  }
}

/** False while an amount is only half typed. */
export function areAmountsReadable(): boolean {
  return amounts.every((name) => field(name).value.trim() === '' || parseAmount(field(name).value) !== null);
}

/** Offers the company's customers and vendors. What can't be read now is offered as soon as it is there. */
export async function populateEntityFilters(): Promise<void> {
  await Promise.allSettled([customerList.load(), vendorList.load()]);
  fillEntityFilter();
}

/** Plain options: a large company has thousands of them. */
function fillEntityFilter(): void {
  const select = field('entityFilter');
  if (!select) return;
  const { value } = select;
  select.replaceChildren(
    new Option('All Entities', ''),
    ...customerList.current().map(({ id, customer_name: name }) => new Option(`${name} (Customer)`, `customer-${id}`)),
    ...vendorList.current().map(({ id, vendor_name: name }) => new Option(`${name} (Vendor)`, `vendor-${id}`)),
  );
  select.value = value;
}

function amountField(id: string, label: string, placeholder: string): TemplateResult {
  return html`<input type="text" inputmode="decimal" id=${id} class="form-input amount-field amount" aria-label=${label}
    placeholder=${placeholder}>`;
}

function field(name: FilterName): HTMLInputElement {
  return document.getElementById(fieldIds[name]) as HTMLInputElement;
}

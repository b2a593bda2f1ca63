// What the list of transactions is narrowed down by.

import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { filterPanel } from '../../../frame/browser/record-list.ts';

/** By the names that the server reads; what is left out sets no condition. */
export type TransactionFilters = Record<string, string>;

export const filterFields: TemplateResult = html`
  <span class="date-range"><input type="date" id="transactionDateFrom" name="dateFrom" class="form-input" aria-label="From">
    to <input type="date" id="transactionDateTo" name="dateTo" class="form-input" aria-label="To"></span>
  <select id="transactionAccountFilter" name="accountId" aria-label="Account"></select>
  <select id="transactionEntityFilter" name="entityFilter" aria-label="Customer or vendor">
    <option value="">All Entities</option></select>
  ${filterPanel(
    'Amount',
    html`<div class="stack">
      <span class="date-range">${amountField('amountFrom', 'Lowest amount')} to
        ${amountField('amountTo', 'Highest amount')}</span>
      <span class="date-range">or exactly ${amountField('amountExact', 'Exact amount')}</span>
      <label class="checkbox"><input type="checkbox" id="amountMatchAnyLine" name="amountMatchAnyLine">
        of any line, not only the total</label>
    </div>`,
  )}`;

/** To be called once, when the fields stand in the page. */
export function wireFilterFields(): void {
  accountPicker(select('transactionAccountFilter')!, { placeholder: 'All accounts' });
  ComboSelect.attach(select('transactionEntityFilter'), { placeholder: 'All Entities' });
  for (const list of [customerList, vendorList]) list.onChange(fillEntityFilter);
}

/** Offers the company's customers and vendors. What can't be read now is offered as soon as it is there. */
export async function populateEntityFilters(): Promise<void> {
  await Promise.allSettled([customerList.load(), vendorList.load()]);
  fillEntityFilter();
}

/** Plain options: a large company has thousands of them. */
function fillEntityFilter(): void {
  const filter = select('transactionEntityFilter');
  if (!filter) return;
  const { value } = filter;
  filter.replaceChildren(
    new Option('All Entities', ''),
    ...customerList.current().map(({ id, customer_name: name }) => new Option(`${name} (Customer)`, `customer-${id}`)),
    ...vendorList.current().map(({ id, vendor_name: name }) => new Option(`${name} (Vendor)`, `vendor-${id}`)),
  );
  filter.value = value;
}

function amountField(id: string, label: string): TemplateResult {
  return html`<input type="text" inputmode="decimal" id=${id} name=${id} class="form-input amount-field amount" aria-label=${label}
    placeholder="0.00">`;
}

const select = (id: string) => document.getElementById(id) as HTMLSelectElement | null;

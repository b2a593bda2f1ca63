// Which columns the report on one customer has. The browser remembers it.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { filterPanel } from '../../frame/browser/records/list-templates.ts';
import { storage } from '../../frame/browser/storage.ts';
import { CUSTOMER_REPORT_COLUMNS, type PartyColumn } from '../common/party-transactions.ts';

const storageKey = 'cv_customerReportColumns';

type Preferences = Record<PartyColumn, boolean>;

export function getCustomerReportColPrefs(): Preferences {
  const stored = storage.get(storageKey) ?? {};
  const isShown = (key: PartyColumn) => (typeof stored[key] === 'boolean' ? stored[key] : true);
  return Object.fromEntries(CUSTOMER_REPORT_COLUMNS.map(({ key }) => [key, isShown(key)])) as Preferences;
}

export function toggleCustomerReportColumn(key: PartyColumn, enabled: boolean): void {
  storage.set(storageKey, { ...getCustomerReportColPrefs(), [key]: enabled });
}

/** In the order in which they stand; the date alone when all were put away. */
export function getActiveCustomerReportColumns(): PartyColumn[] {
  const preferences = getCustomerReportColPrefs();
  const active = CUSTOMER_REPORT_COLUMNS.map(({ key }) => key).filter((key) => preferences[key]);
  return active.length > 0 ? active : [CUSTOMER_REPORT_COLUMNS[0]!.key];
}

export function customerReportColumnPicker(onChange: () => unknown): TemplateResult {
  const preferences = getCustomerReportColPrefs();
  const change = (key: PartyColumn) => (event: Event) => {
    toggleCustomerReportColumn(key, (event.target as HTMLInputElement).checked);
    onChange();
  };
  return filterPanel(
    'Customize columns',
    html`<div class="stack">${CUSTOMER_REPORT_COLUMNS.map(
      ({ key, title }) =>
        html`<label class="checkbox"><input type="checkbox" name="column-${key}" ?checked=${preferences[key]} @change=${change(key)}> ${title}</label>`,
    )}</div>`,
  );
}

// Pickers for code outside the bundle, which knows selects and text fields by their ids. Screens inside it use the
// pickers of the frame, which these stand for.
import { draw, html } from '../../frame/browser/draw.ts';
import { SmartAutocomplete } from '../../frame/browser/inputs/smart-autocomplete.ts';
import { accountList, customerList, vendorList } from '../../frame/browser/lists.ts';
import { accountPicker } from '../../frame/browser/picker.ts';

type Select = HTMLSelectElement | null;
type Row = Record<string, any>;

interface AutocompleteSettings {
  input: HTMLInputElement;
  dropdownId: string;
  dataSource(): readonly Row[];
  /** Written into the field when a record is chosen. */
  displayField: string;
  searchFields?: readonly string[];
  idField?: string;
  /** 0 lists them all. */
  maxResults?: number;
  renderItem?(row: Row): string;
  createOption?: { enabled: boolean; label: string; onClick(typed: string): void };
  onSelect?(row: Row): void;
}

export function populateAccountDropdown(selectId: string): void {
  populateAccountDropdownGrouped(findSelect(selectId));
}

export function populateAccountDropdownGrouped(select: Select, accountName = ''): void {
  const account = accountList.current().find(({ account_name: name }) => name === accountName);
  populateAccountDropdownGroupedForEdit(select, account?.id);
}

export function populateAccountDropdownGroupedForEdit(select: Select, accountId: number | string = ''): void {
  if (!select) return;
  accountPicker(select);
  select.value = String(accountId);
}

export function populateEntityDropdown(selectId: string): void {
  populateEntityDropdownGrouped(findSelect(selectId));
}

/** Values are 'customer:12' and 'vendor:7'. Where both bear the name, the vendor is chosen. */
export function populateEntityDropdownGrouped(select: Select, entityName = ''): void {
  if (!select) return;
  const option = (value: string, name: string, kind = '') =>
    html`<option value=${value} ?selected=${name === entityName}>${name}${kind}</option>`;
  const customers = customerList
    .current()
    .map((each) => option(`customer:${each.id}`, each.customer_name, ' - Client'));
  const vendors = vendorList.current().map((each) => option(`vendor:${each.id}`, each.vendor_name, ' - Vendor'));
  draw(select, [
    html`<option value="">Select Entity...</option>`,
    option('other:Other', 'Other'),
    customers.length > 0 ? html`<optgroup label="Customers">${customers}</optgroup>` : null,
    vendors.length > 0 ? html`<optgroup label="Vendors">${vendors}</optgroup>` : null,
  ]);
}

/** Suggests records under a text field, which takes the chosen one's id into its data attribute, such as `idId`. */
export function setupGlobalAutocomplete(settings: AutocompleteSettings): void {
  const { input, displayField, searchFields = [displayField], idField = 'id', maxResults, createOption } = settings;
  const nameOf = (row: Row) => String(row[displayField] ?? '');
  const matches = (row: Row, typed: string) =>
    searchFields.some((field) =>
      String(row[field] ?? '')
        .toLowerCase()
        .includes(typed),
    );
  SmartAutocomplete.attach<Row>(input, document.getElementById(settings.dropdownId)!, {
    items: (typed) => {
      const found = settings.dataSource().filter((row) => matches(row, typed.trim().toLowerCase()));
      return found.slice(0, maxResults || found.length);
    },
    label: nameOf,
    renderItem: settings.renderItem,
    id: (row) => row[idField],
    idKey: `${idField}Id`,
    onSelect: settings.onSelect,
    addNew: createOption?.enabled
      ? { caption: (typed) => `+ New ${createOption.label} "${typed}"`, onClick: createOption.onClick }
      : undefined,
  });
}

function findSelect(id: string): Select {
  return document.getElementById(id) as Select;
}

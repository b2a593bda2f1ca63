// Customers and vendors as a table whose rows can be ticked, in place of their usual list, to make many of them active or
// inactive at once. The lists' own screens hold the elements.
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import {
  multiSelectState,
  type RecordSection,
  selectAll,
  setMultiSelect,
  takeSelection,
  updateBulkCount,
} from '../../frame/browser/records/bulk-selection.ts';

export type PartySection = 'customers' | 'vendors';

interface Party {
  id: number;
  name: string;
  company_name?: string | null;
  email?: string | null;
  is_active?: boolean;
}

const parties = {
  customers: {
    searchBarId: 'customerSearchBar',
    heading: 'CLIENT NAME',
    empty: 'No clients found.',
    read: (): Party[] => customerList.current().map((customer) => ({ ...customer, name: customer.customer_name })),
  },
  vendors: {
    searchBarId: 'vendorSearchBar',
    heading: 'VENDOR NAME',
    empty: 'No vendors found.',
    read: (): Party[] => vendorList.current().map((vendor) => ({ ...vendor, name: vendor.vendor_name })),
  },
};

for (const [section, list] of [
  ['customers', customerList],
  ['vendors', vendorList],
] as const)
  list.onChange(() => {
    if (multiSelectState[section].active) drawParties(section);
  });

/** Enters the mode in which the rows of a list can be ticked, or leaves it for the list's usual view. */
export async function toggleMultiSelect(section: RecordSection): Promise<void> {
  const isActive = !multiSelectState[section].active;
  if (section === 'accounts') {
    const { storedView, switchCoaView } = await import('../../ledger/browser/accounts/chart-of-accounts.ts');
    switchCoaView(isActive ? 'multiselect' : storedView());
    return;
  }
  const button = document.getElementById(`${section}MultiSelectBtn`);
  if (button) {
    button.textContent = isActive ? 'Exit Multi-Select' : 'Multi-Select';
    button.setAttribute('aria-pressed', String(isActive));
  }
  show(parties[section].searchBarId, !isActive);
  show(`${section}NormalView`, !isActive);
  show(`${section}MultiSelectView`, isActive);
  if (isActive) drawParties(section);
  setMultiSelect(section, isActive);
}

export const renderCustomerMultiSelectView = (): void => drawParties('customers');
export const renderVendorMultiSelectView = (): void => drawParties('vendors');

/** A row was ticked or unticked. */
export function handleMultiSelectCb(section: PartySection, id: number, isTicked: boolean): void {
  const { selected } = multiSelectState[section];
  if (isTicked) selected.add(id);
  else selected.delete(id);
  updateBulkCount(section);
}

/** The box in the table's head stands for all rows. */
export function toggleMultiSelectAllItems(section: PartySection, { checked }: HTMLInputElement): void {
  selectAll(section, checked);
}

function drawParties(section: PartySection): void {
  const view = document.getElementById(`${section}MultiSelectView`);
  if (!view) return;
  const { heading, empty, read } = parties[section];
  const rows = read().map((party) => partyRow(section, party));
  draw(
    view,
    html`<div class="table-wrap"><table class="table">
      <thead><tr><th><input type="checkbox" title="Select All" aria-label="Select All"
        @change=${({ target }: Event) => toggleMultiSelectAllItems(section, target as HTMLInputElement)}></th>
        <th>${heading}</th><th>BUSINESS</th><th>EMAIL</th><th>STATUS</th></tr></thead>
      <tbody>${rows.length > 0 ? rows : html`<tr><td colspan="5">${empty}</td></tr>`}</tbody>
    </table></div>`,
  );
  takeSelection(section);
}

function partyRow(section: PartySection, party: Party): TemplateResult {
  const { id, name, company_name: business, email, is_active: isActive } = party;
  const text = (value?: string | null) => html`<td class="clip" title=${value ?? ''}>${value || '-'}</td>`;
  return html`<tr data-id=${id} class=${isActive === false ? 'text-muted' : ''}>
    <td><input type="checkbox" class="bulk-select-cb" data-item-id=${id} aria-label=${name}
      .checked=${multiSelectState[section].selected.has(id)}
      @change=${({ target }: Event) => handleMultiSelectCb(section, id, (target as HTMLInputElement).checked)}></td>
    ${text(name)}${text(business)}${text(email)}
    <td>${
      isActive === false
        ? html`<span class="badge">Inactive</span>`
        : html`<span class="badge badge-success">Active</span>`
    }</td>
  </tr>`;
}

function show(id: string, isShown: boolean): void {
  document.getElementById(id)?.classList.toggle('hidden', !isShown);
}

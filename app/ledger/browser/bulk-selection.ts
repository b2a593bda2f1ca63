// Lists whose rows can be ticked, to make many records active or inactive at once.
import { accountList, customerList, type SharedList, vendorList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';

export type BulkSection = 'accounts' | 'customers' | 'vendors';

interface BulkState {
  active: boolean;
  selected: Set<number>;
}

interface SectionElements {
  /** Holds the rows with their boxes. */
  containerId: string;
  list: SharedList<any>;
}

const sections: Record<BulkSection, SectionElements> = {
  accounts: { containerId: 'accountTreeContainer', list: accountList },
  customers: { containerId: 'customersMultiSelectView', list: customerList },
  vendors: { containerId: 'vendorsMultiSelectView', list: vendorList },
};

export const multiSelectState: Record<BulkSection, BulkState> = {
  accounts: { active: false, selected: new Set() },
  customers: { active: false, selected: new Set() },
  vendors: { active: false, selected: new Set() },
};

/** Enters or leaves the mode. Each time the selection starts empty. */
export function setMultiSelect(section: BulkSection, isActive: boolean): void {
  multiSelectState[section].active = isActive;
  document.getElementById(`${section}BulkBar`)?.classList.toggle('visible', isActive);
  clearMultiSelection(section);
}

export function toggleItemSelection(section: BulkSection, id: number): void {
  const { selected } = multiSelectState[section];
  if (!selected.delete(id)) selected.add(id);
  updateBulkCount(section);
}

/** Ticks or unticks every row of the list, as its box for all of them says. */
export function toggleBulkSelectAll(section: BulkSection): void {
  selectAll(section, selectAllBox(section)?.checked === true);
}

export function clearMultiSelection(section: BulkSection): void {
  selectAll(section, false);
}

export function selectAll(section: BulkSection, isSelected: boolean): void {
  const { selected } = multiSelectState[section];
  selected.clear();
  for (const box of allBoxes(section)) {
    box.checked = isSelected;
    const id = rowId(box);
    if (isSelected && id) selected.add(id);
  }
  updateBulkCount(section);
}

export function updateBulkCount(section: BulkSection): void {
  const count = document.getElementById(`${section}BulkCount`);
  if (count) count.textContent = `${multiSelectState[section].selected.size} selected`;
}

/** Makes the selected records active or inactive, and says which ones the server left as they were. */
export async function setSelectionActive(section: BulkSection, isActive: boolean): Promise<void> {
  const ids = [...multiSelectState[section].selected];
  if (ids.length === 0) {
    showNotice('Select at least one row first', 'warning');
    return;
  }
  const {
    message,
    warning,
    blocked_accounts: blocked,
  } = await request('PATCH', `/api/${section}/bulk-status`, {
    ids,
    isActive,
  });
  const names = blocked?.map((account: { account_name: string }) => account.account_name).join(', ');
  if (warning) showNotice(`${warning}\n${names}`, 'warning', message, 10_000);
  else showNotice(message, 'success');
  clearMultiSelection(section);
  await sections[section].list.reload();
}

/** The boxes of the rows, and the two that stand for all of them: in the table's head and in the bar. */
function allBoxes(section: BulkSection): HTMLInputElement[] {
  const container = document.getElementById(sections[section].containerId);
  const inTable = container?.querySelectorAll<HTMLInputElement>('input[type="checkbox"]') ?? [];
  const inBar = selectAllBox(section);
  return inBar ? [...inTable, inBar] : [...inTable];
}

function selectAllBox(section: BulkSection): HTMLInputElement | null {
  return document.getElementById(`${section}SelectAll`) as HTMLInputElement | null;
}

function rowId(box: HTMLElement): number {
  const { accountId, itemId } = box.closest<HTMLElement>('[data-account-id], [data-item-id]')?.dataset ?? {};
  return Number(accountId ?? itemId ?? 0);
}

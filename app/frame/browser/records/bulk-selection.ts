// Lists whose rows can be ticked, to do something with many records at once.
import { html, type TemplateResult } from '../draw.ts';
import { accountList, customerList, vendorList } from '../lists.ts';
import { showNotice } from '../notice.ts';
import { publish } from '../publish.ts';
import { request } from '../request.ts';

/** The lists whose records can be made active or inactive. */
const recordLists = { accounts: accountList, customers: customerList, vendors: vendorList };
export type RecordSection = keyof typeof recordLists;

interface BulkState {
  /** Whether the list shows its boxes. */
  active: boolean;
  selected: Set<number>;
}

/** A notice has room for some accounts that were left as they were. */
const namedAtMost = 5;

/** The elements that hold the rows with their boxes. */
const containerIds: Record<RecordSection, string> = {
  accounts: 'accountTreeContainer',
  customers: 'customersMultiSelectView',
  vendors: 'vendorsMultiSelectView',
};

export const multiSelectState: Record<RecordSection, BulkState> = {
  accounts: { active: false, selected: new Set() },
  customers: { active: false, selected: new Set() },
  vendors: { active: false, selected: new Set() },
};

publish({ multiSelectState });

/** The bar with what can be done to the selected records of a list; it shows while the mode is on. */
export function bulkBar(section: RecordSection): TemplateResult {
  return html`<div id="${section}BulkBar" class="bulk-bar" role="group" aria-label="Selected ${section}">
    <label class="checkbox"><input type="checkbox" id="${section}SelectAll" @change=${() => toggleBulkSelectAll(section)}>
      Select all</label>
    <span id="${section}BulkCount" role="status">0 selected</span>
    <button type="button" class="btn btn-small" @click=${() => setSelectionActive(section, true)}>Make active</button>
    <button type="button" class="btn btn-small" @click=${() => setSelectionActive(section, false)}>Make inactive</button>
    <button type="button" class="btn btn-small btn-quiet" @click=${() => clearMultiSelection(section)}>Clear</button>
  </div>`;
}

/** Enters or leaves the mode. Each time the selection starts empty. */
export function setMultiSelect(section: RecordSection, isActive: boolean): void {
  multiSelectState[section].active = isActive;
  document.getElementById(`${section}BulkBar`)?.classList.toggle('visible', isActive);
  clearMultiSelection(section);
}

export function toggleItemSelection(section: RecordSection, id: number): void {
  const { selected } = multiSelectState[section];
  if (!selected.delete(id)) selected.add(id);
  updateBulkCount(section);
}

/** Ticks or unticks every row of the list, as its box for all of them says. */
export function toggleBulkSelectAll(section: RecordSection): void {
  selectAll(section, selectAllBox(section)?.checked === true);
}

export function clearMultiSelection(section: RecordSection): void {
  selectAll(section, false);
}

export function selectAll(section: RecordSection, isSelected: boolean): void {
  for (const box of rowBoxes(section)) box.checked = isSelected;
  takeSelection(section);
}

/** Selects exactly the records whose rows are ticked on screen. */
export function takeSelection(section: RecordSection): void {
  const { selected } = multiSelectState[section];
  selected.clear();
  for (const box of rowBoxes(section)) if (box.checked) selected.add(rowId(box));
  updateBulkCount(section);
}

/** Says how many records are selected; the boxes that stand for all rows follow. */
export function updateBulkCount(section: RecordSection): void {
  const count = document.getElementById(`${section}BulkCount`);
  if (count) count.textContent = `${multiSelectState[section].selected.size} selected`;
  const rows = rowBoxes(section);
  const ticked = rows.filter((box) => box.checked).length;
  for (const box of allBoxes(section).filter((box) => !rowId(box))) {
    box.checked = ticked > 0 && ticked === rows.length;
    box.indeterminate = ticked > 0 && ticked < rows.length;
  }
}

/** Makes the selected records active or inactive, and says which ones the server left as they were. */
async function setSelectionActive(section: RecordSection, isActive: boolean): Promise<void> {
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
  if (warning) showNotice(`${warning}\n${listNames(blocked)}`, 'warning', message, 10_000);
  else showNotice(message, 'success');
  clearMultiSelection(section);
  await recordLists[section].reload();
}

function listNames(accounts: readonly { account_name: string }[]): string {
  const names = accounts.slice(0, namedAtMost).map((account) => account.account_name);
  const others = accounts.length - names.length;
  return `${names.join(', ')}${others > 0 ? ` and ${others} more` : ''}`;
}

/** The boxes of the rows, and those that stand for all of them: in the table's head and in the bar. */
function allBoxes(section: RecordSection): HTMLInputElement[] {
  const container = document.getElementById(containerIds[section]);
  const inTable = container?.querySelectorAll<HTMLInputElement>('input[type="checkbox"]') ?? [];
  const inBar = selectAllBox(section);
  return inBar ? [...inTable, inBar] : [...inTable];
}

function rowBoxes(section: RecordSection): HTMLInputElement[] {
  return allBoxes(section).filter(rowId);
}

function selectAllBox(section: RecordSection): HTMLInputElement | null {
  return document.getElementById(`${section}SelectAll`) as HTMLInputElement | null;
}

/** 0 for a box that stands for no record of its own. */
function rowId(box: HTMLElement): number {
  const row = box.closest<HTMLElement>('[data-account-id], [data-item-id]');
  const { accountId, itemId } = row?.dataset ?? {};
  return Number(accountId ?? itemId ?? 0);
}

// The accounts whose rows are ticked in the chart, and what can be done with all of them at once.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

/** A notice has room for some accounts that were left as they were. */
const namedAtMost = 5;

export const selectedAccounts = new Set<number>();

/** The bar with what can be done to the selected accounts; it shows while they can be ticked. */
export function selectionBar(): TemplateResult {
  return html`<div id="accountsBulkBar" class="bulk-bar" role="group" aria-label="Selected accounts">
    <label class="checkbox"><input type="checkbox" id="accountsSelectAll"
      @change=${({ target }: Event) => selectAll((target as HTMLInputElement).checked)}> Select all</label>
    <span id="accountsBulkCount" role="status">0 selected</span>
    <button type="button" class="btn btn-small" @click=${() => setSelectionActive(true)}>Make active</button>
    <button type="button" class="btn btn-small" @click=${() => setSelectionActive(false)}>Make inactive</button>
    <button type="button" class="btn btn-small btn-quiet" @click=${() => selectAll(false)}>Clear</button>
  </div>`;
}

/** Shows or hides the bar. Each time the selection starts empty. */
export function showSelectionBar(isShown: boolean): void {
  document.getElementById('accountsBulkBar')?.classList.toggle('visible', isShown);
  selectAll(false);
}

export function toggleSelected(id: number): void {
  if (!selectedAccounts.delete(id)) selectedAccounts.add(id);
  updateSelectionCount();
}

export function selectAll(isSelected: boolean): void {
  selectedAccounts.clear();
  for (const box of rowBoxes()) {
    box.checked = isSelected;
    if (isSelected) selectedAccounts.add(Number(box.dataset.accountId));
  }
  updateSelectionCount();
}

/** Says how many accounts are selected; the boxes that stand for all rows follow. */
export function updateSelectionCount(): void {
  const count = document.getElementById('accountsBulkCount');
  if (count) count.textContent = `${selectedAccounts.size} selected`;
  const rows = rowBoxes();
  const ticked = rows.filter((box) => box.checked).length;
  for (const box of document.querySelectorAll<HTMLInputElement>('#accountsSelectAll, #multiSelectAllAccounts')) {
    box.checked = ticked > 0 && ticked === rows.length;
    box.indeterminate = ticked > 0 && ticked < rows.length;
  }
}

/** Makes the selected accounts active or inactive, and says which ones the server left as they were. */
async function setSelectionActive(isActive: boolean): Promise<void> {
  const ids = [...selectedAccounts];
  if (ids.length === 0) {
    showNotice('Select at least one row first', 'warning');
    return;
  }
  const answer = await request('PATCH', '/api/accounts/bulk-status', { ids, isActive });
  const { message, warning, blocked_accounts: blocked } = answer;
  if (warning) showNotice(`${warning}\n${listNames(blocked)}`, 'warning', message, 10_000);
  else showNotice(message, 'success');
  selectAll(false);
  await accountList.reload();
}

function listNames(accounts: readonly { account_name: string }[]): string {
  const names = accounts.slice(0, namedAtMost).map((account) => account.account_name);
  const others = accounts.length - names.length;
  return `${names.join(', ')}${others > 0 ? ` and ${others} more` : ''}`;
}

function rowBoxes(): HTMLInputElement[] {
  return [...document.querySelectorAll<HTMLInputElement>('#accountTreeContainer .bulk-select-cb')];
}

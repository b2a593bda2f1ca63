// The chart of accounts: every account of the open company with its balance, and the way into its register.

import { addStyles, drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { untilIdle } from '../../../frame/browser/idle.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../journal/journal-changes.ts';
import { accountCategories } from './account-categories.ts';
import {
  selectAll,
  selectionBar,
  showSelectionBar,
  toggleSelected,
  updateSelectionCount,
} from './account-selection.ts';
import { detailedView, organizedView, quickListView } from './account-tree.ts';
import { moveAccountInOrder, multiSelectView } from './chart-multi-select.ts';
import styles from './chart-of-accounts.css' with { type: 'text' };
import { chartSections, firstRows } from './chart-sections.ts';

addStyles(styles);

const viewNames = {
  organized: 'Organized',
  detailed: 'Detailed',
  quicklist: 'Quick list',
  multiselect: 'Multi-select',
};
export type ChartView = keyof typeof viewNames;

const storageKey = 'coaViewPreference';
const searchDelayMs = 100;
const newForMs = 1_000;
const firstRowCount = 40;
const rowsAtOnce = 500;

let shownView: ChartView = storedView();
/** The view that stands in the chart. */
let drawnView: ChartView | null = null;
let drawnRowCount = 0;
/** The account that sub-accounts are added to. */
let selectedId: number | null = null;
let searchTimer: ReturnType<typeof setTimeout> | undefined;

mountView('accounts', {
  actions: html`<button type="button" class="btn writes" id="addSubAccountBtn" @click=${addSubAccount}>Add sub-account</button>
    <button type="button" class="btn btn-primary writes" @click=${addAccount}>${icon('add')}New account</button>`,
  filters: html`<label class="search-field">${icon('search')}<span class="visually-hidden">Search accounts</span>
      <input type="search" id="accountSearch" class="form-input" placeholder="Search accounts" @input=${searchSoon}
        @keydown=${goToFound}></label>
    <select id="coaCategoryFilter" class="form-select hidden" aria-label="Category" @change=${drawChart}>
      <option value="all">All categories</option>
      ${accountCategories.map(({ key, name }) => html`<option value=${key}>${name}</option>`)}
    </select>
    <div class="segments coa-view-toggle" role="group" aria-label="View">${Object.keys(viewNames).map((view) =>
      viewButton(view as ChartView),
    )}</div>
    <button type="button" class="btn btn-quiet" id="toggleInactiveBtn" @click=${toggleInactiveAccounts}>Show Inactive</button>`,
  body: html`${selectionBar()}
    <div id="accountTreeContainer" @click=${handleClick} @change=${handleTick} @keydown=${moveBetweenRows}
      @focusin=${selectFocused}></div>`,
});

registerView('accounts', { onShow: readChart });
accountList.onChange(whileShown('accounts', () => drawChart()));
onJournalChanged(whileShown('accounts', () => accountList.load()));
onCompanyChanged(() => {
  searchField().value = '';
});
markView();

/** Shows the chart in another way. The choice is remembered, except for the one that only serves a moment's work. */
export function switchCoaView(view: ChartView): void {
  shownView = view;
  if (view !== 'multiselect') writeStored(storageKey, view);
  markView();
  drawChart();
  showSelectionBar(view === 'multiselect');
}

export async function toggleInactiveAccounts(): Promise<void> {
  accountList.showsInactive = !accountList.showsInactive;
  const button = document.getElementById('toggleInactiveBtn')!;
  button.textContent = accountList.showsInactive ? 'Hide Inactive' : 'Show Inactive';
  button.setAttribute('aria-pressed', String(accountList.showsInactive));
  await accountList.reload();
}

/** Marks an account as the one that sub-accounts are added to. */
export function selectAccountItem(element: HTMLElement): void {
  selectedId = Number(element.dataset.accountId);
  markSelected();
}

/** Opens the form for a new account below the selected one. */
export async function addSubAccount(): Promise<void> {
  const parent = accountList.current().find(({ id }) => id === selectedId);
  if (!parent) {
    showNotice('Please select a parent account first', 'warning', 'Parent Account Required');
    return;
  }
  const { openNewAccountModal } = await import('./account-form.ts');
  await openNewAccountModal({ parent });
}

async function readChart(): Promise<void> {
  // The answer that was asked for together with this screen is new enough.
  const isNew = Date.now() - accountList.lastLoaded < newForMs;
  const accounts = accountList.load(!isNew);
  // What was read before is good to work with until the newest balances are there.
  drawChart();
  try {
    await accounts;
  } finally {
    if (accountList.lastLoaded === 0) drawChart();
  }
  // Most people go on to a register. One that can't be loaded now is asked for again by their click.
  import('../register/register.ts').catch(() => {});
}

async function addAccount(): Promise<void> {
  const { openNewAccountModal } = await import('./account-form.ts');
  await openNewAccountModal();
}

function viewButton(view: ChartView): TemplateResult {
  const styles = view === 'multiselect' ? 'view-btn writes' : 'view-btn';
  return html`<button type="button" class=${styles} data-view=${view} @click=${() => switchCoaView(view)}>
    ${viewNames[view]}</button>`;
}

/** A long chart that comes on screen begins with the rows that can be seen there; the others follow. */
function drawChart(): void {
  const accountCount = accountList.current().length;
  const beginsOnly = drawnView !== shownView && shownView !== 'multiselect' && accountCount > firstRowCount;
  drawRows(beginsOnly ? firstRowCount : accountCount);
}

function drawRows(count: number): void {
  const accountCount = accountList.current().length;
  drawInPlace(chart(), chartTemplate(count));
  markSelected();
  // Other rows may stand there than when all of them were ticked.
  if (shownView === 'multiselect') updateSelectionCount();
  drawnView = accountCount > 0 ? shownView : null;
  drawnRowCount = count;
  if (count >= accountCount) return;
  // Clicks and keys come first, and what is drawn already comes on screen before them.
  const drawMore = () => drawnRowCount === count && drawRows(count + rowsAtOnce);
  requestAnimationFrame(() => untilIdle(100).then(drawMore));
}

/** Rows change their accounts when the chart is drawn again. */
function markSelected(): void {
  for (const row of chart().querySelectorAll('.selected')) row.classList.remove('selected');
  chart().querySelector(`.account-item[data-account-id="${selectedId}"]`)?.classList.add('selected');
}

function chartTemplate(rowCount: number): TemplateResult {
  const accounts = accountList.current();
  if (accounts.length === 0) return emptyChart();
  const sections = firstRows(chartSections(accounts, searchField().value), rowCount);
  if (sections.length === 0) return html`<div class="empty-state">No account matches "${searchField().value}".</div>`;
  if (shownView === 'multiselect') return multiSelectView(sections);
  if (shownView === 'quicklist') return quickListView(sections, categoryFilter().value);
  return shownView === 'detailed' ? detailedView(sections) : organizedView(sections);
}

function emptyChart(): TemplateResult {
  if (accountList.lastLoaded > 0)
    return html`<div class="empty-state">${icon('accounts', 'icon-large')}<strong>No accounts yet</strong>
      <p>Accounts are what entries are posted to: a bank account, sales, rent.</p>
      <button type="button" class="btn btn-primary writes" @click=${addAccount}>${icon('add')}New account</button></div>`;
  if (accountList.loading) return html``;
  return html`<div class="empty-state"><strong>The accounts could not be read</strong>
    <button type="button" class="btn" @click=${readChart}>Try again</button></div>`;
}

function markView(): void {
  for (const button of document.querySelectorAll<HTMLElement>('.coa-view-toggle .view-btn')) {
    const isShown = button.dataset.view === shownView;
    button.classList.toggle('active', isShown);
    button.setAttribute('aria-pressed', String(isShown));
  }
  categoryFilter().classList.toggle('hidden', shownView !== 'quicklist');
  if (shownView !== 'quicklist') categoryFilter().value = 'all';
  if (shownView !== 'detailed') selectedId = null;
  document.getElementById('addSubAccountBtn')!.classList.toggle('hidden', shownView !== 'detailed');
}

function handleClick({ target }: Event): void {
  const pressed = target as HTMLElement;
  const row = pressed.closest<HTMLElement>('tr[data-account-id]');
  if (!row) return;
  const id = Number(row.dataset.accountId);
  const action = pressed.closest<HTMLElement>('[data-action]')?.dataset.action;
  if (action === 'edit') void editAccount(id);
  else if (action === 'up' || action === 'down') void moveByButton(id, action);
  else if (action === 'register') openRegister(row);
  else if (pressed.closest('button, input, select, .account-actions')) return;
  else if (shownView === 'multiselect') row.querySelector<HTMLInputElement>('.bulk-select-cb')!.click();
  else if (row.matches('.account-item')) selectAccountItem(row);
  else openRegister(row);
}

function handleTick({ target }: Event): void {
  const box = target as HTMLInputElement;
  if (box.id === 'multiSelectAllAccounts') selectAll(box.checked);
  else if (box.matches('.bulk-select-cb')) toggleSelected(Number(box.dataset.accountId));
}

async function openRegister({ dataset }: HTMLElement): Promise<void> {
  const { openAccountRegister } = await import('../register/register.ts');
  await openAccountRegister(Number(dataset.accountId), dataset.accountName!);
}

async function editAccount(id: number): Promise<void> {
  const forms = await import('./account-edit.ts');
  await forms.editAccount(id);
}

async function moveByButton(id: number, action: 'up' | 'down'): Promise<void> {
  const isSaved = moveAccountInOrder(id, action === 'up' ? -1 : 1);
  // The next press moves the same account on.
  chart().querySelector<HTMLElement>(`tr[data-account-id="${id}"] [data-action="${action}"]`)?.focus();
  await isSaved;
}

function searchSoon(): void {
  clearTimeout(searchTimer);
  searchTimer = setTimeout(drawChart, searchDelayMs);
}

/** From the search the keys lead on to what it has found. */
function goToFound(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== 'ArrowDown') return;
  event.preventDefault();
  clearTimeout(searchTimer);
  drawChart();
  chart().querySelector<HTMLElement>('[data-action="register"]')?.focus();
}

/** The arrow keys go to the same button of the next account. */
function moveBetweenRows(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const action = (event.target as HTMLElement).dataset.action;
  if (!step || !action) return;
  event.preventDefault();
  const buttons = [...chart().querySelectorAll<HTMLElement>(`[data-action="${action}"]`)];
  buttons[buttons.indexOf(event.target as HTMLElement) + step]?.focus();
}

/** Keys select an account by going to one of its buttons. */
function selectFocused({ target }: Event): void {
  const item = (target as Element).closest<HTMLElement>('.account-item');
  if (item) selectAccountItem(item);
}

/** The view that was chosen last. */
export function storedView(): ChartView {
  const stored = readStored(storageKey);
  return stored === 'detailed' || stored === 'quicklist' ? stored : 'organized';
}

function chart(): HTMLElement {
  return document.getElementById('accountTreeContainer')!;
}

function searchField(): HTMLInputElement {
  return document.getElementById('accountSearch') as HTMLInputElement;
}

function categoryFilter(): HTMLSelectElement {
  return document.getElementById('coaCategoryFilter') as HTMLSelectElement;
}

// All transactions of the open company, newest first: finding them, and everything that is done with them.
import { addStyles, drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { type Pagination, pageControls } from '../../../frame/browser/pagination.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { selectTableRow, watchRowKeys, workOnce } from '../../../frame/browser/table-rows.ts';
import { currentView, mountView, registerView } from '../../../frame/browser/view.ts';
import { advanceMark } from '../../../reconciliation/browser/reconciliation-marks.ts';
import { multiSelectState, selectAll, takeSelection } from '../bulk-selection.ts';
import { onJournalChanged } from '../journal/journal-changes.ts';
import { executeBulkOperation } from './transaction-bulk.ts';
import { deleteTransaction, editTransaction, openAdvancedTransactionEditor } from './transaction-editing.ts';
import { exportTransactions } from './transaction-export.ts';
import {
  areAmountsReadable,
  emptyFilters,
  filterFields,
  populateEntityFilters,
  readFilters,
  type TransactionFilters,
  wireFilterFields,
} from './transaction-filters.ts';
import { drawTransactions, type ListedTransaction, tableHead } from './transaction-table.ts';
import styles from './transactions-hub.css' with { type: 'text' };

addStyles(styles);

const pageSize = 100;
const filterDelayMs = 100;

/** What the list shows. */
const shown = { filters: {} as TransactionFilters, page: 1 };
/** Rises with each request: of overlapping ones only the newest answer is drawn. */
let latestRequest = 0;
let filterTimer: ReturnType<typeof setTimeout> | undefined;

mountView('transactions', {
  actions: html`
    <button type="button" class="btn btn-quiet writes" @click=${() => newQuickEntry('cash-sale')}>Cash sale</button>
    <button type="button" class="btn btn-quiet writes" @click=${() => newQuickEntry('expense')}>Expense</button>
    <button type="button" class="btn writes" @click=${openImport}>Import CSV</button>
    <button type="button" class="btn" @click=${exportTransactions}>Export CSV</button>
    <button type="button" class="btn btn-primary writes" @click=${newTransaction}>New Transaction</button>`,
  body: html`
    <div id="transactionFilters" class="toolbar" role="search" @input=${filterSoon} @change=${filterSoon}>
      ${filterFields}
      <button type="button" class="btn btn-quiet" @click=${clearTransactionFilters}>Clear</button>
    </div>
    <div class="table-wrap fills-view" id="transactionsScroll">
      <table class="table" id="transactionsTable">
        <thead @change=${() => toggleAllTransactions()}>${tableHead()}</thead>
        <tbody id="transactionsTableBody" @click=${handleClick} @dblclick=${openByDoubleClick}
          @change=${updateSelectedTransactions}></tbody>
      </table>
    </div>
    <div class="toolbar">
      <div id="transactionsBulkBar" class="toolbar" role="group" aria-label="Selected transactions">
        <span role="status"><span id="transactionsBulkCount"></span> on this page</span>
        ${bulkButton('Mark reviewed', 'Mark as Reviewed', 'writes')}
        ${bulkButton('Duplicate', 'Duplicate Selected', 'writes')}${bulkButton('Export', 'Export Selected')}
        ${bulkButton('Delete', 'Delete Selected', 'writes')}
      </div>
      <span class="spacer"></span>
      <nav id="transactionsPages" class="toolbar" aria-label="Pages"></nav>
    </div>`,
});
wireFilterFields();
const body = document.getElementById('transactionsTableBody')!;
watchRowKeys(body, '.transaction-row', {
  Enter: '[data-action="edit"]',
  Delete: '[data-action="delete"]',
  ' ': '.transaction-checkbox',
});
publishValue('selectedTransactions', () => [...multiSelectState.transactions.selected]);

registerView('transactions', {
  async onShow() {
    void populateEntityFilters();
    await showPage(shown.page);
  },
});
onJournalChanged(() => {
  if (currentView() === 'transactions') void showPage(shown.page);
});
onCompanyChanged(() => {
  emptyFilters();
  Object.assign(shown, { filters: {}, page: 1 });
});

/** Lists the transactions that match, all of them without filters. It never fails: the user is told by a notice. */
export async function loadTransactions(filters: TransactionFilters = {}): Promise<[] | undefined> {
  if (state.companyId === null) return [];
  shown.filters = filters;
  try {
    await showPage(1);
  } catch (error) {
    showFailure(error);
  }
  return undefined;
}

/** Draws an answer of the list's route: a page of it, or the bare transactions. */
export function displayTransactions(answer: unknown): void {
  const transactions = Array.isArray(answer) ? answer : (answer as { transactions?: unknown } | null)?.transactions;
  const isList = Array.isArray(transactions);
  drawTransactions(
    isList ? (transactions as ListedTransaction[]) : [],
    isList ? emptyList() : html`Error loading transactions. Please try again.`,
  );
}

/** Lists what matches the fields above the list. */
export async function applyTransactionFilters(): Promise<void> {
  clearTimeout(filterTimer);
  await loadTransactions(readFilters());
}

export async function clearTransactionFilters(): Promise<void> {
  clearTimeout(filterTimer);
  emptyFilters();
  await loadTransactions();
}

/** Ticks or unticks all transactions of the page. */
export function toggleAllTransactions(
  box = document.getElementById('selectAllTransactions') as HTMLInputElement | null,
): void {
  if (box) selectAll('transactions', box.checked);
}

export function updateSelectedTransactions(): void {
  takeSelection('transactions');
}

/** Goes on to the next status of the transaction's bank lines: not reconciled, pending, reconciled, and around. */
export async function toggleReconciliationStatus(transactionId: number, currentStatus: number): Promise<void> {
  const updated = await advanceMark(`/api/transactions/${transactionId}/reconciliation-status`, currentStatus);
  if (updated === 0) showNotice('This transaction has no line on an account with statements', 'info');
  if (updated) await showPage(shown.page);
}

async function showPage(page: number): Promise<void> {
  latestRequest += 1;
  const ownRequest = latestRequest;
  const query = new URLSearchParams({ ...shown.filters, page: String(page), limit: String(pageSize) });
  const answer = await request<{ pagination: Pagination }>('GET', `/api/transactions?${query}`);
  if (ownRequest !== latestRequest) return;
  const { totalPages } = answer.pagination;
  // The last page went with its last transaction.
  if (page > Math.max(totalPages, 1)) return showPage(totalPages || 1);
  if (page !== shown.page) document.getElementById('transactionsScroll')!.scrollTop = 0;
  shown.page = page;
  displayTransactions(answer);
  drawInPlace(document.getElementById('transactionsPages')!, pageControls(answer.pagination, showPage));
}

/** Waits for the next key, and does nothing where a field only ends up as it was. */
function filterSoon(): void {
  clearTimeout(filterTimer);
  filterTimer = setTimeout(() => {
    const filters = readFilters();
    const isShown = Object.entries(filters).every(([name, value]) => value === (shown.filters[name as 'search'] ?? ''));
    if (!isShown && areAmountsReadable()) void loadTransactions(filters);
  }, filterDelayMs);
}

function emptyList(): TemplateResult {
  return Object.values(shown.filters).some(Boolean)
    ? html`No transactions found. <button type="button" class="btn" @click=${clearTransactionFilters}>Clear the filters</button>`
    : html`No transactions found. Click "New Transaction" to get started!`;
}

const actions: Record<string, (id: number, row: HTMLElement) => unknown> = {
  edit: editTransaction,
  advanced: openAdvancedTransactionEditor,
  delete: deleteTransaction,
  void: async (id) => (await import('../journal/void-entry.ts')).selectTransactionToVoid(id),
  mark: (id, row) => toggleReconciliationStatus(id, Number(row.dataset.status)),
};

function handleClick({ target }: Event): void {
  const pressed = target as Element;
  const row = pressed.closest<HTMLTableRowElement>('.transaction-row');
  if (!row) return;
  const action = pressed.closest<HTMLElement>('[data-action]')?.dataset.action;
  if (action) void workOnce(row, () => actions[action]!(Number(row.dataset.transactionId), row));
  else if (!pressed.closest('button, input, .cell-type')) selectTableRow(row);
}

function openByDoubleClick({ target }: Event): void {
  const row = (target as Element).closest('.transaction-row');
  if (!(target as Element).closest('button, input')) row?.querySelector<HTMLElement>('[data-action="edit"]')?.click();
}

function bulkButton(label: string, operation: string, marker = ''): TemplateResult {
  const run = ({ currentTarget }: Event) =>
    workOnce((currentTarget as HTMLElement).parentElement!, () => executeBulkOperation(operation));
  return html`<button type="button" class="btn btn-small ${marker}" @click=${run}>${label}</button>`;
}

async function newTransaction(): Promise<void> {
  const { openEnhancedTransactionModal } = await import('../journal/transaction-form.ts');
  await openEnhancedTransactionModal();
}

async function newQuickEntry(kind: string): Promise<void> {
  const { createQuickEntry } = await import('./quick-entry.ts');
  await createQuickEntry(kind);
}

async function openImport(): Promise<void> {
  const { importTransactions } = await import('./transaction-import.ts');
  await importTransactions();
}

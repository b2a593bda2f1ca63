// Reads the lines of the open register and puts them on screen, page by page.
import { notePlace } from '../../../frame/browser/address.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { askFor, latest } from '../../../frame/browser/latest.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowsInWindow, showLater } from '../../../frame/browser/records/later-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import type { StoredEntry } from '../journal/journal-lines.ts';
import { type RegisterFilters, register } from './register-state.ts';
import { drawRegister, registerBody } from './register-table.ts';

interface RegisterAnswer {
  transactions: RegisterLine[];
  opening_balance: number;
  pagination: Pagination;
}

interface Pagination {
  page: number;
  totalPages: number;
  totalCount: number;
}

/** Rises with each request: several screens may ask for a reload at once, and only the newest answer is drawn. */
/**
 * Shows one page of the open register's lines. A reload that keeps the scroll position keeps the filters too, unless it
 * names others.
 */
export async function loadRegisterTransactions(
  accountId: number | string,
  filters: RegisterFilters = {},
  keepsScroll = false,
): Promise<void> {
  if (Number(accountId) !== register.account?.id) return;
  if (!keepsScroll || Object.keys(filters).length > 0) register.filters = filters;
  const isSought = register.soughtEntryId !== null;
  const answer = await latest(registerBody(), requestLines(register.page));
  if (!answer) return;
  const { page, totalPages } = answer.pagination;
  if (isSought) Object.assign(register, { page, soughtEntryId: null });
  if (page > Math.max(totalPages, 1)) {
    // The page went with its last line.
    register.page = Math.max(totalPages, 1);
    return loadRegisterTransactions(accountId, register.filters, keepsScroll);
  }
  register.totalPages = totalPages;
  noteRegister();
  updateRegisterPagination(answer.pagination);
  const savedRows = [...registerBody().querySelectorAll<HTMLElement>('.saved')];
  displayRegisterTransactions(answer.transactions, answer.opening_balance, keepsScroll);
  showSavedEntries(savedRows.map((row) => row.dataset.savedId!));
}

/** What is still on its way belongs to a register that is being left. */
export function dropAnswers(): void {
  askFor(registerBody());
}

/** Names the account and what is shown of it in the page's address. */
export function noteRegister(): void {
  const { account, filters, directOnly, page } = register;
  if (!account) return;
  notePlace('register', {
    id: String(account.id),
    ...filters,
    directOnly: directOnly ? 'true' : '',
    page: page > 1 ? String(page) : '',
  });
}

/** Saved entries stand where their dates belong. One that the user doesn't see would seem to be lost. */
function showSavedEntries(transactionIds: readonly string[]): void {
  const lines = transactionIds.map((id) => registerBody().querySelector(`.register-line[data-transaction-id="${id}"]`));
  if (lines.includes(null)) showNotice('Saved. The entry is on another page, or hidden by the filters.', 'info');
  for (const line of lines) line?.animate({ background: ['var(--accent-soft)', 'transparent'] }, 2_000);
  lines.at(-1)?.scrollIntoView({ block: 'nearest' });
}

/** A page of the lines that the register's filters leave; page 1 holds the newest. */
export function requestLines(page: number, limit = 100): Promise<RegisterAnswer> {
  const { dateFrom = '', dateTo = '', search = '', hideReconciled = '' } = register.filters;
  const query = new URLSearchParams({
    accountId: String(register.account!.id),
    dateFrom,
    dateTo,
    search,
    hideReconciled,
    directOnly: String(register.directOnly),
    page: String(page),
    limit: String(limit),
  });
  if (register.soughtEntryId) query.set('transactionId', String(register.soughtEntryId));
  return request('GET', `/api/register-transactions?${query}`);
}

/** Reads the page on screen again. */
export async function reloadRegister(): Promise<void> {
  if (register.account) await loadRegisterTransactions(register.account.id, register.filters, true);
}

/** Draws a page of lines, oldest first, and goes to its newest one or stays where the register stood. */
export function displayRegisterTransactions(
  lines: readonly RegisterLine[],
  openingBalance = 0,
  keepsScroll = false,
): void {
  const isOpening = register.lines.length === 0;
  Object.assign(register, { lines, openingBalance });
  const { scrollTop, scrollHeight, clientHeight } = scrollContainer();
  const stoodAtEnd = scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - 2;
  drawRegister();
  if (keepsScroll && !stoodAtEnd) scrollContainer().scrollTop = scrollTop;
  else {
    if (isOpening) showNewestFirst();
    scrollToNewest();
  }
}

/** Older lines appear above those in sight, or below them, without moving them. */
function showNewestFirst(): void {
  const rows = [...registerBody().rows];
  const isUpwards = register.sortOrder === 'oldest';
  const older = isUpwards ? rows.slice(0, -rowsInWindow()) : rows.slice(rowsInWindow());
  showLater(older, (show) => {
    const container = scrollContainer();
    const toEnd = container.scrollHeight - container.scrollTop;
    show();
    if (isUpwards) container.scrollTop = container.scrollHeight - toEnd;
  });
}

export function scrollToNewest(): void {
  const container = scrollContainer();
  container.scrollTop = register.sortOrder === 'oldest' ? container.scrollHeight : 0;
}

/** The account on the other side of an entry, the one with the largest amount when there are several. */
export async function getOffsetAccountName(transactionId: number, currentAccountId: number): Promise<string | null> {
  try {
    const { entries } = await request<StoredEntry>('GET', `/api/transactions/${transactionId}`);
    return entries.find((line) => line.account_id !== currentAccountId)?.account_name ?? null;
  } catch (error) {
    console.error('Offset account:', error);
    return null;
  }
}

export function updateRegisterPagination(pagination: Pagination | null): void {
  const { page = 1, totalPages = 1, totalCount = 0 } = pagination ?? {};
  document.getElementById('registerPagination')!.classList.toggle('hidden', totalPages <= 1);
  document.getElementById('registerPageInfo')!.textContent = `Page ${page} of ${totalPages}`;
  document.getElementById('registerTotalInfo')!.textContent = `${formatNumber(totalCount, 0)} entries`;
  for (const id of ['regPageFirst', 'regPagePrev']) pageButton(id).disabled = page <= 1;
  for (const id of ['regPageNext', 'regPageLast']) pageButton(id).disabled = page >= totalPages;
}

export type PageDirection = 'first' | 'prev' | 'next' | 'last';

/** Page 1 holds the newest lines. */
export async function registerPageNav(direction: PageDirection): Promise<void> {
  const { page, totalPages, account, filters } = register;
  const pages = { first: 1, prev: Math.max(page - 1, 1), next: Math.min(page + 1, totalPages), last: totalPages };
  register.page = pages[direction];
  if (account) await loadRegisterTransactions(account.id, filters);
}

function scrollContainer(): HTMLElement {
  return document.getElementById('registerScroll')!;
}

function pageButton(id: string): HTMLButtonElement {
  return document.getElementById(id) as HTMLButtonElement;
}

// The list of bank lines: reading them, drawing the page of them that is on show, and the row that the keys act on.
import { drawInPlace, html, nothing, repeat, type TemplateResult } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { icon } from '../../frame/browser/icons.ts';
import { accountLabel } from '../../frame/browser/inputs/account-order.ts';
import { latest } from '../../frame/browser/latest.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { pageControls } from '../../frame/browser/records/pagination.ts';
import { request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import type { BankLineInReview, BankLineList, ReviewCounts } from '../common/bank-review.ts';
import {
  findLine,
  isPending,
  isReady,
  linesOfAccount,
  matchingState,
  pageCount,
  review,
  type ShownStage,
  shownLines,
  titleOf,
} from './review-state.ts';
import { populateMatchingDropdowns } from './row-pickers.ts';
import { chip } from './stage-badges.ts';

const part = (id: string) => document.getElementById(id)!;

const drawnListeners = new Set<() => void>();

/** What follows the active line or the ticks is drawn after the rows. */
export function onRowsDrawn(listener: () => void): void {
  drawnListeners.add(listener);
}

/** For each load under way, the lines that have changed since it was sent: its answer knows them as they were. */
const changedDuring = new Set<Set<number>>();

/** Shows a stage: its first page at once, since thousands of lines take their time. `whole` resolves with the rest. */
export async function showStage(stage: ShownStage): Promise<{ whole: Promise<void> }> {
  const { sortField, sortOrder, accountFilter, pageSize } = matchingState;
  const isLatestFirst = sortField === 'date' && sortOrder === 'desc' && accountFilter.has('all');
  await readStage(stage, isLatestFirst ? pageSize : undefined);
  return { whole: review.isPartial ? loadPendingTransactions(stage) : Promise.resolve() };
}

/** Reads the lines of a stage, or of the one on show, and draws them. */
export const loadPendingTransactions = (stage: ShownStage = matchingState.currentStage ?? 'all'): Promise<void> =>
  readStage(stage);

async function readStage(stage: ShownStage, limit?: number): Promise<void> {
  const changed = new Set<number>();
  changedDuring.add(changed);
  matchingState.currentStage = stage;
  try {
    const path = `/api/transaction-matching/pending?stage=${stage}${limit ? `&limit=${limit}` : ''}`;
    const answer = await latest(matchingState, request<BankLineList>('GET', path));
    if (!answer) return;
    matchingState.transactions = answer.transactions.flatMap((line) =>
      changed.has(line.id) ? (findLine(line.id) ?? []) : line,
    );
    if (changed.size === 0) review.counts = answer.counts;
    review.isPartial = answer.transactions.length === limit;
  } finally {
    changedDuring.delete(changed);
  }
  const loaded = new Set(matchingState.transactions.map((line) => line.id));
  matchingState.selectedIds = matchingState.selectedIds.intersection(loaded);
  if (review.activeId === null || !loaded.has(review.activeId)) review.activeId = shownLines()[0]?.id ?? null;
  redrawLines();
}

/** Changes a loaded line as the server has. */
export function changeLine(line: BankLineInReview, changes: Partial<BankLineInReview>): void {
  Object.assign(line, changes);
  for (const changed of changedDuring) changed.add(line.id);
}

/** Takes a line out of the list that has left its stage; where it went is counted. */
export function removeLine(id: number, to: keyof ReviewCounts): void {
  const line = findLine(id);
  if (!line) return;
  for (const changed of changedDuring) changed.add(id);
  // Whoever was at the line goes on with the next one.
  if (review.activeId === id) review.activeId = neighbourOf(id);
  matchingState.transactions = matchingState.transactions.filter((other) => other !== line);
  matchingState.selectedIds.delete(id);
  const { counts } = review;
  if (counts) {
    const from: keyof ReviewCounts =
      line.status === 'imported' ? 'accepted' : line.status === 'ignored' ? 'ignored' : line.match_stage;
    const left: (keyof ReviewCounts)[] = isPending(line) ? [from, 'all'] : [from];
    for (const view of left) counts[view] = Math.max(counts[view] - 1, 0);
    counts[to] += 1;
  }
  redrawLines();
}

/** Draws lines that somebody else has put together; the others go. */
export function renderMatchingTransactions(lines: BankLineInReview[]): void {
  matchingState.transactions = lines;
  redrawLines();
}

export function redrawLines(): void {
  matchingState.currentPage = Math.min(matchingState.currentPage, pageCount());
  const lines = shownLines();
  if (!lines.some(({ id }) => id === review.activeId)) review.activeId = null;
  const isEmpty = matchingState.transactions.length === 0;
  part('matchingTransactionList').classList.toggle('hidden', isEmpty);
  part('matchingEmpty').classList.toggle('hidden', !isEmpty);
  if (isEmpty) drawInPlace(part('matchingEmpty'), emptyTemplate());
  drawInPlace(part('matchingRows'), html`${repeat(lines, ({ id }) => id, rowTemplate)}`);
  void populateMatchingDropdowns();
  const { currentPage: page, pageSize, currentStage } = matchingState;
  const totalCount = (review.isPartial && review.counts?.[currentStage ?? 'all']) || linesOfAccount().length;
  const pages = { page, pageSize, totalCount, totalPages: Math.max(Math.ceil(totalCount / pageSize), 1) };
  drawInPlace(part('matchingPager'), pageControls(pages, showPage));
  for (const listener of drawnListeners) listener();
}

export function showPage(page: number): void {
  matchingState.currentPage = Math.min(Math.max(page, 1), pageCount());
  redrawLines();
  part('matchingTransactionList').scrollTop = 0;
}

export function matchingPageNav(direction: 'first' | 'prev' | 'next' | 'last'): void {
  const { currentPage } = matchingState;
  showPage({ first: 1, prev: currentPage - 1, next: currentPage + 1, last: pageCount() }[direction]);
}

export const rowOf = (id: number): HTMLElement | null =>
  part('matchingRows').querySelector<HTMLElement>(`[data-id="${id}"]`);

/** Has the keys act on this line, and gives its row the focus unless somebody is at one of its fields. */
export function activateLine(id: number | null, takesFocus = true): void {
  if (review.activeId !== id) {
    review.activeId = id;
    redrawLines();
  }
  if (id !== null && takesFocus) rowOf(id)?.focus();
}

/** The line below, else the one above: where somebody goes on once this one is done. */
export function neighbourOf(id: number): number | null {
  const ids = shownLines().map((line) => line.id);
  const place = ids.indexOf(id);
  return ids[place + 1] ?? ids[place - 1] ?? null;
}

function rowTemplate(line: BankLineInReview): TemplateResult {
  const { id } = line;
  const isActive = id === review.activeId;
  const stop = isActive ? 0 : -1;
  const title = titleOf(line);
  const button = (act: string, sign: Parameters<typeof icon>[0], label: string, look = '') =>
    html`<button type="button" class="row-button ${look}" data-act=${act} tabindex=${stop} title=${label}
      aria-label="${label}: ${title}">${icon(sign)}</button>`;
  return html`<tr class="matching-tx-row bm-row ${isActive ? 'cursor' : ''} ${isReady(line) ? 'ready' : ''}" data-id=${id}
      tabindex=${isActive || review.activeId === null ? 0 : -1}>
    <td class="col-tick"><input type="checkbox" class="matching-checkbox" value=${id} tabindex=${stop}
      .checked=${matchingState.selectedIds.has(id)} aria-label="Select ${title}"></td>
    <td class="col-date date">${formatDateDisplay(line.source_date)}</td>
    <td class="clip line-title" title=${title === line.source_description ? title : `${title}\n${line.source_description}`}>${title}</td>
    <td class="clip line-bank spare" title=${bankName(line)}>${bankName(line)}</td>
    <td class="line-field"><select class="matching-account-select" data-tx-id=${id} aria-label="Account of ${title}"></select></td>
    <td class="line-field"><select class="matching-entity-select" data-tx-id=${id} aria-label="Payee of ${title}"></select></td>
    <td class="col-status">${chip(line)}</td>
    ${amountCell(line.source_amount, 'leads')}
    <td class="row-actions">${
      isPending(line)
        ? [button('accept', 'done', 'Accept', 'writes'), button('menu', 'more', 'More', 'writes')]
        : button('undo', 'undo', 'Undo', 'writes')
    }</td></tr>`;
}

let accounts = new Map<number, Account>();
let listedAccounts: readonly Account[] = [];

/** With its number only where two banks both have a "Checking". */
export function bankName(line: BankLineInReview): string {
  if (listedAccounts !== accountList.current()) {
    listedAccounts = accountList.current();
    accounts = new Map(listedAccounts.map((account) => [account.id, account]));
  }
  const account = accounts.get(line.resolved_bank_account_id ?? line.bank_account_id ?? 0);
  if (account)
    return listedAccounts.some((other) => isNamesake(other, account)) ? accountLabel(account) : account.account_name;
  return line.bank_account_name ?? line.source_bank_account_name ?? '';
}

const isNamesake = (one: Account, other: Account): boolean =>
  one.id !== other.id && one.account_name === other.account_name;

function emptyTemplate(): TemplateResult {
  const { currentStage } = matchingState;
  const isDone = currentStage === 'all';
  const bring = () => showContent('bankimport');
  return html`${icon(isDone ? 'complete' : 'bank', 'icon-large')}
    <strong>${isDone ? 'No bank lines are waiting' : 'Nothing here'}</strong>
    ${
      isDone
        ? html`<p>What your bank accounts report waits here until you accept it into your books.</p>
          <button type="button" class="btn writes" @click=${bring}>${icon('upload')}Import a statement</button>`
        : nothing
    }`;
}

// The bank lines in review and how they are shown: stage, account, order, page, ticks, and the line that the keys act on.
// Sorting, filtering and paging work on what is loaded and ask nobody.
import { toCents } from '../../frame/common/money.ts';
import type { BankLineInReview, ReviewCounts, ReviewView } from '../common/bank-review.ts';

export type ShownStage = ReviewView | 'all';
export type SortField = 'date' | 'amount' | 'description' | 'account' | 'confidence';

export const matchingState = {
  /** All lines of the stage, whatever page and account are shown. */
  transactions: [] as BankLineInReview[],
  /** Null until the screen was opened. */
  currentStage: null as ShownStage | null,
  selectedIds: new Set<number>(),
  currentPage: 1,
  pageSize: 50,
  /** 'all', or the one account whose lines are shown. */
  accountFilter: new Set(['all']),
  sortField: 'date' as SortField,
  sortOrder: 'desc' as 'asc' | 'desc',
};

export const review = {
  /** The line that the keys act on. */
  activeId: null as number | null,
  /** The line that was assigned last: the same is offered for its merchant's other lines. */
  offeredId: null as number | null,
  counts: null as ReviewCounts | null,
  /** The other pages are still on their way. */
  isPartial: false,
};

export const findLine = (id: number | string): BankLineInReview | undefined =>
  matchingState.transactions.find((line) => line.id === Number(id));

export const isPending = (line: BankLineInReview): boolean => line.status === 'pending';

/** It can be accepted as it stands. */
export function isReady(line: BankLineInReview): boolean {
  const isPlaced = line.assigned_account_id !== null || line.link_type !== null || line.assigned_split_allocations;
  return isPending(line) && Boolean(isPlaced || line.match_stage === 'matches_existing');
}

/** As the payee selects name it: 'vendor:7'. */
export function payeeOf(line: BankLineInReview): string {
  if (line.assigned_vendor_id) return `vendor:${line.assigned_vendor_id}`;
  return line.assigned_customer_id ? `customer:${line.assigned_customer_id}` : '';
}

/** What people call the line. */
export const titleOf = (line: BankLineInReview): string => line.cleaned_description ?? line.source_description;

export const bankAccountKey = (line: BankLineInReview): string =>
  String(line.resolved_bank_account_id ?? line.bank_account_id ?? 'unknown');

export function linesOfAccount(): BankLineInReview[] {
  const { transactions, accountFilter } = matchingState;
  if (accountFilter.size === 0 || accountFilter.has('all')) return transactions;
  return transactions.filter((line) => accountFilter.has(bankAccountKey(line)));
}

export const pageCount = (): number => Math.max(Math.ceil(linesOfAccount().length / matchingState.pageSize), 1);

/** The lines of the page on show, in their order. */
export function shownLines(): BankLineInReview[] {
  const { currentPage, pageSize } = matchingState;
  return sortedLines().slice((currentPage - 1) * pageSize, currentPage * pageSize);
}

/** They are asked for several times at each key; thousands of lines are sorted once. */
let sorted: { by: readonly unknown[]; lines: BankLineInReview[] } = { by: [], lines: [] };

function sortedLines(): BankLineInReview[] {
  const { transactions, accountFilter, sortField, sortOrder } = matchingState;
  const by = [transactions, accountFilter, sortField, sortOrder];
  if (by.every((part, index) => part === sorted.by[index])) return sorted.lines;
  const compare = comparisons[sortField];
  const sign = sortOrder === 'asc' ? 1 : -1;
  sorted = { by, lines: linesOfAccount().toSorted((one, other) => sign * (compare(one, other) || one.id - other.id)) };
  return sorted.lines;
}

const { compare: compareTexts } = new Intl.Collator('en', { sensitivity: 'base', numeric: true });

const comparisons: Record<SortField, (one: BankLineInReview, other: BankLineInReview) => number> = {
  date: (one, other) => (one.source_date < other.source_date ? -1 : Number(one.source_date > other.source_date)),
  amount: (one, other) => toCents(one.source_amount)! - toCents(other.source_amount)!,
  description: (one, other) => compareTexts(titleOf(one), titleOf(other)),
  account: (one, other) => compareTexts(one.bank_account_name ?? '', other.bank_account_name ?? ''),
  confidence: (one, other) => Number(one.match_confidence) - Number(other.match_confidence),
};

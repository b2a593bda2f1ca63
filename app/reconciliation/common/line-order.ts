// The orders in which the lines of a session can stand.
import type { OpenLine } from './sessions.ts';

export const sortModes = {
  date_desc: 'Newest first',
  date_asc: 'Oldest first',
  amount_desc: 'Largest first',
  amount_asc: 'Smallest first',
  payee_asc: 'Name A to Z',
  payee_desc: 'Name Z to A',
  ref_asc: 'Check # up',
  ref_desc: 'Check # down',
} as const;

export type SortMode = keyof typeof sortModes;

/** What a click on a column's head selects first, and then in turn. */
export const columnSorts = {
  date: ['date_desc', 'date_asc'],
  ref: ['ref_asc', 'ref_desc'],
  payee: ['payee_asc', 'payee_desc'],
  amount: ['amount_desc', 'amount_asc'],
} as const satisfies Record<string, readonly [SortMode, SortMode]>;

export type SortColumn = keyof typeof columnSorts;

type Compare = (left: OpenLine, right: OpenLine) => number;

const names = new Intl.Collator();
const numbers = new Intl.Collator(undefined, { numeric: true });

const newestFirst: Compare = (left, right) =>
  compareTexts(right.transaction_date, left.transaction_date) || right.id - left.id;
const oldestFirst: Compare = (left, right) => -newestFirst(left, right);

/** Of a line as its row shows it. */
export const nameOf = ({ payee_name, description }: OpenLine): string => (payee_name || description || '').trim();

/** A sorted copy. `centsOf` answers the amount of a line, whatever its sign. */
export function sortLines(lines: readonly OpenLine[], mode: SortMode, centsOf: (line: OpenLine) => number): OpenLine[] {
  const bySize: Compare = (left, right) => Math.abs(centsOf(left)) - Math.abs(centsOf(right));
  const orders: Record<SortMode, Compare> = {
    date_desc: newestFirst,
    date_asc: oldestFirst,
    amount_desc: (left, right) => bySize(right, left) || newestFirst(left, right),
    amount_asc: (left, right) => bySize(left, right) || newestFirst(left, right),
    payee_asc: byText(nameOf, names, 1),
    payee_desc: byText(nameOf, names, -1),
    ref_asc: byText(referenceOf, numbers, 1),
    ref_desc: byText(referenceOf, numbers, -1),
  };
  return lines.toSorted(orders[mode]);
}

const referenceOf = ({ reference }: OpenLine): string => (reference ?? '').trim();

/** Lines without such a text come last in both directions. */
function byText(textOf: (line: OpenLine) => string, collator: Intl.Collator, direction: 1 | -1): Compare {
  return (left, right) => {
    const [first, second] = [textOf(left).toLowerCase(), textOf(right).toLowerCase()];
    if (first === '' || second === '') return Number(first === '') - Number(second === '') || newestFirst(left, right);
    return direction * collator.compare(first, second) || newestFirst(left, right);
  };
}

function compareTexts(left: string, right: string): number {
  return left < right ? -1 : Number(left > right);
}

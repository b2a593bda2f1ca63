// What a statement lists, the same on screen and on paper: texts first, amounts to the right.
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { CustomerStatement, OpenItem } from './statements.ts';

export interface StatementRows {
  /** A date, a text, and three amounts. */
  columns: string[];
  /**
   * Each row has as many cells as `columns`, in the same order; a cell without a value is an empty
   * text.
   */
  rows: string[][];
}

/**
 * Every type except 'open' is listed as activity over a period.
 */
export function statementRows(statement: CustomerStatement, showDate: (date: string) => string): StatementRows {
  return statement.statement_type === 'open' ? openRows(statement, showDate) : activityRows(statement, showDate);
}

const money = (amount: number): string => formatMoney(toCents(amount) ?? 0, '');
/**
 * Zero and negative amounts give an empty cell.
 */
const moneyAbove0 = (amount: number): string => (amount > 0 ? money(amount) : '');

function activityRows(
  { entries, opening_balance: opening, start_date: start }: CustomerStatement,
  showDate: (date: string) => string,
) {
  // One signed amount fills two columns: 250 appears under Charges, -40 as 40 under Payments, and
  // 0 under neither. The description is shown only where type and reference are both empty.
  return {
    columns: ['Date', 'Entry', 'Charges', 'Payments', 'Balance'],
    rows: [
      [showDate(start), 'Balance brought forward', '', '', money(opening)],
      ...entries.map((entry) => [
        showDate(entry.date),
        [entry.type, entry.reference].filter(Boolean).join(' ') || (entry.description ?? ''),
        moneyAbove0(entry.amount),
        moneyAbove0(-entry.amount),
        money(entry.balance),
      ]),
    ],
  };
}

const names: Record<OpenItem['type'], string> = { invoice: 'Invoice', payment: 'Unused payment', credit: 'Credit' };

function openRows({ items }: CustomerStatement, showDate: (date: string) => string) {
  return {
    columns: ['Date', 'Item', 'Due', 'Days overdue', 'Amount'],
    rows: items.map((item) => [
      showDate(item.date),
      `${names[item.type]} ${item.reference}`,
      item.due_date ? showDate(item.due_date) : '',
      item.days_overdue > 0 ? String(item.days_overdue) : '',
      money(item.amount),
    ]),
  };
}

/**
 * Each number is the highest count of days in its group. The order must stay ascending, because
 * the first match wins.
 */
const ages: [title: string, days: number][] = [
  ['Not yet due', 0],
  ['1–30 days', 30],
  ['31–60 days', 60],
  ['61–90 days', 90],
  ['Over 90 days', Number.POSITIVE_INFINITY],
];

/** How late what is open is. Money that the customer hasn't used counts as not yet due. */
export function openAmountsByAge(items: readonly OpenItem[]): { title: string; cents: number }[] {
  // 0 or fewer days give the first group, 30 the second and 31 the third; infinity catches the
  // rest.
  const ageOf = ({ days_overdue: days }: OpenItem) => ages.findIndex(([, most]) => days <= most);
  return ages.map(([title], age) => {
    const ofAge = items.filter((item) => ageOf(item) === age);
    // Adds whole cents, which avoids the rounding errors of decimal fractions. An empty group
    // stays in the result with 0.
    return { title, cents: ofAge.reduce((sum, item) => sum + (toCents(item.amount) ?? 0), 0) };
  });
}

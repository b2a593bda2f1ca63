// The words by which a statement says what its lines are: headings of sections and columns, balances, totals and what banks
// print around them.
import type { Cell, PdfLine } from './pdf-lines.ts';
import { anyAmount } from './printed-amounts.ts';
import { anyDate } from './statement-dates.ts';

/** Money out of the account, or into it. */
export type Side = 'debits' | 'credits';

const fillWords =
  'a|account|ach|activity|adjustments?|advances?|and|atm|balance|banking|bill|branch|card|cash|charged|checking|continued|customer|debit|details?|direct|electronic|for|history|in|interest|internet|list|miscellaneous|mobile|new|of|online|other|out|period|pos|posted|service|standard|summary|the|this|transactions?|transfers?|wire|your';
const creditWords = 'additions?|credits|deposits|refunds|credited';
const debitWords = 'checks?|cheques?|charges|debits|deductions|fees|purchases|subtractions|withdrawals';

/**
 * The side that a heading names, 'both' for a list of all transactions, or null for whatever is no heading. Only words that
 * headings are made of may stand in it, since the line below a transaction often reads much the same.
 */
export function isSectionHeader(line: string, isCard: boolean): Side | 'both' | null {
  const text = line.replace(/ (?:\(?\d+ (?:items?|transactions?)\b|account ?[:#]).*$/i, '');
  if (text.length > 70 || /\d/.test(text)) return null;
  const way = /^(?:money|paid|payments) (in|out)\b/i.exec(text)?.[1]?.toLowerCase();
  if (way && text.length < 30) return way === 'in' ? 'credits' : 'debits';
  const words = text.toLowerCase().match(/[a-z]+/g) ?? [];
  if (words.length === 1 && /^(?:debit|withdrawal)$/.test(words[0]!)) return 'debits';
  if (isCard && words.length === 1 && words[0] === 'purchase') return 'debits';
  if (words.length === 1 && /^(?:credit|deposit)$/.test(words[0]!)) return 'credits';
  const [credits, debits] = isCard
    ? [`${creditWords}|payments?`, debitWords]
    : [creditWords, `${debitWords}|payments?|paid`];
  const isAmong = (list: string) => (word: string) => new RegExp(`^(?:${list})$`).test(word);
  if (words.length === 0 || !words.every(isAmong(`${fillWords}|${credits}|${debits}`))) return null;
  const [hasCredits, hasDebits] = [words.some(isAmong(credits)), words.some(isAmong(debits))];
  if (hasCredits !== hasDebits) return hasCredits ? 'credits' : 'debits';
  return hasCredits || words.some(isAmong('transactions?|activity')) ? 'both' : null;
}

const moneyWords =
  /\b(?:debit|credit|deposit|withdrawal|payment|purchase|deduction|check|fee|charge|transfer|transaction)s?\b/i;

/** A heading by its looks, whose words name no side. */
export const mayBeSection = (text: string, isCard: boolean): boolean =>
  text.length < 70 && !/\d/.test(text) && moneyWords.test(text) && isSectionHeader(text, isCard) === null;

export interface Column extends Omit<Cell, 'text'> {
  kind: Side | 'amount' | 'balance';
}

const columnWords: [Column['kind'], RegExp][] = [
  [
    'debits',
    /\b(?:withdrawals?|withdrawn|debits?|cheques?|checks?|charges?|paid out|money out|deducted|subtractions?)\b/gi,
  ],
  ['credits', /\b(?:deposits?|deposited|credits?|paid in|money in|added|additions?|receipts)\b/gi],
  ['balance', /\bbalance\b/gi],
  ['amount', /\bamount\b/gi],
];

/** The columns below this line, or null when it is no heading of a table. */
export function readColumnHeadings({ text, cells }: PdfLine, isCard: boolean): Column[] | null {
  if (!/\b(?:date|posted|day|trans post)\b/i.test(text) || /\d/.test(text) || text.length > 150) return null;
  const columns = cells.flatMap(({ text, left, right }) =>
    [...columnWords, [isCard ? 'credits' : 'debits', /\bpayments\b/gi] as const].flatMap(([kind, words]) =>
      Array.from(text.matchAll(words), ({ 0: word, index }) => {
        const letter = (right - left) / text.length;
        return { kind, left: left + index * letter, right: left + (index + word.length) * letter };
      }),
    ),
  );
  // Beside a column for amounts, other words are those of the heading's own text, as in 'Check number'.
  const hasAmounts = columns.some((column) => column.kind === 'amount');
  const counting = columns.filter(({ kind }) => !hasAmounts || kind === 'amount' || kind === 'balance');
  return counting.length > 0 ? counting : null;
}

const balance =
  /^(?:closing |opening |sub)?totals?\b|\b(?:beginning|opening|start(?:ing)?|previous|end(?:ing)?|closing|new|final|current) balance\b|\bbalance (?:brought |carried )?forward\b/i;
const balanceWords =
  'as|at|available|beginning|brought|carried|closing|credits?|current|day|deposits?|end|ending|final|forward|from|last|ledger|on|opening|payments?|previous|start|starting|statement|subtotals?|to|totals?|withdrawals?';
const onlyOfBalance = new RegExp(`^(?:${balanceWords}|${fillWords}|${creditWords}|${debitWords})$`);
const dates = new RegExp(anyDate, 'gi');

/** Money that is there and sums of what moved, where the words say nothing else: 'Total Wine & More' is a shop. */
export function namesBalance(text: string): boolean {
  const words =
    text
      .replace(dates, '')
      .toLowerCase()
      .match(/[a-z]+/g) ?? [];
  return balance.test(text) && words.every((word) => onlyOfBalance.test(word));
}

const around = [
  '^(?:beginning|ending|opening|closing|low|average|current) ?balance',
  'balance ?summary|account ?summary|daily .{0,12}balance|balance by date',
  'page ?\\d+ ?(?:of|/) ?\\d+|^page \\d+$',
  'member ?fdic|equal ?housing|customer care',
  '^account ?(?:number|#|no\\.?)(?=[ :]|$)',
  'statement ?(?:date|period)',
  '^(?:sub)?total\\b|total for|year-to-date',
  // Of one of several cards: 'ADA LOVELACE #1234: Transactions'.
  '#\\d{4}: ?(?:total|transactions|payments|fees)',
  'in ?case ?of ?errors|electronic ?fund|important ?information|account ?messages|this form',
  'overdraft|return item|fee type|checks outstanding|interest summary',
];
const skipped = new RegExp(around.join('|'), 'i');

/** What banks print around the transactions. A line that begins with a day is one, whatever words it has. */
export const standsAround = (text: string): boolean => skipped.test(text);

/** A word in capitals, such as a merchant's or a reference. */
const capitals = /\b[A-Z0-9]{6,}\b/;
const details = [
  '\\bx+\\d{4}\\b|\\*{2,}\\d{4}\\b',
  '\\b(?:check|chk) ?#? ?\\d+',
  '^(?:to|from|payee|recipient)[:| ]',
  '\\b(?:conf|auth|ref|trace|id)[a-z]*[#: ]*\\w',
  '\\b(?:llc|inc|corp|ltd|company|transfer|payment|deposit|withdrawal|wire|ach)\\b',
];
const detail = new RegExp(details.join('|'), 'i');
const onlyAmount = new RegExp(`^${anyAmount}$`, 'i');

/** More about the transaction above. What is set in below its text needs no further sign of that. */
export function isMemoLine(text: string, isSetIn: boolean): boolean {
  if (text.length < 5 || text.length > 120 || onlyAmount.test(text) || standsAround(text)) return false;
  if (capitals.test(text) || detail.test(text)) return true;
  const letters = text.match(/[a-z0-9]/gi)?.length ?? 0;
  return isSetIn && text.length < 80 && letters > 0.7 * text.length;
}

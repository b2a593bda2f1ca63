// The lines of a journal entry as callers give them, and as they are stored: whole cents, on one side, in balance.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';

type Amount = number | string | null | undefined;

export interface EntryLine {
  /** The stored line that this one continues, for callers that edit an entry and know it. */
  id?: number | null;
  account_id: number;
  /** A missing or unreadable amount counts as 0, one below 0 as the same amount on the other side. */
  debit?: Amount;
  credit?: Amount;
  memo?: string | null;
  /** The party of this line, such as the customer on a line of Accounts Receivable. */
  entity_type?: string | null;
  entity_id?: number | null;
  entity_name?: string | null;
  class_id?: number | null;
  location_id?: number | null;
}

export interface BalancedLine extends Omit<EntryLine, 'debit' | 'credit'> {
  /** Debits are above 0, credits below. */
  cents: number;
}

/** The sums of both sides as texts that differ. */
export interface Imbalance {
  debits: string;
  credits: string;
}

export function findImbalance(lines: readonly EntryLine[]): Imbalance | null {
  const debits = exactSum(lines.map((line) => line.debit));
  const credits = exactSum(lines.map((line) => line.credit));
  const difference = Math.abs(debits.cents - credits.cents + debits.rest - credits.rest);
  // Sums of binary fractions: a half may come out a little smaller or larger.
  if (difference < 0.5 - 1e-6) return null;
  // A tax of 0.615 beside 12.30 is charged as 12.92: then the rounded lines agree.
  if (difference < 0.5 + 1e-6 && debits.cents === credits.cents) return null;
  return textsOf(debits, credits);
}

/**
 * Rounds every line to cents; what rounding leaves between the two sides goes to the largest line that it touched. Lines
 * of 0.00 beside others say nothing, but those that are stored stay, and so do all of an invoice over 0.00.
 */
export function balanceLines(lines: readonly EntryLine[], completesCents = 0): BalancedLine[] {
  if (completesCents !== 0) return completingLines(lines, completesCents);
  if (lines.length < 2) throw badRequest('Transaction must have at least 2 entries');
  const imbalance = findImbalance(lines);
  if (imbalance) {
    const { debits, credits } = imbalance;
    throw badRequest(`Journal entry does not balance (debits ${debits}, credits ${credits})`);
  }
  const balanced = lines.map(roundLine);
  const left = balanced.reduce((sum, line) => sum + line.cents, 0);
  if (left !== 0) largestOf(balanced.filter((_, index) => isRounded(lines[index]!))).cents -= left;
  const telling = balanced.filter((line) => line.cents !== 0 || line.id);
  return telling.some((line) => line.cents !== 0) ? telling : balanced;
}

/** Lines that balance together with those of another entry. */
function completingLines(lines: readonly EntryLine[], completesCents: number): BalancedLine[] {
  const rounded = lines.map(roundLine).filter((line) => line.cents !== 0);
  const debits = debitTotal(rounded);
  const credits = debits - rounded.reduce((sum, line) => sum + line.cents, 0);
  if (debits - credits === completesCents) return rounded;
  const sides = `debits ${centsToDecimal(debits)}, credits ${centsToDecimal(credits)}`;
  throw badRequest(`Correcting entry does not balance (${sides})`);
}

export function debitTotal(lines: readonly BalancedLine[]): number {
  return lines.reduce((sum, line) => sum + Math.max(line.cents, 0), 0);
}

/** The line as JSON for the statements that write it. */
export function lineRecord({ cents, ...line }: BalancedLine) {
  return {
    ...line,
    debit: centsToDecimal(Math.max(cents, 0)),
    credit: centsToDecimal(Math.max(-cents, 0)),
    memo: line.memo || null,
    entity_type: line.entity_type || null,
    entity_name: line.entity_name || null,
  };
}

export const unknownAccountSentence = 'A line names an account that this company does not have';

function roundLine({ debit, credit, ...line }: EntryLine): BalancedLine {
  const [debitCents, creditCents] = [centsOf(debit), centsOf(credit)];
  if (debitCents !== 0 && creditCents !== 0) throw badRequest('A line carries either a debit or a credit, not both');
  return { ...line, cents: debitCents - creditCents };
}

function centsOf(amount: Amount): number {
  // Unreadable amounts count as 0. One that no column can hold must not pass for that.
  if (Math.abs(Number(amount)) >= 1e13) throw badRequest('An amount is too large');
  return toCents(amount) ?? 0;
}

function isRounded({ debit, credit }: EntryLine): boolean {
  return exactSum([debit]).rest !== 0 || exactSum([credit]).rest !== 0;
}

function largestOf(lines: readonly BalancedLine[]): BalancedLine {
  return lines.reduce((largest, line) => (Math.abs(line.cents) > Math.abs(largest.cents) ? line : largest));
}

/** Whole cents, and beside them the fractions of a cent that rounding each amount took away. */
interface ExactSum {
  cents: number;
  rest: number;
}

function exactSum(amounts: Amount[]): ExactSum {
  const sum = { cents: 0, rest: 0 };
  for (const amount of amounts) {
    const cents = toCents(amount);
    if (cents === null) continue;
    sum.cents += cents;
    // To a thousandth: 262.90 × 100 is a little less than 26290 in binary.
    sum.rest += Math.round((Number(amount) * 100 - cents) * 1000) / 1000;
  }
  return sum;
}

/** In cents, or with the further decimals that tell them apart. */
function textsOf(...sums: [ExactSum, ExactSum]): Imbalance {
  const [debits, credits] = sums.map(({ cents, rest }) => centsToDecimal(Math.round(cents + rest))) as [string, string];
  if (debits !== credits) return { debits, credits };
  const [exactDebits, exactCredits] = sums.map(({ cents, rest }) => ((cents + rest) / 100).toFixed(3));
  return { debits: exactDebits!, credits: exactCredits! };
}

// Which way money went on a card. Some banks write what was bought as an amount above zero, others below, and some without
// any sign: a column with the kind of each line tells, else the lines of payments.
import type { FileLine, SignedLine, TwoColumnLine } from './statements.ts';

export interface CardLines<Line extends FileLine> {
  lines: Line[];
  /** Every amount has the other sign than in the file. */
  isTurned: boolean;
}

const bought = /\b(?:sales?|purchases?|debits?|fees?|charges?|(?:cash )?advances?|dr?)\b/i;
const givenBack = /\b(?:payments?|credits?|returns?|refunds?|reversals?|rebates?|cr?)\b/i;
const paid = /\b(?:autopay|payment)\b(?!.*\bfee\b)/i;

/** Above 0 for money that came, below 0 for what was spent, 0 where the line doesn't say. */
function wayOf({ kind = '', description }: FileLine): number {
  const [isOut, isIn] = [bought.test(kind), givenBack.test(kind)];
  if (isOut !== isIn) return isIn ? 1 : -1;
  return paid.test(description) ? 1 : 0;
}

/** Reads lines as those of a card that were read as a bank's. A file may hold several accounts, each in its own way. */
export function readAsCard<Line extends FileLine>(lines: readonly Line[]): CardLines<Line> {
  const areTurned = new Map(
    [...Map.groupBy(lines, (line) => line.account)].map(([account, ofAccount]) => [
      account,
      isWrittenAboveZero(ofAccount),
    ]),
  );
  const read = lines.map((line): Line => {
    const way = wayOf(line);
    // Without a sign in the file, purchases are what cards are for.
    if (line.isSignGuessed) return withAmount(line, (way || -1) * Math.abs(line.amount), way === 0);
    const verdict = areTurned.get(line.account);
    return verdict ? withAmount(line, 0 - line.amount, verdict === 'guessed') : line;
  });
  return { lines: read, isTurned: read.every((line, index) => line.amount === 0 - lines[index]!.amount) };
}

/** Whether signed amounts have to be turned. What no line tells, most of them do: more is bought than given back. */
function isWrittenAboveZero(lines: readonly FileLine[]): 'told' | 'guessed' | null {
  const signed = lines.filter((line) => !line.isSignGuessed);
  const against = signed.reduce((sum, line) => sum - Math.sign(line.amount) * wayOf(line), 0);
  if (against !== 0) return against > 0 ? 'told' : null;
  return signed.reduce((sum, line) => sum + Math.sign(line.amount), 0) > 0 ? 'guessed' : null;
}

function withAmount<Line extends FileLine>(line: Line, amount: number, isSignGuessed: boolean): Line {
  const { isSignGuessed: _, ...known } = line;
  const isTurned = amount !== line.amount;
  return { ...known, ...(isTurned && turnedColumns(line)), amount, ...(isSignGuessed && { isSignGuessed }) } as Line;
}

/** Lines of some formats say the amount in two columns as well. */
function turnedColumns(line: Partial<TwoColumnLine & SignedLine>): object {
  return {
    ...(line.debitAmount !== undefined && { debitAmount: line.creditAmount, creditAmount: line.debitAmount }),
    ...(line.debit !== undefined && { debit: line.credit, credit: line.debit }),
  };
}

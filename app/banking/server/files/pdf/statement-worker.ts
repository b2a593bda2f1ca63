// Reads a statement in PDF, in a process of its own: a file from anywhere may be built to take all time and memory.
import { todayLocal } from '../../../../frame/common/local-dates.ts';
import { divideByAccount } from './account-parts.ts';
import { scanStatementBalances } from './balance-scan.ts';
import { detectBank } from './bank-detection.ts';
import { type PdfLine, readPdfText } from './pdf-lines.ts';
import { findPeriod, type StatementPeriod } from './statement-dates.ts';
import { extractTransactionsFromPDF, type PdfStatementRow } from './statement-reader.ts';

export interface ReadStatement {
  statementDate: string | null;
  isCard: boolean;
  bank: string | null;
  /** One for each account. */
  parts: ReadPart[];
}

export interface ReadPart {
  account: string | null;
  text: string;
  /** In cents, with the sign of the lines. */
  balances: { opening: number | null; closing: number | null };
  rows: PdfStatementRow[];
}

export async function readStatementPdf({ path, isCard }: { path: string; isCard?: boolean }): Promise<ReadStatement> {
  const { lines, software } = await readPdfText(path);
  const texts = lines.map((line) => line.text);
  const [text, bank] = [texts.join('\n'), detectBank(texts, software)];
  const period = findPeriod(text, todayLocal());
  const ofCard = isCard ?? looksLikeCard(text);
  const parts = divideByAccount(lines).map((part) => {
    return { account: part.account, ...readPart(part.lines, period, ofCard) };
  });
  const [head, ...others] = parts;
  const isHeadOnly = others.length > 0 && head!.rows.length === 0;
  return { statementDate: period.closing, isCard: ofCard, bank, parts: isHeadOnly ? others : parts };
}

function readPart(lines: readonly PdfLine[], period: StatementPeriod, isCard: boolean): Omit<ReadPart, 'account'> {
  const text = lines.map((line) => line.text).join('\n');
  const inBooks = (printed: number | null) => (printed && isCard ? -printed : printed);
  const scanned = scanStatementBalances(text, isCard);
  const [opening, closing] = [inBooks(scanned.openingBalance), inBooks(scanned.closingBalance)];
  const rows = extractTransactionsFromPDF(lines, period, { isCard, opening, closing });
  const running = runningBalances(rows);
  return { text, balances: { opening: opening ?? running.opening, closing: closing ?? running.closing }, rows };
}

/** What the lines say of it, where each has the balance after it. */
function runningBalances(rows: readonly PdfStatementRow[]): ReadPart['balances'] {
  const [first, last] = [rows[0], rows.at(-1)];
  if (!first || !last) return { opening: null, closing: null };
  const [oldest, newest] = first.date > last.date ? [last, first] : [first, last];
  const opening = oldest.balance === null || oldest.isSignGuessed ? null : oldest.balance - oldest.cents;
  return { opening, closing: newest.balance };
}

const cardWords = [
  /minimum payment/i,
  /payment due/i,
  /credit (?:limit|line)|available credit/i,
  /annual percentage rate|purchase rate/i,
  /cash advances?/i,
  /\bnew balance\b/i,
];

/** A checking account may advertise a card, so one such word is not enough. */
const looksLikeCard = (text: string): boolean => cardWords.filter((words) => words.test(text)).length >= 2;

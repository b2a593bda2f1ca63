import Papa from 'papaparse';
import type { FailedTransaction } from './migration-answers.ts';

const heading = 'Transaction #,Date,Type,Reference,Name,Reason,Account,Split Account,Amount,Memo';
/** Names, reasons, accounts and memos. */
const quotes = [false, false, false, false, true, true, true, true, false, true];
/** Spreadsheets would run these; an amount below zero is none. */
const escapeFormulae = /^(?:[=+@\t\r]|-(?![\d.,]+$))/;

/** With the rows of the file behind each transaction, so that they can be mended there. */
export function writeSkippedTransactions(transactions: readonly FailedTransaction[]): string {
  const rows = transactions.flatMap((transaction, index) => {
    const { date, type, reference, name, reason, rawRecords = [] } = transaction;
    const number = String(index + 1);
    if (rawRecords.length === 0) return [[number, date, type, reference, name, reason, '', '', '', '']];
    return rawRecords.map((raw, row) => [
      ...[row === 0 ? number : '', raw.date, raw.type, raw.num, raw.name ?? '', row === 0 ? reason : ''],
      ...[raw.account ?? '', raw.splitAccount ?? '', raw.amount || '', raw.memo ?? ''],
    ]);
  });
  return `${heading}\n${Papa.unparse(rows, { quotes, newline: '\n', escapeFormulae })}\n`;
}

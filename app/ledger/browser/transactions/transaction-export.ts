// Transactions as a CSV file for spreadsheets: one line for each journal line.
import Papa from 'papaparse';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { hideLoading, showLoading, tellProgress } from '../../../frame/browser/loading.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request, requestText } from '../../../frame/browser/request.ts';

interface ExportedTransaction {
  id: number;
  transaction_date: string;
  description?: string | null;
  reference?: string | null;
  reference_number?: string | null;
  transaction_type?: string | null;
  total_amount?: string | number | null;
  entries?: ExportedLine[];
}

interface ExportedLine {
  account_name?: string | null;
  entity_name?: string | null;
  /** An entry that was read by itself tells so whom a line names that only holds an id. */
  party_name?: string | null;
  debit?: string | number;
  debit_amount?: string | number;
  credit?: string | number;
  credit_amount?: string | number;
}

const heading =
  'Date,Transaction ID,Description,Reference,Account,Debit,Credit,Entity,Transaction Type,Running Total\n';

/** Spreadsheets run cells that begin so. */
const formulaStart = /^[=+\-@\t\r]/;

/** Exports everything that matches the filters, however much it is. */
export async function exportTransactions(filters: URLSearchParams): Promise<void> {
  const query = new URLSearchParams([...filters, ['export', 'true']]);
  await exportWith(async (add) => {
    let rest = '';
    const reader = (await requestText(`/api/transactions?${query}`)).getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      const lines = (rest + part.value).split('\n');
      rest = lines.pop()!;
      add(lines.map(readRecord));
    }
    if (rest !== '[]') add([readRecord(rest)]);
  });
}

export async function exportSelectedTransactions(ids: readonly number[]): Promise<void> {
  if (ids.length === 0) {
    showNotice('No transactions selected for export', 'error');
    return;
  }
  await exportWith(async (add) => {
    add(await Promise.all(ids.map((id) => request<ExportedTransaction>('GET', `/api/transactions/${id}`))));
  });
}

export async function exportTransactionsToCSV(transactions: readonly ExportedTransaction[] = []): Promise<void> {
  await exportWith(async (add) => add(transactions));
}

/** Writes what the work adds. The browser keeps the parts of a file outside of the page's memory. */
async function exportWith(work: (add: (transactions: readonly ExportedTransaction[]) => void) => Promise<void>) {
  // The mark tells spreadsheets that the letters are those of Unicode.
  const parts = [new Blob(['\uFEFF', heading])];
  let count = 0;
  showLoading('Exporting transactions…');
  try {
    await work((transactions) => {
      if (transactions.length === 0) return;
      parts.push(new Blob([toCsv(transactions)]));
      count += transactions.length;
      tellProgress(`Exporting transactions… ${formatNumber(count, 0)}`);
    });
  } catch (error) {
    if (!isAborted(error)) showNotice('Export failed. Please try again.', 'error');
    return;
  } finally {
    hideLoading();
  }
  if (count === 0) {
    showNotice('No transactions to export', 'error');
    return;
  }
  saveFile(new File(parts, `transactions_export_${todayLocal()}.csv`, { type: 'text/csv' }));
  showNotice(`Exported ${count} transactions successfully!`, 'success');
}

/** The server sends a JSON array with one record on each line. */
function readRecord(line: string): ExportedTransaction {
  return JSON.parse(line.replace(/^\[/, '').replace(/[\],]$/, ''));
}

function toCsv(transactions: readonly ExportedTransaction[]): string {
  const options = { quotes: true, escapeFormulae: formulaStart, newline: '\n' };
  return `${Papa.unparse(transactions.flatMap(toRows), options)}\n`;
}

function toRows(entry: ExportedTransaction): (string | number)[][] {
  const start = [
    entry.transaction_date.split('T', 1)[0]!,
    entry.id,
    entry.description ?? '',
    entry.reference ?? entry.reference_number ?? '',
  ];
  const end = [entry.transaction_type || 'Transaction', entry.total_amount ?? ''];
  if (!entry.entries) return [[...start, 'Multiple Accounts', '', '', '', ...end]];
  return entry.entries.map((line) => [
    ...start,
    line.account_name ?? '',
    Number(line.debit ?? line.debit_amount ?? 0),
    Number(line.credit ?? line.credit_amount ?? 0),
    line.party_name ?? line.entity_name ?? '',
    ...end,
  ]);
}

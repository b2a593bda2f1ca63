// The ticked or the outstanding lines as a CSV file, with a total to compare with the statement.
import Papa from 'papaparse';
import { saveFile } from '../../frame/browser/downloads.ts';
import { formatDate, todayLocal } from '../../frame/browser/local-dates.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { OpenLine } from '../common/sessions.ts';
import { centsOf, sumCents } from './session-lines.ts';
import { formatReconBalance, reconciling } from './session-state.ts';

/**
 * Turns the lines on screen into a CSV download: those of the wanted state are sorted by date,
 * written out as cells and closed with a row of totals. Sums are made in whole cents and become
 * decimals only when written. The headings, the cells of a line and the totals must keep the same
 * seven columns in the same order.
 */
const headings = ['Date', 'Description', 'Reference', 'Memo', 'Debit', 'Credit', 'Net (Debit−Credit)'];
const nothingToExport = {
  selected: 'No transactions are currently selected (checked) for reconciliation.',
  outstanding: 'No outstanding (unchecked) transactions to export.',
};

export function exportReconciliationSetCSV(mode: 'selected' | 'outstanding', visible: readonly OpenLine[]): void {
  // A line whose mark is null counts as outstanding, like one with 0.
  const state = mode === 'selected' ? 1 : 0;
  // Lines of one day stay as the server has listed them.
  const lines = visible
    .filter((line) => (line.is_reconciled || 0) === state)
    .toSorted((left, right) => left.transaction_date.localeCompare(right.transaction_date));
  if (lines.length === 0) {
    showNotice(nothingToExport[mode], 'warning');
    return;
  }
  const total = (column: 'debit' | 'credit') =>
    centsToDecimal(lines.reduce((sum, line) => sum + (toCents(line[column]) ?? 0), 0));
  const net = sumCents(lines);
  const totals = ['', `TOTAL — ${lines.length} ${mode}`, '', '', total('debit'), total('credit'), centsToDecimal(net)];
  // A text that a spreadsheet would take for a formula is quoted for it; amounts below zero are none.
  const escapeFormulae = /^(?:[=+@\t\r]|-(?!\d+\.\d\d$))/;
  // For example, -12.50 passes unchanged, while =A1 or -12.50 refund is escaped.
  const content = Papa.unparse([headings, ...lines.map(cellsOf), totals], {
    quotes: true,
    newline: '\n',
    escapeFormulae,
  });
  // Each run of other characters becomes one underscore: "Visa (Main)" gives Visa_Main_.
  const accountName = (reconciling.account?.account_name || 'account').replace(/[^A-Za-z0-9_-]+/g, '_');
  const name = `recon_${mode}_${accountName}_${todayLocal()}.csv`;
  // The byte order mark in front lets spreadsheets recognise UTF-8, which the headings need too.
  saveFile(new File([`\uFEFF${content}`], name, { type: 'text/csv;charset=utf-8;' }));
  const noun = lines.length === 1 ? 'transaction' : 'transactions';
  // The notice turns the sign for a liability, whereas the file keeps debits less credits: a net
  // of -40.00 there reads as 40.00 here.
  showNotice(`Exported ${lines.length} ${mode} ${noun} (net ${formatReconBalance(centsToDecimal(net))})`, 'success');
}

function cellsOf(line: OpenLine): string[] {
  // A zero or missing amount leaves its cell empty; the net is written even when it is zero.
  const amount = (value: string) => (toCents(value) ? centsToDecimal(toCents(value)!) : '');
  return [
    formatDate(line.transaction_date),
    line.description ?? '',
    line.reference ?? '',
    line.entry_memo ?? '',
    amount(line.debit),
    amount(line.credit),
    centsToDecimal(centsOf(line)),
  ];
}

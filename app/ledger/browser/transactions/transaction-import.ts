// Posts the lines of a CSV file as transactions. The user sees beforehand what each line becomes and what can't be
// imported, and afterwards what the books refused.
import Papa from 'papaparse';
import { drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency, formatNumber } from '../../../frame/browser/format.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { decodeText } from '../../../frame/common/text-file.ts';
import { type DecimalSign, findDecimalSign } from '../../../frame/common/written-amounts.ts';
import { dateFormats, findDateFormat } from '../../../frame/common/written-dates.ts';
import { isIncomeStatementType } from '../../common/account-types.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { announceReopenedYears, confirmClosedYears } from '../journal/closed-year.ts';
import { journalChanged } from '../journal/journal-changes.ts';
import type { EntryLine, SavedEntry } from '../journal/journal-lines.ts';
import { type ImportedTransaction, readLine } from './transaction-csv.ts';

interface ImportLine {
  /** As a spreadsheet counts them. */
  number: number;
  /** Absent when the line can't be imported. */
  transaction?: ImportedTransaction;
  /** Why it can't be, or what the books said. */
  problem?: string;
}

const modalId = 'importTransactionsModal';
/** So many requests a browser sends at once. */
const lanes = 6;
const mostLinesShown = 100;

/** The cells of the file. Those of a line that was imported are emptied, so that it can't be imported again. */
let rows: string[][] = [];
let lines: ImportLine[] = [];
let importedCount = 0;
/** With a line's number it tells the server which transaction comes again, after an answer was lost. */
let fileKey = '';

mountModal({
  id: modalId,
  title: 'Import transactions',
  size: 'large',
  saveText: 'Import',
  body: html`<div class="stack">
    <p>Each line of the file becomes one transaction. Its columns are date, description, account, debit, credit, customer or
      vendor, and reference; the last two may be missing.</p>
    <div class="form-grid">
      <label class="field"><span>CSV file</span>
        <input type="file" id="importFile" class="form-input" accept=".csv,.txt,text/csv" required @change=${readFile}></label>
      <label class="field"><span>Dates are written as</span>
        <select id="importDateFormat" class="form-select" @change=${readLines}>
          ${dateFormats.map((format) => html`<option>${format}</option>`)}</select></label>
      <label class="field"><span>Amounts are written as</span>
        <select id="importDecimalSign" class="form-select" @change=${readLines}>
          <option value=".">1,234.56</option><option value=",">1.234,56</option></select></label>
    </div>
    <label class="checkbox"><input type="checkbox" id="importHasHeadings" checked @change=${readLines}>
      The first line holds headings</label>
    <div id="importPreview" class="stack" aria-live="polite"></div>
  </div>`,
  async onOpen() {
    field('importFile').value = '';
    takeRows([]);
    await accountList.load();
  },
  save: importLines,
});

/** Opens the import. */
export function importTransactions(): Promise<boolean> {
  return openModal(modalId);
}

async function readFile(): Promise<void> {
  const file = field('importFile').files?.[0];
  const text = file ? decodeText(await file.arrayBuffer()) : '';
  // Without them no line would find its accounts.
  await accountList.load();
  takeRows(Papa.parse<string[]>(text, { transform: (cell) => cell.trim() }).data);
}

/** Begins with another file. */
function takeRows(cells: string[][]): void {
  rows = cells;
  importedCount = 0;
  fileKey = newRequestKey();
  const dates = rows.map(([day = '']) => day);
  field('importDateFormat').value = findDateFormat(dates);
  const amounts = rows.slice(1).flatMap(([, , , debit = '', credit = '']) => [debit, credit]);
  field('importDecimalSign').value = findDecimalSign(amounts, dates.some(isDotted) ? ',' : '.');
  readLines();
}

/** Where dates are written with dots, amounts mostly have commas. */
function isDotted(date: string): boolean {
  return /^\d+\.\d+\.\d+$/.test(date);
}

function readLines(): void {
  const headings = field('importHasHeadings').checked ? 1 : 0;
  const format = field('importDateFormat').value;
  const decimalSign = field('importDecimalSign').value as DecimalSign;
  lines = rows.slice(headings).flatMap((cells, index) => {
    if (cells.every((cell) => cell === '')) return [];
    const read = readLine(cells, format, decimalSign);
    const number = index + headings + 1;
    return typeof read === 'string' ? { number, problem: read } : { number, transaction: read };
  });
  drawPreview();
}

/** Posts what can be posted. The dialog stays open while there is something to tell about the rest. */
async function importLines(): Promise<boolean> {
  const ready = lines.filter((line) => line.transaction);
  if (ready.length === 0) {
    showNotice('No line of this file can be imported', 'error');
    return false;
  }
  const earning = ready.filter(({ transaction }) =>
    Object.values(transaction!.accounts).some((account) => isIncomeStatementType(account.account_type)),
  );
  if (!(await confirmClosedYears(earning.map((line) => line.transaction!.transactionDate)))) return false;
  const before = importedCount;
  const { reopenedYears, failure } = await postAll(ready);
  const count = importedCount - before;
  drawPreview();
  if (count > 0 || failure) journalChanged();
  announceReopenedYears({ reopenedYears });
  // What was imported can't be lost any more.
  markModalSaved(modalId);
  if (count > 0) showNotice(`Imported ${formatNumber(count, 0)} transactions`, 'success');
  if (failure) throw failure;
  return lines.length === 0;
}

/** `failure` is what kept the rest from being sent; they are ready to be sent again. */
async function postAll(ready: readonly ImportLine[]): Promise<{ reopenedYears: ReopenedYear[]; failure?: unknown }> {
  const waiting = [...ready];
  const reopened = new Map<number, ReopenedYear>();
  let failure: unknown;
  const work = async () => {
    for (let line = waiting.shift(); line; line = waiting.shift()) {
      try {
        for (const year of await post(line)) reopened.set(year.year, year);
      } catch (error) {
        // Without the server, or a session, the others would fare no better.
        waiting.length = 0;
        failure = error;
      }
    }
  };
  await Promise.all(Array.from({ length: lanes }, work));
  return { reopenedYears: [...reopened.values()], failure };
}

/** Notes what became of the line, and throws when there is no use in going on. */
async function post(line: ImportLine): Promise<ReopenedYear[]> {
  const { accounts, ...transaction } = line.transaction!;
  try {
    const body = { ...transaction, request_key: `${fileKey}-${line.number}` };
    const { reopenedYears } = await request<SavedEntry>('POST', '/api/transactions', body);
    rows[line.number - 1] = [];
    lines = lines.filter((other) => other !== line);
    importedCount += 1;
    if (importedCount % 50 === 0) drawPreview();
    return reopenedYears;
  } catch (error) {
    if (!(error instanceof RequestError) || error.endedSession) throw error;
    line.problem = error.message;
    return [];
  }
}

function drawPreview(): void {
  const problems = lines.filter((line) => line.problem);
  const others = lines.filter((line) => !line.problem);
  const shown = [...problems, ...others].slice(0, mostLinesShown);
  drawInPlace(
    document.getElementById('importPreview')!,
    html`<p class="toolbar">
        ${countBadge('Imported', importedCount, 'badge-success')}${countBadge('Ready', others.length, 'badge-accent')}
        ${countBadge('Not imported', problems.length, 'badge-warning')}</p>
      ${shown.length > 0 ? previewTable(shown) : nothing}
      ${lines.length > shown.length ? html`<p>${formatNumber(lines.length - shown.length, 0)} more lines</p>` : nothing}`,
  );
}

function countBadge(label: string, count: number, kind: string): unknown {
  return count > 0 ? html`<span class="badge ${kind}">${label}: ${formatNumber(count, 0)}</span>` : nothing;
}

function previewTable(shown: readonly ImportLine[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Line</th><th>Date</th><th>Description</th><th>Debit</th><th>Credit</th><th class="amount">Amount</th></tr></thead>
    <tbody>${shown.map(
      (line) =>
        html`<tr><td>${line.number}</td>${line.problem ? html`<td colspan="5" class="text-danger">${line.problem}</td>` : transactionCells(line.transaction!)}</tr>`,
    )}</tbody>
  </table></div>`;
}

function transactionCells({ transactionDate, description, entries, accounts }: ImportedTransaction): TemplateResult {
  const [{ debitAmount, creditAmount }] = entries as [EntryLine, EntryLine];
  const [debited, credited] = debitAmount > 0 ? [accounts.named, accounts.offset] : [accounts.offset, accounts.named];
  return html`<td>${formatDateDisplay(transactionDate)}</td>
    <td class="clip" title=${description ?? ''}>${description}</td>
    <td class="clip" title=${debited.account_name}>${debited.account_name}</td>
    <td class="clip" title=${credited.account_name}>${credited.account_name}</td>
    <td class="amount">${formatCurrency(debitAmount + creditAmount)}</td>`;
}

// The report on screen on paper, as a PDF and as a CSV file: all of them draw the same table.
import Papa from 'papaparse';
import { saveFile } from '../../frame/browser/downloads.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../frame/browser/paper.ts';
import { request, requestFile } from '../../frame/browser/request.ts';
import { batchesOf } from '../../frame/common/batches.ts';
import { printableReport } from '../common/report-page.ts';
import { csvCells, guardCell, type ReportTable, writeCsvRows } from '../common/report-table.ts';

/** More rows would hold up the browser, or are refused by the server. */
const mostRows = { paper: 20_000, pdf: 6_000 };
/** Texts of many megabytes are put together part by part. */
const rowsOfPart = 10_000;

type ReadTable = () => ReportTable | Promise<ReportTable>;

export async function printReport(readTable: ReadTable, noPaper?: string): Promise<void> {
  const paper = openPaper(noPaper);
  if (!paper) return;
  await orSayWhy(printPage(paper, makePage(readTable)));
}

async function makePage(readTable: ReadTable): Promise<string> {
  const table = await readTable();
  refuseLong(table, mostRows.paper);
  return printableReport(table, todayLocal());
}

export async function saveReportPdf(readTable: ReadTable): Promise<void> {
  await orSayWhy(showProgress('Making the PDF…', makePdf(readTable)).then(saveFile));
}

async function makePdf(readTable: ReadTable): Promise<File> {
  const table = await readTable();
  refuseLong(table, mostRows.pdf);
  return requestFile('POST', '/api/reports/pdf', table);
}

/** Of ledgers the server reads all rows by itself. */
export async function saveLedgerPdf(ledger: { report: string; query: object; filters: string[] }): Promise<void> {
  saveFile(await showProgress('Making the PDF…', requestFile('POST', '/api/reports/pdf', ledger)));
}

export function saveReportCsv(readTable: ReadTable, word = 'Report'): Promise<void> {
  return orSayWhy(writeCsv(readTable, word));
}

async function writeCsv(readTable: ReadTable, word: string): Promise<void> {
  const table = await showProgress('Writing the file…', Promise.resolve(readTable()));
  const { title, paperTitle = title, labelTitle, columns, rows } = table;
  const parts = ['\uFEFF', writeCsvRows([[labelTitle, ...columns.map((column) => column.title)]])];
  for (const part of batchesOf(rows, rowsOfPart)) parts.push(writeCsvRows(part.map((row) => csvCells(row, columns))));
  const name = `${paperTitle.replace(/[^A-Za-z0-9]/g, '_')}_${todayLocal()}.csv`;
  saveFile(new File(parts, name, { type: 'text/csv;charset=utf-8;' }));
  showNotice(`${word} exported to CSV`, 'success');
}

/** Without its sentences the paper is still worth having. */
export async function saveBoardPdf(reportType: string, report: Record<string, string>): Promise<void> {
  const dates = { date_from: report.dateFrom, date_to: report.asOfDate ?? report.dateTo };
  const body = { report_type: reportType, report_data: report, ...dates };
  const make = async () => {
    const answer = await request('POST', '/api/reports/ai-narrative', body).catch(() => null);
    return requestFile('POST', '/api/reports/board-ready-pdf', { ...body, narrative: answer?.narrative ?? '' });
  };
  try {
    saveFile(await showProgress('Generating board-ready PDF with AI summary...', make()));
    showNotice('Board-ready PDF downloaded!', 'success');
  } catch (error) {
    showFailure(error, 'PDF export failed: ');
  }
}

/** For other screens' lists: a file of these cells, each in quotes. */
export function downloadCSV(
  headers: readonly unknown[],
  rows: readonly (readonly unknown[])[],
  fileName: string,
): void {
  const cells = [headers, ...rows].map((row) => row.map(guardCell));
  const content = Papa.unparse(cells, { quotes: true, newline: '\n' });
  saveFile(new File([`\uFEFF${content}`], fileName, { type: 'text/csv;charset=utf-8;' }));
}

/** Why a report can't leave the page. That is no fault of the page, and users have to know what to do. */
export class PaperRefusal extends Error {}

async function orSayWhy(work: Promise<void>): Promise<void> {
  try {
    await work;
  } catch (error) {
    if (!(error instanceof PaperRefusal)) throw error;
    showNotice(error.message, 'warning', null, 10_000);
  }
}

function refuseLong({ rows }: ReportTable, most: number): void {
  if (rows.length <= most) return;
  const counts = [rows.length, most].map((count) => count.toLocaleString('en-US'));
  throw new PaperRefusal(
    `This report has ${counts[0]} lines, and ${counts[1]} fit. Choose a shorter period, or download it as CSV.`,
  );
}

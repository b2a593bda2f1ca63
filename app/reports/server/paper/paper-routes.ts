// PDFs of reports. The page sends the table that it shows, so that paper and screen have the same rows.
import { join } from 'node:path';
import { paperSizeOf } from '../../../documents/common/paper/parties.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { fewAtOnce } from '../../../frame/server/few-at-once.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import type { ReportColumn, ReportRow, ReportTable, ReportValue } from '../../common/report-table.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import { isWholeLedger, readWhole, type WholeLedgerName } from '../ledger/whole-ledgers.ts';
import { writeReportPdf } from './report-pdf.ts';
import type { drawReport, ReportPaper } from './report-pdf-worker.ts';

export const paperRoutes: Route[] = [
  { method: 'POST', path: '/api/reports/pdf', writes: 'viewersToo', handle: answerReportPdf },
];

async function answerReportPdf(call: CompanyCall) {
  const { rows } = await database.query<{ name: string; country: string | null }>(
    'SELECT name, country FROM companies WHERE id = $1',
    [call.companyId],
  );
  const { name: company, country } = rows[0]!;
  const { report } = fieldsOf(call.body);
  // The name of a whole ledger makes the server read the rows itself; any other body has to bring
  // its table along.
  const content = isWholeLedger(report)
    ? await readLedger(call, report, company)
    : { table: readTable(call.body, company) };
  // Read once, so that the paper and the name of the file bear the same day.
  const today = todayLocal();
  const pdf = await drawReportPaper({ ...content, today, size: paperSizeOf({ company_country: country }) });
  const name = `${content.table.paperTitle || content.table.title} ${today}.pdf`;
  return answerFile(call, { name, type: 'application/pdf', content: pdf });
}

/**
 * Said both when a ledger has too many rows and when the worker finds the drawing too much.
 */
const tooLong = 'This report is too long for a PDF. Choose a shorter period, or download it as CSV.';
/** Fewer rows are drawn before a worker has begun. */
const quickRows = 300;
/** A thousand pages. */
const mostRows = 50_000;

/** Their state of the books is held on a connection until the last row is read. */
const fewLedgers = fewAtOnce(2, 'Two of your ledgers are being made already. Wait until one of them is done.');

/** Of ledgers the page has only some rows. It sends their parameters as `query`, and its `filters` in words. */
function readLedger(call: CompanyCall, name: WholeLedgerName, company: string) {
  const { query, filters } = fieldsOf(call.body);
  // Brings the parameters into the form of a URL's query, where values are text; a number or an
  // object becomes an empty string.
  const parameters = Object.fromEntries(Object.entries(fieldsOf(query)).map(([key, value]) => [key, textOf(value)]));
  const request = { companyId: call.companyId, userRole: call.userRole, query: parameters, body: undefined };
  // The place is taken outside the snapshot, so a call that is refused for want of one never opens
  // a snapshot.
  return fewLedgers(call, () =>
    reportSnapshot(async (client) => {
      const ledger = await readWhole(name, client, request, { company, filters: textsOf(filters) });
      const parts: string[] = [];
      let count = 0;
      // The count is checked before a part is kept: 50,000 rows pass, and the part that goes
      // beyond them ends the reading. Each part becomes JSON at once, so its row objects needn't
      // pile up until the end.
      for await (const rows of ledger.parts) {
        count += rows.length;
        if (count > mostRows) throw badRequest(tooLong);
        parts.push(JSON.stringify(rows));
      }
      // The parts stay apart from the table; drawReport puts them behind the rows it has.
      return { table: ledger.table, parts };
    }),
  );
}

export async function drawReportPaper(paper: ReportPaper): Promise<Buffer> {
  const { table, parts, today, size } = paper;
  // A table of 300 rows is drawn right here, one of 301 in a worker. With parts it is always the
  // worker, however few rows there are, because only drawReport unpacks them.
  if (!parts && table.rows.length <= quickRows) return writeReportPdf(table, today, size);
  // The worker is found by file and by the name of its export, so renaming either has to be
  // followed here. The import above is for types only and doesn't load it.
  const file = join(import.meta.dirname, 'report-pdf-worker.ts');
  const limits = { timeoutMs: 120_000, tooMuch: tooLong };
  return Buffer.from(await runInWorker<typeof drawReport>(file, 'drawReport', paper, limits));
}

/**
 * These lists check at run time what the casts in readRow and readColumn then take for granted, so
 * they have to agree with the types of the table.
 */
const kinds = ['section', 'account', 'line', 'total', 'grand'];
const types = ['text', 'date', 'amount', 'change', 'count'];
const mostColumns = 60;
const deepest = 20;
/** So many stand beside each other. */
const mostFigures = 3;

/** What the page sends is drawn as text, whatever it says. */
function readTable(body: unknown, company: string): ReportTable {
  const { title, period, basis, filters, labelTitle, columns, rows, ...more } = fieldsOf(body);
  // A wrong shape is refused, whereas wrong texts further down just become empty.
  if (!Array.isArray(columns) || !Array.isArray(rows) || columns.length > mostColumns)
    throw badRequest('This is no table of a report');
  // The company's name comes from the database and not from the body. The page can't put another
  // one on the paper.
  return {
    title: textOf(title) || 'Report',
    company,
    period: textOf(period),
    basis: basis === 'cash' || basis === 'accrual' ? basis : null,
    filters: textsOf(filters),
    labelTitle: textOf(labelTitle),
    columns: columns.map(readColumn),
    rows: rows.map((row) => readRow(row, columns.length)),
    paperTitle: textOf(more.paperTitle),
    figures: Array.isArray(more.figures) ? more.figures.slice(0, mostFigures).map(readFigure) : [],
    emptyText: textOf(more.emptyText),
  };
}

function readFigure(figure: unknown): { title: string; text: string } {
  const { title, text } = fieldsOf(figure);
  return { title: textOf(title), text: textOf(text) };
}

function readColumn(column: unknown): ReportColumn {
  const { title, type } = fieldsOf(column);
  // One unknown type refuses the whole table, as does an unknown kind of row.
  if (!types.includes(type as string)) throw badRequest('This is no column of a report');
  return { title: textOf(title), type: type as ReportColumn['type'] };
}

function readRow(row: unknown, columnCount: number): ReportRow {
  const { kind, label, number, depth, values } = fieldsOf(row);
  if (!kinds.includes(kind as string) || !Array.isArray(values)) throw badRequest('This is no row of a report');
  // Depth is cut to a whole number from 0 to 20: 2.7 gives 2, -1 gives 0, 99 gives 20, and what is
  // no number gives 0. Values beyond the last column are dropped; a shorter row stays short.
  return {
    kind: kind as ReportRow['kind'],
    label: textOf(label),
    number: textOf(number) || null,
    depth: Math.min(Math.max(Math.trunc(Number(depth)) || 0, 0), deepest),
    values: values.slice(0, columnCount).map(readValue),
  };
}

const textsOf = (values: unknown): string[] => (Array.isArray(values) ? values.map(textOf) : []);

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Zero and empty text are values and stay; true, objects and missing values become null.
 */
const readValue = (value: unknown): ReportValue =>
  typeof value === 'string' || (typeof value === 'number' && Number.isFinite(value)) ? value : null;

// The sentences about a statement, and its board-ready PDF. The page sends the report that it shows.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { type BoardReportType, normalizeReportDataForExport } from '../../common/board-report.ts';
import { describeDay, describePeriod } from '../../common/report-table.ts';
import { readReportDate } from '../engine/report-scope.ts';
import { writeBoardPdf } from './board-pdf.ts';
import { writeNarrative } from './narrative.ts';

/**
 * In bytes, 5 MiB. The page posts the whole report with its rows, which can be long.
 */
const bodyLimit = 5 * 1024 * 1024;
/**
 * In characters; a longer text is cut off, not refused.
 */
const longestNarrative = 5000;

export const boardRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/reports/ai-narrative',
    writes: 'viewersToo',
    bodyLimit,
    // The company's name comes from the call and not from the body, here as in the PDF.
    handle: async (call) => ({
      narrative: await writeNarrative({ ...readRequest(call), company: call.company.name }),
    }),
  },
  {
    method: 'POST',
    path: '/api/reports/board-ready-pdf',
    writes: 'viewersToo',
    bodyLimit,
    failure: 'PDF generation failed',
    // The sentences are printed as the page sends them, so a reader's own wording is kept and the
    // model isn't asked again. Without a text the PDF gets an empty one.
    handle: async (call) => {
      const { type, report, from, to } = readRequest(call);
      const { narrative } = fieldsOf(call.body);
      const company = call.company.name;
      const content = await writeBoardPdf({
        type,
        company,
        report,
        period: type === 'balance-sheet' ? describeDay(to) : describePeriod(from, to),
        narrative: typeof narrative === 'string' ? narrative.slice(0, longestNarrative) : '',
        today: formatDateOnPaper(todayLocal()),
      });
      // One underscore for each character that isn't an ASCII letter or digit: "Acme & Co."
      // becomes "Acme___Co_".
      const plainName = company.replace(/[^A-Za-z0-9]/g, '_');
      const name = `Board_Ready_${type.replaceAll('-', '_')}_${plainName}_${to}.pdf`;
      return answerFile(call, { name, type: 'application/pdf', content });
    },
  },
];

/**
 * Must agree with `BoardReportType`, because the cast at the end of `readRequest` relies on this
 * check alone.
 */
const types: readonly string[] = ['income-statement', 'balance-sheet', 'cash-flow'];

/** The report's own dates count: the form may show those of another one. */
function readRequest(call: CompanyCall) {
  const { report_type: type, report_data: data } = fieldsOf(call.body);
  if (!types.includes(type as string) || typeof data !== 'object' || data === null)
    throw badRequest('Please generate the report first');
  // Gathers the dates in one body, as `readReportDate` takes a call. The two dates of the form are
  // laid over the report's fields of the same name, even when they are absent.
  const dates = { companyId: call.companyId, query: {}, body: { ...fieldsOf(data), ...datesSent(call.body) } };
  // The first date found wins: a sheet with `asOfDate` 2026-06-30 keeps it although the form sends
  // 2027-12-31 as `date_to`.
  const to = readReportDate(dates, 'asOfDate') ?? readReportDate(dates, 'dateTo') ?? readReportDate(dates, 'date_to');
  const from = readReportDate(dates, 'dateFrom') ?? readReportDate(dates, 'date_from');
  const report = normalizeReportDataForExport(type as string, data);
  // A report with nothing but an end covers that one day, and one without dates covers today.
  return { type: type as BoardReportType, report, from: from ?? to ?? todayLocal(), to: to ?? todayLocal() };
}

/**
 * Picks these two alone, so nothing else in the request can replace a field of the report.
 */
function datesSent(body: unknown) {
  const { date_from, date_to } = fieldsOf(body);
  return { date_from, date_to };
}

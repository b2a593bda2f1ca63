/*
 * Ties the key loan-summary, under which entry.ts lists the report, to the table built by
 * loansTable, shown as a list without dates to choose.
 */
import { drawnToday, listReport, type ReportKind } from '../../../reports/browser/kinds/report-kind.ts';
import { loansTable } from '../../common/loan-summary.ts';

export const reports: Record<string, ReportKind> = {
  'loan-summary': { dates: 'none', read: listReport('loan-summary', drawnToday(loansTable)) },
};

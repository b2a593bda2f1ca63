// What was paid in a period, by run and by employee.
import { listReport, type ReportKind, readReport } from '../../../reports/browser/kinds/report-kind.ts';
import type { PayrollSummary } from '../../common/payroll-reports.ts';
import { describeCoverage, payrollRegisterTable, payrollSummaryTable } from '../../common/payroll-tables.ts';

/**
 * Maps the report names that showPayrollReport passes on to the way each report is read and drawn,
 * both over a period.
 */
export const reports: Record<string, ReportKind> = {
  'payroll-register': { dates: 'period', read: listReport('payroll-register', payrollRegisterTable) },
  'payroll-summary': {
    dates: 'period',
    // The note on coverage is worked out from the same answer as the table, so the two can't
    // disagree.
    async read(query) {
      const data = await readReport<PayrollSummary>('payroll-summary', query);
      return { data, draw: (context) => payrollSummaryTable(data, context), note: describeCoverage(data) };
    },
  },
};

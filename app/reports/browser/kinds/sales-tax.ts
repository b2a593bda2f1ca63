/*
 * Reads the sales tax report for a period, sending only its two dates, under the names from_date
 * and to_date.
 */
import { salesTaxTable } from '../../common/activity-tables.ts';
import { listReport, type ReportKind } from './report-kind.ts';

export const reports: Record<string, ReportKind> = {
  'sales-tax': {
    dates: 'period',
    words: { name: 'Sales Tax report' },
    read(query) {
      const period = { from_date: query.get('dateFrom')!, to_date: query.get('dateTo')! };
      return listReport('sales-tax', salesTaxTable)(new URLSearchParams(period));
    },
  },
};

// What goods are worth, how they moved, and what has to be ordered.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { stockActivityTable } from '../../common/activity-tables.ts';
import { stockStatusTable, stockValueTable } from '../../common/list-tables.ts';
import { drawnToday, listReport, type ReportKind } from './report-kind.ts';

export const reports: Record<string, ReportKind> = {
  'inventory-activity': {
    dates: 'period',
    read: listReport('inventory-activity', stockActivityTable),
  },
  'inventory-valuation': {
    dates: 'none',
    read: (query) =>
      listReport('inventory-valuation', stockValueTable)(new URLSearchParams([...query, ['asOfDate', todayLocal()]])),
  },
  'stock-status': {
    dates: 'none',
    read: listReport('stock-status', drawnToday(stockStatusTable)),
  },
};

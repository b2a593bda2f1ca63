// What goods are worth, how they moved, and what has to be ordered.
import { stockActivityTable } from '../../common/activity-tables.ts';
import { stockStatusTable, stockValueTable } from '../../common/list-tables.ts';
import { drawnToday, listReport, type ReportKind } from './report-kind.ts';

export const reports: Record<string, ReportKind> = {
  'inventory-activity': {
    dates: 'period',
    read: listReport('inventory-activity', stockActivityTable),
  },
  'inventory-valuation': {
    dates: 'day',
    read: listReport('inventory-valuation', stockValueTable),
  },
  'stock-status': {
    dates: 'none',
    read: listReport('stock-status', drawnToday(stockStatusTable)),
  },
};

// Rows of which the statements of non-profits and governments are put together.
import type { ReportColumn, ReportRow } from '../../../reports/common/report-table.ts';

export const amounts = (...titles: string[]): ReportColumn[] => titles.map((title) => ({ title, type: 'amount' }));

export const section = (label: string): ReportRow => ({ kind: 'section', label, depth: 0, values: [] });

export const sum = (kind: 'line' | 'total' | 'grand', label: string, values: (number | null)[]): ReportRow => ({
  ...{ kind, label, depth: 0, values },
});

interface Account {
  accountName: string;
  accountNumber: string | null;
}

/** With an id it leads to the account's entries, which only accounts of the open books may have. */
export const account = (row: Account, values: (number | null)[], accountId?: number | null): ReportRow => ({
  kind: 'account',
  label: row.accountName,
  number: row.accountNumber,
  depth: 0,
  values,
  ...(accountId && { accountId }),
});

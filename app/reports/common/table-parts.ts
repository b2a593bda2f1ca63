// Heads, columns and rows that most reports are put together from.
import type { ReportColumn, ReportRow, ReportTable, ReportValue, TableContext } from './report-table.ts';

type TableHead = Pick<ReportTable, 'title' | 'company' | 'period' | 'basis' | 'filters'>;

/** `about` names what the report is on, before the filters. */
export function headOf(
  title: string,
  period: string,
  { company, filters = [] }: TableContext,
  about: string[] = [],
): TableHead {
  return { title, company, period, basis: null, filters: [...about, ...filters] };
}

export const columnsOf = (type: ReportColumn['type'], ...titles: string[]): ReportColumn[] =>
  titles.map((title) => ({ title, type }));

/** `opens` says what a click leads to. */
export const line = (label: string, values: ReportValue[], opens: Partial<ReportRow> = {}): ReportRow => {
  return { kind: 'line', label, depth: 0, values, ...opens };
};

export const total = (label: string, values: ReportValue[]): ReportRow => ({ kind: 'total', label, depth: 0, values });

/** What the report comes to. */
export const grand = (values: ReportValue[]): ReportRow => ({ kind: 'grand', label: 'Total', depth: 0, values });

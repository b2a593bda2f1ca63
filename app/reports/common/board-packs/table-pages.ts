// Any report's table as a page of a board pack.

import type { ReportColumn, ReportRow, ReportTable, ReportValue } from '../report-table.ts';
import { fmtDate, type TableColumn, type TableModel, type TableRow } from './table-model.ts';

/**
 * Dates are text here because cell has already written them out as words; a numeric unit would
 * turn them into dashes.
 */
const units = { amount: 'currency', count: 'count', change: 'percent', text: 'text', date: 'text' } as const;

export function pageOfTable(
  table: Pick<ReportTable, 'labelTitle' | 'columns' | 'rows' | 'emptyText'>,
  title: string,
  subtitle: string,
): TableModel {
  const { labelTitle, columns, rows, emptyText } = table;
  // Rows of totals alone count as nothing to show, and so does a table without rows. One section
  // or account row is enough to keep the table, and without an emptyText it is drawn in any case.
  const isEmpty = emptyText !== undefined && rows.every(({ kind }) => kind === 'total' || kind === 'grand');
  return {
    ...{ title, subtitle, labelHeader: labelTitle },
    columns: columns.map(({ title: label, type }): TableColumn => ({ label, unit: units[type] })),
    rows: rows.map((row) => pageRow(row, columns)),
    empty: isEmpty ? emptyText : null,
  };
}

function pageRow({ kind, label, depth, values }: ReportRow, columns: readonly ReportColumn[]): TableRow {
  // A heading carries no values or indent, as it spans the table.
  if (kind === 'section') return { kind: 'heading', label };
  // A grand total is drawn like any other total; the difference between the two ends here.
  const isSum = kind === 'total' || kind === 'grand';
  return {
    kind: isSum ? 'total' : 'line',
    label,
    values: columns.map(({ type }, index) => cell(values[index] ?? null, type)),
    ...(depth > 0 && { indent: depth }),
  };
}

/**
 * An empty date passes through unchanged and is later drawn as a dash.
 */
const cell = (value: ReportValue, type: ReportColumn['type']) =>
  type === 'date' && typeof value === 'string' && value !== '' ? fmtDate(value) : value;

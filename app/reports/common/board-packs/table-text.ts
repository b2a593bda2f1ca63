// How the figures, days and periods of a board pack are written: on its pages, in what changed, and for the language model.
import { cmpIsMonthEnd, cmpYmdParts } from '../comparison-periods.ts';
import { type CellUnit, fmtDate, type TableColumn, type TableModel, type TableRow } from './table-model.ts';

const forms: Record<Exclude<CellUnit, 'text' | 'currency'>, { decimals: number; suffix: string }> = {
  percent: { decimals: 1, suffix: '%' },
  ratio: { decimals: 2, suffix: '' },
  days: { decimals: 1, suffix: ' days' },
  months: { decimals: 1, suffix: ' mo' },
  count: { decimals: 0, suffix: '' },
};

/** Amounts below zero stand in brackets, as accountants write them. A value that is missing is a dash. */
export function fmtValue(value: unknown, unit?: string): string {
  const isMissing = value === null || value === undefined || value === '';
  if (unit === 'text') return isMissing ? '—' : String(value);
  const number = isMissing || (typeof value !== 'number' && typeof value !== 'string') ? Number.NaN : Number(value);
  if (!Number.isFinite(number)) return '—';
  const form = unit && Object.hasOwn(forms, unit) ? forms[unit as keyof typeof forms] : null;
  const digits = writeDigits(Math.abs(number), form?.decimals ?? 2);
  const isNegative = number < 0 && /[1-9]/.test(digits);
  if (!form) return isNegative ? `(${digits})` : digits;
  return `${isNegative ? '−' : ''}${digits}${form.suffix}`;
}

const writeDigits = (magnitude: number, decimals: number): string =>
  magnitude.toLocaleString('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });

/** The column's unit beats the row's, and that the table's. */
export const unitOfCell = (model: TableModel, column: TableColumn | undefined, row: TableRow): CellUnit =>
  column?.unit ?? row.unit ?? model.unit ?? 'currency';

const monthNames = 'January February March April May June July August September October November December'.split(' ');

/** 'September 2026', 'Q3 2026', 'Year 2026', 'Feb 1 – Apr 30, 2026'. Empty while a day is missing. */
export function periodLabel(start: string | null | undefined, end: string | null | undefined): string {
  if (!start || !end) return '';
  const [from, to] = [cmpYmdParts(start), cmpYmdParts(end)];
  if (from.year !== to.year) return `${fmtDate(start)} – ${fmtDate(end)}`;
  if (from.day === 1 && cmpIsMonthEnd(end)) {
    const months = to.month - from.month + 1;
    if (months === 1) return `${monthNames[from.month - 1]} ${from.year}`;
    if (months === 3 && from.month % 3 === 1) return `Q${(from.month + 2) / 3} ${from.year}`;
    if (months === 12) return `Year ${from.year}`;
  }
  return `${fmtDate(start).split(',')[0]} – ${fmtDate(end)}`;
}

// The one table in which every report leaves the system: screen, print, PDF and CSV draw it, and so do jobs without a page.
import Papa from 'papaparse';
import { centsToDecimal, formatMoney, toCents } from '../../frame/common/money.ts';
import type { AccountingMethod } from './statements.ts';

export interface ReportTable {
  title: string;
  company: string;
  /** 'January 1 to June 15, 2027' or 'As of June 15, 2027'. */
  period: string;
  basis: AccountingMethod | null;
  /** What the lines were chosen by, in words: 'Class: Retail'. */
  filters: string[];
  /** The head of the column of labels. */
  labelTitle: string;
  columns: ReportColumn[];
  rows: ReportRow[];
  /** What papers and files are called, where many have this title. */
  paperTitle?: string;
  /** What the report comes to, above its rows. */
  figures?: { title: string; text: string }[];
  /** What stands there when nothing was found. */
  emptyText?: string;
}

export interface ReportColumn {
  title: string;
  /** 'change' is a percentage with its sign. */
  type: 'text' | 'date' | 'amount' | 'change' | 'count';
  /** Green where it is good, red where it is bad. */
  isGrowth?: true;
}

export type ReportValue = string | number | null;

export interface ReportRow {
  /** A section begins with its name and ends with its total; 'grand' is what the report comes to. */
  kind: 'section' | 'account' | 'line' | 'total' | 'grand';
  label: string;
  /** The account's number, which stands before its name. */
  number?: string | null;
  /** 0 at the left edge. */
  depth: number;
  isParent?: boolean;
  /** Of an account with others below it: what was posted to itself. */
  isOwn?: boolean;
  /** The less it grows, the better. */
  isCost?: boolean;
  /** One for each column. A section may have none. */
  values: ReportValue[];
  /** What a click opens. */
  accountId?: number;
  transactionId?: number;
  /** By the types of records that post entries, and 'customer' and 'vendor'. */
  record?: { type: string; id: number };
}

export interface TableContext {
  company: string;
  filters?: string[];
  hideZeros?: boolean;
}

const monthNames = 'January February March April May June July August September October November December'.split(' ');

function writeDay(date: string, withYear = true): string {
  const [year, month, day] = date.split('-').map(Number) as [number, number, number];
  return `${monthNames[month - 1]} ${day}${withYear ? `, ${year}` : ''}`;
}

/** 'January 1 to June 15, 2027': the year stands once where both days have it. */
export function describePeriod(from: string, to: string): string {
  if (from === to) return writeDay(to);
  return `${writeDay(from, from.slice(0, 4) !== to.slice(0, 4))} to ${writeDay(to)}`;
}

/** For periods that may be open at either end. */
export function describeDays(from: string | null, to: string | null): string {
  if (from && to) return describePeriod(from, to);
  if (from) return `Since ${writeDay(from)}`;
  return to ? `Up to ${writeDay(to)}` : 'All dates';
}

export const describeDay = (date: string): string => `As of ${writeDay(date)}`;

/** The line below the title: 'January 1 to June 15, 2027, accrual basis'. */
export function describeTable({ period, basis, filters }: ReportTable): string {
  return [period, ...(basis ? [`${basis} basis`] : []), ...filters].join(', ');
}

/** Nothing but sums. */
export const isEmptyTable = ({ rows }: Pick<ReportTable, 'rows'>): boolean =>
  rows.every((row) => row.kind === 'grand' || row.kind === 'total');

/** A value as people read it. Zero is a dash, in rows that aren't sums; only the result has a currency sign. */
export function writeValue(value: ReportValue, { type }: ReportColumn, kind: ReportRow['kind'] = 'line'): string {
  if (value === null || value === '') return '';
  if (typeof value === 'string') return type === 'date' ? writeDate(value) : value;
  if (type === 'change') return `${value < 0 ? '−' : '+'}${Math.abs(value).toFixed(1)}%`;
  if (type !== 'amount') return String(value);
  const cents = toCents(value) ?? 0;
  if (cents === 0 && kind !== 'total' && kind !== 'grand') return '–';
  return formatMoney(cents, kind === 'grand' ? '$' : '');
}

/** Ledgers and journals have dates where other reports have names. */
export const writeLabel = ({ label }: ReportRow): string =>
  /^\d{4}-\d\d-\d\d$/.test(label) ? writeDate(label) : label;

/** '06/15/2027'. */
function writeDate(date: string): string {
  const [year, month, day] = date.slice(0, 10).split('-');
  return day ? `${month}/${day}/${year}` : date;
}

/** Spreadsheets run cells that begin so. */
export const formulaStart = /^[=+\-@\t\r]/;
/** Amounts below zero, and the dash that stands for nothing. */
const harmless = /^-(\d+(\.\d+)?)?$/;

/** For cells of any CSV file. Not left to the library, which would take figures below zero for formulas too. */
export const guardCell = (value: unknown): unknown =>
  typeof value === 'string' && formulaStart.test(value) && !harmless.test(value) ? `'${value}` : value;

/** The table as a CSV file. Amounts are bare numbers, names keep their depth. What stands above the rows elsewhere ends it. */
export function tableToCsv(table: ReportTable): string {
  const head = [table.labelTitle, ...table.columns.map((column) => column.title)];
  const figures = (table.figures ?? []).map(({ title, text }) => [title, text]);
  return `\uFEFF${writeCsvRows([head, ...table.rows.map((row) => csvCells(row, table.columns)), ...figures])}`;
}

export function csvCells({ label, number, depth, values }: ReportRow, columns: readonly ReportColumn[]): unknown[] {
  const name = number ? `${number} - ${label}` : label;
  return ['  '.repeat(depth) + name, ...columns.map(({ type }, index) => csvValue(values[index] ?? null, type))];
}

/** Rows of a CSV file, with a line feed after each. Texts stand in quotes. */
export function writeCsvRows(rows: readonly (readonly unknown[])[]): string {
  if (rows.length === 0) return '';
  const quotes = (value: unknown) => typeof value === 'string' && value !== '';
  return `${Papa.unparse(
    rows.map((row) => row.map(guardCell)),
    { quotes, newline: '\n' },
  )}\n`;
}

/** Figures are no texts: they stand without quotes, with their decimals. */
function csvValue(value: ReportValue, type: ReportColumn['type']): unknown {
  if (typeof value !== 'number') return value ?? '';
  const digits = type === 'amount' ? centsToDecimal(toCents(value) ?? 0) : type === 'change' ? value.toFixed(1) : value;
  return { toString: () => String(digits) };
}

// One report of a board pack, frozen as a table: what it says stays as it was, whatever is posted later.

export type FigureUnit = 'currency' | 'percent' | 'ratio' | 'days' | 'months' | 'count';
export type CellUnit = FigureUnit | 'text';
export type Tone = 'good' | 'warn' | 'bad' | null;

export interface TableColumn {
  label: string;
  /** A second line of the header. */
  sub?: string;
  /** Beats the unit of the row and of the table. */
  unit?: CellUnit;
  /** Cells are drawn as badges in their tone. */
  badge?: boolean;
  highlightNegative?: boolean;
}

export interface TableRow {
  /** A heading spans the table, a spacer is a gap, a total closes what stands above it. */
  kind: 'line' | 'heading' | 'spacer' | 'total';
  label: string;
  /** One for each column; null leaves it blank. */
  values?: (number | string | null)[];
  unit?: CellUnit;
  indent?: number;
  tones?: Tone[];
}

export interface TableModel {
  title: string;
  subtitle?: string;
  /** Above the labels of the rows. */
  labelHeader: string;
  /** 'currency' when there is none. */
  unit?: CellUnit;
  columns: TableColumn[];
  rows: TableRow[];
  notes?: string[];
  /** Stands in place of a table without anything to show. */
  empty?: string | null;
}

/** A headline number, by which two revisions of a pack are compared. */
export interface ReportFigure {
  key: string;
  label: string;
  value: number | null;
  unit: FigureUnit;
}

export interface BoardReport {
  model: TableModel;
  figures: ReportFigure[];
  /** Sentences that name the report. */
  warnings: string[];
}

const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/** 'Sep 30, 2026' */
export function fmtDate(date: string): string {
  const [year, month, day] = date.slice(0, 10).split('-').map(Number) as [number, number, number];
  return `${months[month - 1]} ${day}, ${year}`;
}

// What a report consists of on screen, and how most of them are read.
import type { TemplateResult } from '../../../frame/browser/draw.ts';
import type { ReportEntry } from '../../../frame/browser/entries.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import type { PartyColumn } from '../../common/party-transactions.ts';
import type { ReportRow, ReportTable, TableContext } from '../../common/report-table.ts';

export interface DrawContext extends TableContext {
  showAmountChange: boolean;
  showPercentChange: boolean;
  /** Of the report on one customer. */
  customerColumns: readonly PartyColumn[];
}

/** What the figures of a column were added up from. */
export interface FigureSpan {
  /** Null for a balance, which goes back to the first entry. */
  from: string | null;
  to: string;
  /** It shows all that was posted, closings of years too. */
  hasClosings?: true;
  /** Further parameters, as of a column for one class. */
  only?: Record<string, string>;
}

/** Rows that follow those on screen, and how to get the ones after them. */
export interface ReportPart {
  rows: ReportRow[];
  next: (() => Promise<ReportPart>) | null;
}

export interface ReadReport {
  /** The answer itself. */
  data: unknown;
  draw(context: DrawContext): ReportTable;
  /** By the table's columns; empty where figures don't open anything. */
  spans?: (FigureSpan | null)[];
  /** How debits count in the figures; absent where they count as in the account's own balance. */
  sign?: 'credits' | 'by column';
  /** Of a long report: what goes on below the table. */
  next?: ReportPart['next'];
  /** The lines of an account, which open below it. */
  readLines?(accountId: number): Promise<ReportPart>;
  /** Of a long report: all of it, for paper and files. */
  readWhole?(context: DrawContext): Promise<ReportTable>;
  /** The server can make its PDF from the parameters alone. */
  isLedger?: true;
  /** What readers have to know. */
  note?: string;
  /** Its sections can be closed. */
  hasFolds?: true;
  /** What can be done with the record of a row. */
  buttonsOf?(row: ReportRow): TemplateResult;
  /** What follows from the report, such as what to do about one that can't be right. */
  below?: TemplateResult;
}

/** Fields of a report's own, for what doesn't fit into the line of filters. They stand where the report will. */
export interface ReportSetup {
  /** Draws the fields with what the last report was made from. `run` makes the next one. */
  open(place: HTMLElement, run: () => unknown): Promise<void>;
  /** Takes over what the fields say; false, with a word to the user, when that makes no report. */
  take(): boolean;
  /** What the report on screen was made from. */
  capture(): Record<string, unknown>;
  restore(stored: Record<string, unknown>): void;
}

/** What users are told about a report, where that isn't made of its title. */
export interface ReportWords {
  /** As in 'Please select a company before using sales report'. */
  name?: string;
  /** Before the server's reason. */
  refused?: string;
  /** When the server says nothing; empty where the reason is told all the same. */
  noAnswer?: string;
  /** When there is nothing to print yet. */
  missing?: string;
  /** When the browser opens no window for the paper. */
  noPaper?: string;
}

/** What narrows a report down, and how it is read and drawn. */
export interface ReportKind {
  dates: 'period' | 'day' | 'none';
  /** Where its period begins as long as nobody has chosen one; otherwise that is the year. */
  startsWith?: 'month';
  words?: ReportWords;
  hasBasis?: boolean;
  isCompared?: boolean;
  isFiltered?: boolean;
  /** It lists bills, which have no sales rep. */
  isOfBills?: boolean;
  hidesZeros?: boolean;
  /** Whom or what it is about, to be chosen first. */
  subject?: 'customer' | 'vendor' | 'account';
  /** The reader chooses its columns. */
  hasColumnChoice?: boolean;
  setup?: ReportSetup;
  read(query: URLSearchParams): Promise<ReadReport>;
}

export type Report = ReportEntry & ReportKind;

export const readReport = <Answer>(name: string, query: URLSearchParams) =>
  request<Answer>('GET', `/api/reports/${name}?${query}`);

/** A report whose figures open nothing but the records that its rows name. */
export function listReport<Answer>(
  path: string,
  draw: (answer: Answer, context: DrawContext) => ReportTable,
): ReportKind['read'] {
  return async (query) => {
    const data = await readReport<Answer>(path, query);
    return { data, draw: (context) => draw(data, context) };
  };
}

/** Of reports that say how things are now. */
export const drawnToday =
  <Answer>(draw: (answer: Answer, today: string, context: TableContext) => ReportTable) =>
  (answer: Answer, context: TableContext) =>
    draw(answer, todayLocal(), context);

export const noPaper = 'Pop-up blocked! Please allow pop-ups for this site to print reports.';

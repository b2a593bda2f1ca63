// What a screen says of its list of records.
import type { Pagination } from '../../common/pagination.ts';
import type { Content } from '../draw.ts';
import type { IconName } from '../icons.ts';
import type { ListedRecord, RowParts } from './record-rows.ts';

export interface RecordListOptions<Row extends ListedRecord, Summary = unknown> extends RowParts<Row> {
  /** What the list holds: 'invoices'. */
  records: string;
  /** Reads a page. The query holds `page`, `limit`, and each filter that is set under its field's name. */
  read(query: URLSearchParams): Promise<ListAnswer<Row, Summary>>;
  /** What the list says first, from the answer's summary. */
  figures?: readonly Figure<Summary>[];
  /** A field to search in, which the query calls `search`. */
  search?: { id?: string };
  /** Further fields, each with a `name`. Those that are empty set no condition. */
  filters?: Content;
  /** Rows have two lines on a phone also without a status: their text doesn't fit between date and amount. */
  twoLines?: true;
  /** They say what is shown of the records, and leave none out. */
  filtersKeepAll?: true;
  /** What can be done with ticked rows. Without it there is nothing to tick. */
  bulkActions?: readonly BulkAction<Row>[];
  /** Of a row, for the sum of the ticked ones. */
  amountOf?(row: Row): string | number;
  /** What stands in place of an empty list, above the buttons that fill it. */
  empty: { icon: IconName; title: string; text: string };
  /** The one filled button, which begins a new record. */
  create?: ListButton;
  /** Quiet buttons beside it. */
  buttons?: readonly ListButton[];
  /** Runs each time the view shows, for what else it needs: the choices of a filter. */
  onShow?(): unknown;
  /** By which other code finds the body of the table and the box that stands for all rows. */
  ids?: { body?: string; tickAll?: string };
}

export interface ListViewOptions<Row extends ListedRecord, Summary = unknown> extends RecordListOptions<Row, Summary> {
  /** After these changes the rows are read anew while the view is on screen: `[onTripsChanged, onJournalChanged]`. */
  follows?: readonly ((read: () => unknown) => unknown)[];
}

export interface ListAnswer<Row, Summary = unknown> {
  rows: readonly Row[];
  /** Left out by a route that answers all rows at once: the list makes the pages itself. */
  pagination?: Pagination;
  summary?: Summary;
}

export interface ListButton {
  text: string;
  icon: IconName;
  run(): unknown;
  /** It changes nothing, so viewers are offered it too. */
  reads?: true;
  /** An empty list offers it too. */
  fillsList?: true;
}

/** It resolves to true when it has changed the rows: they are read anew, and none is ticked any more. */
export interface BulkAction<Row> {
  text: string;
  icon: IconName;
  run(rows: Row[]): unknown;
  /** It changes nothing, so viewers are offered it too. */
  reads?: true;
}

/** One of the figures above a list, from the summary that the server sends with each page. */
export interface Figure<Summary> {
  title: string;
  amount?(summary: Summary): number | string;
  /** In place of an amount. */
  count?(summary: Summary): number;
  text?(summary: Summary): string;
  /** Red unless it is zero: what is late. */
  isBad?: true;
  /** By which other code finds it. */
  id?: string;
}

// What a kind of document brings to the writer: its tables, its number series and its journal lines. The rest is shared.
import type { BodyColumns } from '../../frame/common/body-columns.ts';
import type { Transaction } from '../../frame/server/database.ts';
import type { TrackedEntity } from '../../ledger/server/dimensions/tracking-assignments.ts';
import type { EntryLine } from '../../ledger/server/journal/journal-lines.ts';

export interface DocumentKind {
  /** As people call it. Journal entries, tags, stock movements and the audit log name it so. */
  type: string;
  /** The name under which tags refer to it; null for kinds that carry none. */
  tagged: TrackedEntity | null;
  table: string;
  itemTable: string;
  /** The column of the item table that names the document. */
  itemOwner: string;
  number: { column: string; prefix: string };
  dateColumn: string;
  party: { column: string; table: 'customers' | 'vendors'; type: 'customer' | 'vendor' };
  /** The header's columns that a body may fill, besides those that every document has. */
  columns: BodyColumns;
  /** The same for a line. */
  itemColumns: BodyColumns;
  /** Which table the ids in those columns belong to. Only the company's own are taken. */
  references: Record<string, string>;
  /** The status that a save gives, from the one asked for and the one that the document had. */
  statusAfter(asked: unknown, stored: string | null): string;
  /** Throws when a stored document may not become what the body asks for. */
  refuseChange?(stored: DocumentRow, fields: Record<string, unknown>): void;
  /** Absent for documents that only promise something: estimates and orders. */
  posting?: DocumentPosting;
}

export interface DocumentPosting {
  /** The journal's `transaction_type`. */
  entryType: string;
  goods: 'sold' | 'returned' | 'received';
  /** A document that is not issued posts nothing and moves no stock. */
  isIssued(status: string): boolean;
  /** Gives lines that carry money but no account the one that it goes to, in place. */
  findAccounts(client: Transaction, companyId: number, lines: DocumentLine[]): Promise<void>;
  /** The entry's lines, in US dollars. */
  journalLines(client: Transaction, companyId: number, document: WrittenDocument): Promise<EntryLine[]>;
}

/** A stored header with all of its columns; these ones every kind has. */
export interface DocumentRow {
  id: number;
  status: string;
  transaction_id: number | null;
  updated_at: Date;
  [column: string]: any;
}

/** A line on its way into the item table. */
export interface DocumentLine {
  id: number | null;
  line_type: string;
  description: string | null;
  quantity: string;
  /** The percentage, on lines that are one. */
  unit_price: string;
  /** Percent; null takes the document's. */
  tax_rate: string | null;
  product_id: number | null;
  account_id: number | null;
  amount: string;
  [column: string]: unknown;
}

/** A document as it was just written. */
export interface WrittenDocument {
  row: DocumentRow;
  lines: DocumentLine[];
}

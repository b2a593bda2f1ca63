// What a kind of document brings to the writer: its tables, its number series and its journal lines. The rest is shared.
import type { BodyColumns } from '../../frame/common/body-columns.ts';
import { capitalizeFirst } from '../../frame/common/words.ts';
import type { Author } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';
import type { GoodsLine } from '../../inventory/server/costing/document-goods.ts';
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
  number: {
    column: string;
    prefix: string;
    /** Numbers that begin like this come from elsewhere, and the series doesn't continue them. */
    notCounted?: string;
  };
  dateColumn: string;
  party: {
    column: string;
    table: 'customers' | 'vendors';
    type: 'customer' | 'vendor';
    /** The document keeps for which other company of the user's the party stands. */
    mayBePartner?: boolean;
    /** Whoever pays at once may stay unnamed. */
    isOptional?: boolean;
  };
  /** The header's columns that a body may fill, besides those that every document has. */
  columns: BodyColumns;
  /** The same for a line. */
  itemColumns: BodyColumns;
  /** Which table the ids in those columns belong to. Only the company's own are taken. */
  references: Record<string, string>;
  /** Gives the number where it isn't the next of the house's own series: vendors number their bills themselves. */
  takeNumber?(client: Transaction, companyId: number, request: NumberRequest): Promise<string>;
  /** A line's `amount` rules where it isn't quantity times price, until one of the two changes. */
  keepsAmounts?: boolean;
  /** Columns that readers get beside the stored ones, or in place of what isn't for everybody, as SQL. */
  columnsOfReaders?: string;
  /** The status that a save gives, from the one asked for and the one that the document had. */
  statusAfter(asked: unknown, stored: string | null): string;
  /** Throws when a stored document may not become what the body asks for. */
  refuseChange?(stored: DocumentRow, fields: Record<string, unknown>): void;
  /**
   * Completes a written header and its priced lines, in place, before the lines are stored. Throws when the document can't
   * stand like this.
   */
  settle?(client: Transaction, companyId: number, document: WrittenDocument, stored: DocumentRow | null): Promise<void>;
  /** Before a stored document is deleted: lets go of what refers to it, and throws where it must stay. */
  release?(client: Transaction, companyId: number, stored: DocumentRow, author: Author): Promise<void>;
  /** Absent for documents that only promise something: estimates and orders. */
  posting?: DocumentPosting;
}

/** 'Invoice'. */
export const titleOf = ({ type }: DocumentKind): string => capitalizeFirst(type);

export const missingSentence = (kind: DocumentKind): string => `${titleOf(kind)} not found`;

export interface NumberRequest {
  /** The body that is saved. */
  fields: Record<string, unknown>;
  /** Null when a new document gets the next number. */
  typed: string | null;
  /** The stored document that is changed, or 0. */
  ownId: number;
}

export interface DocumentPosting {
  /** The journal's `transaction_type`. */
  entryType: string;
  goods: 'sold' | 'returned' | 'received';
  /** A document that is not issued posts nothing and moves no stock. */
  isIssued(status: string): boolean;
  /** Gives lines that carry money but no account the one that it goes to, in place. */
  findAccounts(client: Transaction, companyId: number, lines: DocumentLine[], row: DocumentRow): Promise<void>;
  /** The lines as stock takes them, where their amounts aren't in US dollars. */
  goodsLines?(document: WrittenDocument): GoodsLine[];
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
  /** An amount that stands whatever quantity and price come to. */
  given_amount?: string | null;
  [column: string]: unknown;
}

/** A document as it was just written. */
export interface WrittenDocument {
  row: DocumentRow;
  lines: DocumentLine[];
}

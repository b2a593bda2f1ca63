// What the tables are to backups, restores and companies that move: all of them copy rows without knowing any area. The
// database tells most of it itself; here an area says, beside its tables, what can't be seen there.

/** Tables whose rows lead to a company, by `company_id` or over a foreign key, are the company's without a word. */
export type TableKind =
  /** People, sessions and the like: in no backup, and a restore leaves them as they are. */
  | 'installation'
  /** In backups of the whole database, but never part of a single company that moves. */
  | 'not transferable';

/** By the name of the table. Only what differs from the rule has to be said. */
export type TableNotes = Record<string, TableKind | TableFacts>;

export interface TableFacts {
  kind?: TableKind;
  /**
   * What other records call one of this table, beside its own name in the singular: in columns such as `owner_type`, and
   * as the stem of `…_id` where no foreign key says what is meant.
   */
  calledAs?: string[];
  /**
   * The table whose ids a column holds, where neither a foreign key nor the column's name tells; null when the column
   * holds no ids of these books. A text may have other signs around its id: 'session_12'. Within JSON, members called `…_id`, `…Id` or `…Ids` are found by the same rule.
   */
  ids?: Record<string, string | null>;
  /**
   * The column through which a company's rows are found, where none of the table's indexes knows the company: otherwise
   * those of all companies are gone through.
   */
  foundBy?: string;
  /** Columns written with `encrypt`, beside those called `…_encrypted`. */
  encrypted?: string[];
  /** The column with the user whose own the row is. Nobody else gets to see it, also not after a move. */
  private?: string;
  /**
   * What columns hold in a copy of the company, as SQL over the row's own columns: a copy begins nothing by itself that
   * its original does too, and takes no token along.
   */
  inCopies?: Record<string, string>;
  /**
   * Columns that name something which this installation may reach for whoever has the row, such as an account at a bank. From
   * the file of a company come only rows that the company has now: anybody could have written a file that names what is
   * others', or have kept one from before they left.
   */
  reaches?: string[];
  /**
   * For rows that let somebody in, such as keys: which of them do, and how they end, as SQL. What was ended since a backup
   * stays so when that is restored. `key` is the column that lets them in, where a row may get another one.
   */
  opens?: { condition: string; end: string; key?: string };
  /**
   * For a table that is not transferable and owns records of companies: the condition on its rows, as SQL, under which they
   * own these again when a company gets its own file back.
   */
  ownsWhile?: string;
  /**
   * Where a file is added to books that have such a row already, for instance stock of the same product: what becomes of
   * it, as SQL over `mine` and `excluded`. An empty object says that no two rows are ever the same.
   */
  inMerges?: Record<string, string>;
}

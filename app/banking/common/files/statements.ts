// What server and page say to each other about statements that come as files.

/** A line of a statement in PDF. Money into the account is above 0, for cards too. */
export interface PdfStatementLine {
  date: string | null;
  description: string;
  /** Numbers of references, a card's second date and the like; empty without any. */
  memo: string;
  amount: number;
}

/** What a statement in PDF says. Balances have the sign of its lines: what is owed on a card is below 0. */
export interface PdfStatement {
  /** What has read the lines. */
  source: string;
  statementDate: string | null;
  openingBalance: number | null;
  endingBalance: number | null;
  transactions: PdfStatementLine[];
}

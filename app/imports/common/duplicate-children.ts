// Accounts of the same name under different parents: what the repair of exported files finds, and what people decide about it.

export interface AmbiguousLine {
  /** In the file of all transactions. */
  line: number;
  transaction: { date?: string; type?: string; name?: string; amount?: number | null; memo?: string };
}

export interface ReviewItem {
  key: string;
  /** As the transactions call the account. */
  name: string;
  suggestions: string[];
  suggestedPath: string;
  lines: AmbiguousLine[];
}

export interface TypeStats {
  count: number;
  items: number;
}

/** `fix-duplicate-children`. The corrected files come once the request says what was decided. */
export interface DuplicateChildren {
  success: true;
  typeStats: Record<string, TypeStats>;
  allAccounts: { path: string; type: string }[];
  reviewItems: ReviewItem[];
  analysisStats: { transactions: number; ambiguousLines: number };
  fixedAccountsCSV?: string;
  fixedCSV?: string;
  fixedCustomerCSV?: string;
  fixedVendorCSV?: string;
}

/** An account that people looked up themselves. */
export const customPrefix = '__CUSTOM:';
/** The lines stay as they are. */
export const skipDecision = '__SKIP__';

const preciseTypes = ['Invoice', 'Bill', 'Bill Pmt -Check', 'Bill Pmt -CCard', 'Payment', 'Credit Memo', 'Bill Credit'];

/** What customers and vendors are charged or pay; of other types a collective account is good enough. */
export const needsPreciseMatch = (type: string): boolean =>
  preciseTypes.some((precise) => type.toLowerCase().includes(precise.toLowerCase()));

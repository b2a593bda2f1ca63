// What the server answers of a tax year's figures.
import type { AccountingMethod } from '../../../reports/common/statements.ts';
import type { ReturnForm } from './official-lines.ts';

/** An account with its figure, as the lists of the tax center show it. */
export interface TaxCategory {
  id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
  account_subtype: string | null;
  tax_line: string | null;
  /** Expenses and balances are above 0 for debits, income for credits. */
  total_amount: number;
  /** The same as decimal text, in the list of the balance sheet. */
  balance?: string;
}

interface TaxYearHead {
  company: string;
  ein: string;
  period: { start: string; end: string };
  form: ReturnForm;
  formName: string;
  /** Whose forms the lines are taken from: the last known ones for years that have none yet. */
  formYear: number;
  basis: AccountingMethod;
}

export interface ReturnWorksheet extends TaxYearHead {
  sections: WorksheetSection[];
  checks: {
    labels: { income: string; deductions: string; net: string };
    totalIncome: number;
    totalDeductions: number;
    net: number;
    balanceSheet?: { begin: BalanceCheck; end: BalanceCheck };
  };
  unconnected: { number: string; name: string; amount: number }[];
}

export interface WorksheetSection {
  title: string;
  balanceSheet: boolean;
  lines: WorksheetLine[];
}

export interface WorksheetLine {
  key: string;
  line: string;
  description: string;
  /** The year's, or that of its last day on the balance sheet. */
  amount: number;
  /** On the day before the year began; 0 outside the balance sheet. */
  begin: number;
  /** The return takes it off. */
  less: boolean;
  accounts: { number: string; name: string; begin: number; amount: number }[];
}

export interface BalanceCheck {
  assets: number;
  liabilitiesAndEquity: number;
  balanced: boolean;
}

export interface TaxTrialBalance extends TaxYearHead {
  wholeDollars: boolean;
  rows: TaxTrialBalanceRow[];
  totals: { debits: number; credits: number; balanced: boolean };
  unconnected: { account_number: string; account_name: string; amount: number }[];
}

export interface TaxTrialBalanceRow {
  account_number: string;
  account_name: string;
  account_type: string;
  debit: number;
  credit: number;
  tax_line: string;
  tax_line_label: string;
}

export interface TxfExport {
  success: true;
  taxYear: number;
  recordCount: number;
  txfContent: string;
  filename: string;
  unmappedAccounts: { account_number: string; account_name: string; tax_line: string }[];
}

export type ReadinessKind = 'unconnected' | 'unreconciled' | 'drafts' | 'uncategorized' | 'contractors';

export interface ReadinessItem {
  name: string;
  /** A document's, or up to which day an account is reconciled. */
  date: string | null;
  amount: number | null;
  /** What a click opens: the account's register, or the document's form. */
  accountId?: number;
  record?: { type: 'invoice' | 'bill'; id: number };
}

export interface TaxReadiness {
  taxYear: number;
  /** One for each kind that was looked at. `items` are the first ones of `count`. */
  checks: { kind: ReadinessKind; count: number; items: ReadinessItem[] }[];
}

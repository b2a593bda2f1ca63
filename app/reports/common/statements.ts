// The answers of the statements, as server, page and papers share them.
import type { BalanceSection, IncomeSection } from './sections.ts';

export type AccountingMethod = 'accrual' | 'cash';

/** Lines of equity that no account holds have a text as id: they open no register. */
export type StatementRowId = number | 'retained-earnings' | 'net-income' | 'cash-basis-adjustment' | 'others';

export interface StatementAccount {
  id: StatementRowId;
  accountName: string;
  accountNumber: string | null;
  parentAccountId: number | null;
}

export interface IncomeAccount extends StatementAccount {
  /** Above 0 where the account did what accounts of its type do. */
  periodActivity: number;
  /** The balance kept on the account, of whatever period. */
  balance: number;
}

export interface IncomeTotals {
  totalIncome: number;
  totalOtherIncome: number;
  totalCOGS: number;
  grossProfit: number;
  totalExpenses: number;
  totalOtherExpenses: number;
  netIncome: number;
}

export interface IncomeStatement extends Record<IncomeSection, IncomeAccount[]> {
  dateFrom: string;
  dateTo: string;
  accountingMethod: AccountingMethod;
  totals: IncomeTotals;
}

export interface BalanceAccount extends StatementAccount {
  accountType: string;
  balance: number;
}

export interface BalanceTotals {
  totalCurrentAssets: number;
  totalFixedAssets: number;
  totalOtherAssets: number;
  totalAssets: number;
  totalCurrentLiabilities: number;
  totalLongTermLiabilities: number;
  totalLiabilities: number;
  totalEquity: number;
}

/** What of equity comes from income and expenses. Its lines stand among the accounts of equity already. */
export interface ShownEarnings {
  fiscalYearStart: string;
  /** Null on the last day of a closed year, whose income is in retained earnings. */
  currentNetIncome: number | null;
  /** What retained earnings show beyond their account's own balance. */
  retainedEarningsAdjustment: number;
  /** Null on the accrual basis. */
  cashBasisAdjustment: number | null;
}

export interface BalanceSheet extends Record<BalanceSection, BalanceAccount[]> {
  asOfDate: string;
  accountingMethod: AccountingMethod;
  earnings: ShownEarnings;
  totals: BalanceTotals;
}

export interface ComparedRow extends StatementAccount {
  values: number[];
}

export interface ComparedSection {
  label: string;
  totalLabel: string;
  rows: ComparedRow[];
  total: number[];
}

/** Statements of several periods side by side, the newest first. */
export interface Comparison {
  report: 'income-statement' | 'balance-sheet';
  accountingMethod: AccountingMethod;
  periods: { label: string; dateFrom: string; dateTo: string }[];
  sections: ComparedSection[];
  summary: { label: string; values: number[]; emphasis: boolean }[];
}

// What the reports over several companies answer. Accounts of the same type and name are one row, whichever company has them.
import {
  type BalanceSection,
  type IncomeSection,
  incomeSections,
  isIncomeSection,
  sectionOf,
} from '../../reports/common/sections.ts';
import type { AccountingMethod, BalanceTotals, IncomeTotals } from '../../reports/common/statements.ts';

export interface ChosenCompany {
  id: number;
  name: string;
}

/** By company id. A company without such an account has no entry. */
export type ByCompany<Value> = Record<number, Value>;

export interface MergedAccount {
  accountName: string;
  /** The first number that one of the companies has for it. */
  accountNumber: string | null;
  accountType: string;
  /** Above 0 where the account did what accounts of its type do. */
  balances: ByCompany<number>;
}

export interface CombinedTrialBalance {
  companies: ChosenCompany[];
  accounts: MergedAccount[];
  totals: ByCompany<{ debits: number; credits: number }>;
  /** The day that was asked for. The balances are those of today all the same. */
  asOfDate: string;
}

export interface ConsolidatedIncome {
  companies: ChosenCompany[];
  startDate: string;
  endDate: string;
  accountingMethod: AccountingMethod;
  accounts: MergedAccount[];
  totals: ByCompany<IncomeTotals>;
}

export interface ConsolidatedBalance {
  companies: ChosenCompany[];
  asOfDate: string;
  accountingMethod: AccountingMethod;
  sections: Record<BalanceSection, MergedAccount[]>;
  totals: ByCompany<BalanceTotals>;
}

export interface ComparedAccount {
  name: string;
  balance: number;
}

export interface ComparativeIncome {
  startDate: string;
  endDate: string;
  companies: (ChosenCompany & {
    accountingMethod: AccountingMethod;
    totals: IncomeTotals;
  } & Record<IncomeSection, ComparedAccount[]>)[];
}

export interface ClientSummary {
  asOfDate: string;
  companies: (ChosenCompany & {
    cash: number;
    receivables: number;
    payables: number;
    /** Of the fiscal year up to today. */
    income: number;
    netIncome: number;
    /** The day of the latest entry; null in empty books. */
    lastEntryDate: string | null;
  })[];
}

export interface CompanyMetrics {
  revenue: number;
  expenses: number;
  netIncome: number;
}

export interface CompanyComparison {
  startDate: string;
  endDate: string;
  companies: (ChosenCompany & {
    current: CompanyMetrics;
    /** On the same days a year before. */
    previous: CompanyMetrics;
    assets: number;
    liabilities: number;
    equity: number;
  })[];
}

/** The type under which an account is merged. Older names of a type of income or expense count as that type. */
export function mergedType(accountType: string): string {
  const section = sectionOf(accountType);
  return isIncomeSection(section) ? incomeSections[section].types[0] : accountType;
}

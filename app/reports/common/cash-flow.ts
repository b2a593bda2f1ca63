// The cash flow statement: what moved the balances of the bank accounts in a period, and its table.
import { describePeriod, type ReportRow, type ReportTable, type TableContext } from './report-table.ts';

export interface CashActivity {
  /**
   * A number is the id of an account and ends up as the row's accountId. The two words mark lines
   * that stand for no single account.
   */
  id: number | 'net-income' | 'others';
  accountName: string;
  accountType: string;
  /** Above 0 for cash that came in. */
  cashFlowImpact: number;
}

/**
 * The order here is the order of the statement. Each total names the field of CashFlow's totals
 * that closes the section, so a new section needs its list, its total and its entry here together.
 */
export const cashSections = {
  operatingActivities: { label: 'Operating Activities', total: 'netOperating' },
  investingActivities: { label: 'Investing Activities', total: 'netInvesting' },
  financingActivities: { label: 'Financing Activities', total: 'netFinancing' },
} as const;

export type CashSection = keyof typeof cashSections;

export interface CashFlow extends Record<CashSection, CashActivity[]> {
  dateFrom: string;
  dateTo: string;
  totals: {
    netIncome: number;
    netOperating: number;
    netInvesting: number;
    netFinancing: number;
    netCashChange: number;
    beginningCash: number;
    endingCash: number;
  };
}

/**
 * Compared letter for letter, so each spelling in use has to be listed; one that is not falls back
 * to the name of the account.
 */
const loanTypes = ['Long-Term Liability', 'Loan', 'Long Term Liabilities', 'Long-term Liabilities'];

/** What owners and lenders did, in words. */
export function describeFinancing({ accountType, accountName, cashFlowImpact }: CashActivity): string {
  // An impact of exactly 0 counts as money going out. Equity with -1500 becomes 'Owner
  // Withdrawals', and with 1500 'Capital Investment'.
  const cameIn = cashFlowImpact > 0;
  if (accountType === 'Equity') return cameIn ? 'Capital Investment' : 'Owner Withdrawals';
  if (loanTypes.includes(accountType)) return cameIn ? 'Proceeds from Loans' : 'Loan Repayments';
  return accountName;
}

/**
 * Lays the statement out without doing sums: net amounts and balances are taken from the totals as
 * given, so whoever builds the report must keep them in step with the activities.
 */
export function cashFlowTable(report: CashFlow, { company, filters = [] }: TableContext): ReportTable {
  const { totals } = report;
  const total = (label: string, value: number): ReportRow => ({ kind: 'total', label, depth: 0, values: [value] });
  // Gives each section a heading, its activities and its net amount. A section without activities
  // still shows its heading and total.
  const sections = Object.entries(cashSections).flatMap(([name, { label, total: key }]): ReportRow[] => [
    { kind: 'section', label, depth: 0, values: [] },
    ...report[name as CashSection].map((activity): ReportRow => {
      // Just the financing lines are reworded, so several accounts may share one label there, such
      // as 'Loan Repayments'; they stay separate rows.
      const text = name === 'financingActivities' ? describeFinancing(activity) : activity.accountName;
      // Left out altogether, rather than set to undefined, for lines without an account of their
      // own.
      const accountId = typeof activity.id === 'number' ? { accountId: activity.id } : {};
      return { kind: 'account', label: text, depth: 0, values: [activity.cashFlowImpact], ...accountId };
    }),
    total(`Net Cash from ${label}`, totals[key]),
  ]);
  return {
    title: 'Cash Flow Statement',
    company,
    period: describePeriod(report.dateFrom, report.dateTo),
    basis: null,
    filters,
    labelTitle: 'Activity',
    columns: [{ title: 'Amount', type: 'amount' }],
    rows: [
      ...sections,
      total('Net Change in Cash', totals.netCashChange),
      total('Cash at Beginning of Period', totals.beginningCash),
      { ...total('Cash at End of Period', totals.endingCash), kind: 'grand' },
    ],
  };
}

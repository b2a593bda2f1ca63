// What of a balance sheet's equity comes from income and expenses. Years that were never closed count in retained earnings,
// and the current one stands on a line of its own, so that the sheet balances whether or not anybody closes years.
import type { Runner } from '../../../frame/server/database.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { findResultAccount } from '../../../ledger/common/result-account.ts';
import { type AccountSums, type SummedSpan, sumAccounts } from '../engine/account-sums.ts';
import type { ReportAccount } from '../engine/report-accounts.ts';
import type { ReportScope } from '../engine/report-scope.ts';

/** Amounts are cents, profits above 0. */
export interface BalanceSheetEarnings {
  fiscalYearStart: string;
  fiscalYearEnd: string;
  priorFiscalYearEnd: string;
  yearClosed: boolean;
  /** The year is closed and over: all of its income is in retained earnings. */
  hideNetIncome: boolean;
  /** From the start of the fiscal year, without closings and opening balances. */
  currentNetIncome: number;
  /** The same on the basis that was asked for. */
  shownNetIncome: number;
  /** All that income and expense accounts hold. */
  allEarnings: number;
  retainedEarningsAdjustment: number;
}

/** One answer for each date. The amounts are those of the accrual basis, except for `shownNetIncome`. */
export async function computeBalanceSheetEarnings(
  client: Runner,
  scope: ReportScope,
  fiscalYearEnd: string | null,
  dates: readonly string[],
): Promise<BalanceSheetEarnings[]> {
  const years = dates.map((date) => fiscalYearContaining(date, fiscalYearEnd));
  const spans = dates.flatMap((to, index): SummedSpan[] => {
    const year: SummedSpan = { from: years[index]!.start, to, without: ['Year-End Close', 'Opening Balance'] };
    return [{ from: null, to, isAccrual: true }, { ...year, isAccrual: true }, year];
  });
  const sums = await sumAccounts(client, scope, { spans, accounts: 'income' });
  const closed = await client.query<{ fiscal_year_end: string }>(
    'SELECT fiscal_year_end FROM fiscal_year_closings WHERE company_id = $1 AND fiscal_year_end = ANY ($2)',
    [scope.companyId, years.map((year) => year.end)],
  );
  return dates.map((date, index) => {
    const { start, end, priorEnd } = years[index]!;
    const yearClosed = closed.rows.some((closing) => closing.fiscal_year_end === end);
    const hideNetIncome = yearClosed && date >= end;
    const [allEarnings, currentNetIncome, shownNetIncome] = [0, 1, 2].map((column) =>
      profitOf(sums, 3 * index + column),
    ) as [number, number, number];
    const retainedEarningsAdjustment = allEarnings - (hideNetIncome ? 0 : currentNetIncome);
    return {
      fiscalYearStart: start,
      fiscalYearEnd: end,
      priorFiscalYearEnd: priorEnd,
      yearClosed,
      hideNetIncome,
      currentNetIncome,
      shownNetIncome,
      allEarnings,
      retainedEarningsAdjustment,
    };
  });
}

/** Credits less debits over all accounts of one column. */
export function profitOf(sums: AccountSums, column: number): number {
  return [...sums.values()].reduce((profit, ofAccount) => profit - ofAccount[column]!, 0);
}

/** The account that closings credit. */
export const findRetainedEarnings = (accounts: readonly ReportAccount[]): ReportAccount | undefined =>
  findResultAccount(accounts);

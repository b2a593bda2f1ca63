// The balance sheet: what each account of assets, liabilities and equity holds at the end of a day, and the earnings that no
// account of equity holds yet.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { type BalanceSection, isIncomeSection, sectionOf } from '../../common/sections.ts';
import type { BalanceAccount, BalanceSheet, BalanceTotals, StatementRowId } from '../../common/statements.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import {
  type ReportCall,
  type ReportScope,
  readReportCompany,
  readReportDate,
  readScope,
} from '../engine/report-scope.ts';
import { type BalanceSheetEarnings, computeBalanceSheetEarnings, findRetainedEarnings } from './earnings.ts';

export function balanceSheetHandler(call: ReportCall): Promise<BalanceSheet> {
  // Kept apart from date, because a key for the cache is built only if the call names a day. A
  // sheet for "today" would otherwise be filed under a day that the caller never gave.
  const named = readReportDate(call, 'asOfDate');
  const date = named ?? todayLocal();
  return cachedReport(call.companyId, 'balance-sheet', async (client) => {
    const { basis, fiscalYearEnd } = await readReportCompany(client, call.companyId);
    const scope = readScope(call, basis);
    return {
      key: named && `bs1_${date}_${scope.key}`,
      compute: async () => (await readBalanceSheets(client, scope, fiscalYearEnd, [date]))[0]!,
    };
  });
}

/** One sheet for each date, from one reading of the books. */
export async function readBalanceSheets(
  client: Runner,
  scope: ReportScope,
  fiscalYearEnd: string | null,
  dates: readonly string[],
): Promise<BalanceSheet[]> {
  // No start: a balance is the sum of everything up to its day. The sums of an account come in the
  // order of these spans, which is why the index of a date finds its sum and its earnings below.
  const spans = dates.map((to) => ({ from: null, to }));
  const sums = await sumAccounts(client, scope, { spans, accounts: 'balance' });
  const earnings = await computeBalanceSheetEarnings(client, scope, fiscalYearEnd, dates);
  const accounts = await readReportAccounts(client, scope.companyId);
  return dates.map((date, index) => {
    const sheet = new SheetBuilder(scope.basis === 'cash');
    for (const account of accounts) {
      const ofAccount = sums.get(account.id);
      // An inactive account is shown if it holds something on any of the dates. With 0 on the
      // first and 500 on the second it stands on both sheets, so their rows can be compared side
      // by side.
      if (account.isActive || ofAccount?.some((each) => each !== 0)) sheet.addAccount(account, ofAccount?.[index] ?? 0);
    }
    // The order matters: earnings look for the row of retained earnings among the accounts already
    // added and need the complete leftOut. The balance with others evens out what is then still
    // missing, and totals come last.
    const shown = sheet.addEarnings(earnings[index]!, findRetainedEarnings(accounts));
    if (scope.others) sheet.addOthers(scope.others);
    return {
      asOfDate: date,
      accountingMethod: scope.basis,
      ...sheet.sections,
      earnings: shown,
      totals: sheet.totals(),
    };
  });
}

export const balanceWith = (others: string): string => `Balance with ${others}`;

/**
 * Collects the rows of one sheet. Amounts for display stand in sections, and the same amounts in
 * whole cents are added up in a map, so that totals carry no rounding errors. Both must change
 * together.
 */
class SheetBuilder {
  readonly sections: Record<BalanceSection, BalanceAccount[]> = {
    currentAssets: [],
    fixedAssets: [],
    otherAssets: [],
    currentLiabilities: [],
    longTermLiabilities: [],
    equity: [],
  };
  private readonly cents = new Map<BalanceSection, number>();
  private readonly isCashBasis: boolean;
  /** Debits less credits of the receivables and payables that the cash basis doesn't know. */
  private leftOut = 0;

  constructor(isCashBasis: boolean) {
    this.isCashBasis = isCashBasis;
  }

  /**
   * The fields named with an underscore are dropped here, so that they don't get into the answer.
   */
  addAccount(
    { subtype: _subtype, systemType: _systemType, isActive: _isActive, balance: _balance, ...account }: ReportAccount,
    debits: number,
  ): void {
    const section = sectionOf(account.accountType);
    // Income and expenses have no row of their own; they arrive as earnings.
    if (isIncomeSection(section)) return;
    if (this.isCashBasis && ['Accounts Receivable', 'Accounts Payable'].includes(account.accountType)) {
      this.leftOut += debits;
      return;
    }
    // Debits of -50000 cents on a loan become a balance of 500.00. Subtracting from 0 keeps an
    // empty account at 0, where a minus sign would give -0.
    this.add(section, account, isDebitIncreaseType(account.accountType) ? debits : 0 - debits);
  }

  addEarnings(earnings: BalanceSheetEarnings, retained: ReportAccount | undefined): BalanceSheet['earnings'] {
    const { hideNetIncome, retainedEarningsAdjustment } = earnings;
    const row = this.sections.equity.find((account) => account.id === retained?.id);
    if (row) {
      // Rounded because the balance is a fraction by now: 19.99 * 100 gives 1998.9999999999998.
      // The row is changed in place, so the adjustment has to be counted separately.
      row.balance = centsToNumber(Math.round(row.balance * 100) + retainedEarningsAdjustment);
      this.count('equity', retainedEarningsAdjustment);
    } else if (retainedEarningsAdjustment !== 0) {
      this.addLine('retained-earnings', 'Retained Earnings', retainedEarningsAdjustment);
    }
    const netIncome = hideNetIncome ? null : earnings.shownNetIncome;
    if (netIncome !== null) this.addLine('net-income', 'Net Income', netIncome);
    const difference = netIncome === null ? 0 : earnings.currentNetIncome - netIncome;
    // Leaving out receivables of 300 and payables of 200 takes 100 more from the assets than from
    // the liabilities, so equity falls by 100. Net income that is earned but not shown is added.
    // The line appears on the cash basis even when it is 0.
    const cashBasisAdjustment = this.isCashBasis ? difference - this.leftOut : null;
    if (cashBasisAdjustment !== null)
      this.addLine('cash-basis-adjustment', 'Cash basis adjustment', cashBasisAdjustment);
    return {
      fiscalYearStart: earnings.fiscalYearStart,
      currentNetIncome: netIncome === null ? null : centsToNumber(netIncome),
      retainedEarningsAdjustment: centsToNumber(retainedEarningsAdjustment),
      cashBasisAdjustment: cashBasisAdjustment === null ? null : centsToNumber(cashBasisAdjustment),
    };
  }

  /** What others have paid for this class or location, less what it has paid for them. */
  addOthers(others: string): void {
    // Assets of 900 against liabilities of 200 and equity of 600 give a line of 100 in equity,
    // after which both sides are 900.
    const cents =
      this.sum('currentAssets', 'fixedAssets', 'otherAssets') -
      this.sum('currentLiabilities', 'longTermLiabilities', 'equity');
    if (cents !== 0) this.addLine('others', balanceWith(others), cents);
  }

  totals(): BalanceTotals {
    const sum = (...sections: BalanceSection[]) => centsToNumber(this.sum(...sections));
    return {
      totalCurrentAssets: sum('currentAssets'),
      totalFixedAssets: sum('fixedAssets'),
      totalOtherAssets: sum('otherAssets'),
      totalAssets: sum('currentAssets', 'fixedAssets', 'otherAssets'),
      totalCurrentLiabilities: sum('currentLiabilities'),
      totalLongTermLiabilities: sum('longTermLiabilities'),
      totalLiabilities: sum('currentLiabilities', 'longTermLiabilities'),
      totalEquity: sum('equity'),
    };
  }

  private sum(...sections: BalanceSection[]): number {
    return sections.reduce((total, section) => total + (this.cents.get(section) ?? 0), 0);
  }

  /**
   * These lines belong to no account: a word serves as their id, and they have no number or
   * parent.
   */
  private addLine(id: StatementRowId, accountName: string, cents: number): void {
    this.add('equity', { id, accountName, accountNumber: null, accountType: 'Equity', parentAccountId: null }, cents);
  }

  private add(section: BalanceSection, account: Omit<BalanceAccount, 'balance'>, cents: number): void {
    this.sections[section].push({ ...account, balance: centsToNumber(cents) });
    this.count(section, cents);
  }

  /**
   * Sections without rows have no entry and count as 0.
   */
  private count(section: BalanceSection, cents: number): void {
    this.cents.set(section, (this.cents.get(section) ?? 0) + cents);
  }
}

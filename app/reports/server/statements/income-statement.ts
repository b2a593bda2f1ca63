// The income statement: what each account of income and expenses did in a period. Closings, which only carry the result of a
// year into equity, are left out.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { type IncomeSection, incomeSections, isIncomeSection, sectionOf } from '../../common/sections.ts';
import type { IncomeAccount, IncomeStatement, IncomeTotals } from '../../common/statements.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, type ReportScope, readPeriod, readReportCompany, readScope } from '../engine/report-scope.ts';

/**
 * Both days belong to the period; the cash flow statement ends its opening balance on the day
 * before `from`.
 */
export interface Period {
  from: string;
  to: string;
}

/**
 * Reads the statement as a list of one period, the same way comparisons do, so both arrive at the
 * same figures.
 */
export function incomeStatementHandler(call: ReportCall): Promise<IncomeStatement> {
  const period = readPeriod(call);
  return cachedReport(call.companyId, 'income-statement', async (client) => {
    // The company's basis has to be known before the scope, whose key becomes part of the report's
    // key.
    const scope = readScope(call, (await readReportCompany(client, call.companyId)).basis);
    return {
      key: period.isNamed ? `is1_${period.from}_${period.to}_${scope.key}` : null,
      compute: async () => (await readIncomeStatements(client, scope, [period]))[0]!,
    };
  });
}

/** One statement for each period, from one reading of the books. */
export async function readIncomeStatements(
  client: Runner,
  scope: ReportScope,
  periods: readonly Period[],
): Promise<IncomeStatement[]> {
  // One span for each period, in the same order, so `index` below finds a period's sum in
  // `ofAccount`.
  const spans = periods.map(({ from, to }) => ({ from, to, without: ['Year-End Close'] as const }));
  const sums = await sumAccounts(client, scope, { spans, accounts: 'income' });
  const accounts = await readReportAccounts(client, scope.companyId);
  return periods.map(({ from, to }, index) => {
    // Made anew for each period, since the loop pushes rows into these arrays and adds to these
    // totals.
    const sections = emptySections();
    const totals = Object.fromEntries(Object.keys(incomeSections).map((section) => [section, 0])) as SectionCents;
    // Pulling these fields out keeps them from the row that `...account` makes; `balance` returns
    // there as an amount.
    for (const { accountType, subtype, systemType, isActive, balance, ...account } of accounts) {
      const section = sectionOf(accountType);
      const ofAccount = sums.get(account.id);
      // An active account is listed even with nothing on it. An inactive one needs a sum other
      // than 0 in at least one of the periods, and is then listed in all of them, with 0 where it
      // did nothing.
      if (!isIncomeSection(section) || !(isActive || ofAccount?.some((each) => each !== 0))) continue;
      const debits = ofAccount?.[index] ?? 0;
      // Sums are debits less credits, so sales of 900 arrive as -90000 and turn positive here. `0
      // - debits` gives 0 for an idle account, where `-debits` would give -0.
      const cents = isDebitIncreaseType(accountType) ? debits : 0 - debits;
      totals[section] += cents;
      sections[section].push({
        ...account,
        periodActivity: centsToNumber(cents),
        balance: centsToNumber(toCents(balance)!),
      });
    }
    return { dateFrom: from, dateTo: to, accountingMethod: scope.basis, ...sections, totals: totalsOf(totals) };
  });
}

type SectionCents = Record<IncomeSection, number>;

const emptySections = (): Record<IncomeSection, IncomeAccount[]> => ({
  income: [],
  costOfGoodsSold: [],
  expenses: [],
  otherIncome: [],
  otherExpenses: [],
});

/**
 * Works in cents and converts last, so no rounding enters the differences. Expenses are positive
 * here and therefore subtracted; other income counts in net income but not in gross profit.
 */
function totalsOf({ income, otherIncome, costOfGoodsSold, expenses, otherExpenses }: SectionCents): IncomeTotals {
  return {
    totalIncome: centsToNumber(income),
    totalOtherIncome: centsToNumber(otherIncome),
    totalCOGS: centsToNumber(costOfGoodsSold),
    grossProfit: centsToNumber(income - costOfGoodsSold),
    totalExpenses: centsToNumber(expenses),
    totalOtherExpenses: centsToNumber(otherExpenses),
    netIncome: centsToNumber(income + otherIncome - costOfGoodsSold - expenses - otherExpenses),
  };
}

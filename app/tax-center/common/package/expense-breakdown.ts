// Where the year's money went: each expense with its share, the largest first.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { describePeriod, type ReportRow, type ReportTable } from '../../../reports/common/report-table.ts';
import type { IncomeStatement } from '../../../reports/common/statements.ts';

export function expenseBreakdownTable(report: IncomeStatement, company: string): ReportTable {
  // Works in whole cents, so that the sum is exact. Accounts without activity drop out. Negative
  // ones stay and come last: 300.00 and -50.00 make a total of 250.00, with shares of 120.0% and
  // -20.0%.
  const expenses = [...report.costOfGoodsSold, ...report.expenses, ...report.otherExpenses]
    .map((account) => ({ ...account, cents: toCents(account.periodActivity)! }))
    .filter(({ cents }) => cents !== 0)
    .sort((one, other) => other.cents - one.cents);
  const total = expenses.reduce((sum, { cents }) => sum + cents, 0);
  // Null where expenses cancel out, such as 500.00 and -500.00, as the division would give
  // Infinity. Each share is rounded by itself, so three equal ones show 33.3% and add up to 99.9%.
  const share = (cents: number) => (total === 0 ? null : `${((cents / total) * 100).toFixed(1)}%`);
  return {
    title: 'Expense Breakdown',
    company,
    period: describePeriod(report.dateFrom, report.dateTo),
    basis: report.accountingMethod,
    filters: [],
    labelTitle: 'Account',
    columns: [
      { title: 'Share', type: 'text' },
      { title: 'Amount', type: 'amount' },
    ],
    rows: [
      ...expenses.map(({ accountName, accountNumber, cents }): ReportRow => {
        const values = [share(cents), centsToNumber(cents)];
        return { kind: 'account', label: accountName, number: accountNumber, depth: 0, values };
      }),
      { kind: 'grand', label: 'Total expenses', depth: 0, values: [null, centsToNumber(total)] },
    ],
  };
}

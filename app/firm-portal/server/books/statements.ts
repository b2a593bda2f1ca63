// The company's statements for its own people. Accounts that say nothing are left out: they are read on phones.
import { forbidden } from '../../../frame/server/refusal.ts';
import type { BalanceAccount, IncomeAccount } from '../../../reports/common/statements.ts';
import { balanceSheetHandler } from '../../../reports/server/statements/balance-sheet.ts';
import { incomeStatementHandler } from '../../../reports/server/statements/income-statement.ts';
import type { ClientBalanceSheet, ClientIncomeStatement, ReportRow } from '../../common/firm-portal.ts';
import type { ClientCall } from '../people/sessions.ts';
import { findSettings } from '../settings.ts';

/**
 * Both reports await this before they compute anything. A company without a settings row passes,
 * since undefined is not false.
 */
async function requireFinancials({ firmClient }: ClientCall): Promise<void> {
  if ((await findSettings(firmClient.companyId))?.show_financials === false)
    throw forbidden('Financial reports are not enabled for this portal');
}

export async function readIncomeStatement(call: ClientCall): Promise<ClientIncomeStatement & { success: true }> {
  await requireFinancials(call);
  const { dateFrom, dateTo } = call.query;
  const { companyId } = call.firmClient;
  // Runs the firm's own report, so both sides see the same figures. The company comes from the
  // session, and only the two dates are passed on: whatever else the query holds has no effect.
  const statement = await incomeStatementHandler({ companyId, query: { dateFrom, dateTo }, body: null });
  // Copies three fields by name, so that anything else an account carries stays on the server. An
  // activity of -12.50 is kept, and only an exact zero is dropped.
  const rowsOf = (accounts: readonly IncomeAccount[]): ReportRow[] =>
    accounts
      .filter(({ periodActivity }) => periodActivity !== 0)
      .map(({ accountNumber, accountName, periodActivity }) => ({ accountNumber, accountName, periodActivity }));
  return {
    success: true,
    accountingMethod: statement.accountingMethod,
    income: rowsOf(statement.income),
    costOfGoodsSold: rowsOf(statement.costOfGoodsSold),
    expenses: rowsOf(statement.expenses),
    otherIncome: rowsOf(statement.otherIncome),
    otherExpenses: rowsOf(statement.otherExpenses),
    totals: statement.totals,
  };
}

/**
 * Follows the same path as the income statement, with a single date in place of a period.
 */
export async function readBalanceSheet(call: ClientCall): Promise<ClientBalanceSheet & { success: true }> {
  await requireFinancials(call);
  const { asOfDate } = call.query;
  const { companyId } = call.firmClient;
  const sheet = await balanceSheetHandler({ companyId, query: { asOfDate }, body: null });
  // Takes any number of sections and joins them in the order given, before it drops accounts with
  // a zero balance.
  const rowsOf = (...sections: readonly BalanceAccount[][]): ReportRow[] =>
    sections
      .flat()
      .filter(({ balance }) => balance !== 0)
      .map(({ accountNumber, accountName, balance }) => ({ accountNumber, accountName, balance }));
  // Picked by name, so that no other total of the report goes out with them.
  const { totalAssets, totalLiabilities, totalEquity } = sheet.totals;
  return {
    success: true,
    accountingMethod: sheet.accountingMethod,
    assets: rowsOf(sheet.currentAssets, sheet.fixedAssets, sheet.otherAssets),
    liabilities: rowsOf(sheet.currentLiabilities, sheet.longTermLiabilities),
    equity: rowsOf(sheet.equity),
    totals: { totalAssets, totalLiabilities, totalEquity },
  };
}

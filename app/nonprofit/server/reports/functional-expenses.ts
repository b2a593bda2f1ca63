// Expenses by what they are for: the programs, the office, or asking for money.
import { centsToNumber } from '../../../frame/common/money.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { type ReportCall, readPeriod } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { type FunctionalExpenses, type FunctionalTotals, functions } from '../../common/statements.ts';
import { accrualScope } from './accrual-scope.ts';

/**
 * The classification is the raw text of the column, which may be null or a word that `functions`
 * doesn't list.
 */
interface ExpenseAccount {
  accountId: number;
  accountName: string;
  accountNumber: string | null;
  functional_classification: string | null;
}

/**
 * Zeros for a new row or a new total. Spread it into a copy: the handler adds to its totals in
 * place, and writing here would carry over into later reports.
 */
const nothing: FunctionalTotals = { program: 0, management_general: 0, fundraising: 0, unclassified: 0, total: 0 };

export function functionalExpensesHandler(call: ReportCall): Promise<FunctionalExpenses> {
  const { from, to } = readPeriod(call);
  return reportSnapshot(async (client) => {
    // Closing entries would bring the expenses of a closed year back to zero.
    const spans = [{ from, to, without: ['Year-End Close'] as const }];
    const sums = await sumAccounts(client, accrualScope(call.companyId), { spans, accounts: 'income' });
    const { rows: accounts } = await client.query<ExpenseAccount>(
      `SELECT id AS "accountId", account_name AS "accountName", account_number AS "accountNumber", functional_classification
       FROM accounts WHERE company_id = $1 AND account_type = ANY ($2)
       ORDER BY account_number NULLS LAST, account_name, id`,
      [call.companyId, expenseTypes],
    );
    const totals = { ...nothing };
    const rows = accounts.flatMap(({ functional_classification: stated, ...account }) => {
      const cents = sums.get(account.accountId)?.[0] ?? 0;
      // The query returns the company's expense accounts whether they moved or not; those that
      // come to zero are dropped here.
      if (cents === 0) return [];
      // A missing or unknown classification falls into `unclassified`, so the columns still add up
      // to the total.
      const column = functions.find((each) => each === stated) ?? 'unclassified';
      // Totals stay in cents until the loop is done, while rows are converted at once. Travel of
      // 20 with 25 paid back adds -5 to its column; with 90 of rent the total is 85.
      totals[column] += cents;
      totals.total += cents;
      // The order of the spreads matters: the zeros come first, then the account's own column and
      // the total overwrite theirs.
      return [{ ...account, ...nothing, [column]: centsToNumber(cents), total: centsToNumber(cents) }];
    });
    const inDollars = Object.entries(totals).map(([column, cents]) => [column, centsToNumber(cents)]);
    return {
      reportingStandard: 'fasb_958',
      dateFrom: from,
      dateTo: to,
      rows,
      totals: Object.fromEntries(inDollars) as FunctionalTotals,
    };
  });
}

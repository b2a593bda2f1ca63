// The accounts with their lines of the return and what they come to in a tax year, in three lists. They show what was
// posted, whatever basis the return is on.
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import { expenseTypes, incomeStatementTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import { type SumRequest, sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { readScope } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { TaxCategory } from '../../common/returns/tax-year.ts';
import { periodOf } from './tax-figures.ts';

export type CategoryList = 'expenses' | 'income' | 'balance';

/** Income counts before the year is closed, balances with all that was ever posted. */
export function readTaxCategories(companyId: number, taxYear: number, list: CategoryList): Promise<TaxCategory[]> {
  const { start: from, end: to } = periodOf(taxYear);
  const request: SumRequest =
    list === 'balance'
      ? { accounts: 'balance', spans: [{ from: null, to }] }
      : { accounts: 'income', spans: [{ from, to, without: ['Year-End Close'] }] };
  const types = { expenses: expenseTypes, income: incomeTypes, balance: incomeStatementTypes }[list];
  return reportSnapshot(async (client) => {
    const sums = await sumAccounts(client, readScope({ companyId, query: {}, body: undefined }, 'accrual'), request);
    const { rows } = await client.query<Omit<TaxCategory, 'total_amount'>>(
      `SELECT id, account_number, account_name, account_type, account_subtype, tax_line FROM accounts
       WHERE company_id = $1 AND (account_type = ANY ($2)) <> $3
       ORDER BY account_number, account_name, id`,
      [companyId, types, list === 'balance'],
    );
    return rows.map((account) => {
      const cents = sums.get(account.id)?.[0] ?? 0;
      if (list === 'balance') return { ...account, total_amount: centsToNumber(cents), balance: centsToDecimal(cents) };
      return { ...account, total_amount: centsToNumber(list === 'income' ? 0 - cents : cents) };
    });
  });
}

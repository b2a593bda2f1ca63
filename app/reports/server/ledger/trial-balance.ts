// The trial balance: every account's balance at the end of a day, debits beside credits.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { TrialBalance } from '../../common/ledgers.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, readReportDate, readScope } from '../engine/report-scope.ts';
import { balanceWith } from '../statements/balance-sheet.ts';

export function trialBalanceHandler(call: ReportCall): Promise<TrialBalance> {
  // Without a named date the report is for today, and `named` then yields no key below: a report
  // gets a key of its own only for a day that was asked for.
  const named = readReportDate(call, 'asOfDate');
  const asOfDate = named ?? todayLocal();
  // Ledgers show what was posted, whatever basis the statements are on.
  const scope = { ...readScope(call, 'accrual'), basis: 'accrual' as const };
  return cachedReport(call.companyId, 'trial-balance', async (client) => ({
    key: named && `tb2_${asOfDate}_${scope.key}`,
    compute: async () => {
      const sums = await sumAccounts(client, scope, { spans: [{ from: null, to: asOfDate }], accounts: 'all' });
      const accounts = await readReportAccounts(client, call.companyId);
      let [debits, credits] = [0, 0];
      type Row = TrialBalance['accounts'][0];
      // Besides making the row, each call adds to `debits` and `credits`, so it must run once for
      // an account. The sign picks the side: 1250 cents become a debit of 12.50, -300 a credit of
      // 3.00, and 0 leaves both at 0.
      const row = (account: Omit<Row, 'debit' | 'credit'>, cents: number): Row => {
        const [debit, credit] = [Math.max(cents, 0), Math.max(-cents, 0)];
        debits += debit;
        credits += credit;
        return { ...account, debit: centsToNumber(debit), credit: centsToNumber(credit) };
      };
      const rows = accounts.flatMap(({ id, accountName, accountNumber, accountType, isActive }) => {
        const cents = sums.get(id)?.[0] ?? 0;
        // An inactive account still shows while it holds a balance; leaving it out would put the
        // totals out of step.
        if (cents === 0 && !isActive) return [];
        return [row({ id, accountName, accountNumber, accountType }, cents)];
      });
      // A part of the books needn't balance in itself. With debits of 500 and credits of 300 this
      // row gets -200, a credit, and both sides come to 500.
      if (scope.others && debits !== credits) {
        const others = { id: 'others', accountName: balanceWith(scope.others), accountNumber: null } as const;
        rows.push(row({ ...others, accountType: 'Equity' }, credits - debits));
      }
      // Read only after the last call of `row`, which is what fills both sums.
      const totals = {
        debit: centsToNumber(debits),
        credit: centsToNumber(credits),
        difference: centsToNumber(debits - credits),
      };
      return { asOfDate, accounts: rows, totals };
    },
  }));
}

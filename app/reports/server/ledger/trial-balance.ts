// The trial balance: every account's balance at the end of a day, debits beside credits.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { TrialBalance } from '../../common/ledgers.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, readReportDate, readScope } from '../engine/report-scope.ts';

export function trialBalanceHandler(call: ReportCall): Promise<TrialBalance> {
  const named = readReportDate(call, 'asOfDate');
  const asOfDate = named ?? todayLocal();
  // Ledgers show what was posted, whatever basis the statements are on.
  const scope = { ...readScope(call, 'accrual'), basis: 'accrual' as const };
  return cachedReport(call.companyId, 'trial-balance', async (client) => ({
    key: named && `tb1_${asOfDate}_${scope.key}`,
    compute: async () => {
      const sums = await sumAccounts(client, scope, { spans: [{ from: null, to: asOfDate }], accounts: 'all' });
      const accounts = await readReportAccounts(client, call.companyId);
      let [debits, credits] = [0, 0];
      const rows = accounts.flatMap(({ id, accountName, accountNumber, accountType, isActive }) => {
        const cents = sums.get(id)?.[0] ?? 0;
        if (cents === 0 && !isActive) return [];
        const [debit, credit] = [Math.max(cents, 0), Math.max(-cents, 0)];
        debits += debit;
        credits += credit;
        return [
          { id, accountName, accountNumber, accountType, debit: centsToNumber(debit), credit: centsToNumber(credit) },
        ];
      });
      const totals = {
        debit: centsToNumber(debits),
        credit: centsToNumber(credits),
        difference: centsToNumber(debits - credits),
      };
      return { asOfDate, accounts: rows, totals };
    },
  }));
}

// What a non-profit has and owes, and what donors allow it to do with the rest.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { assetTypes, incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { type ReportCall, readReportDate } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { type NetAssetClass, netAssetClasses } from '../../common/net-assets.ts';
import type { FinancialPositionRow, NetAssets, StatementOfFinancialPosition } from '../../common/statements.ts';
import { accrualScope } from './accrual-scope.ts';
import { readNetAssets } from './net-assets.ts';

/**
 * Assets and liabilities are summed from the accounts here, but net assets come from
 * `readNetAssets`. Without a date in the call, the statement is as of today.
 */
export function financialPositionHandler(call: ReportCall): Promise<StatementOfFinancialPosition> {
  const asOf = readReportDate(call, 'asOf') ?? todayLocal();
  return reportSnapshot(async (client) => {
    // A balance has no first day: everything up to `asOf` counts.
    const request = { spans: [{ from: null, to: asOf }], accounts: 'balance' as const };
    const sums = await sumAccounts(client, accrualScope(call.companyId), request);
    const assets: FinancialPositionRow[] = [];
    const liabilities: FinancialPositionRow[] = [];
    const totals = { assets: 0, liabilities: 0 };
    for (const { id, accountName, accountNumber, accountType } of await readReportAccounts(client, call.companyId)) {
      const debits = sums.get(id)?.[0] ?? 0;
      // Equity, income and expenses reach the statement through `readNetAssets` below; listing
      // them here as well would count them twice.
      if (debits === 0 || accountType === 'Equity' || incomeStatementTypes.includes(accountType)) continue;
      const isAsset = assetTypes.includes(accountType);
      // What is left and isn't an asset counts as a liability, whose credits are turned positive:
      // -15000 cents on a card become 150 owed. An overdrawn asset stays among the assets as a
      // negative amount.
      const cents = isAsset ? debits : 0 - debits;
      totals[isAsset ? 'assets' : 'liabilities'] += cents;
      (isAsset ? assets : liabilities).push({
        accountId: id,
        accountName,
        accountNumber,
        amount: centsToNumber(cents),
      });
    }
    // This includes income that no closing has carried over, so the statement also balances within
    // an open year: 1747 of assets against 150 owed and 1597 of net assets.
    const held = await readNetAssets(client, call.companyId, asOf);
    // A class without shares still gets its entry, with an empty list. The restrictions needn't
    // add up to the total, since equity can hold money that belongs to no restriction.
    const netAssets = Object.fromEntries(
      netAssetClasses.map((each): [NetAssetClass, NetAssets] => [
        each,
        {
          total: centsToNumber(held.totals[each]),
          restrictions: held.shares
            .filter((share) => share.netAssetClass === each)
            .map(({ id, name, cents }) => ({ id, name, amount: centsToNumber(cents) })),
        },
      ]),
    ) as Record<NetAssetClass, NetAssets>;
    // Added up from the classes instead of taken as assets less liabilities, so a difference would
    // show.
    const net = netAssetClasses.reduce((sum, each) => sum + held.totals[each], 0);
    return {
      reportingStandard: 'fasb_958',
      asOf,
      assets,
      liabilities,
      netAssets,
      totals: {
        assets: centsToNumber(totals.assets),
        liabilities: centsToNumber(totals.liabilities),
        netAssets: centsToNumber(net),
      },
    };
  });
}

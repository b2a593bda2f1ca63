// The figures of one fund, read from its own journal lines. All statements of a government rest on these two functions, so they agree.
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { isIncomeSection, sectionOf } from '../../../reports/common/sections.ts';
import { sumAccounts } from '../../../reports/server/engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import type { FundActivity, FundActivityRow, FundBalanceRow, FundBalanceSheet } from '../../common/fund-statements.ts';
import { accrualScope } from '../reports/accrual-scope.ts';

type AccountClass = 'assets' | 'liabilities' | 'fundBalance' | 'revenues' | 'expenditures';

/** Every account belongs somewhere, or a fund would be out of balance by what it holds. */
export function classOf(accountType: string): AccountClass {
  const section = sectionOf(accountType);
  if (section === 'income' || section === 'otherIncome') return 'revenues';
  // The two kinds of income are taken out above, so whatever else belongs to the income statement
  // is a cost.
  if (isIncomeSection(section)) return 'expenditures';
  if (section === 'equity') return 'fundBalance';
  // The last branch takes everything that is left, so no account falls through without a class.
  return section.endsWith('Assets') ? 'assets' : 'liabilities';
}

/**
 * Sums come as debits less credits, in cents. Classes that grow with credits have their sign
 * turned before they are shown.
 */
const growsWithDebits = (name: AccountClass) => name === 'assets' || name === 'expenditures';

const describe = ({ id, accountName, accountNumber }: ReportAccount) => ({ accountId: id, accountName, accountNumber });

/** Accounts that were put aside since count on the days on which they held something. */
export async function _computeFundBalanceSheet(
  client: Runner,
  fundId: number,
  asOf: string,
): Promise<FundBalanceSheet> {
  const spans = [{ from: null, to: asOf }];
  const sums = await sumAccounts(client, accrualScope(fundId), { spans, accounts: 'all' });
  const rows: Record<'assets' | 'liabilities' | 'fundBalance', FundBalanceRow[]> = {
    assets: [],
    liabilities: [],
    fundBalance: [],
  };
  const totals = { assets: 0, liabilities: 0, fundBalance: 0 };
  // Revenues and expenditures get no row of their own here. With revenues at -10000 and
  // expenditures at 6000, subtracting each gives an excess of 4000 cents.
  let excess = 0;
  for (const account of await readReportAccounts(client, fundId)) {
    const debits = sums.get(account.id)?.[0] ?? 0;
    if (debits === 0) continue;
    const name = classOf(account.accountType);
    if (name === 'revenues' || name === 'expenditures') {
      excess -= debits;
      continue;
    }
    const cents = growsWithDebits(name) ? debits : -debits;
    totals[name] += cents;
    const { accountType, subtype: accountSubtype } = account;
    rows[name].push({ ...describe(account), accountType, accountSubtype, balance: centsToNumber(cents) });
  }
  // The excess is added to the total of the fund balance but to none of its rows. With assets of
  // 140.00, liabilities of 40.00, equity of 60.00 and an excess of 40.00, the fund balance is
  // 100.00 and both sides agree.
  return {
    ...rows,
    currentYearExcess: centsToNumber(excess),
    totals: {
      assets: centsToNumber(totals.assets),
      liabilities: centsToNumber(totals.liabilities),
      fundBalance: centsToNumber(totals.fundBalance + excess),
    },
  };
}

/** Closings move what was earned, and earn nothing. */
export async function _computeFundActivity(
  client: Runner,
  fundId: number,
  from: string,
  to: string,
): Promise<FundActivity> {
  const accounts = (await readReportAccounts(client, fundId)).map((account) => ({
    ...account,
    class: classOf(account.accountType),
  }));
  // What a fund holds, assets less liabilities, equals the credits on all its other accounts, so
  // these alone are enough to tell its balance.
  const counted = accounts.filter((account) => account.class !== 'assets' && account.class !== 'liabilities');
  // The order of the spans is the order in which the loop below takes them apart. A closing entry
  // moves amounts between counted accounts and so cancels out in the first two. The third must
  // leave it out, or a closed year would show its revenues and expenditures as zero.
  const sums = await sumAccounts(client, accrualScope(fundId), {
    spans: [
      { from: null, to: addDays(from, -1) },
      { from: null, to },
      { from, to, without: ['Year-End Close'] },
    ],
    accounts: counted.map((account) => account.id),
  });
  const rows: Record<'revenues' | 'expenditures', FundActivityRow[]> = { revenues: [], expenditures: [] };
  const totals = { revenues: 0, expenditures: 0 };
  let [beginning, held] = [0, 0];
  for (const account of counted) {
    const [before, after, within] = sums.get(account.id) ?? [0, 0, 0];
    beginning -= before!;
    held -= after!;
    // Equity accounts count towards the balances above but are neither revenue nor expenditure.
    if (account.class !== 'revenues' && account.class !== 'expenditures') continue;
    const cents = growsWithDebits(account.class) ? within! : -within!;
    if (cents === 0) continue;
    totals[account.class] += cents;
    rows[account.class].push({ ...describe(account), amount: centsToNumber(cents) });
  }
  // Changes booked straight to equity are not part of the excess. If the balance goes from 100.00
  // to 125.00 with revenues of 50.00 and expenditures of 30.00, the excess is 20.00 and
  // otherChanges shows the remaining 5.00.
  const excess = totals.revenues - totals.expenditures;
  return {
    ...rows,
    totals: {
      revenues: centsToNumber(totals.revenues),
      expenditures: centsToNumber(totals.expenditures),
      excess: centsToNumber(excess),
    },
    beginningFundBalance: centsToNumber(beginning),
    endingFundBalance: centsToNumber(beginning + excess),
    otherChanges: centsToNumber(held - beginning - excess),
  };
}

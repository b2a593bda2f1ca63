// The cash flow statement. Every entry balances, so what the bank accounts gained is what all other accounts lost: income
// first, then the change of each account of the balance sheet.
import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { incomeStatementTypes, isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import type { CashActivity, CashFlow, CashSection } from '../../common/cash-flow.ts';
import { sumAccounts } from '../engine/account-sums.ts';
import { type ReportAccount, readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, type ReportScope, readPeriod, readScope } from '../engine/report-scope.ts';
import { balanceWith } from './balance-sheet.ts';
import type { Period } from './income-statement.ts';

/**
 * The figures are those of the accrual basis whatever the call asks for, and the basis is fixed
 * before `scope.key` goes into the key.
 */
export function cashFlowHandler(call: ReportCall): Promise<CashFlow> {
  const period = readPeriod(call);
  // Changes of receivables and payables lead from income to cash: on another basis there would be none.
  const scope = { ...readScope(call, 'accrual'), basis: 'accrual' as const };
  return cachedReport(call.companyId, 'cash-flow', async (client) => ({
    key: period.isNamed ? `cf1_${period.from}_${period.to}_${scope.key}` : null,
    compute: () => readCashFlow(client, scope, period),
  }));
}

/**
 * Sums are debits less credits in cents. A debit on a bank account is cash gained, while a debit
 * on any other account is cash spent, so those amounts change sign on their way into a section.
 */
export async function readCashFlow(client: Runner, scope: ReportScope, { from, to }: Period): Promise<CashFlow> {
  // The position of a span is the position of its sum: 0 is all movement, 1 leaves out closings.
  // Net income needs the second, since a closing empties the income accounts and would bring it to
  // 0.
  const spans = [
    { from, to },
    { from, to, without: ['Year-End Close'] as const },
  ];
  const sums = await sumAccounts(client, scope, { spans, accounts: 'all' });
  const accounts = await readReportAccounts(client, scope.companyId);
  const banks = accounts.filter(({ accountType }) => accountType === 'Bank').map(({ id }) => id);
  // Years of lines lie before the period, and only what the banks held then is asked for.
  const before = { spans: [{ from: null, to: addDays(from, -1) }], accounts: banks };
  const opening = await sumAccounts(client, scope, before);
  const closed = await readClosed(client, scope, { from, to });
  let [netIncome, beginningCash, cashChange] = [0, 0, 0];
  for (const { id, accountType } of accounts) {
    // An account without a sum did nothing in the period and counts as zero.
    const [movement, earned] = sums.get(id) ?? [0, 0];
    if (isIncomeStatementType(accountType)) {
      // Income is held as credits, so subtracting turns it into a profit: sales of -50000 and rent
      // of 8000 give 42000 cents.
      netIncome -= earned!;
    } else if (accountType === 'Bank') {
      beginningCash += opening.get(id)?.[0] ?? 0;
      cashChange += movement!;
    }
  }
  // The line of net income stands even when it is 0, unlike those of the accounts below.
  const sections: Record<CashSection, CashActivity[]> = {
    operatingActivities: [
      { id: 'net-income', accountName: 'Net Income', accountType: 'Income', cashFlowImpact: centsToNumber(netIncome) },
    ],
    investingActivities: [],
    financingActivities: [],
  };
  // Kept in cents and turned into amounts at the end. Operating starts from net income because its
  // line is in the section already.
  const totals: Record<CashSection, number> = {
    operatingActivities: netIncome,
    investingActivities: 0,
    financingActivities: 0,
  };
  // A receivable that grew by 500 and was paid 300 moved by 200, which shows as -200: income that
  // brought no cash yet.
  for (const account of accounts) {
    const { id, accountName, accountType } = account;
    if (isIncomeStatementType(accountType) || accountType === 'Bank') continue;
    // What closings carried into equity is in net income already.
    const cents = (closed.get(id) ?? 0) - (sums.get(id)?.[0] ?? 0);
    // Retained earnings that only a closing touched end here: -42000 from `closed` less -42000
    // from `sums` is 0.
    if (cents === 0) continue;
    const section = cashSectionOf(account);
    totals[section] += cents;
    sections[section].push({ id, accountName, accountType, cashFlowImpact: centsToNumber(cents) });
  }
  // What the sections leave unexplained. Under a filter, an entry may have only some of its lines
  // in scope, and then the figures no longer balance by themselves.
  const rest = cashChange - totals.operatingActivities - totals.investingActivities - totals.financingActivities;
  // If a location bears rent of 35 but only 30 left its own bank, the rest is -30 + 35 = 5. It
  // gets a line in operating activities, so that the sections still add up to the change in cash.
  if (scope.others && rest !== 0) {
    const others = { id: 'others', accountName: balanceWith(scope.others), accountType: 'Equity' } as const;
    totals.operatingActivities += rest;
    sections.operatingActivities.push({ ...others, cashFlowImpact: centsToNumber(rest) });
  }
  return {
    dateFrom: from,
    dateTo: to,
    ...sections,
    totals: {
      netIncome: centsToNumber(netIncome),
      netOperating: centsToNumber(totals.operatingActivities),
      netInvesting: centsToNumber(totals.investingActivities),
      netFinancing: centsToNumber(totals.financingActivities),
      netCashChange: centsToNumber(cashChange),
      beginningCash: centsToNumber(beginningCash),
      endingCash: centsToNumber(beginningCash + cashChange),
    },
  };
}

/** What closings moved on the accounts of the balance sheet: debits less credits in cents, by account. */
async function readClosed(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  { from, to }: Period,
): Promise<Map<number, number>> {
  // The query itself uses $1 to $4, so the filter's placeholders start at 5 and its parameters
  // come last in the list.
  const filter = filterFrom(5);
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT line.account_id, sum(line.debit - line.credit) AS amount
     FROM transactions entry
     JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = line.account_id AND account_type <> ALL ($4)
     WHERE entry.company_id = $1 AND entry.transaction_type = 'Year-End Close'
       AND entry.transaction_date BETWEEN $2 AND $3 ${filter.sql}
     GROUP BY line.account_id`,
    [companyId, from, to, incomeStatementTypes, ...filter.params],
  );
  return new Map(rows.map(({ account_id, amount }) => [account_id, toCents(amount)!]));
}

/**
 * Types are compared letter by letter, so each spelling in use needs its own entry. A type in
 * neither list counts as operating.
 */
const investingTypes = ['Fixed Asset', 'Fixed Assets', 'Other Asset'];
const financingTypes = [
  'Equity',
  'Loan',
  'Line of Credit',
  'Long-Term Liability',
  'Long Term Liabilities',
  'Long-term Liabilities',
];

/**
 * Financing is decided by type alone, before the name is looked at. A fixed asset called
 * "Accumulated Depreciation" goes to operating, any other fixed asset to investing.
 */
function cashSectionOf({ accountType, accountName }: ReportAccount): CashSection {
  if (financingTypes.includes(accountType)) return 'financingActivities';
  // Depreciation lowers income without costing cash: it is added back there, and nothing was sold.
  const isDepreciation = /accumulated (depreciation|amorti[sz]ation)/i.test(accountName);
  return investingTypes.includes(accountType) && !isDepreciation ? 'investingActivities' : 'operatingActivities';
}

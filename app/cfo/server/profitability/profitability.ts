// Where the money is made: the income statement of a period, broken down by customer, product, project, class or location.
// Costs that belong to nobody stay unassigned, so that all members together are the income statement.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { incomeStatementTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import { comparedPeriods } from '../../../reports/common/comparison-periods.ts';
import { type IncomeSection, sectionOf } from '../../../reports/common/sections.ts';
import type { IncomeTotals } from '../../../reports/common/statements.ts';
import { type ReportAccount, readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import { readIncomeStatements } from '../../../reports/server/statements/income-statement.ts';
import {
  type Comparison,
  comparisons,
  type Dimension,
  dimensions,
  type Member,
  type MemberChange,
  type MemberFigures,
  type Profitability,
  type TiedFigures,
  unassignedKey,
} from '../../common/profitability/profitability.ts';
import { type Period, wholeScope } from '../account-figures.ts';
import { availableDimensions } from './available-dimensions.ts';
import { memberLinesSql } from './line-members.ts';
import { type MemberRecord, readMemberRecords } from './member-records.ts';
import { methodOf } from './methods.ts';

/** More would take long to draw. Those beyond them stay in the totals. */
const mostMembers = 500;
/**
 * Cuts the list of a member's accounts; account_count still counts the others.
 */
const mostAccounts = 8;
/** Half a cent, in cents: parts of a line are no whole ones. */
const negligible = 0.5;

export interface ProfitabilityInput {
  dimension?: string | null;
  from?: string | null;
  to?: string | null;
  compare?: string | null;
}

/** From the report cache where both days are named: without them the answer is another one tomorrow. */
export function readProfitability(companyId: number, input: ProfitabilityInput): Promise<Profitability> {
  const { dimension, from, to, compare } = input;
  // The key holds each input in a fixed place, such as prof2_customer_2026-01-01_2026-12-31_
  // without a comparison. A new input has to join it, or different questions would share one
  // answer.
  return cachedReport(companyId, 'cfo-profitability', async (client) => ({
    key: from && to ? `prof2_${[dimension, from, to, compare].map((each) => each ?? '').join('_')}` : null,
    compute: () => computeProfitability(client, companyId, input),
  }));
}

/**
 * Refuses wrong days and unknown dimensions before it reads the books. Then it sums the lines of
 * the period by member, does the same for the compared period, turns the sums into figures and
 * holds their total against the income statement.
 */
export async function computeProfitability(
  client: Runner,
  companyId: number,
  { dimension: wanted, compare, ...days }: ProfitabilityInput,
): Promise<Profitability> {
  const period = readPeriod(days);
  if (wanted && !dimensions.includes(wanted as Dimension))
    throw badRequest(`dimension must be one of: ${dimensions.join(', ')}`);
  const available = await availableDimensions(client, companyId);
  // A known dimension that isn't available here is not refused: the first available one answers
  // instead, or customer where there is none. The dimension in the answer tells which it was.
  const { key: dimension, label } = available.find(({ key }) => key === wanted) ??
    available[0] ?? { key: 'customer', label: 'Customer' };
  // Unlike the dimension, an unknown comparison is passed over, and nothing is compared.
  const comparison = comparisons.find((each) => each === compare) ?? null;
  const compared = comparison && comparisonPeriod(period, comparison);
  const books = {
    client,
    companyId,
    dimension,
    accounts: new Map((await readReportAccounts(client, companyId)).map((account) => [account.id, account])),
  };
  const current = await readMembers(books, period);
  const before = compared && (await readMembers(books, compared));
  const { basis } = await readReportCompany(client, companyId);
  // Read apart from the member lines, so that tieOut has something to check them against. Just the
  // current period is tied.
  const [statement] = await readIncomeStatements(client, wholeScope(companyId), [period]);

  // Unassigned is among the values, and so are the members that the list cuts off.
  const total = sumOf(current.values());
  const totalBefore = before && sumOf(before.values());
  const entryOf = (key: string, sums: MemberSums): Member => {
    // A member without lines in the earlier period is compared with zeros; null means that nothing
    // is compared at all. One with lines in the earlier period alone gets no entry, but counts in
    // comparison_totals.
    const earlier = before && (before.get(key)?.sums ?? noSums());
    return memberOf(key, sums, { total: total.income, earlier, accounts: books.accounts });
  };
  const members = [...current]
    .filter(([key]) => key !== unassignedKey)
    .sort(([, one], [, other]) => contributionOf(other.sums) - contributionOf(one.sums));
  return {
    ...{ dimension, dimension_label: label, available_dimensions: available },
    ...{ ...period, compare: comparison, compare_from: compared?.from ?? null, compare_to: compared?.to ?? null },
    companyAccountingMethod: basis,
    members: members.slice(0, mostMembers).map(([key, sums]) => entryOf(key, sums)),
    unassigned: entryOf(unassignedKey, current.get(unassignedKey) ?? noMember()),
    totals: figuresOf(total),
    comparison_totals: totalBefore && figuresOf(totalBefore),
    member_count: members.length,
    truncated: members.length > mostMembers ? sumRest(members.slice(mostMembers).map(([, { sums }]) => sums)) : null,
    tie_out: tieOut(total, statement!.totals),
    method: methodOf(dimension),
  };
}

/** This year up to today where the days aren't named. */
export function readPeriod({ from, to }: Pick<ProfitabilityInput, 'from' | 'to'>): Period {
  for (const date of [from, to])
    if (date && !isCalendarDate(date)) throw badRequest('from and to must be dates written as YYYY-MM-DD');
  // The first day follows the year of the last: to=2025-06-30 alone gives 2025-01-01 to
  // 2025-06-30, whatever the year is now.
  const last = to || todayLocal();
  const period = { from: from || `${last.slice(0, 4)}-01-01`, to: last };
  if (period.from > period.to) throw badRequest('from must be on or before to');
  return period;
}

/** By the rules of all statements that are compared. */
export function comparisonPeriod(period: Period, compare: Comparison): Period {
  const mode = compare === 'prior_year' ? 'previous-year' : 'previous-period';
  return comparedPeriods(period, mode, 2, null)[1]!;
}

/** In cents with their fractions: an amount that several members share is rounded once it is summed up. */
type Sums = Record<IncomeSection, number>;

/**
 * sums and byAccount hold the same amounts, by section and by account. The record is null for what
 * is unassigned.
 */
interface MemberSums {
  record: MemberRecord | null;
  sums: Sums;
  byAccount: Map<number, number>;
}

interface Books {
  client: Runner;
  companyId: number;
  dimension: Dimension;
  accounts: ReadonlyMap<number, ReportAccount>;
}

/**
 * A new object for each call, since readMembers adds to it in place: a shared one would mix the
 * members.
 */
const noSums = (): Sums => ({ income: 0, otherIncome: 0, costOfGoodsSold: 0, expenses: 0, otherExpenses: 0 });
const noMember = (): MemberSums => ({ record: null, sums: noSums(), byAccount: new Map() });

/**
 * Sums the lines in the database by member and account, then gathers those sums under the members'
 * keys. Time projects keep their negative ids up to the lookup in records, so project 7 and time
 * project 7 stay apart, as v:7 and j:7.
 */
async function readMembers(books: Books, { from, to }: Period): Promise<Map<string, MemberSums>> {
  const { client, companyId, dimension, accounts } = books;
  const { rows } = await client.query<{ member: number | null; account_id: number; cents: number }>(
    `SELECT member, account_id, (sum(amount) * 100)::float8 AS cents
     FROM (${memberLinesSql(dimension)}) line GROUP BY member, account_id`,
    [companyId, incomeStatementTypes, from, to],
  );
  const ids = [...new Set(rows.flatMap(({ member }) => (member === null ? [] : [member])))];
  const records = await readMemberRecords(client, companyId, dimension, ids);
  const members = new Map<string, MemberSums>();
  for (const { member, account_id: accountId, cents } of rows) {
    // Lines may still name a record that is gone.
    const record = records.get(member ?? 0) ?? null;
    // Lines without a member and lines whose record is gone meet in the one unassigned entry, so
    // that neither drop out of the totals.
    const key = record?.key ?? unassignedKey;
    const entry = members.get(key) ?? { ...noMember(), record };
    members.set(key, entry);
    // accounts has to hold each account that the lines name: a missing one would throw here.
    const { accountType } = accounts.get(accountId)!;
    // Lines count what raises the profit as positive. Costs are turned round: 120 of goods, read
    // as -12000, is kept as 12000. Subtracting from 0 keeps a zero from becoming -0.
    const amount = incomeTypes.includes(accountType) ? cents : 0 - cents;
    entry.sums[sectionOf(accountType) as IncomeSection] += amount;
    entry.byAccount.set(accountId, (entry.byAccount.get(accountId) ?? 0) + amount);
  }
  return members;
}

function sumOf(members: Iterable<MemberSums>): Sums {
  const total = noSums();
  for (const { sums } of members)
    for (const section of Object.keys(total) as IncomeSection[]) total[section] += sums[section];
  return total;
}

/**
 * 8100 of income, 12000 of goods and 2500 of expenses make -6400. Taken over all members and
 * unassigned it is the net income, on which tieOut relies.
 */
const contributionOf = ({ income, otherIncome, costOfGoodsSold, expenses, otherExpenses }: Sums) =>
  income - costOfGoodsSold + otherIncome - expenses - otherExpenses;

/**
 * Math.round(-0.3) is -0; adding 0 makes it a plain zero.
 */
const money = (cents: number): number => centsToNumber(Math.round(cents) + 0);
const oneDecimal = (value: number): number => Math.round(value * 10) / 10 + 0;
/** Of what was sold: where more came back, a loss would look like a margin. */
const percentOf = (part: number, whole: number): number | null => (whole > negligible ? (part / whole) * 100 : null);
const roundedPercent = (percent: number | null): number | null => percent && oneDecimal(percent);

/**
 * Each amount is rounded from the exact sums, not from other rounded ones. So 100.4 cents of
 * income and 50.6 of goods show as 1.00 and 0.51, with a margin of 0.50.
 */
function figuresOf(sums: Sums): MemberFigures {
  const { income, otherIncome, costOfGoodsSold: cogs, expenses, otherExpenses } = sums;
  return {
    revenue: money(income),
    cogs: money(cogs),
    gross_margin: money(income - cogs),
    gross_margin_pct: roundedPercent(percentOf(income - cogs, income)),
    other_income: money(otherIncome),
    operating_expenses: money(expenses),
    other_expenses: money(otherExpenses),
    direct_expenses: money(expenses + otherExpenses),
    contribution: money(contributionOf(sums)),
    contribution_pct: roundedPercent(percentOf(contributionOf(sums), income)),
  };
}

/**
 * total is the income of all members and unassigned, in cents, for share_of_revenue: 23000 of
 * 31100 gives 74.
 */
interface Surroundings {
  total: number;
  earlier: Sums | null;
  accounts: Books['accounts'];
}

function memberOf(
  key: string,
  { record, sums, byAccount }: MemberSums,
  { total, earlier, accounts }: Surroundings,
): Member {
  // Accounts whose lines cancel out are left out of the list and the count. The rest go by size
  // whatever their sign, so a large refund ranks like a large cost.
  const largest = [...byAccount]
    .filter(([, cents]) => Math.abs(cents) > negligible)
    .sort(([, one], [, other]) => Math.abs(other) - Math.abs(one));
  return {
    key,
    id: record?.id ?? null,
    name: record?.name ?? 'Unassigned',
    inactive: record?.isInactive ?? false,
    unassigned: record === null,
    ...(record?.kind && { kind: record.kind }),
    ...figuresOf(sums),
    share_of_revenue: total > negligible ? oneDecimal((sums.income / total) * 100) : null,
    account_count: largest.length,
    top_accounts: largest.slice(0, mostAccounts).map(([id, cents]) => {
      const { accountNumber, accountName, accountType } = accounts.get(id)!;
      const account = { account_number: accountNumber, account_name: accountName, account_type: accountType };
      return { account_id: id, ...account, amount: money(cents) };
    }),
    comparison: earlier && figuresOf(earlier),
    change: earlier && changeOf(sums, earlier),
  };
}

function changeOf(sums: Sums, earlier: Sums): MemberChange {
  // Subtracts the exact percentages and rounds after: 40 % and then 45.26 % give 5.3 points. Null
  // where either period has no income to measure by.
  const points = (part: (sums: Sums) => number) => {
    const [now, then] = [percentOf(part(sums), sums.income), percentOf(part(earlier), earlier.income)];
    return now === null || then === null ? null : oneDecimal(now - then);
  };
  // Its percentage is taken of the size of the earlier income, so the sign tells the direction:
  // from -50 to 100 is +300 %. After an income of zero it is null.
  const revenue = sums.income - earlier.income;
  return {
    revenue: money(revenue),
    revenue_pct: roundedPercent(percentOf(revenue, Math.abs(earlier.income))),
    contribution: money(contributionOf(sums) - contributionOf(earlier)),
    contribution_pct_pts: points(contributionOf),
    gross_margin_pct_pts: points(({ income, costOfGoodsSold }) => income - costOfGoodsSold),
  };
}

/**
 * Rounds each member before adding, as their own figures would be: three of 33.4 cents make 99 and
 * not 100.
 */
function sumRest(members: readonly Sums[]): Profitability['truncated'] {
  const sum = (centsOf: (sums: Sums) => number) =>
    centsToNumber(members.reduce((cents, sums) => cents + Math.round(centsOf(sums)), 0));
  return { count: members.length, revenue: sum(({ income }) => income), contribution: sum(contributionOf) };
}

/**
 * Differences are members less statement, in whole cents, which drops the tiny remains of adding
 * fractions. A line lost or counted twice shows here; one given to another member doesn't, since
 * the totals stay the same.
 */
function tieOut(total: Sums, statement: IncomeTotals): Profitability['tie_out'] {
  const { totalIncome: revenue, totalCOGS: cogs, netIncome: net_income } = statement;
  const difference = (cents: number, amount: number) => money(Math.round(cents) - toCents(amount)!);
  const differences: TiedFigures = {
    revenue: difference(total.income, revenue),
    cogs: difference(total.costOfGoodsSold, cogs),
    net_income: difference(contributionOf(total), net_income),
  };
  const ties = Object.values(differences).every((each) => each === 0);
  return { ties, income_statement: { revenue, cogs, net_income }, differences };
}

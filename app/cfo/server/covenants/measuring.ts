// What a covenant's figure is on a day. It comes from the same reading of the books as the key figures, so that a lender's
// ratio and the tile beside it agree to the cent.
import type { Runner } from '../../../frame/server/database.ts';
import { yearEndParts } from '../../../ledger/common/fiscal-years.ts';
import type { ReportAccount } from '../../../reports/server/engine/report-accounts.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import type { AccountRole, Covenant, CovenantComponents, CovenantState } from '../../common/covenants/covenants.ts';
import { trendDates } from '../../common/covenants/judging.ts';
import {
  type AccountFigures,
  endOfMonthsBack,
  type Period,
  readAccountFigures,
  wholeScope,
} from '../account-figures.ts';
import { type Components, componentsAt, figuresForComponents, kpisFrom, trailingYear } from '../kpis/kpi-formulas.ts';
import { readBeginning } from '../kpis/kpis.ts';
import { detectRoles, type FoundAccount, type LoanOnFile, readLoans } from './account-roles.ts';
import { type MetricKey, metricOf } from './metrics.ts';

export const trendPoints = 8;
/** Half a cent, in cents. */
const negligible = 0.5;

/**
 * Just the fields that decide the figure. Threshold and warning margin play no part in measuring.
 */
type MeasuredCovenant = Pick<Covenant, 'metric' | 'measurement' | 'test_frequency' | 'account_map'>;

/**
 * Everything measuring needs, read in advance by prepare. measureCovenant runs without a query, so
 * it can only be asked for dates, accounts and covenants that prepare was given; a debit outside
 * them counts as zero.
 */
export interface MeasuringContext {
  fiscalEndMonth: number;
  figures: AccountFigures;
  /** What was debited in a period, without what was taken back. */
  debits(accountIds: readonly number[], period: Period): number;
  firstActivity: string | null;
  hasData: boolean;
  loans: readonly LoanOnFile[];
  detected: Record<AccountRole, readonly FoundAccount[]>;
  /** How many points a trend has; one without it. */
  points: number;
}

/**
 * The roles in missing are filled only together with the state 'needs_mapping'. Components are
 * amounts in whole currency units with two decimals, although the calculation runs in cents.
 */
export interface Measured {
  value: number | null;
  state: CovenantState | null;
  components: CovenantComponents;
  missing: AccountRole[];
}

/** One reading of the books for all covenants, with their trends where they are asked for. */
export async function prepare(
  client: Runner,
  companyId: number,
  covenants: readonly MeasuredCovenant[],
  asOf: string,
  { trend }: { trend: boolean },
): Promise<MeasuringContext> {
  const { fiscalYearEnd } = await readReportCompany(client, companyId);
  const [fiscalEndMonth] = yearEndParts(fiscalYearEnd);
  const { firstActivity, hasData } = await readBeginning(client, companyId, asOf);
  const points = trend ? trendPoints : 1;
  // A set, because covenants share many dates and each is to be read once.
  const dates = new Set([asOf]);
  // An averaged covenant needs twelve dates for every point of its trend. With 8 points that makes
  // up to 96 dates, less those that coincide.
  for (const covenant of covenants)
    for (const date of trendDates(asOf, covenant.test_frequency, fiscalEndMonth, points))
      for (const each of isAveraged(covenant) ? averagedDates(date) : [date]) dates.add(each);
  const wanted = figuresForComponents([...dates], firstActivity);
  const figures = await readAccountFigures(client, wholeScope(companyId), wanted);
  const loans = await readLoans(client, companyId);
  const detected = detectRoles(figures.accounts, loans);
  // Detected and mapped accounts are both collected, since one covenant may map a role that
  // another leaves to detection. These three roles are the ones measureYear asks debits for; a
  // further role used there must be added here, or its payments would come out as zero.
  const debited = (['principal', 'capex', 'distributions'] as const).flatMap((role) => [
    ...detected[role].map(({ account }) => account.id),
    ...covenants.flatMap(({ account_map }) => account_map[role] ?? []),
  ]);
  // The periods are those of the figures, so that the trailing year measureYear looks up has its
  // debits too.
  const debits = await readDebits(client, companyId, [...new Set(debited)], wanted.flows);
  return { fiscalEndMonth, figures, debits, firstActivity, hasData, loans, detected, points };
}

/** A void marks both sides, and a payment that was taken back has repaid nothing. */
async function readDebits(
  client: Runner,
  companyId: number,
  accountIds: readonly number[],
  periods: readonly Period[],
): Promise<MeasuringContext['debits']> {
  // The two date arrays are paired into periods, and DISTINCT keeps a period that was passed twice
  // from doubling its sums. IS DISTINCT FROM lets entries without a type through, which a plain <>
  // would drop. The sum is turned into cents as a float, so 125.50 arrives as the number 12550.
  const { rows } = await client.query<{ account_id: number; period: string; cents: number }>(
    `SELECT account_id, first_day || '_' || last_day AS period, (sum(debit) * 100)::float8 AS cents
     FROM accounts account
     JOIN transaction_entries line ON line.account_id = account.id
     JOIN transactions entry ON entry.id = line.transaction_id
     JOIN (SELECT DISTINCT * FROM unnest($3::date[], $4::date[]) days (first_day, last_day)) days
       ON line.transaction_date BETWEEN first_day AND last_day
     WHERE account.company_id = $1 AND account.id = ANY ($2::integer[]) AND debit > 0 AND NOT is_voided
       AND transaction_type IS DISTINCT FROM 'Year-End Close' AND transaction_type IS DISTINCT FROM 'Opening Balance'
     GROUP BY account_id, first_day, last_day`,
    [companyId, accountIds, periods.map(({ from }) => from), periods.map(({ to }) => to)],
  );
  // The key is the account id, a space, and both days joined by an underscore. The query builds
  // the second half and the lookup below builds the whole, so their spelling must stay the same.
  const sums = new Map(rows.map(({ account_id: id, period, cents }) => [`${id} ${period}`, cents]));
  // An account without a debit in the period has no row and adds zero.
  return (ids, { from, to }) => ids.reduce((cents, id) => cents + (sums.get(`${id} ${from}_${to}`) ?? 0), 0);
}

/**
 * Only balances are averaged. A trailing metric already covers a year, so 'trailing_12m' changes
 * nothing for it.
 */
const isAveraged = ({ metric, measurement }: MeasuredCovenant) =>
  measurement === 'trailing_12m' && metricOf(metric).kind === 'balance';

/** The last eleven month-ends, and the day. */
const averagedDates = (date: string): string[] => [
  ...Array.from({ length: 11 }, (_, index) => endOfMonthsBack(date, 11 - index)),
  date,
];

/**
 * Mapped stays true when the list is empty: somebody chose that the role has no accounts, and
 * missingRoles accepts this as an answer.
 */
export interface ResolvedRole {
  mapped: boolean;
  list: readonly FoundAccount[];
}

export function resolveRole(role: AccountRole, covenant: MeasuredCovenant, context: MeasuringContext): ResolvedRole {
  const chosen = covenant.account_map[role];
  // Only an absent role falls back to detection. An empty array is truthy and goes on as a choice.
  if (!chosen) return { mapped: false, list: context.detected[role] };
  const byId = new Map(context.figures.accounts.map((account) => [account.id, account]));
  // A chosen id that is not among the accounts read is dropped without an error.
  const accounts = chosen.flatMap((id) => byId.get(id) ?? []);
  return { mapped: true, list: accounts.map((account: ReportAccount) => ({ account, source: 'mapped' })) };
}

/** A coverage without its interest or principal would look safe. Roles are missed only where there is debt. */
function missingRoles(covenant: MeasuredCovenant, context: MeasuringContext, date: string): AccountRole[] {
  const needed: Partial<Record<string, readonly AccountRole[]>> = {
    dscr: ['interest', 'principal'],
    fixed_charge_coverage: ['interest', 'principal'],
    max_debt_to_ebitda: ['interest', 'debt'],
  };
  const debt = context.detected.debt.map(({ account }) => account.id);
  // Debt is a credit balance and therefore negative in the figures; subtracting from zero gives
  // what is owed. A balance of -500000 cents is 5,000.00 of debt and leads on to the roles, while
  // a balance of zero ends here with nothing missing.
  if (0 - context.figures.balance(debt, date) <= negligible) return [];
  // A role is missing only when nobody mapped it and detection found no account for it either.
  // Metrics that are not listed above need no role.
  return (needed[covenant.metric] ?? []).filter((role) => {
    const { mapped, list } = resolveRole(role, covenant, context);
    return !mapped && list.length === 0;
  });
}

export function measureCovenant(covenant: MeasuredCovenant, context: MeasuringContext, date: string): Measured {
  const none = { value: null, components: {}, missing: [] };
  // An entered figure does not come from the books, so this must precede every look at roles and
  // balances.
  if (metricOf(covenant.metric).kind === 'entered') return { ...none, state: 'awaiting_value' };
  const missing = missingRoles(covenant, context, date);
  if (missing.length > 0) return { ...none, state: 'needs_mapping', missing };
  if (!isAveraged(covenant)) return measureAt(covenant, context, date);
  const dates = averagedDates(date);
  const all = dates.map((each) => measureAt(covenant, context, each));
  // One date without a figure voids the average, because a mean over the remaining dates would
  // pass for one over twelve.
  const gap = all.find(({ value }) => value === null);
  // The components are those of the last date alone, so they do not add up to the averaged value;
  // averageOf names the dates behind it.
  const components = { ...all.at(-1)!.components, averageOf: dates };
  if (gap) return { value: null, state: gap.state ?? 'incomplete', components, missing: [] };
  // The plain mean of twelve figures, not a ratio of averaged balances. Eleven month-ends at 2.0
  // and a day at 1.4 give 23.4 / 12 = 1.95.
  return { value: all.reduce((sum, { value }) => sum + value!, 0) / all.length, state: null, components, missing: [] };
}

function measureAt(covenant: MeasuredCovenant, context: MeasuringContext, date: string): Measured {
  const { figures, firstActivity } = context;
  const books = componentsAt(figures, date, firstActivity);
  const idsOf = (role: AccountRole) => resolveRole(role, covenant, context).list.map(({ account }) => account.id);
  // Entered metrics have been answered by measureCovenant, so whatever is not trailing is a
  // balance. Intangibles are passed as a function because only tangible net worth needs them.
  return metricOf(covenant.metric).kind === 'trailing'
    ? measureYear(covenant.metric as MetricKey, books, idsOf, context)
    : measureBalance(covenant.metric as MetricKey, books, () => figures.balance(idsOf('intangibles'), date));
}

function measureYear(
  metric: MetricKey,
  books: Components,
  idsOf: (role: AccountRole) => number[],
  { figures, debits, firstActivity }: MeasuringContext,
): Measured {
  const year = trailingYear(books.date, firstActivity);
  // Expenses count by their net flow, repayments by their debits alone. On a loan account with
  // 1,000 repaid and 5,000 newly drawn, the net flow would hide the repayment, while the debits
  // still show 1,000.
  const spent = (role: AccountRole) => figures.flow(idsOf(role), year);
  const paid = (role: AccountRole) => debits(idsOf(role), year);
  const [interest, taxes, depreciation] = [spent('interest'), spent('taxes'), spent('depreciation')];
  // Net income already has the three costs deducted, so they are added back: 60,000 + 10,000
  // interest + 15,000 taxes + 5,000 depreciation = 90,000.
  const ebitda = books.netIncome + interest + taxes + depreciation;
  const days = { ttmFrom: books.ttmFrom, periodDays: books.periodDays };
  const earned = { netIncome: books.netIncome, interest, taxes, depreciation, ebitda };
  if (metric === 'max_debt_to_ebitda') {
    const fundedDebt = 0 - figures.balance(idsOf('debt'), books.date);
    const components = { ...amounts({ ...earned, fundedDebt }), ...days };
    // Negative earnings would give a negative ratio, which lies below any maximum and would seem
    // to meet the covenant. Debt of 40 over earnings of -10 would read as -4.
    if (ebitda <= negligible) return { value: null, state: 'nonpositive_ebitda', components, missing: [] };
    return { value: fundedDebt / ebitda, state: null, components, missing: [] };
  }
  const [principal, distributions] = [paid('principal'), paid('distributions')];
  if (metric === 'dscr') {
    const debtService = interest + principal;
    // Distributions are taken off before the debt is served. From EBITDA of 90,000 with 15,000
    // distributed, 75,000 is left; against 10,000 interest and 20,000 principal the coverage is
    // 2.5.
    const available = ebitda - distributions;
    const components = { ...amounts({ ...earned, distributions, available, principal, debtService }), ...days };
    return ratio(available, debtService, 'no_debt_service', components);
  }
  const [rent, capex] = [spent('rent'), paid('capex')];
  const fixedCharges = interest + principal + rent;
  // Rent is added back because it lowered EBITDA and is counted among the fixed charges. With
  // EBITDA 90,000, rent 10,000, taxes 15,000, distributions 15,000 and capex 5,000, 65,000 is
  // available; charges of 10,000 + 20,000 + 10,000 make the ratio 1.625.
  const available = ebitda + rent - taxes - distributions - capex;
  const parts = { ...earned, rent, distributions, capex, available, principal, fixedCharges };
  return ratio(available, fixedCharges, 'no_fixed_charges', { ...amounts(parts), ...days });
}

function ratio(part: number, whole: number, without: CovenantState, components: CovenantComponents): Measured {
  // With nothing to cover, or a negative sum, there is no ratio, and the caller's state says why.
  // This also keeps a zero from being divided by.
  if (whole <= negligible) return { value: null, state: without, components, missing: [] };
  return { value: part / whole, state: null, components, missing: [] };
}

function measureBalance(metric: MetricKey, books: Components, readIntangibles: () => number): Measured {
  const { cash, ar, currentAssets, currentLiabilities, totalAssets, totalLiabilities, equity } = books;
  // Stock has a part in none of these.
  const { values, notes } = kpisFrom(books, false);
  // Takes the value in its final unit but the parts in cents, which amounts converts.
  const of = (value: number | null, parts: Record<string, number>, state: CovenantState | null = null): Measured => {
    return { value, state, components: amounts(parts), missing: [] };
  };
  switch (metric) {
    case 'current_ratio':
      return of(values.current_ratio, { currentAssets, currentLiabilities }, stateOf(notes.current_ratio));
    case 'quick_ratio':
      return of(values.quick_ratio, { cash, ar, currentLiabilities }, stateOf(notes.quick_ratio));
    case 'working_capital':
      return of(values.working_capital, { currentAssets, currentLiabilities });
    case 'min_cash':
      return of(values.cash, { cash });
    case 'tangible_net_worth': {
      const intangibles = readIntangibles();
      // The balances are in cents, so this value is divided here: 5,000,000 less 1,200,000 cents
      // is 38,000.00.
      return of((equity - intangibles) / 100, { totalAssets, totalLiabilities, equity, intangibles });
    }
    // Stands for debt_to_equity. A new balance metric without a case of its own would end up here
    // and be measured as that.
    default:
      return of(values.debt_to_equity, { totalLiabilities, equity }, stateOf(notes.debt_to_equity));
  }
}

/**
 * The cast checks nothing, so the notes of kpisFrom have to be spelled like the covenant states.
 */
const stateOf = (note: string | undefined): CovenantState | null => (note as CovenantState | undefined) ?? null;

/** As people read them. */
const amounts = (cents: Record<string, number>): CovenantComponents =>
  Object.fromEntries(Object.entries(cents).map(([name, each]) => [name, Math.round(each) / 100 + 0]));

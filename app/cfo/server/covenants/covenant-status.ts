// How each covenant stands on a day, and what the editor offers.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import {
  type AccountRole,
  type Covenant,
  type CovenantOptions,
  type CovenantOverview,
  type CovenantState,
  type CovenantStatus,
  type CovenantTest,
  type CovenantUnit,
  customUnits,
  type MeasuredStatus,
  measurements,
  operators,
  type RoleAccounts,
  type RoleChoice,
  testFrequencies,
} from '../../common/covenants/covenants.ts';
import { evaluate, trendDates } from '../../common/covenants/judging.ts';
import { normalizeAsOf } from '../kpis/kpis.ts';
import { liabilityTypes, ROLES } from './account-roles.ts';
import { loadTests } from './covenant-tests.ts';
import { listCovenants } from './covenants.ts';
import { type MeasuringContext, measureCovenant, prepare, resolveRole, trendPoints } from './measuring.ts';
import { METRICS, metricOf } from './metrics.ts';

/**
 * Left out, these mean inactive covenants too, and with the trend.
 */
export interface StatusOptions {
  activeOnly?: boolean;
  /** With what the figures were at the ends of past test periods. */
  trend?: boolean;
}

/**
 * Measures the listed covenants of a company on one day and counts the results. The shared figures
 * are loaded once by prepare, after which statusOne works without further queries, however many
 * covenants there are.
 */
export function getStatus(
  companyId: number,
  asOfInput: unknown,
  { activeOnly = false, trend = true }: StatusOptions = {},
): Promise<CovenantOverview> {
  const asOf = normalizeAsOf(asOfInput);
  if (!asOf) throw badRequest('Invalid as-of date. Use YYYY-MM-DD.');
  // The covenants, figures and tests are read through the one client of this snapshot, so a query
  // added here should use it too.
  return reportSnapshot(async (client) => {
    const listed = (await listCovenants(client, companyId)).filter(({ active }) => active || !activeOnly);
    const counts = { good: 0, warning: 0, breach: 0, other: 0 };
    // Without covenants nothing is prepared. hasData is then true without a look at the books, and
    // basis and ttm are absent, so readers must not count on those two.
    if (listed.length === 0) return { asOf, hasData: true, covenants: [], counts, alertCount: 0, dueCount: 0 };
    const context = await prepare(client, companyId, listed, asOf, { trend });
    const ids = listed.map(({ id }) => id);
    const tests = await loadTests(client, companyId, ids);
    const covenants = listed.map((covenant) => statusOne(covenant, context, asOf, tests.get(covenant.id) ?? []));
    // Inactive covenants are in none of the counts. What has no verdict, such as a custom covenant
    // that still waits for its first value, goes to other and raises no alert.
    for (const { status } of covenants)
      if (status === 'good' || status === 'warning' || status === 'breach') counts[status] += 1;
      else if (status !== 'inactive') counts.other += 1;
    return {
      ...{ asOf, basis: 'accrual', hasData: context.hasData, ttm: { firstTransactionDate: context.firstActivity } },
      ...{ covenants, counts, alertCount: counts.warning + counts.breach },
      dueCount: covenants.filter((covenant) => covenant.test_due).length,
    };
  });
}

/** A day in the past knows nothing of later tests. */
function statusOne(
  covenant: Covenant,
  context: MeasuringContext,
  asOf: string,
  recorded: readonly CovenantTest[],
): CovenantStatus {
  // The threshold, operator and margin are those of today's covenant, even when asOf lies in the
  // past.
  const { operator, threshold, warn_margin_pct: warnMarginPct, unit, active, next_test_date: next } = covenant;
  const { kind, roles, formula } = metricOf(covenant.metric);
  // Dates are YYYY-MM-DD text, so comparing them as text compares the days. The order of
  // loadTests, oldest first, is kept, and the searches from the end below rely on it to find the
  // newest.
  const tests = recorded.filter((test) => test.test_date <= asOf);
  const isEntered = kind === 'entered';
  const lastEntered = isEntered ? (tests.findLast((test) => test.value !== null) ?? null) : null;
  // Judges by the covenant's present terms. An entered value of 7, recorded as good under a limit
  // of 10, is judged anew once the limit is 5, while the trend of tests keeps the status stored
  // with it.
  const judge = (value: number | null, state: CovenantState | null) =>
    evaluate(value, state, { operator, threshold, warnMarginPct });
  // Missing accounts outrank whatever evaluate says, so the reader is told to choose accounts
  // instead of seeing a verdict. recordTest applies the same rule and must stay in step.
  const measuredAt = (date: string) => {
    const measured = measureCovenant(covenant, context, date);
    const judged = judge(measured.value, measured.state);
    const status: MeasuredStatus = measured.state === 'needs_mapping' ? 'needs_mapping' : judged.status;
    return { ...measured, ...judged, status };
  };
  // For an entered metric the newest test with a value replaces the measured value and verdict,
  // and clearing the state removes the note. The order of the spreads matters, since later ones
  // win; missing and components still come from measuredAt. Without such a test the measured
  // result stands.
  const now = lastEntered
    ? { ...measuredAt(asOf), ...judge(lastEntered.value, null), value: lastEntered.value, state: null }
    : measuredAt(asOf);
  const hasTrend = !isEntered && context.points > 1 && now.state !== 'needs_mapping';
  const dates = hasTrend ? trendDates(asOf, covenant.test_frequency, context.fiscalEndMonth, trendPoints) : [];
  // Figures are rounded here, after judging: 15,000 / 9,000 is judged unrounded and leaves as
  // 1.6667. An inactive covenant shows that as its status, with the real verdict kept in
  // measured_status. Whether a test is due goes by the present day, not by asOf.
  return {
    ...covenant,
    ...{ as_of: asOf, value: rounded(now.value, unit), state: now.state, missing_roles: now.missing },
    note: now.state && stateTexts[now.state],
    ...{ passed: now.passed, headroom: rounded(now.headroom, unit), headroom_pct: rounded(now.headroomPct, 'percent') },
    ...{ status: active ? now.status : 'inactive', measured_status: now.status },
    ...{ source: isEntered ? 'entered' : 'computed', last_entered: lastEntered, components: now.components },
    accounts: Object.fromEntries(roles.map((role) => [role, accountsOf(role, covenant, context)])),
    trend: tests
      .slice(-trendPoints)
      .map(({ test_date, value, passed, status }) => ({ test_date, value, passed, status })),
    computed_trend: dates.map((date) => {
      // The point of asOf reuses the result from above, so the end of the trend agrees with the
      // value shown and isn't measured twice.
      const { value, state, status } = date === asOf ? now : measuredAt(date);
      return { date, value: rounded(value, unit), state, status };
    }),
    last_test: tests.at(-1) ?? null,
    test_due: active && next !== null && next <= todayLocal(),
    metric_formula: formula,
  };
}

/**
 * Lists the accounts behind a role and how each was found. An empty list with mapped set means
 * that someone chose no accounts on purpose, which differs from finding none.
 */
function accountsOf(role: AccountRole, covenant: Covenant, context: MeasuringContext): RoleAccounts {
  const { mapped, list } = resolveRole(role, covenant, context);
  const accounts = list.map(({ account: { id, accountNumber: number, accountName: name }, source }) => {
    return { id, number, name, source };
  });
  return { label: ROLES[role].label, mapped, accounts };
}

/** Ratios have more decimals than are shown: one just below its threshold must not look like it. */
const decimals: Record<CovenantUnit, number> = { ratio: 4, currency: 2, percent: 2, number: 4 };

/**
 * Null stays null, as no value isn't zero. Adding 0 turns a negative zero into a plain one:
 * -0.00001 becomes "-0.0000", then -0, then 0.
 */
function rounded(value: number | null, unit: CovenantUnit): number | null {
  return value === null ? null : Number(value.toFixed(decimals[unit])) + 0;
}

/**
 * The record type demands a text for each state, so a new state doesn't compile until it has one
 * here.
 */
const stateTexts: Record<CovenantState, string> = {
  no_debt_service: 'No interest or principal was paid in the trailing 12 months, so there is nothing to cover.',
  no_fixed_charges: 'There were no fixed charges in the trailing 12 months, so there is nothing to cover.',
  no_current_liabilities: 'There are no current liabilities to cover.',
  nonpositive_ebitda: 'EBITDA is zero or negative, so no debt is small enough for it.',
  negative_equity: 'The company owes more than it owns.',
  needs_mapping:
    'The books show debt, but no accounts were found for a part of this figure. Choose them before it can be measured.',
  awaiting_value: 'Record a test with its value.',
  incomplete: 'One of the figures that it consists of has no value.',
  no_equity: 'There is no equity yet.',
};

/**
 * Gathers what the editor needs to set up a covenant: the accounts that fit each role, those
 * detected for it, the loans and the lists of choices. It prepares with no covenants, because only
 * the figures, loans and detected accounts of today are used.
 */
export function accountOptions(companyId: number): Promise<CovenantOptions> {
  return reportSnapshot(async (client) => {
    const context = await prepare(client, companyId, [], todayLocal(), { trend: false });
    const { figures, loans, detected } = context;
    // Numeric comparison puts account 900 before 1000, which plain text order would reverse.
    // Accounts without a number count as empty text and come first, and equal numbers are ordered
    // by name.
    const accounts = figures.accounts
      .map(({ id, accountNumber, accountName, accountType, isActive }) => {
        return { id, number: accountNumber, name: accountName, type: accountType, active: isActive };
      })
      .sort(
        (one, other) =>
          (one.number ?? '').localeCompare(other.number ?? '', 'en', { numeric: true }) ||
          one.name.localeCompare(other.name),
      );
    const choiceOf = (role: AccountRole): RoleChoice => {
      // Keyed by account id, so an account that was detected twice appears once, with its last
      // source.
      const sources = new Map(detected[role].map(({ account, source }) => [account.id, source]));
      // An inactive account is offered only if it was detected for the role, so that one still in
      // use doesn't vanish from the choice. Its type must fit in either case.
      const candidates = accounts
        .filter(({ id, type, active }) => ROLES[role].types.includes(type) && (active || sources.has(id)))
        .map((account) => ({ ...account, detected: sources.get(account.id) ?? null }));
      return { ...ROLES[role], candidates, detected: [...sources.keys()] };
    };
    // Used below to mark which of the active liability accounts were detected as debt.
    const debtIds = detected.debt.map(({ account }) => account.id);
    const roles = Object.keys(ROLES).map((role) => [role, choiceOf(role as AccountRole)] as const);
    // The active flag is dropped from the loan accounts since the filter has left only active
    // ones. Loan fields are picked by name, so other columns of a loan aren't sent along.
    return {
      roles: Object.fromEntries(roles) as CovenantOptions['roles'],
      loanAccounts: accounts
        .filter(({ type, active }) => active && liabilityTypes.includes(type))
        .map(({ active, ...account }) => ({ ...account, isDebt: debtIds.includes(account.id) })),
      loans: loans.map(({ id, loan_name, lender_name, liability_account_id, status }) => {
        return { id, loan_name, lender_name, liability_account_id, status };
      }),
      metrics: METRICS,
      ...{ operators, frequencies: testFrequencies, measurements, customUnits },
    };
  });
}

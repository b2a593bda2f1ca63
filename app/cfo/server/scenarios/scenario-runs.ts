// What a scenario does to the company's cash, by itself and beside others.
import { centsToNumber } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { Forecast } from '../../common/forecast/forecast.ts';
import {
  type BasePeriod,
  daysPerMonth,
  defaultLabel,
  effectOf,
  type RunContext,
} from '../../common/scenarios/effects.ts';
import {
  type ComparedScenario,
  type MissingForecast,
  mostCompared,
  type RunSummary,
  type ScenarioComparison,
  type ScenarioRun,
  type WhatIf,
} from '../../common/scenarios/scenarios.ts';
import { readScenarioBase, type ScenarioBase } from './scenario-base.ts';
import { getScenario, listForecasts, normalizeBody, type ScenarioFields } from './scenarios.ts';

/**
 * An ordinary answer, not an error. Callers tell it from a run by needs_forecast, which is false
 * on a finished one.
 */
const missingForecast: MissingForecast = {
  needs_forecast: true,
  message: 'Create a cash forecast first: scenarios are laid over it.',
};

/**
 * The scenario is looked up by company as well as by id, so another company's id ends as not found
 * before anything is computed.
 */
export async function runSaved(companyId: number, id: number): Promise<ScenarioRun | MissingForecast> {
  return runScenario(companyId, await getScenario(database, companyId, id));
}

/** Stores nothing. */
export async function previewScenario(
  companyId: number,
  fields: Record<string, unknown>,
): Promise<ScenarioRun | MissingForecast> {
  // With null for the current scenario, whatever the fields leave out takes the defaults of a new
  // one, such as 13 weeks.
  return runScenario(companyId, await normalizeBody(database, companyId, fields, null, { isPreview: true }));
}

/**
 * Lays the changes over the base forecast: choose the forecast, read its periods, work out the
 * effect of each change per period, then add up the differences and summarise both lines. Saved
 * runs and previews both come through here, so they give the same figures for the same fields.
 */
async function runScenario(companyId: number, scenario: ScenarioFields): Promise<ScenarioRun | MissingForecast> {
  // A company without forecasts yields undefined here, and the run stops before the base is read.
  const { forecast, warning } = resolveBaseForecast(await listForecasts(database, companyId), scenario);
  if (!forecast) return missingForecast;
  const base = await readScenarioBase(companyId, forecast, scenario.horizon_weeks);
  // The names are needed by defaultLabel and effectOf, because a change holds just the id of its
  // customer, vendor or account.
  const context = { ...base, names: await readNames(companyId, scenario.adjustments) };
  // Each change is worked out against the untouched base periods, not against the result of the
  // change before it. Their effects are therefore added and do not compound.
  const applied = scenario.adjustments.map((change) => ({ change, effect: effectOf(change, base.periods, context) }));
  // Totals over the whole horizon for one change. An empty label falls back to a generated one.
  const adjustments = applied.map(({ change, effect }) => ({
    ...{ id: change.id, type: change.type, label: change.label || defaultLabel(change, context) },
    ...{ net_cash: cents(sum(effect.inflow) - sum(effect.outflow)), profit_impact: cents(effect.profit) },
    ...{ details: effect.details, warnings: effect.warnings },
  }));
  // Runs on across the periods, because cash lost in one week is still missing in the next. It is
  // kept unrounded and only the closing shown is rounded, so rounding errors do not pile up.
  let net = 0;
  const periods = base.periods.map(({ closing, ...period }, index) => {
    // Inflow and outflow hold one amount per base period, in the same order. With a hire at 700 a
    // week from week 2 and a lost payment of 2400 in week 2, net goes 0, -3100, -3800, -4500, and
    // a base closing of 7400 in week 2 becomes 4300.
    for (const { effect } of applied) net += effect.inflow[index]! - effect.outflow[index]!;
    return { ...period, base_closing: closing, scenario_closing: cents(closing + net) };
  });
  const { name, description, base_forecast_id, horizon_weeks } = scenario;
  // Both summaries share the opening cash and differ in their closings alone. The total impacts
  // are sums of the rounded amounts per change, so they agree with the rows listed beside them.
  return {
    needs_forecast: false,
    forecast: base.forecast,
    scenario: { name, description, base_forecast_id, horizon_weeks, adjustments: scenario.adjustments },
    periods,
    base: summaryOf(
      base,
      periods.map((period) => period.base_closing),
    ),
    result: summaryOf(
      base,
      periods.map((period) => period.scenario_closing),
    ),
    profit_impact: cents(sum(adjustments.map((each) => each.profit_impact))),
    cash_impact: cents(sum(adjustments.map((each) => each.net_cash))),
    adjustments,
    warnings: warning ? [warning] : [],
  };
}

/**
 * Three cases: the scenario's own forecast if the company has it, the default without a warning if
 * no forecast was chosen, and the default with a warning if the chosen id is not in the list. It
 * relies on listForecasts putting the default first, and gives undefined when the list is empty.
 */
function resolveBaseForecast(
  forecasts: readonly Forecast[],
  { base_forecast_id: id }: ScenarioFields,
): { forecast: Forecast | undefined; warning: string | null } {
  const own = forecasts.find((forecast) => forecast.id === id);
  if (own || id === null) return { forecast: own ?? forecasts[0], warning: null };
  const warning = 'The forecast this scenario was built on has been deleted, so it now runs on the default forecast.';
  return { forecast: forecasts[0], warning };
}

/** Of those that are named by a change. */
async function readNames(companyId: number, adjustments: readonly WhatIf[]): Promise<RunContext['names']> {
  const read = async (party: 'customer' | 'vendor' | 'account') => {
    // Changes of different types carry different id fields, hence the cast and the computed key. A
    // change without this id adds nothing, because flatMap drops the empty array.
    const ids = adjustments.flatMap((each) => (each as unknown as Record<string, unknown>)[`${party}_id`] ?? []);
    if (ids.length === 0) return {};
    const { rows } = await database.query<{ id: number; name: string }>(
      `SELECT id, ${party}_name AS name FROM ${party}s WHERE company_id = $1 AND id = ANY ($2::integer[])`,
      [companyId, ids],
    );
    // Keyed by id. An id that the company does not have simply gets no entry.
    return Object.fromEntries(rows.map(({ id, name }) => [id, name]));
  };
  return { customers: await read('customer'), vendors: await read('vendor'), accounts: await read('account') };
}

/**
 * Starts from 0, so an empty list of changes has an impact of 0.
 */
const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);
/**
 * Rounds to whole cents. Adding 0 turns a negative zero into plain 0: -0.002 becomes -0.2 cents,
 * which Math.round makes -0.
 */
const cents = (amount: number): number => centsToNumber(Math.round(amount * 100) + 0);

/**
 * Needs at least one period, and one closing for each period in the same order; the horizon
 * minimum of one week matches that.
 */
function summaryOf({ openingCash, periods }: ScenarioBase, closings: readonly number[]): RunSummary {
  const at = (index: number) => {
    const { label, period_start } = periods[index]!;
    return { period_index: index, label, period_start };
  };
  // The first of several equal lows is named. Opening cash is not a candidate: closings of 5000,
  // 7400, 7400 and 7400 give the first week.
  const lowest = closings.indexOf(Math.min(...closings));
  // A closing of exactly 0 is not negative. When none is below 0, findIndex gives -1 and
  // first_negative becomes null.
  const negative = closings.findIndex((closing) => closing < 0);
  return {
    opening_cash: openingCash,
    closing_cash: closings.at(-1)!,
    low_point: { ...at(lowest), balance: closings[lowest]! },
    first_negative: negative < 0 ? null : at(negative),
    runway: runwayOf(openingCash, closings.at(-1)!, periods),
  };
}

/**
 * Tells how many months the opening cash lasts at the average burn of the horizon. Going from 5000
 * to 2900 in 28 days burns 75 a day, so 5000 lasts about 67 days, or 2.2 months.
 */
function runwayOf(opening: number, closing: number, periods: readonly BasePeriod[]): RunSummary['runway'] {
  const [first, last] = [periods[0]!.period_start, periods.at(-1)!.period_end];
  // Both the first and the last day count, hence the 1: four weeks are 27 days apart but 28 days
  // long. PlainDate's until counts in days unless told otherwise, so days holds the whole span.
  const months = (Temporal.PlainDate.from(first).until(last).days + 1) / daysPerMonth;
  const burn = (opening - closing) / months;
  // Up to half a cent a month counts as no burn, which also keeps the division below away from
  // zero. When cash grows, monthly_burn comes out negative.
  if (burn <= 0.005) return { months: null, monthly_burn: cents(burn), state: 'not_burning' };
  // With nothing in hand at the start the runway is 0, not a negative number of months. Otherwise
  // it is rounded to a tenth.
  const left = opening <= 0 ? 0 : Math.round((opening / burn) * 10) / 10;
  return { months: left, monthly_burn: cents(burn), state: null };
}

/** One after the other: each may have the whole forecast run. */
export async function compareScenarios(
  companyId: number,
  ids: unknown,
): Promise<ScenarioComparison | (MissingForecast & { scenarios: [] })> {
  // Ids are read first and made unique afterwards, so 7 and "7" are one scenario. Entries that
  // cannot be read are dropped, and anything but an array counts as an empty choice.
  const wanted = Array.isArray(ids) ? [...new Set(ids.flatMap((id) => readId(id) ?? []))] : [];
  if (wanted.length === 0) throw badRequest('Pick at least one scenario to compare');
  // Counts what is left after duplicates and unreadable entries are gone.
  if (wanted.length > mostCompared) throw badRequest(`Compare at most ${mostCompared} scenarios at a time`);
  const runs: (ScenarioRun & { id: number })[] = [];
  for (const id of wanted) {
    const run = await runSaved(companyId, id);
    // The forecasts belong to the company, not to the scenario, so without one there is nothing to
    // compare at all. The copy adds the empty list and leaves the shared constant as it is.
    if (run.needs_forecast) return { ...run, scenarios: [] };
    runs.push({ ...run, id });
  }
  // Cannot be empty: wanted has at least one id, and the loop either added a run for it or left
  // the function.
  const [first] = runs as [(typeof runs)[0]];
  const isSameBase = runs.every(({ forecast }) => forecast.id === first.forecast.id);
  // The first id asked for gives the forecast, the base summary, the labels and the base series,
  // so the order of the ids matters. When the forecasts differ, same_base is false and a warning
  // says that these base figures do not hold for all.
  return {
    needs_forecast: false,
    same_base: isSameBase,
    ...{ forecast: first.forecast, base: first.base },
    labels: first.periods.map(({ label, period_start, period_end }) => ({ label, period_start, period_end })),
    base_series: first.periods.map((period) => period.base_closing),
    scenarios: runs.map(comparedOf),
    warnings: isSameBase
      ? []
      : ['These scenarios run on different base forecasts; each is measured against its own base.'],
    generated_at: new Date().toISOString(),
  };
}

/**
 * Shrinks a run to what stands beside others: the periods become a bare series of closings, and
 * the details and warnings of single changes are left out. The warnings kept are those of the run
 * itself.
 */
function comparedOf(run: ScenarioRun & { id: number }): ComparedScenario {
  const { id, scenario, forecast, result, profit_impact, cash_impact, adjustments, periods, warnings } = run;
  return {
    ...{ id, name: scenario.name, description: scenario.description, forecast_id: forecast.id },
    ...{ result, profit_impact, cash_impact, adjustment_count: adjustments.length },
    adjustments: adjustments.map(({ type, label, net_cash, profit_impact: profit }) => {
      // The profit of one change is renamed while it is unpacked, so that it does not hide the
      // run's total of the same name.
      return { type, label, net_cash, profit_impact: profit };
    }),
    series: periods.map((period) => period.scenario_closing),
    warnings,
  };
}

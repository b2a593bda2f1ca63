// The cash of the coming weeks or months: what banks hold today, and whatever is known to come in and go out.
import { hash } from 'node:crypto';
import { addMonths, isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { expenseTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import { readReportAccounts } from '../../../reports/server/engine/report-accounts.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import { firstOfMonth, lastOfMonth } from '../../common/budgets/budget-periods.ts';
import { type MonthPlan, restOfBudget } from '../../common/forecast/budget-rest.ts';
import type { Adjustment, Forecast, ForecastRun, Scenario } from '../../common/forecast/forecast.ts';
import { buildPeriods } from '../../common/forecast/forecast-periods.ts';
import { type Bucket, bucketFor, fillBuckets, projectPeriods } from '../../common/forecast/projection.ts';
import { readBudgeted } from '../budgets/budget-variance.ts';
import { findBudget } from '../budgets/budgets.ts';
import {
  adjustmentCash,
  type Horizon,
  readBankCash,
  readBankEntries,
  readBillCash,
  readInvoiceCash,
  readRecurringCash,
  readUndeposited,
} from './expected-cash.ts';
import { describeLag, resolvePaymentLag } from './payment-lag.ts';

export const missingForecast = 'Forecast not found';

export interface RunOptions {
  /** Null for the base case. */
  scenarioId?: number | null;
  /** The day that counts as today. */
  asOf?: string | null;
  /** In place of the forecast's own number of periods. */
  horizonPeriods?: number;
}

/**
 * The stored part of a run, which prepareForecast also serialises into the key. A further stored
 * setting that changes the result belongs in here, or two different runs would share a key.
 */
interface Definition {
  forecast: Forecast;
  scenario: Scenario | null;
  adjustments: Adjustment[];
}

/** Of a period. Nobody reads tens of thousands, which would take longer to keep and to send than the forecast to make. */
const mostLines = 1000;

/** Kept while neither the books nor anything that it is made of change. */
export async function generateForecast(
  companyId: number,
  forecastId: number,
  options: RunOptions = {},
): Promise<ForecastRun> {
  // The client that prepares the key is also the one that compute reads with.
  const run = await cachedReport(companyId, 'cash-flow-forecast', async (client) => {
    const { key, compute } = await prepareForecast(client, companyId, forecastId, options);
    return {
      key,
      // The cut comes after the projection, and no total is made anew from what is left. A period
      // of 1,500 lines keeps the amounts that were projected with all of them and carries the
      // first 1,000.
      async compute() {
        const { periods, meta } = await compute();
        return { periods: periods.map((period) => ({ ...period, lines: period.lines.slice(0, mostLines) })), meta };
      },
    };
  });
  // Stamped on a copy outside of what cachedReport is given, so that the time is that of this
  // answer and not part of the report made by compute, where project leaves it empty.
  return { ...run, meta: { ...run.meta, generated_at: new Date().toISOString() } };
}

/** With all lines, for others who keep what they make of them. The key tells apart whatever changes a run. */
export async function prepareForecast(
  client: Runner,
  companyId: number,
  forecastId: number,
  { scenarioId = null, asOf = null, horizonPeriods }: RunOptions = {},
): Promise<{ key: string; compute(): Promise<ForecastRun> }> {
  // Checked before anything is read, since the day becomes part of the key and the start of the
  // horizon. Null passes and means the local day.
  if (asOf !== null && !isCalendarDate(asOf)) throw badRequest('asOf must be a YYYY-MM-DD date');
  const today = asOf ?? todayLocal();
  const definition = await readDefinition(client, companyId, forecastId, scenarioId);
  // Has to come before the digest, so that a run over 26 periods gets another key than one over
  // 12. Undefined and 0 both leave the stored number. Only the row in memory changes.
  if (horizonPeriods) definition.forecast.horizon_periods = horizonPeriods;
  const digest = hash('sha256', JSON.stringify(definition), 'base64url');
  // Nothing is projected until compute is called. It works with the client passed in, so it has to
  // be called while that client can still be used.
  return { key: `cff3_${today}_${digest}`, compute: () => project(client, companyId, definition, today) };
}

/**
 * The forecast comes first because it ties the request to the company: the scenario is then looked
 * up by its forecast alone.
 */
async function readDefinition(
  client: Runner,
  companyId: number,
  forecastId: number,
  scenarioId: number | null,
): Promise<Definition> {
  const { rows: forecasts } = await client.query<Forecast>(
    'SELECT * FROM cash_flow_forecasts WHERE id = $1 AND company_id = $2',
    [forecastId, companyId],
  );
  if (!forecasts[0]) throw notFound(missingForecast);
  // For the base case the id is null, which equals no row in SQL, so the list is empty and the
  // scenario becomes null without an error.
  const { rows: scenarios } = await client.query<Scenario>(
    'SELECT * FROM cash_flow_scenarios WHERE id = $1 AND forecast_id = $2',
    [scenarioId, forecastId],
  );
  if (scenarioId !== null && !scenarios[0]) throw notFound('Scenario not found for this forecast');
  // An adjustment without a forecast counts for all forecasts of the company, and one without a
  // scenario for every case. In the base case the comparison with null matches nothing, so those
  // of scenarios drop out. The order by id also keeps the digest the same from one read to the
  // next.
  const { rows: adjustments } = await client.query<Adjustment>(
    `SELECT * FROM cash_flow_adjustments
     WHERE company_id = $1 AND (forecast_id IS NULL OR forecast_id = $2) AND (scenario_id IS NULL OR scenario_id = $3)
     ORDER BY id`,
    [companyId, forecastId, scenarioId],
  );
  return { forecast: forecasts[0], scenario: scenarios[0] ?? null, adjustments };
}

async function project(
  client: Runner,
  companyId: number,
  { forecast, scenario, adjustments }: Definition,
  today: string,
): Promise<ForecastRun> {
  const { start_date, horizon_type, horizon_periods, negative_floor } = forecast;
  const periods = buildPeriods(start_date, horizon_type, horizon_periods, today);
  // The end of the last period bounds every reader below. There must be at least one period, here
  // and where the lowest point is sought.
  const horizon: Horizon = { companyId, today, end: periods.at(-1)!.period_end };
  const lag = await resolvePaymentLag(client, companyId, forecast);
  // Undeposited money, bank entries and adjustments are taken regardless of settings, while
  // invoices, bills and recurring items each have a switch. The same lag serves invoices and
  // recurring items, and describeLag reports it.
  const expected = [
    ...(await readUndeposited(client, horizon)),
    ...(await readBankEntries(client, horizon)),
    ...(forecast.include_open_invoices ? await readInvoiceCash(client, horizon, lag, scenario) : []),
    ...(forecast.include_open_bills ? await readBillCash(client, horizon) : []),
    ...(forecast.include_recurring ? await readRecurringCash(client, horizon, lag, scenario) : []),
    ...adjustmentCash(adjustments, horizon),
  ];
  const buckets = fillBuckets(periods, expected);
  // After the other lines are in their buckets, because restOfBudget is given these buckets to
  // work out what remains of the plan, and before projectPeriods, which would otherwise miss the
  // lines added here.
  if (forecast.include_budget_fallback) await addBudget(client, buckets, horizon);
  const cash = await readBankCash(client, companyId, today);
  const projected = projectPeriods(buckets, cash, scenario, toCents(negative_floor));
  // Only a strictly lower closing replaces the one found so far, so the earliest of equals wins:
  // with closings of 500, 200 and 200 it is the second period.
  const lowest = projected.reduce((low, period) => (period.projected_closing < low.projected_closing ? period : low));
  return {
    periods: projected,
    meta: {
      generated_at: '',
      is_empty: projected.every(({ lines }) => lines.length === 0),
      payment_lag: describeLag(lag),
      scenario,
      first_negative_period: projected.find(({ is_negative }) => is_negative)?.period_start ?? null,
      lowest_point: { balance: lowest.projected_closing, period_start: lowest.period_start },
      forecast,
    },
  };
}

async function addBudget(client: Runner, buckets: Bucket[], horizon: Horizon): Promise<void> {
  const plans = await readPlans(client, horizon);
  for (const line of restOfBudget(buckets, plans, horizon.today)) {
    // A line of 0 would keep a run without any cash from counting as empty, since is_empty looks
    // at the number of lines. A line whose date has no bucket is dropped.
    if (line.cents !== 0) bucketFor(buckets, line.expected_date)?.lines.push(line);
  }
}

async function readPlans(client: Runner, { companyId, today, end }: Horizon): Promise<MonthPlan[]> {
  const accounts = new Map(
    (await readReportAccounts(client, companyId)).map(({ id, accountType }) => [id, accountType]),
  );
  const plans: MonthPlan[] = [];
  // Starts at the first of the current month, so that its plan is read whole even when today is
  // late in it. A run from mid-March to early May visits March, April and May. ISO dates compare
  // correctly as text.
  for (let month = firstOfMonth(today); month <= end; month = addMonths(month, 1)) {
    const days = { from: month, to: lastOfMonth(month) };
    const budget = await findBudget(client, companyId, days.from, days.to);
    // A month without a budget has no entry at all, rather than a plan of 0.
    if (!budget) continue;
    const planned = [...(await readBudgeted(client, budget.id, days))];
    // Adds up the accounts whose type is in the list. An account that the report accounts don't
    // contain has no type here and counts in neither sum.
    const sum = (types: readonly string[]) =>
      planned.reduce((total, [id, cents]) => (types.includes(accounts.get(id)!) ? total + cents : total), 0);
    const [income, expenses] = [sum(incomeTypes), sum(expenseTypes)];
    plans.push({ month, budgetId: budget.id, budgetName: budget.name, income, expenses });
  }
  return plans;
}

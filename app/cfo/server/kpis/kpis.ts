// The key figures of a company on a day, with their last twelve month-ends. Always on the accrual basis: what customers owe
// and what is owed to vendors is part of them.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { cachedReport } from '../../../reports/server/engine/report-cache.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import type { KpiOverview, KpiTile, KpiUnit } from '../../common/kpis/kpis.ts';
import { endOfMonthsBack, readAccountFigures, wholeScope } from '../account-figures.ts';
import { KPI_DEFS, type KpiDefinition, type KpiKey, stateNotes, TYPES } from './kpi-definitions.ts';
import { type Components, componentsAt, figuresForComponents, type KpiValues, kpisFrom } from './kpi-formulas.ts';

/** Today for an empty value, the day for 'YYYY-MM-DD', and null for anything else. */
export function normalizeAsOf(value: unknown): string | null {
  if (value === undefined || value === null || value === '') return todayLocal();
  const date = String(value).trim();
  // Text comparison suffices for padded dates. A longer text sorts after its own beginning, so
  // '1900-01-01' passes the lower bound while '3000-01-01' fails the upper one.
  return isCalendarDate(date) && date >= '1900' && date < '3000' ? date : null;
}

/** From the report cache while the books stay as they are. */
export function readKpis(companyId: number, asOf: string): Promise<KpiOverview> {
  // The day is part of the key because each day has figures of its own. Targets stay out of what
  // is cached; they are applied to the result afterwards.
  return cachedReport(companyId, 'cfo-overview', async (client) => ({
    key: `cfo1_${asOf}`,
    compute: () => computeKpis(client, companyId, asOf),
  }));
}

export async function computeKpis(client: Runner, companyId: number, asOf: string): Promise<KpiOverview> {
  const { basis } = await readReportCompany(client, companyId);
  const { firstActivity, hasData } = await readBeginning(client, companyId, asOf);
  const priorDate = endOfMonthsBack(asOf, 1);
  // Oldest first: the month-ends from eleven months back to one month back, then the day itself,
  // which may lie within a month. For 18 June 2025 the last two are 31 May and 18 June. The order
  // must stay, as the prior and current points are taken from the end.
  const dates = [...Array.from({ length: 11 }, (_, index) => endOfMonthsBack(asOf, 11 - index)), asOf];
  const figures = await readAccountFigures(client, wholeScope(companyId), figuresForComponents(dates, firstActivity));
  const stock = figures.idsOfTypes(TYPES.inventory);
  // Accounts are tested one by one, so that opposite balances can't cancel out. One answer serves
  // all twelve dates, so a month with empty shelves is treated like the others.
  const keepsStock = dates.some((date) => stock.some((id) => figures.balance([id], date) !== 0));
  const points = dates.map((date) => {
    const components = componentsAt(figures, date, firstActivity);
    return { date, components, kpis: kpisFrom(components, keepsStock) };
  });
  const [prior, current] = [points.at(-2)!, points.at(-1)!];
  // The figures are on the accrual basis whatever the company uses; its own method is only passed
  // along beside them.
  return {
    asOf,
    priorDate,
    hasData,
    basis: 'accrual',
    companyAccountingMethod: basis,
    ttm: { from: current.components.ttmFrom, to: asOf },
    tiles: KPI_DEFS.map((definition) => tileOf(definition, points, prior.kpis, current.kpis)),
    components: componentAmounts(current.components),
  };
}

function tileOf(
  { key, label, unit, better, howCalculated }: KpiDefinition & { key: KpiKey },
  points: readonly { date: string; kpis: KpiValues }[],
  prior: KpiValues,
  current: KpiValues,
): KpiTile {
  // Value and state are those of the current day. A missing note becomes null, which the note text
  // below then takes over as well.
  const [value, priorValue, state] = [current.values[key], prior.values[key], current.notes[key] ?? null];
  return {
    ...{ key, label, unit, betterDirection: better, value, state, note: state && stateNotes[state] },
    notApplicable: state === 'not_applicable',
    priorValue,
    change: value === null || priorValue === null ? null : difference(unit, value, priorValue),
    howCalculated,
    series: points.map(({ date, kpis }) => ({ date, value: kpis.values[key] })),
  };
}

/** Amounts have cents: their difference has no further decimals either. */
function difference(unit: KpiUnit, value: number, priorValue: number): number {
  // Subtracting whole cents avoids binary remainders: 0.3 - 0.1 would give 0.19999999999999998,
  // but 30 - 10 cents give 0.2. Ratios and days keep their plain difference.
  return unit === 'currency'
    ? centsToNumber(Math.round(value * 100) - Math.round(priorValue * 100))
    : value - priorValue;
}

function componentAmounts(components: Components): Record<string, number> {
  // Takes out what is not an amount, since everything left is converted from cents. A new
  // component that is a date or a count must be taken out here too. The burn is rounded because it
  // can hold fractions of a cent.
  const { date, ttmFrom, periodDays, ar, ap, monthlyBurn, ...amounts } = components;
  const inCents = { ...amounts, accountsReceivable: ar, accountsPayable: ap, monthlyBurn: Math.round(monthlyBurn) };
  return Object.fromEntries(Object.entries(inCents).map(([name, cents]) => [name, centsToNumber(cents)]));
}

/** Opening balances and closings are no activity: a year without any other entry had none. */
export async function readBeginning(
  client: Runner,
  companyId: number,
  asOf: string,
): Promise<{ firstActivity: string | null; hasData: boolean }> {
  // COALESCE keeps entries without a type, as NULL NOT IN (...) is not true and would drop them.
  // The outer SELECT has no FROM, so one row comes back even for empty books, with null and false.
  // Books with only an opening balance have data but no first activity.
  const { rows } = await client.query<{ first_activity: string | null; has_data: boolean }>(
    `SELECT
       (SELECT transaction_date FROM transactions
        WHERE company_id = $1 AND transaction_date <= $2
          AND COALESCE(transaction_type, '') NOT IN ('Opening Balance', 'Year-End Close')
        ORDER BY transaction_date LIMIT 1) AS first_activity,
       EXISTS (SELECT FROM transactions WHERE company_id = $1 AND transaction_date <= $2) AS has_data`,
    [companyId, asOf],
  );
  return { firstActivity: rows[0]!.first_activity, hasData: rows[0]!.has_data };
}

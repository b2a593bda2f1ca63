// The forecasts that a company keeps, each with its settings and its scenarios.
import { readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { decimalColumn } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import {
  type Forecast,
  horizonTypes,
  type ListedForecast,
  lagModes,
  type Scenario,
} from '../../common/forecast/forecast.ts';
import { countPeriods } from '../../common/forecast/forecast-periods.ts';
import { missingForecast } from './run.ts';

/**
 * A row that has just been written carries `updated_at` as the driver's Date, so the type differs
 * from Forecast in this one field.
 */
export type ForecastRow = Omit<Forecast, 'updated_at'> & { updated_at: Date };

/** Beyond ten years nobody waits for a payment. */
export const mostLagDays = 3650;

/**
 * Adjustments without a forecast belong to the whole company and count for each of its forecasts.
 * The left join keeps a forecast in the list when its creator can't be found.
 */
export async function listForecasts(companyId: number): Promise<ListedForecast[]> {
  const { rows } = await database.query<ListedForecast>(
    `SELECT forecast.*, creator.username AS created_by_name,
       (SELECT count(*)::integer FROM cash_flow_scenarios WHERE forecast_id = forecast.id) AS scenario_count,
       (SELECT count(*)::integer FROM cash_flow_adjustments adjustment
        WHERE adjustment.company_id = $1 AND (forecast_id IS NULL OR forecast_id = forecast.id)) AS adjustment_count
     FROM cash_flow_forecasts forecast LEFT JOIN users creator ON creator.id = forecast.created_by
     WHERE forecast.company_id = $1 ORDER BY is_default DESC, forecast.created_at DESC, forecast.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * The company is part of the condition, so the id of another company's forecast gives the same
 * refusal as one that doesn't exist.
 */
export async function requireForecast(client: Runner, companyId: number, id: number): Promise<Forecast> {
  const { rows } = await client.query<Forecast>('SELECT * FROM cash_flow_forecasts WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound(missingForecast);
  return rows[0];
}

export async function listScenarios(client: Runner, companyId: number, forecastId: number): Promise<Scenario[]> {
  // The query below goes by the forecast alone. This check is what keeps the scenarios of another
  // company from being listed.
  await requireForecast(client, companyId, forecastId);
  const { rows } = await client.query<Scenario>(
    'SELECT * FROM cash_flow_scenarios WHERE forecast_id = $1 ORDER BY sort_order, id',
    [forecastId],
  );
  return rows;
}

/** What can't be read becomes what is usual. */
export function createForecast(author: Author, body: unknown): Promise<ForecastRow> {
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  if (!name) throw badRequest('Name is required');
  const horizon_type = horizonTypes.find((type) => type === fields.horizon_type) ?? 'weekly';
  // The flags differ in what silence means: invoices, bills and recurring items are in unless they
  // are switched off with false, while the budget and the default mark need an explicit true. The
  // number of periods falls back to 12 months or 13 weeks.
  const columns = {
    name,
    horizon_type,
    horizon_periods: countPeriods(fields.horizon_periods, horizon_type === 'monthly' ? 12 : 13),
    start_date: isEmptyField(fields.start_date) ? todayLocal() : readStart(fields.start_date),
    is_default: fields.is_default === true,
    include_open_invoices: fields.include_open_invoices !== false,
    include_open_bills: fields.include_open_bills !== false,
    include_recurring: fields.include_recurring !== false,
    include_budget_fallback: fields.include_budget_fallback === true,
    payment_lag_mode: lagModes.find((mode) => mode === fields.payment_lag_mode) ?? 'historical',
    payment_lag_days: readDays(fields.payment_lag_days),
    negative_floor: readFloor(fields.negative_floor),
  } as const;
  // All fields are read before this call, so a body that is refused never gets as far as a write.
  return saveOnce(author.companyId, body, (client) => insertForecast(client, author, columns));
}

/**
 * What a caller may set. The id and the times come from the database, and the creator from the
 * author.
 */
type ForecastSettings = Omit<Forecast, 'id' | 'created_by' | 'created_at' | 'updated_at'>;

/** With its two scenarios. The base case is their absence, so that it has one form only. */
export async function insertForecast(
  client: Transaction,
  { companyId, userId, actor }: Author,
  settings: ForecastSettings,
): Promise<ForecastRow> {
  // The old mark goes before the new row is written, in the same transaction, so the company never
  // ends up with two defaults.
  if (settings.is_default) await clearDefault(client, companyId);
  const columns = { ...settings, created_by: userId };
  const forecast = await insertRow<ForecastRow>(client, 'cash_flow_forecasts', companyId, columns);
  // The multipliers scale money and the delay moves invoices: in the worst case, income of 100
  // that isn't confirmed counts as 85, and customers pay 14 days later.
  await client.query(
    `INSERT INTO cash_flow_scenarios
       (company_id, forecast_id, name, inflow_multiplier, outflow_multiplier, collection_delay_days, sort_order)
     VALUES ($1, $2, 'Best case', 1.1, 0.95, 0, 1), ($1, $2, 'Worst case', 0.85, 1.1, 14, 2)`,
    [companyId, forecast.id],
  );
  auditChange(client, companyId, actor, 'forecast', forecast.id, 'create', `Cash forecast "${forecast.name}" created`);
  return forecast;
}

export function changeForecast({ companyId, actor }: Author, id: number, body: unknown): Promise<ForecastRow> {
  const fields = fieldsOf(body);
  // Null is treated like a missing field, so it leaves a column of `changeable` as it is.
  const isSent = (name: string) => fields[name] !== undefined && fields[name] !== null;
  if (isSent('name') && !readText(fields.name)) throw badRequest('Name is required');
  requireChoice('horizon_type', fields.horizon_type, horizonTypes);
  requireChoice('payment_lag_mode', fields.payment_lag_mode, lagModes);
  // Only names from `changeable` get through, so a body can't reach columns such as the company or
  // the creator.
  const sent = Object.fromEntries(
    Object.keys(changeable).flatMap((name) => (isSent(name) ? [[name, fields[name]]] : [])),
  );
  // The id joins the body, since the same change sent for two forecasts is two requests. It comes
  // last, so an id inside the body can't replace the one from the path.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // Whoever marks a default holds the company first, and then the forecasts.
    if (fields.is_default === true) await clearDefault(client, companyId);
    // The row is held before the columns are built, because its `horizon_periods` is the fallback
    // for a count that can't be used.
    const forecast = await holdForecast(client, companyId, id, fields.updated_at);
    // These two aren't in `changeable`, as they are written with each change: the count needs the
    // held row, and a floor that isn't sent is cleared.
    const columns = {
      ...readColumns(sent, changeable),
      horizon_periods: countPeriods(fields.horizon_periods, forecast.horizon_periods),
      negative_floor: readFloor(fields.negative_floor),
      updated_at: new Date(),
    };
    const changed = await updateRow<ForecastRow>(client, 'cash_flow_forecasts', companyId, id, columns);
    auditChange(client, companyId, actor, 'forecast', id, 'update', `Cash forecast "${changed!.name}" changed`);
    return changed!;
  });
}

/**
 * The readers for the fields that are sent. Type and mode pass through String only, because
 * requireChoice has already compared them with the known values.
 */
const changeable = {
  name: [readText],
  horizon_type: [String],
  start_date: [readStart],
  is_default: [Boolean],
  include_open_invoices: [Boolean],
  include_open_bills: [Boolean],
  include_recurring: [Boolean],
  include_budget_fallback: [Boolean],
  payment_lag_mode: [String],
  payment_lag_days: [readDays],
} satisfies Parameters<typeof readColumns>[1];

export function deleteForecast({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    // Holding the row refuses a forecast of another company, which is why the DELETE can go by id
    // alone. It also yields the name for the audit while the row still exists.
    const { name } = await holdForecast(client, companyId, id);
    await client.query('DELETE FROM cash_flow_forecasts WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'forecast', id, 'delete', `Cash forecast "${name}" deleted`);
  });
}

export const holdForecast = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<ForecastRow>(client, 'cash_flow_forecasts', companyId, id, updatedAt, missingForecast);

/** One at a time: of two who mark a default at once, the second sees the first one's mark. */
async function clearDefault(client: Runner, companyId: number): Promise<void> {
  // This lock makes a second caller wait until the first transaction ends. NO KEY UPDATE still
  // lets other work insert rows that refer to the company.
  await client.query('SELECT FROM companies WHERE id = $1 FOR NO KEY UPDATE', [companyId]);
  await client.query('UPDATE cash_flow_forecasts SET is_default = FALSE WHERE company_id = $1 AND is_default', [
    companyId,
  ]);
}

export function requireChoice(name: string, value: unknown, choices: readonly string[]): void {
  // A value that isn't sent passes, so the check suits changes that name only some fields.
  if (value === undefined || value === null || choices.includes(value as string)) return;
  throw badRequest(`${name} must be one of: ${choices.join(', ')}`);
}

/** Whole days; what is no number counts as none. */
export function readDays(value: unknown): number {
  // "3.9" becomes 3 and "soon" becomes 0. Negative days are allowed within the same limit, for
  // customers who pay early, and Infinity fails the check below.
  const days = Math.trunc(Number(value)) || 0;
  if (Math.abs(days) > mostLagDays) throw badRequest(`At most ${mostLagDays} days can be waited for`);
  return days;
}

function readStart(value: unknown): string {
  // Only the first ten characters are kept, so a time behind the date is cut off.
  if (validateDate(value, todayLocal())) return String(value).slice(0, 10);
  throw badRequest('start_date must be a YYYY-MM-DD date within the next ten years');
}

const readFloor = decimalColumn('negative_floor', { digits: 15, decimals: 2 });

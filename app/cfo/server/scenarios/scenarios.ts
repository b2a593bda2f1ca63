// The scenarios that a company keeps.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { Forecast } from '../../common/forecast/forecast.ts';
import type { WhatIf, WhatIfScenario } from '../../common/scenarios/scenarios.ts';
import { insertForecast } from '../forecast/forecasts.ts';
import { sanitizeAdjustments } from './adjustment-fields.ts';

/**
 * Exported so that the routes can use the same sentence for an id they cannot read.
 */
export const missingScenario = 'Scenario not found';

/**
 * The row as the table holds it, with null for no description and a Date for the stamp. Reads
 * through scenariosSql give an empty string in place of that null.
 */
type ScenarioRow = Omit<WhatIfScenario, 'description' | 'updated_at'> & {
  description: string | null;
  updated_at: Date;
};

/**
 * The description comes after scenario.* so that the filled-in value takes the place of the raw
 * one under the same name. The left join keeps scenarios whose creator is gone. Columns without a
 * prefix work as long as users has none of the same name.
 */
const scenariosSql = `
  SELECT scenario.*, COALESCE(description, '') AS description, username AS created_by_name
  FROM cfo_scenarios scenario LEFT JOIN users ON users.id = created_by`;

export async function listScenarios(companyId: number): Promise<WhatIfScenario[]> {
  // The latest change comes first, and the id settles equal stamps so that the order is steady.
  const { rows } = await database.query<WhatIfScenario>(
    `${scenariosSql} WHERE company_id = $1 ORDER BY scenario.updated_at DESC, scenario.id DESC`,
    [companyId],
  );
  return rows;
}

/**
 * Takes the client so that a caller inside a transaction reads back its own uncommitted row.
 */
export async function getScenario(client: Runner, companyId: number, id: number): Promise<WhatIfScenario> {
  const { rows } = await client.query<WhatIfScenario>(`${scenariosSql} WHERE company_id = $1 AND scenario.id = $2`, [
    companyId,
    id,
  ]);
  if (!rows[0]) throw notFound(missingScenario);
  return rows[0];
}

/** The first one is the company's default. */
export async function listForecasts(client: Runner, companyId: number): Promise<Forecast[]> {
  // After the flagged default come weekly forecasts, then the oldest. The first row therefore
  // serves as default even where none is flagged, and callers rely on that order.
  const { rows } = await client.query<Forecast>(
    `SELECT * FROM cash_flow_forecasts WHERE company_id = $1
     ORDER BY is_default DESC, horizon_type = 'weekly' DESC, created_at, id`,
    [companyId],
  );
  return rows;
}

export function createScenario({ companyId, userId, actor }: Author, body: unknown): Promise<WhatIfScenario> {
  // Checking, inserting and reading back share one client, so a refusal in normalizeBody comes
  // before anything is written.
  return saveOnce(companyId, body, async (client) => {
    const columns = await normalizeBody(client, companyId, fieldsOf(body), null);
    const row = await insertRow<ScenarioRow>(client, 'cfo_scenarios', companyId, {
      ...storedColumns(columns),
      created_by: userId,
    });
    auditChange(client, companyId, actor, 'what-if scenario', row.id, 'create', `Scenario "${row.name}" created`);
    // Read again because the inserted row lacks the creator's name and may have a null
    // description.
    return getScenario(client, companyId, row.id);
  });
}

export function updateScenario({ companyId, actor }: Author, id: number, body: unknown): Promise<WhatIfScenario> {
  const fields = fieldsOf(body);
  // The id is added because it stands in the path: without it, equal bodies for two scenarios
  // would look the same to saveOnce.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // Held before the body is merged, so that the stored values used for missing fields are
    // current. A stamp in the body that no longer matches is refused with 409.
    const stored = await holdScenario(client, companyId, id, fields.updated_at);
    // Turns the stored null back into the empty string that normalizeBody works with.
    const current = { ...stored, description: stored.description ?? '' };
    const columns = storedColumns(await normalizeBody(client, companyId, fields, current));
    // Set by hand, because the column's default applies to inserts alone. The order of the list
    // and the check for stale changes both depend on it.
    await updateRow(client, 'cfo_scenarios', companyId, id, { ...columns, updated_at: new Date() });
    auditChange(client, companyId, actor, 'what-if scenario', id, 'update', `Scenario "${columns.name}" changed`);
    return getScenario(client, companyId, id);
  });
}

export function deleteScenario({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    // Finds the row within the company and throws if it is not there, which is why the delete
    // below can go by id alone. The name is kept for the audit line, as the row is gone by then.
    const { name } = await holdScenario(client, companyId, id);
    await client.query('DELETE FROM cfo_scenarios WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'what-if scenario', id, 'delete', `Scenario "${name}" deleted`);
  });
}

/**
 * The one way to a row that is about to change. Without a stamp, as on delete, no caller's version
 * is passed along.
 */
const holdScenario = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<ScenarioRow>(client, 'cfo_scenarios', companyId, id, updatedAt, missingScenario);

/**
 * The part of a scenario that a body can set. A preview has just these fields, with no id or
 * stamps.
 */
export type ScenarioFields = Pick<
  WhatIfScenario,
  'name' | 'description' | 'base_forecast_id' | 'horizon_weeks' | 'adjustments'
>;

/**
 * Converts to what the table stores: no text becomes null, and the adjustments become JSON text,
 * since a bare array could be sent as a Postgres array and not as jsonb. The remaining fields go
 * by their own names, so they must match columns.
 */
const storedColumns = ({ description, adjustments, ...columns }: ScenarioFields) => ({
  ...columns,
  description: description || null,
  adjustments: JSON.stringify(adjustments),
});

/**
 * What a new scenario starts from. The 13 weeks match the column's default and the length of the
 * default forecast.
 */
const newScenario = { name: '', description: '', base_forecast_id: null, horizon_weeks: 13, adjustments: [] };
const mostWeeks = 104;

/** What the body leaves out stays as it is. A preview takes a scenario without a name, and one whose forecast is gone. */
export async function normalizeBody(
  client: Runner,
  companyId: number,
  fields: Record<string, unknown>,
  current: ScenarioFields | null,
  { isPreview = false } = {},
): Promise<ScenarioFields> {
  const { name, description, base_forecast_id, horizon_weeks, adjustments } = current ?? newScenario;
  // Absent means undefined. A null counts as given, so a body can clear the chosen forecast by
  // sending null.
  const has = (column: string) => fields[column] !== undefined;
  // Texts that are too long are cut, not refused; 200 is the width of the name column. The horizon
  // differs from the other fields in that an empty value also keeps the current one. parseInt
  // reads the leading whole number, so "12 weeks" gives 12.
  const scenario = {
    name: has('name') ? (readText(fields.name)?.slice(0, 200) ?? '') : name,
    description: has('description') ? (readText(fields.description)?.slice(0, 2000) ?? '') : description,
    base_forecast_id: has('base_forecast_id') ? readId(fields.base_forecast_id) : base_forecast_id,
    horizon_weeks: isEmptyField(fields.horizon_weeks)
      ? horizon_weeks
      : Number.parseInt(String(fields.horizon_weeks), 10),
    adjustments: has('adjustments') ? sanitizeAdjustments(fields.adjustments) : adjustments,
  };
  if (!scenario.name && !isPreview) throw badRequest('Give the scenario a name');
  // Written as a negated range so that NaN is caught too: "soon" parses to NaN, both comparisons
  // are false and it is refused. Testing for below 1 or above 104 would let it through.
  if (!(scenario.horizon_weeks >= 1 && scenario.horizon_weeks <= mostWeeks))
    throw badRequest(`horizon_weeks must be 1 to ${mostWeeks}`);
  // Looked up only when the body names a forecast, so renaming a scenario is not held up by the
  // forecast it already has.
  if (has('base_forecast_id') && scenario.base_forecast_id !== null && !isPreview) {
    const forecasts = await listForecasts(client, companyId);
    if (!forecasts.some(({ id }) => id === scenario.base_forecast_id))
      throw badRequest('The base forecast was not found');
  }
  await validateOwnership(client, companyId, scenario.adjustments);
  return scenario;
}

/** The kept ones too: a customer may be gone since. */
async function validateOwnership(client: Runner, companyId: number, adjustments: readonly WhatIf[]): Promise<void> {
  for (const party of ['customer', 'vendor', 'account'] as const) {
    // A set, because its size is compared with the number of rows found. A customer named in two
    // changes yields one row, and counting it twice would refuse a good scenario.
    const ids = new Set(
      adjustments.flatMap((each) => (each as unknown as Record<string, unknown>)[`${party}_id`] ?? []),
    );
    if (ids.size === 0) continue;
    // Selects no columns, as the number of rows is all that is used.
    const { rows } = await client.query(`SELECT FROM ${party}s WHERE company_id = $1 AND id = ANY ($2::integer[])`, [
      companyId,
      [...ids],
    ]);
    // Fewer rows than ids means that at least one is unknown or belongs to another company; the
    // two are not told apart.
    if (rows.length < ids.size) throw badRequest(`The ${party} chosen in an adjustment was not found in this company`);
  }
}

/** Two first clicks make one forecast: the second waits for the first, and finds it. */
export function createDefaultForecast(author: Author): Promise<Forecast> {
  const { companyId } = author;
  return transaction(async (client) => {
    // Locks the company's row until the transaction ends, and must come before the list is read:
    // otherwise two calls could both see no forecast and both insert. This lock mode still lets
    // others insert rows that refer to the company.
    await client.query('SELECT FROM companies WHERE id = $1 FOR NO KEY UPDATE', [companyId]);
    const [first] = await listForecasts(client, companyId);
    // Any forecast will do, not just one flagged as default, so a company that already has one
    // gets no second from here.
    if (first) return first;
    await insertForecast(client, author, {
      ...{ name: '13-week cash forecast', horizon_type: 'weekly', horizon_periods: 13, start_date: todayLocal() },
      ...{ is_default: true, include_open_invoices: true, include_open_bills: true, include_recurring: true },
      ...{ include_budget_fallback: false, payment_lag_mode: 'historical', payment_lag_days: 0, negative_floor: null },
    });
    // Read back through the same query as elsewhere, so a new forecast and one found above have
    // the same shape.
    return (await listForecasts(client, companyId))[0]!;
  });
}

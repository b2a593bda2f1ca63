// What people add to a forecast: receipts and payments that no document knows, and scenarios.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { decimalColumn, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { type Adjustment, confidences, type ListedAdjustment, type Scenario } from '../../common/forecast/forecast.ts';
import { adjustmentFrequencies } from '../../common/forecast/forecast-periods.ts';
import { holdForecast, readDays, requireChoice, requireForecast } from './forecasts.ts';

const missingAdjustment = 'Adjustment not found';
const missingScenario = 'Scenario not found';

/**
 * Rows carry updated_at as a Date, where the shared type has another form for it.
 */
type AdjustmentRow = Omit<Adjustment, 'updated_at'> & { updated_at: Date };
type ScenarioRow = Omit<Scenario, 'updated_at'> & { updated_at: Date };

export async function listAdjustments(companyId: number, forecastId: number): Promise<ListedAdjustment[]> {
  // The forecast is checked against the company first, so a wrong id is refused instead of giving
  // a list that holds only the adjustments shared by all forecasts.
  await requireForecast(database, companyId, forecastId);
  // A null forecast_id marks an adjustment that applies to every forecast of the company. The left
  // joins keep adjustments that have no account or no scenario, and the id settles the order
  // within a day.
  const { rows } = await database.query<ListedAdjustment>(
    `SELECT adjustment.*, account_name, scenario.name AS scenario_name
     FROM cash_flow_adjustments adjustment
     LEFT JOIN accounts account ON account.id = adjustment.account_id
     LEFT JOIN cash_flow_scenarios scenario ON scenario.id = adjustment.scenario_id
     WHERE adjustment.company_id = $1 AND (adjustment.forecast_id IS NULL OR adjustment.forecast_id = $2)
     ORDER BY expected_date, adjustment.id`,
    [companyId, forecastId],
  );
  return rows;
}

export function createAdjustment(author: Author, forecastId: number, body: unknown): Promise<AdjustmentRow> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  // The forecast's id is part of what saveOnce receives, and written last so that the body cannot
  // replace it.
  return saveOnce(companyId, { ...fields, forecastId }, async (client) => {
    await holdForecast(client, companyId, forecastId);
    const label = readText(fields.label);
    if (!label) throw badRequest('Label is required');
    if (isEmptyField(fields.expected_date)) throw badRequest('Expected date is required');
    const amount = readAmount(fields.amount);
    // A zero is refused here as well, because readAmount returns null for it.
    if (!amount) throw badRequest('Amount must be a non-zero number (positive = money in, negative = money out)');
    requireChoices(fields);
    const scenario_id = readReference(fields.scenario_id);
    // Checked against the forecast in the path, even when the adjustment is to apply to all
    // forecasts.
    await requireScenario(client, forecastId, scenario_id);
    // Only a real true in applies_to_all leaves forecast_id null and thereby shows the adjustment
    // in every forecast. The confidence can be taken over as sent because requireChoices has
    // examined it.
    const adjustment = await insertRow<AdjustmentRow>(client, 'cash_flow_adjustments', companyId, {
      ...(await readRest(client, companyId, fields)),
      forecast_id: fields.applies_to_all === true ? null : forecastId,
      scenario_id,
      label,
      amount,
      expected_date: readDay('expected_date', fields.expected_date),
      confidence: fields.confidence ?? 'likely',
      created_by: userId,
    });
    // Recorded against the forecast, whereas later changes and the deletion are recorded against
    // the adjustment's own id.
    auditChange(
      client,
      companyId,
      actor,
      'forecast',
      forecastId,
      'update',
      `Adjustment "${label}" added to a cash forecast`,
    );
    return adjustment;
  });
}

/** Its forecast and its scenario stay. Account, repetition and notes that the body leaves out are cleared. */
export function changeAdjustment({ companyId, actor }: Author, id: number, body: unknown): Promise<AdjustmentRow> {
  const fields = fieldsOf(body);
  // Null counts as not sent, so a label or an amount cannot be cleared with it; the stored value
  // stays.
  const isSent = (name: string) => fields[name] !== undefined && fields[name] !== null;
  // These checks need no stored row and run before saveOnce. As the function is not async, a
  // refusal here is thrown at the call itself and does not arrive as a rejected promise.
  if (isSent('label') && !readText(fields.label)) throw badRequest('Label is required');
  requireChoices(fields);
  if (isSent('amount') && !readAmount(fields.amount)) throw badRequest('Amount must be a non-zero number');
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // Held before the columns are put together, because label, amount, date and confidence fall
    // back to the stored values.
    const stored = await holdAdjustment(client, companyId, id, fields.updated_at);
    const columns = {
      ...(await readRest(client, companyId, fields)),
      label: isSent('label') ? readText(fields.label) : stored.label,
      amount: isSent('amount') ? readAmount(fields.amount) : stored.amount,
      expected_date: isEmptyField(fields.expected_date)
        ? stored.expected_date
        : readDay('expected_date', fields.expected_date),
      confidence: fields.confidence ?? stored.confidence,
      updated_at: new Date(),
    };
    const changed = await updateRow<AdjustmentRow>(client, 'cash_flow_adjustments', companyId, id, columns);
    const summary = `Adjustment "${columns.label}" of a cash forecast changed`;
    auditChange(client, companyId, actor, 'forecast adjustment', id, 'update', summary);
    return changed!;
  });
}

export function deleteAdjustment({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    // The label is read before the row goes, for the audit text. The company is given only here,
    // since the DELETE names the id alone.
    const { label } = await holdAdjustment(client, companyId, id);
    await client.query('DELETE FROM cash_flow_adjustments WHERE id = $1', [id]);
    const summary = `Adjustment "${label}" of a cash forecast deleted`;
    auditChange(client, companyId, actor, 'forecast adjustment', id, 'delete', summary);
  });
}

const holdAdjustment = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<AdjustmentRow>(client, 'cash_flow_adjustments', companyId, id, updatedAt, missingAdjustment);

function requireChoices({ confidence, recurs }: Record<string, unknown>): void {
  requireChoice('confidence', confidence, confidences);
  // An empty string means no repetition and is turned into null, the same way readRest stores it.
  requireChoice('recurs', recurs || null, Object.keys(adjustmentFrequencies));
}

/** No adjustment reaches another forecast by a scenario of that. */
async function requireScenario(client: Runner, forecastId: number, scenarioId: number | null): Promise<void> {
  // Without a scenario the adjustment counts in every case of the forecast, so there is nothing to
  // check.
  if (scenarioId === null) return;
  // The key share lock keeps the scenario from being deleted until the transaction ends, so the
  // adjustment cannot be inserted for a row that has just gone. Changes to the scenario that leave
  // its key alone are not held up.
  const { rowCount } = await client.query(
    'SELECT FROM cash_flow_scenarios WHERE id = $1 AND forecast_id = $2 FOR KEY SHARE',
    [scenarioId, forecastId],
  );
  if (rowCount === 0) throw badRequest('Scenario not found for this forecast');
}

/**
 * Shared by creating and changing. It knows no stored row, so whatever is absent from the body
 * comes back as null, and on a change that null overwrites the column.
 */
async function readRest(client: Runner, companyId: number, fields: Record<string, unknown>) {
  const account_id = readReference(fields.account_id);
  await requireOwn(client, companyId, { accounts: [account_id] });
  return {
    account_id,
    recurs: fields.recurs || null,
    recurs_until: isEmptyField(fields.recurs_until) ? null : readDay('recurs_until', fields.recurs_until),
    notes: readText(fields.notes),
  };
}

function readDay(name: string, value: unknown): string {
  // Today is passed along because the permitted range is counted from it. Only the first ten
  // characters are kept, which drops a time of day after the date.
  if (validateDate(value, todayLocal())) return String(value).slice(0, 10);
  throw badRequest(`${name} must be a YYYY-MM-DD date within the next ten years`);
}

/** Null for nothing, and for what is no amount. */
function readAmount(value: unknown): string | null {
  // Other types, such as true or an array, are turned away before toCents could see them. Zero
  // cents is falsy and ends as null too, which is how the callers refuse a zero amount.
  const cents = typeof value === 'string' || typeof value === 'number' ? toCents(value) : null;
  return cents ? centsToDecimal(cents) : null;
}

export function createScenario(author: Author, forecastId: number, body: unknown): Promise<ScenarioRow> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  return saveOnce(companyId, { ...fields, forecastId }, async (client) => {
    await holdForecast(client, companyId, forecastId);
    const name = readText(fields.name);
    if (!name) throw badRequest('Name is required');
    // Both multipliers are read by the same rule, in the order of the names on the left. An empty
    // one becomes 1, which leaves the amounts as they are.
    const [inflow_multiplier, outflow_multiplier] = [fields.inflow_multiplier, fields.outflow_multiplier].map(
      (value) => (isEmptyField(value) ? '1' : readMultiplier(value, 'Multipliers must be non-negative numbers')),
    );
    const scenario = await insertRow<ScenarioRow>(client, 'cash_flow_scenarios', companyId, {
      ...{ forecast_id: forecastId, name, inflow_multiplier, outflow_multiplier },
      collection_delay_days: readDays(fields.collection_delay_days),
      sort_order: readOrder(fields.sort_order),
    });
    auditChange(
      client,
      companyId,
      actor,
      'forecast',
      forecastId,
      'update',
      `Scenario "${name}" added to a cash forecast`,
    );
    return scenario;
  });
}

export function changeScenario({ companyId, actor }: Author, id: number, body: unknown): Promise<ScenarioRow> {
  const fields = fieldsOf(body);
  const isSent = (name: string) => fields[name] !== undefined && fields[name] !== null;
  if (isSent('name') && !readText(fields.name)) throw badRequest('Name is required');
  // Gives an object with the one column, or an empty one when the field was not sent. Spread into
  // the columns below, an unsent field is therefore absent from the update and keeps its value,
  // unlike the fields of readRest.
  const read = (name: string, reader: (value: unknown) => unknown) =>
    isSent(name) ? { [name]: reader(fields[name]) } : {};
  const multiplier = (name: string) =>
    read(name, (value) => readMultiplier(value, `${name} must be a non-negative number`));
  // Worked out before the row is held, as nothing here falls back to stored values. A bad
  // multiplier is thus thrown at the call, before saveOnce begins.
  const columns = {
    ...read('name', readText),
    ...multiplier('inflow_multiplier'),
    ...multiplier('outflow_multiplier'),
    ...read('collection_delay_days', readDays),
    ...read('sort_order', readOrder),
    updated_at: new Date(),
  };
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    await holdScenario(client, companyId, id, fields.updated_at);
    const changed = await updateRow<ScenarioRow>(client, 'cash_flow_scenarios', companyId, id, columns);
    // The name comes from the updated row because the body may not have sent one.
    const summary = `Scenario "${changed!.name}" of a cash forecast changed`;
    auditChange(client, companyId, actor, 'forecast scenario', id, 'update', summary);
    return changed!;
  });
}

/** Its adjustments go with it: they would count in every case otherwise. */
export function deleteScenario({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const { name } = await holdScenario(client, companyId, id);
    // This statement names the scenario alone; removing its adjustments is left to the database.
    await client.query('DELETE FROM cash_flow_scenarios WHERE id = $1', [id]);
    const summary = `Scenario "${name}" of a cash forecast deleted`;
    auditChange(client, companyId, actor, 'forecast scenario', id, 'delete', summary);
  });
}

const holdScenario = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<ScenarioRow>(client, 'cash_flow_scenarios', companyId, id, updatedAt, missingScenario);

/**
 * At most four decimals are kept for a multiplier, within ten digits.
 */
const readDecimal = decimalColumn('A multiplier', { digits: 10, decimals: 4 });

function readMultiplier(value: unknown, sentence: string): string {
  // Text that is no number becomes NaN, and NaN >= 0 is false, so it is refused together with
  // negative numbers. Infinity passes this comparison, which is why the next line asks for a
  // finite number.
  const isNumber = (typeof value === 'number' || typeof value === 'string') && Number(value) >= 0;
  if (!isNumber || !Number.isFinite(Number(value))) throw badRequest(sentence);
  return readDecimal(value)!;
}

/**
 * Never refuses: what is no number becomes 0, fractions are cut off and the rest is held within
 * the bounds. So 7.9 gives 7 and 50,000 gives 32,000.
 */
const readOrder = (value: unknown) => Math.min(Math.max(Math.trunc(Number(value)) || 0, -32_000), 32_000);

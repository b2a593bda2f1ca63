// The covenants of a company's loan agreements, as they are entered.
import { readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { yearEndParts } from '../../../ledger/common/fiscal-years.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import {
  type AccountMap,
  type Covenant,
  customUnits,
  measurements,
  operators,
  testFrequencies,
} from '../../common/covenants/covenants.ts';
import { periodEndContaining } from '../../common/covenants/judging.ts';
import { validateAccountMap } from './account-roles.ts';
import { findMetric, metricOf } from './metrics.ts';

export const missingCovenant = 'Covenant not found';

/**
 * The row as a query returns it: decimals arrive as text, notes may be null, and the accounts of a
 * role sit inside an object. Label and unit are left out because covenantOf derives them from the
 * metric at each read.
 */
export type CovenantRow = Omit<
  Covenant,
  'metric_label' | 'unit' | 'threshold' | 'warn_margin_pct' | 'notes' | 'account_map' | 'updated_at'
> & {
  threshold: string;
  warn_margin_pct: string;
  notes: string | null;
  /** In members called `account_ids`, where a company that moves finds them. */
  account_map: Record<string, { account_ids: number[] }>;
  updated_at: Date;
};

/**
 * Turns a row into the covenant that callers work with. The row is spread first, so that the
 * converted values replace the raw ones. A stored role such as debt: { account_ids: [4, 7] } comes
 * out as debt: [4, 7], and storedMap does the reverse. Only an entered metric takes its unit from
 * custom_unit, or 'number' where that is null.
 */
export function covenantOf(row: CovenantRow): Covenant {
  const { label, unit, kind } = metricOf(row.metric);
  return {
    ...row,
    metric_label: label,
    unit: kind === 'entered' ? (row.custom_unit ?? 'number') : unit,
    threshold: Number(row.threshold),
    warn_margin_pct: Number(row.warn_margin_pct),
    notes: row.notes ?? '',
    account_map: Object.fromEntries(
      Object.entries(row.account_map).map(([role, { account_ids }]) => [role, account_ids]),
    ),
    updated_at: new Date(row.updated_at).toISOString(),
  };
}

export async function listCovenants(client: Runner, companyId: number): Promise<Covenant[]> {
  const { rows } = await client.query<CovenantRow>(
    'SELECT * FROM cfo_covenants WHERE company_id = $1 ORDER BY lender, name, id',
    [companyId],
  );
  return rows.map(covenantOf);
}

/**
 * The company is part of the condition, so the id of another company's covenant gets the same
 * refusal as an id that does not exist.
 */
export async function getCovenant(client: Runner, companyId: number, id: number): Promise<Covenant> {
  const { rows } = await client.query<CovenantRow>('SELECT * FROM cfo_covenants WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound(missingCovenant);
  return covenantOf(rows[0]);
}

export function createCovenant({ companyId, userId, actor }: Author, body: unknown): Promise<Covenant> {
  return saveOnce(companyId, body, async (client) => {
    // With null for the stored covenant, whatever the body leaves out takes its default. A lender
    // and a threshold have none and must be sent.
    const columns = await readCovenant(client, companyId, fieldsOf(body), null);
    const row = await insertRow<CovenantRow>(client, 'cfo_covenants', companyId, { ...columns, created_by: userId });
    auditChange(
      client,
      companyId,
      actor,
      'covenant',
      row.id,
      'create',
      `Covenant "${row.name}" of ${row.lender} added`,
    );
    return covenantOf(row);
  });
}

/** Tests that were recorded keep the threshold of their day. */
export function updateCovenant({ companyId, actor }: Author, id: number, body: unknown): Promise<Covenant> {
  const fields = fieldsOf(body);
  // The id is written after the fields, so an id inside the body cannot replace the one the caller
  // gave.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // The stored covenant has to be held before the body is read, because readCovenant fills the
    // gaps in the body from it. The updated_at of the body goes along to holdRecord.
    const stored = covenantOf(await holdCovenant(client, companyId, id, fields.updated_at));
    const columns = { ...(await readCovenant(client, companyId, fields, stored)), updated_at: new Date() };
    const row = (await updateRow<CovenantRow>(client, 'cfo_covenants', companyId, id, columns))!;
    auditChange(client, companyId, actor, 'covenant', id, 'update', `Covenant "${row.name}" of ${row.lender} changed`);
    return covenantOf(row);
  });
}

export function deleteCovenant({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    // Name and lender are taken from the row now, since the audit text needs them once it is gone.
    // The company enters through this call alone, as the DELETE names just the id, so the hold has
    // to come first.
    const { name, lender } = await holdCovenant(client, companyId, id);
    await client.query('DELETE FROM cfo_covenants WHERE id = $1', [id]);
    auditChange(client, companyId, actor, 'covenant', id, 'delete', `Covenant "${name}" of ${lender} deleted`);
  });
}

export const holdCovenant = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<CovenantRow>(client, 'cfo_covenants', companyId, id, updatedAt, missingCovenant);

/** What the body leaves out stays as it is, or becomes what is usual. */
async function readCovenant(
  client: Transaction,
  companyId: number,
  fields: Record<string, unknown>,
  current: Covenant | null,
) {
  // A metric sent as null falls back to the stored one, just like one left out. The metric is
  // settled first because the name, the operator, the measurement and the custom unit depend on
  // it.
  const metric = findMetric(fields.metric ?? current?.metric);
  if (!metric) throw badRequest('Choose what the covenant measures');
  const lender = readName('The lender’s name', fields.lender ?? current?.lender, 'Name the lender.');
  // Read ahead of the other columns because readNextTest needs the new frequency, not the stored
  // one.
  const test_frequency = readChoice('test_frequency', fields, testFrequencies, current?.test_frequency ?? 'quarterly');
  // Only an account that is left out keeps the stored one. A null that is sent goes to
  // readReference instead of falling back.
  const loan_account_id =
    fields.loan_account_id === undefined ? (current?.loan_account_id ?? null) : readReference(fields.loan_account_id);
  await requireOwn(client, companyId, { accounts: [loan_account_id] });
  // An empty map is a valid outcome: when the covenant is measured, each role without an entry
  // uses the accounts that were detected for it.
  const map = (await validateAccountMap(client, companyId, fields.account_map)) ?? current?.account_map ?? {};
  // The kind of metric overrules the body: measurement is 'point_in_time' for anything but a
  // balance, and custom_unit is null for anything but an entered figure, so changing the metric
  // also clears settings that no longer apply. When active is sent, only a real true switches the
  // covenant on; the text "true" does not.
  return {
    lender,
    loan_account_id,
    name: readName('The name', readText(fields.name) ?? current?.name ?? metric.label),
    metric: metric.key,
    operator: readChoice('operator', fields, operators, current?.operator ?? metric.operator),
    threshold: readFigure(fields.threshold ?? current?.threshold, 'Enter the threshold from the loan agreement.'),
    test_frequency,
    measurement:
      metric.kind === 'balance'
        ? readChoice('measurement', fields, measurements, current?.measurement ?? 'point_in_time')
        : 'point_in_time',
    warn_margin_pct: readMargin(fields.warn_margin_pct, current),
    next_test_date: await readNextTest(client, companyId, fields.next_test_date, current, test_frequency),
    notes: fields.notes === undefined ? current?.notes || null : readText(fields.notes),
    active: fields.active === undefined ? (current?.active ?? true) : fields.active === true,
    account_map: JSON.stringify(storedMap(map)),
    custom_unit:
      metric.kind === 'entered'
        ? readChoice('custom_unit', fields, customUnits, current?.custom_unit ?? 'number')
        : null,
  };
}

/**
 * Wraps the ids of each role for storing; covenantOf unwraps them again, so the two must change
 * together.
 */
const storedMap = (map: AccountMap) =>
  Object.fromEntries(Object.entries(map).map(([role, account_ids]) => [role, { account_ids }]));

const longestName = 200;

/**
 * The length is measured on the text that readText returns: 200 characters pass and 201 are
 * refused.
 */
function readName(what: string, value: unknown, missing = `${what} is required`): string {
  const name = readText(value);
  if (!name) throw badRequest(missing);
  if (name.length > longestName) throw badRequest(`${what} may have ${longestName} characters at most`);
  return name;
}

function readChoice<Choice extends string>(
  name: string,
  fields: Record<string, unknown>,
  choices: readonly Choice[],
  usual: Choice,
): Choice {
  const value = fields[name];
  // An empty value means the usual choice, which on an update is the stored one, so a choice
  // cannot be cleared by sending it empty.
  if (isEmptyField(value)) return usual;
  // Compared without conversion, so a value of another type or in other letter case is refused.
  const choice = choices.find((each) => each === value);
  if (!choice) throw badRequest(`${name} must be one of: ${choices.join(', ')}`);
  return choice;
}

/**
 * The figure stays text from the body to the column, so no digit is lost in a floating-point
 * number. A minus sign is accepted here, unlike in readMargin.
 */
export function readFigure(value: unknown, sentence: string): string {
  const figure = isEmptyField(value) ? null : readDecimal(value, { digits: 20, decimals: 4 });
  if (figure === null) throw badRequest(sentence);
  return figure;
}

function readMargin(value: unknown, current: Covenant | null): string {
  // Left out and sent empty differ on an update. With 5 stored, a body without the field keeps 5,
  // while a null resets the margin to 10. A new covenant gets 10 in both cases.
  if (isEmptyField(value)) return String(value === undefined && current ? current.warn_margin_pct : 10);
  const margin = readDecimal(value, { digits: 7, decimals: 2 });
  if (margin === null || margin.startsWith('-')) throw badRequest('The warning margin must be a percentage from 0 on.');
  return margin;
}

async function readNextTest(
  client: Runner,
  companyId: number,
  value: unknown,
  current: Covenant | null,
  frequency: Covenant['test_frequency'],
): Promise<string> {
  // A date that is left out stays even when the frequency changes in the same request. To have it
  // worked out anew from the frequency, the body must send it empty.
  if (value === undefined && current?.next_test_date) return current.next_test_date;
  // The company's fiscal year end is looked up only on this path, as the periods are counted from
  // it.
  if (isEmptyField(value)) return periodEndContaining(todayLocal(), frequency, await readEndMonth(client, companyId));
  const date = readDate(value);
  if (!date) throw badRequest('The next test date must be written as YYYY-MM-DD');
  return date;
}

/**
 * The month is the first part of the fiscal year end, which is why only that element is returned.
 */
export async function readEndMonth(client: Runner, companyId: number): Promise<number> {
  return yearEndParts((await readReportCompany(client, companyId)).fiscalYearEnd)[0];
}

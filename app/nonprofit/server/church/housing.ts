// The part of a minister's pay that the board has designated as housing, and how much of it is likely free of income tax.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { type HousingAllowance, type HousingEstimate, homeTypes, isLateResolution } from '../../common/commitments.ts';
import { readYear } from '../years.ts';

/**
 * With a null year the first half of the OR holds for every row, so the company's allowances of
 * all years come back. The cast gives PostgreSQL the parameter's type, which IS NULL alone
 * doesn't.
 */
export async function readAllowances(companyId: number, year: number | null): Promise<HousingEstimate[]> {
  const { rows } = await database.query<HousingAllowance>(
    `SELECT * FROM ch_housing_allowances WHERE company_id = $1 AND ($2::integer IS NULL OR tax_year = $2)
     ORDER BY tax_year DESC, minister_name`,
    [companyId, year],
  );
  return rows.map(withEstimate);
}

export async function findAllowance(companyId: number, id: number): Promise<HousingEstimate> {
  const { rows } = await database.query<HousingAllowance>(
    'SELECT * FROM ch_housing_allowances WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw allowanceNotFound();
  return withEstimate(rows[0]);
}

/** The least of what was designated, paid and spent, and of what the home would cost to rent. */
export function withEstimate(allowance: HousingAllowance): HousingEstimate {
  const isParsonage = allowance.home_type === 'parsonage';
  const paid = toCents(allowance.amount_paid)!;
  // An unknown amount has to drop out of the list, because Math.min would take null as zero. With
  // 30,000 designated, 28,000 paid, 25,000 spent and no rental value yet, the least is 25,000, and
  // the remaining 3,000 of the pay counts as taxable. For a parsonage the rental value sets no
  // limit, even when one is stored.
  const limits = [
    toCents(allowance.designated_amount)!,
    paid,
    toCents(allowance.actual_expenses),
    isParsonage ? null : toCents(allowance.fair_rental_value),
  ].filter((cents) => cents !== null);
  const excludable = Math.min(...limits);
  // An estimate is given even while expenses or rental value are unknown; complete is false as
  // long as such a limit could still lower it.
  return {
    ...allowance,
    excludable_estimate: centsToNumber(excludable),
    taxable_excess: centsToNumber(Math.max(paid - excludable, 0)),
    complete: allowance.actual_expenses !== null && (isParsonage || allowance.fair_rental_value !== null),
  };
}

const taken = new Refusal(409, 'That minister already has a housing allowance for this year');
const missing = 'Housing allowance not found';
const allowanceNotFound = () => notFound(missing);

const lateWarning =
  'The resolution is dated after January 1. The allowance only covers housing pay from the resolution date forward, so adopt next year’s before it starts.';

export function addAllowance(companyId: number, body: unknown): Promise<HousingAllowance & { warning: string | null }> {
  const columns = readAllowance(fieldsOf(body));
  const { minister_name, tax_year, designated_amount, resolution_date } = columns;
  // An amount of zero arrives here as a decimal text, which is truthy, so it passes; a missing or
  // empty one is refused.
  if (!minister_name || !tax_year || !designated_amount || !resolution_date)
    throw badRequest('Minister, tax year, designated amount and resolution date are required');
  const warning = isLateResolution(String(resolution_date), Number(tax_year)) ? lateWarning : null;
  // Null columns stay out of the INSERT, so that the table's own defaults apply to them.
  const given = Object.entries(columns).filter(([, value]) => value !== null);
  return refuseDuplicate(taken, () =>
    saveOnce(companyId, body, async (client) => {
      await requireOwn(client, companyId, { employees: [columns.employee_id] });
      const row = await insertRow<HousingAllowance>(
        client,
        'ch_housing_allowances',
        companyId,
        Object.fromEntries(given),
      );
      // The warning goes back with the saved row but is not one of the stored columns.
      return { ...row, warning };
    }),
  );
}

export function changeAllowance(companyId: number, id: number, body: unknown): Promise<HousingAllowance> {
  const fields = fieldsOf(body);
  const columns = readAllowance(fields);
  if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
  // A column that the body doesn't mention is undefined here and passes. One that was read as null
  // would empty a required column, so it is refused.
  for (const column of required)
    if (columns[column] === null) throw badRequest(`${column.replaceAll('_', ' ')} cannot be empty`);
  // withEstimate needs a number for what was paid, so emptying the field stores zero instead of
  // null.
  if (columns.amount_paid === null) columns.amount_paid = '0.00';
  return refuseDuplicate(taken, () =>
    transaction(async (client) => {
      // The record is held before anything is checked or written. updated_at comes from the raw
      // fields, since readAllowance drops names that have no reader.
      await holdRecord(client, 'ch_housing_allowances', companyId, id, fields.updated_at, missing);
      await requireOwn(client, companyId, { employees: [columns.employee_id] });
      const changes = { ...columns, updated_at: new Date() };
      return (await updateRow<HousingAllowance>(client, 'ch_housing_allowances', companyId, id, changes))!;
    }),
  );
}

export async function deleteAllowance(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM ch_housing_allowances WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  // An id of another company deletes nothing either, and gets the same answer as an unknown id.
  if (rowCount === 0) throw allowanceNotFound();
}

const required = ['minister_name', 'tax_year', 'designated_amount', 'resolution_date', 'resolution_body', 'home_type'];

/**
 * Empty input gives null, which is different from zero: 0 is a valid amount, while text that isn't
 * a number and anything below zero are refused.
 */
function readMoney(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const cents = readCents(value);
  if (cents === null || cents < 0) throw badRequest('An amount must be a number of at least zero');
  return centsToDecimal(cents);
}

/**
 * The keys are the columns that a body can set, and they go on to insertRow and updateRow as
 * column names. A new entry therefore needs a column of the same name in the table.
 */
const readers: Record<string, (value: unknown) => unknown> = {
  minister_name: readText,
  employee_id: readReference,
  tax_year: readYear,
  designated_amount: readMoney,
  resolution_date: readDate,
  resolution_body: (value) => readText(value) ?? 'Church Board',
  // An unknown or empty choice becomes 'owned' without an error, and then withEstimate counts the
  // fair rental value as a limit.
  home_type: (value) => homeTypes.find((known) => known === value) ?? 'owned',
  amount_paid: readMoney,
  actual_expenses: readMoney,
  fair_rental_value: readMoney,
  notes: readText,
};

/**
 * Presence decides, not content: a body with just an empty notes field yields one column, while a
 * body without known fields yields none, which changeAllowance refuses.
 */
function readAllowance(fields: Record<string, unknown>): Columns {
  const given = Object.entries(readers).filter(([column]) => column in fields);
  return Object.fromEntries(given.map(([column, read]) => [column, read(fields[column])]));
}

// The records of the staff. They post nothing; paychecks, payroll reports and the time clock read them.

import {
  type BodyColumns,
  pickField,
  readColumns,
  readDate,
  readDecimal,
  readText,
} from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseInUse } from '../../../frame/server/conflicts.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { maskOf } from '../../../frame/server/identity-numbers.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import {
  type Employee,
  type EmployeeDetail,
  type EmployeeList,
  employmentTypes,
  payTypes,
} from '../../common/employees.ts';

/**
 * A row as the database gives it, with its time of change as a Date. The name and the payroll mark
 * are missing because they are worked out in the SELECT of `wholeRecord`. Its `ssn` is the
 * encrypted form, so a row must go through `maskNumber` before it is part of an answer.
 */
export type EmployeeRow = Omit<Employee, 'updated_at' | 'created_at' | 'is_synced_to_payroll' | 'employee_name'> & {
  updated_at: Date;
};

export const missingEmployee = 'Employee not found';

/** What is only for those who run the payroll is not even searched for anybody else. */
export async function listEmployees(
  companyId: number,
  query: Record<string, string | undefined>,
  seesAll: boolean,
): Promise<EmployeeList> {
  const { search, status, department, employment_type: type, includeInactive } = query;
  // Has three outcomes: true, false, or null for no filter at all. A status of 'active' or
  // 'inactive' decides alone; with any other value includeInactive is asked, and without that only
  // active people are listed.
  const isActive =
    status === 'active' ? true : status === 'inactive' ? false : includeInactive === 'true' ? null : true;
  // `seesAll` works twice, on the columns and as $6 in the conditions. Without it the address is
  // not searched, and a filter on the employment type is ignored, since a shorter list would give
  // that type away. Empty parameters become null and filter nothing. The casts tell PostgreSQL the
  // type of a parameter that may be null, and the id at the end of the order keeps namesakes in a
  // fixed sequence.
  const [{ rows }, departments] = await Promise.all([
    database.query<Employee>(
      `SELECT ${seesAll ? wholeRecord : `${publicColumns}, ${nameSql}`} FROM employees employee
       WHERE company_id = $1 AND ($2::boolean IS NULL OR is_active = $2)
         AND ($3::text IS NULL OR first_name ILIKE $3 OR last_name ILIKE $3 OR employee_number ILIKE $3
           OR ($6 AND email ILIKE $3))
         AND ($4::text IS NULL OR department = $4) AND ($5::text IS NULL OR NOT $6 OR employment_type = $5)
       ORDER BY last_name, first_name, id`,
      [companyId, isActive, search ? `%${search}%` : null, department || null, type || null, seesAll],
    ),
    readDepartments(companyId),
  ]);
  // The public columns do not include the number, so there is nothing to mask in the short form.
  return { employees: seesAll ? rows.map(maskNumber) : rows, departments };
}

/**
 * Takes no notice of the filters, so the choices do not shrink with the list, and departments of
 * archived people are among them. A department that is null drops out as well, because its
 * comparison with '' is not true.
 */
async function readDepartments(companyId: number): Promise<string[]> {
  const { rows } = await database.query<{ department: string }>(
    "SELECT DISTINCT department FROM employees WHERE company_id = $1 AND department <> '' ORDER BY department",
    [companyId],
  );
  return rows.map((row) => row.department);
}

/**
 * PostgreSQL counts in bigint; the cast makes it the plain integer that the type promises. A count
 * without grouping gives one row even for a company without employees.
 */
export async function countEmployees(companyId: number): Promise<number> {
  const { rows } = await database.query<{ count: number }>(
    'SELECT count(*)::integer AS count FROM employees WHERE company_id = $1 AND is_active',
    [companyId],
  );
  return rows[0]!.count;
}

/** `reader` is the user who may see nobody else's record; null for those who run the payroll. */
export async function readEmployee(companyId: number, id: number, reader: number | null): Promise<EmployeeDetail> {
  // Looks for the id within the company, so a record of another company is answered like one that
  // does not exist.
  const { rows } = await database.query<Employee>(
    `SELECT ${wholeRecord} FROM employees employee WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  const [employee] = rows;
  if (!employee) throw notFound(missingEmployee);
  // A record without a linked user has null here, which equals no reader, so it is refused too.
  if (reader !== null && employee.user_id !== reader)
    throw forbidden('Only administrators, managers and accountants can open the records of others.');
  // These queries go by the employee's id alone and rely on the company check above; they must not
  // run before it. For an employee reading their own record $2 is a user id, so the list of
  // documents comes back empty, while contacts and pay history are still given.
  const [contacts, payHistory, documents] = await Promise.all([
    database.query(
      'SELECT * FROM employee_emergency_contacts WHERE employee_id = $1 ORDER BY is_primary DESC, name, id',
      [id],
    ),
    database.query('SELECT * FROM employee_pay_history WHERE employee_id = $1 ORDER BY effective_date DESC, id DESC', [
      id,
    ]),
    database.query(
      // The employer's papers on somebody are not for them.
      `SELECT id, document_type, file_name, file_size, uploaded_at FROM employee_documents
       WHERE employee_id = $1 AND $2::integer IS NULL ORDER BY uploaded_at DESC, id DESC`,
      [id, reader],
    ),
  ]);
  return {
    employee: maskNumber(employee),
    emergency_contacts: contacts.rows,
    pay_history: payHistory.rows,
    documents: documents.rows,
  };
}

/**
 * Whatever is added here is shown in the list to readers who may not see pay.
 */
const publicColumns = 'id, employee_number, first_name, last_name, job_title, department, is_active';
const nameSql = "concat_ws(' ', first_name, last_name) AS employee_name";
/**
 * Needs the table to carry the alias `employee` in the query around it.
 */
const wholeRecord = `employee.*, ${nameSql},
  EXISTS (SELECT FROM employee_payroll_mapping WHERE employee_id = employee.id) AS is_synced_to_payroll`;

export function createEmployee({ companyId, actor }: Author, body: unknown): Promise<{ id: number }> {
  const fields = fieldsOf(body);
  const columns = readColumns(fields, employeeColumns);
  // Catches a name that was left out as well as an empty one; a change, by contrast, may leave
  // names out.
  if (!columns.first_name || !columns.last_name) throw badRequest('First and last name are required');
  // With no number on file, a mask has nothing to match and is refused for want of nine digits.
  const ssn = readIdentityNumber(fields.ssn, null);
  // A digest of the request is kept for a week. From one of the whole number somebody could work it out.
  const asked = { ...fields, ssn: String(fields.ssn ?? '').slice(-4) };
  return saveOnce(companyId, asked, async (client) => {
    await requireMember(client, companyId, columns);
    // A new record starts out active whatever the body says, because `is_active` is not among the
    // columns read from it.
    const row = { ...columns, ...(ssn !== undefined && { ssn }), is_active: true };
    const employee = await insertRow<EmployeeRow>(client, 'employees', companyId, row);
    auditEmployee(client, companyId, actor, employee, 'create', 'added');
    return { id: employee.id };
  });
}

/** Changes what the body names. */
export function changeEmployee({ companyId, actor }: Author, id: number, body: unknown): Promise<void> {
  const fields = fieldsOf(body);
  const given = readColumns(fields, employeeColumns);
  // A name that the body does not mention is undefined and stays as it is; null would empty it.
  if (given.first_name === null || given.last_name === null) throw badRequest('First and last name are required');
  return transaction(async (client) => {
    // Comes first because both the mask and the last day are judged against the stored row.
    const stored = await holdEmployee(client, companyId, id, fields.updated_at);
    await requireMember(client, companyId, given);
    const ssn = readIdentityNumber(fields.ssn, stored.ssn);
    // The order of the spreads matters: what `readActivity` decides replaces a last day given in
    // the body. Somebody archived who is set active again ends up with null, even if the body
    // names a date.
    const columns = { ...given, ...readActivity(fields.is_active, stored, given), ...(ssn !== undefined && { ssn }) };
    // Has to be asked before `updated_at` joins the columns, since after that they would never be
    // empty.
    if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
    const changed = { ...columns, updated_at: new Date() };
    const employee = (await updateRow<EmployeeRow>(client, 'employees', companyId, id, changed))!;
    auditEmployee(client, companyId, actor, employee, 'update', 'changed');
  });
}

/** Ends an employment; all that is known of it stays. */
export function archiveEmployee({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const columns = { is_active: false, termination_date: todayLocal(), updated_at: new Date() };
    const employee = await updateRow<EmployeeRow>(client, 'employees', companyId, id, columns);
    // An id that is not found in this company changes nothing, writes nothing to the log and
    // raises no error.
    if (employee) auditEmployee(client, companyId, actor, employee, 'archive', 'archived');
  });
}

/** Only for records that were made by mistake: whoever was paid or has clocked in stays on file. */
export function deleteEmployee({ companyId, actor }: Author, id: number): Promise<void> {
  const inUse = 'This employee has payroll or time records and cannot be deleted. Archive the employee instead.';
  return transaction(async (client) => {
    // RETURNING hands back the deleted row, from which the log takes the name. No row means
    // nothing was deleted, and nothing is logged.
    const { rows } = await refuseInUse(badRequest(inUse), () =>
      client.query<EmployeeRow>('DELETE FROM employees WHERE id = $1 AND company_id = $2 RETURNING *', [id, companyId]),
    );
    if (rows[0]) auditEmployee(client, companyId, actor, rows[0], 'delete', 'deleted');
  });
}

export function holdEmployee(
  client: Transaction,
  companyId: number,
  id: number,
  updatedAt?: unknown,
): Promise<EmployeeRow> {
  return holdRecord<EmployeeRow>(client, 'employees', companyId, id, updatedAt, missingEmployee);
}

/** The log is read by more people than these records, so it names neither pay nor numbers. */
export function auditEmployee(
  client: Transaction,
  companyId: number,
  actor: Author['actor'],
  { id, first_name, last_name }: Pick<EmployeeRow, 'id' | 'first_name' | 'last_name'>,
  action: string,
  done: string,
): void {
  // Callers pass the whole row, but its signature takes out just the id and the two names, so pay
  // cannot slip into the text.
  auditChange(client, companyId, actor, 'employee', id, action, `Employee ${first_name} ${last_name} ${done}`);
}

/** What a body may fill, beside the identity number and whether somebody still works here. */
const employeeColumns: BodyColumns = {
  employee_number: [readText],
  first_name: [readText],
  last_name: [readText],
  email: [readText],
  phone: [readText],
  job_title: [readText],
  department: [readText],
  employment_type: [oneOf(employmentTypes, 'The employment type')],
  pay_type: [readPayType],
  pay_rate: [readPayRate],
  pay_frequency: [readText],
  hire_date: [readDay],
  termination_date: [readDay],
  date_of_birth: [readDay],
  user_id: [readReference],
};

/**
 * Makes a reader for one list of words. It must stay a function declaration: `employeeColumns`
 * calls it while the module loads, above this place. The match is exact, so a different letter
 * case is refused, while an empty value clears the column.
 */
function oneOf(allowed: readonly string[], what: string) {
  return (value: unknown): string | null => {
    if (isEmptyField(value)) return null;
    if (allowed.includes(value as string)) return value as string;
    throw badRequest(`${what} must be one of: ${allowed.join(', ')}`);
  };
}

export function readPayType(value: unknown): string | null {
  return oneOf(payTypes, 'The pay type')(value);
}

/** With two decimals at least, and up to four: some wages are agreed on in parts of a cent. */
export function readPayRate(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const rate = readDecimal(value, { digits: 15, decimals: 4 });
  if (rate === null || Number(rate) < 0)
    throw badRequest('The pay rate must be an amount of 0 or more, with at most four decimals');
  // Works on the text, so no digit is lost to rounding: '52000' becomes '52000.00', '21.5' becomes
  // '21.50', and '17.355' stays as it is.
  const [whole, decimals = ''] = rate.split('.');
  return `${whole}.${decimals.padEnd(2, '0')}`;
}

/**
 * An empty value clears the date; one that cannot be read as a day is refused and not dropped in
 * silence.
 */
function readDay(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const day = readDate(value);
  if (day) return day;
  throw badRequest('A date must be a day of the calendar');
}

/** Whoever comes back has no last day any more. */
function readActivity(value: unknown, stored: EmployeeRow, given: Columns): Columns {
  // Anything but a real boolean, the text 'true' included, leaves the activity alone.
  if (typeof value !== 'boolean') return {};
  // The last day is cleared only when somebody was inactive. Who is active already keeps a last
  // day that is on file.
  if (value) return { is_active: true, ...(!stored.is_active && { termination_date: null }) };
  // A date in the body goes before the stored one, and today stands in when there is neither.
  // Leaving with '2026-03-31' in the body records that day.
  const lastDay = pickField({ ...stored, ...given }, ['termination_date']) ?? todayLocal();
  return { is_active: false, termination_date: lastDay };
}

async function requireMember(client: Runner, companyId: number, { user_id: userId }: Columns): Promise<void> {
  // Undefined leaves the link as it is and null removes it; neither names a user to look up.
  if (userId === undefined || userId === null) return;
  // Selects no columns, because the number of rows is all that is needed.
  const { rowCount } = await client.query('SELECT FROM company_users WHERE user_id = $1 AND company_id = $2', [
    userId,
    companyId,
  ]);
  if (rowCount === 0) throw badRequest('The linked login user must be a member of this company');
}

/** Its stored form, or undefined when the body says nothing of it or has the mask of the number on file. */
function readIdentityNumber(value: unknown, stored: string | null): string | null | undefined {
  if (value === undefined) return undefined;
  if (isEmptyField(value)) return null;
  // Must come before the count of digits, which a mask would fail. This is what lets a form send
  // back the record it was given without changing the number.
  if (stored && value === maskOf(stored)) return undefined;
  // Spaces and hyphens may stand anywhere: '987 65 4321' is stored as the encrypted form of
  // '987654321'.
  const digits = String(value).replace(/[\s-]/g, '');
  if (!/^\d{9}$/.test(digits)) throw badRequest('The identity number must have nine digits');
  return encrypt(digits);
}

/**
 * Gives back a copy with the mask in place of the encrypted number; a missing number stays null.
 */
function maskNumber<Row extends { ssn: string | null }>(employee: Row): Row {
  return { ...employee, ssn: employee.ssn && maskOf(employee.ssn) };
}

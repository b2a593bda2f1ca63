// The children in care: their family, classroom, tuition and subsidy, from the waitlist to the last day.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { readChoices } from '../../../frame/server/filters.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { amountColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { type Child, childStatuses, type ListedChild } from '../../common/preschool.ts';
import { getPsSettings } from './settings.ts';

/**
 * Creates, edits, withdraws and lists the children of one company. For creating and editing, a
 * request body passes through the column readers, then the required fields and the rows it refers
 * to are checked, and last come the write and an audit entry. Withdrawing sets just a status and a
 * day, so it goes straight to one guarded UPDATE. These writes run on the caller's transaction, so
 * they stand or fall with whatever else the caller does in it, while listing queries on its own.
 */
type ChildRow = Omit<Child, 'updated_at'> & { updated_at: Date };

/**
 * Where the subsidy reader yields null, '0' is stored instead. A null tuition_override is kept as
 * null, because CHILD_SELECT then falls back to the plan's monthly_amount.
 */
const columns: BodyColumns = {
  family_customer_id: [readReference],
  first_name: [readText],
  last_name: [readText],
  date_of_birth: [readDay],
  classroom_id: [readReference],
  tuition_plan_id: [readReference],
  tuition_override: [amountColumn('The custom monthly rate')],
  status: [readText],
  waitlist_date: [readDay],
  start_date: [readDay],
  withdraw_date: [readDay],
  subsidy_agency_customer_id: [readReference],
  subsidy_monthly_amount: [(value) => amountColumn('The monthly subsidy')(value) ?? '0'],
  notes: [readText],
};

/**
 * Creating demands a value for each of these; changing merely forbids emptying them.
 */
const required = ['family_customer_id', 'first_name', 'last_name'];
const missing = 'Family, first name and last name are required';

export async function createChild(client: Transaction, author: Author, body: unknown): Promise<ChildRow> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  // A withdraw_date in the body is dropped, so a new child can't begin with a last day. The other
  // two dates are taken out because the status decides which of them is stored.
  const { waitlist_date, start_date, withdraw_date: _, ...given } = readColumns(fields, columns);
  if (required.some((column) => !given[column])) throw badRequest(missing);
  await refuseForeign(client, companyId, given);
  // Here a missing or unknown status counts as enrolled instead of being refused as in
  // changeChild.
  const status = given.status === 'waitlist' ? 'waitlist' : 'enrolled';
  // Just one of the two dates is stored. A body with status 'waitlist' and a start_date but no
  // waitlist_date gets today as waitlist_date and null as start_date.
  const child = await insertRow<ChildRow>(client, 'ps_children', companyId, {
    ...given,
    status,
    waitlist_date: status === 'waitlist' ? (waitlist_date ?? todayLocal()) : null,
    start_date: status === 'enrolled' ? (start_date ?? todayLocal()) : null,
  });
  // Passing the client matters: a first read of the settings inserts their row, which then belongs
  // to this transaction too.
  const { registration_fee: fee } = await getPsSettings(companyId, client);
  // The flag must be the boolean true; the text 'true' adds no charge. The charge bears the
  // child's start date, which need not be today.
  if (status === 'enrolled' && fields.add_registration_fee === true && toCents(fee)! > 0)
    await insertRow(client, 'ps_charges', companyId, {
      ...{ child_id: child.id, charge_date: child.start_date, charge_type: 'registration', amount: fee },
      ...{ description: `Registration fee — ${child.first_name}`, created_by: userId },
    });
  const summary = `${child.first_name} ${child.last_name} ${status === 'enrolled' ? 'enrolled' : 'put on the waitlist'}`;
  auditChange(client, companyId, actor, 'child', child.id, 'create', summary);
  return child;
}

export async function changeChild(client: Transaction, author: Author, id: number, body: unknown): Promise<ChildRow> {
  const fields = fieldsOf(body);
  const { companyId, actor } = author;
  // The stored row is needed twice below: to check references on the merged child, and to tell a
  // new enrollment from saving an enrolled child again.
  const stored = await holdRecord<ChildRow>(client, 'ps_children', companyId, id, fields.updated_at, 'Child not found');
  const given = readColumns(fields, columns);
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  // A field left out is undefined and keeps its stored value, so null alone is refused here.
  if (required.some((column) => given[column] === null)) throw badRequest(missing);
  // Object.hasOwn ignores inherited names, so 'toString' doesn't pass as a status.
  if (given.status !== undefined && !Object.hasOwn(childStatuses, String(given.status)))
    throw badRequest(`The status must be one of ${Object.keys(childStatuses).join(', ')}`);
  // The check needs the merged child. A body with just a subsidy of 200 is fine if the stored
  // child has an agency, and one that just empties the agency is refused while the stored subsidy
  // is above zero.
  await refuseForeign(client, companyId, { ...stored, ...given });
  // Enrolling clears the last day, even one sent in the same body. A child coming from another
  // status starts today unless the body gives a start_date; one already enrolled keeps the stored
  // date.
  if (given.status === 'enrolled') {
    if (stored.status !== 'enrolled') given.start_date ??= todayLocal();
    given.withdraw_date = null;
  }
  const changes = { ...given, updated_at: new Date() };
  // holdRecord has found the row in this transaction, which the non-null assertion relies on.
  const child = (await updateRow<ChildRow>(client, 'ps_children', companyId, id, changes))!;
  auditChange(client, companyId, actor, 'child', id, 'update', `${child.first_name} ${child.last_name} changed`);
  return child;
}

/** Tuition is billed through the month of the last day. */
export async function withdrawChild(client: Transaction, author: Author, id: number, body: unknown): Promise<ChildRow> {
  // The status changes at once, even when the day given lies ahead.
  const day = readDay(fieldsOf(body).withdraw_date) ?? todayLocal();
  const { companyId, actor } = author;
  // The status condition makes a second withdrawal match no row, so it can't overwrite the last
  // day already recorded.
  const { rows } = await client.query<ChildRow>(
    `UPDATE ps_children SET status = 'withdrawn', withdraw_date = $3, updated_at = now()
     WHERE id = $1 AND company_id = $2 AND status <> 'withdrawn' RETURNING *`,
    [id, companyId, day],
  );
  const [child] = rows;
  if (!child) throw notFound('Child not found or already withdrawn');
  const summary = `${child.first_name} ${child.last_name} withdrawn, last day ${day}`;
  auditChange(client, companyId, actor, 'child', id, 'update', summary);
  return child;
}

/**
 * The table names are written into the SQL text, so they have to stay constants. The order decides
 * which missing reference is reported when several are.
 */
const references = [
  ['family_customer_id', 'customers', 'Family'],
  ['subsidy_agency_customer_id', 'customers', 'Subsidy agency'],
  ['classroom_id', 'ps_classrooms', 'Classroom'],
  ['tuition_plan_id', 'ps_tuition_plans', 'Tuition plan'],
] as const;

/** What is wrong with whom or what the child's fields name, or null. */
export async function validateChildRefs(
  companyId: number,
  child: Record<string, unknown>,
  client: Runner,
): Promise<string | null> {
  for (const [column, table, label] of references) {
    const id = child[column] ?? null;
    if (id === null) continue;
    // The lock keeps the row from being deleted until the transaction ends, yet lets ordinary
    // updates through. No columns are selected because the row count is enough, and the company
    // condition makes another company's row count as not found.
    const text = `SELECT FROM ${table} WHERE id = $1 AND company_id = $2 FOR KEY SHARE`;
    if ((await client.query(text, [id, companyId])).rowCount === 0) return `${label} not found`;
  }
  // A null subsidy counts as 0 and needs no agency; '150.00' becomes 15000 cents and does.
  const subsidy = toCents(child.subsidy_monthly_amount as string | null) ?? 0;
  return subsidy > 0 && !child.subsidy_agency_customer_id ? 'Choose the agency that pays the subsidy' : null;
}

async function refuseForeign(client: Transaction, companyId: number, child: Record<string, unknown>): Promise<void> {
  const sentence = await validateChildRefs(companyId, child, client);
  if (sentence) throw badRequest(sentence);
}

/** A child with the names of whom and what it belongs to, as lists show it. */
export const CHILD_SELECT = `SELECT child.*, family.customer_name AS family_name, room.name AS classroom_name,
    plan.name AS plan_name, COALESCE(tuition_override, monthly_amount) AS monthly_rate,
    agency.customer_name AS subsidy_agency_name
  FROM ps_children child JOIN customers family ON family.id = family_customer_id
    LEFT JOIN ps_classrooms room ON room.id = classroom_id
    LEFT JOIN ps_tuition_plans plan ON plan.id = tuition_plan_id
    LEFT JOIN customers agency ON agency.id = subsidy_agency_customer_id`;

export async function listChildren(
  companyId: number,
  { status, classroom_id, family_customer_id }: Record<string, string | undefined>,
): Promise<ListedChild[]> {
  // A null parameter switches its filter off. The casts tell PostgreSQL the type of a parameter
  // that is first met in an IS NULL test.
  const { rows } = await query<ListedChild>(
    `${CHILD_SELECT} WHERE child.company_id = $1 AND ($2::text[] IS NULL OR status = ANY ($2))
       AND ($3::integer IS NULL OR classroom_id = $3) AND ($4::integer IS NULL OR family_customer_id = $4)
     ORDER BY status, child.last_name, child.first_name, child.id`,
    [companyId, readChoices(status), readReference(classroom_id), readReference(family_customer_id)],
  );
  return rows;
}

// Classrooms with their licensed seats, and what a month of care costs by schedule. Both are retired, never deleted.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { amountColumn } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { Classroom, TuitionPlan } from '../../common/preschool.ts';
import { wholeNumber } from './number-columns.ts';

/**
 * Creates, changes and lists classrooms and tuition plans. One pair of functions writes both,
 * steered by a record kind that carries the table, the column readers and the wording of refusals.
 * A body is read, checked for required columns and then written inside a wrapper that answers a
 * taken name with a 409. Retiring is a change that sets is_active to false, and the lists put such
 * records last. Both lists count a child toward its room or plan only while its status is
 * enrolled.
 */
interface RecordKind {
  table: 'ps_classrooms' | 'ps_tuition_plans';
  /** As refusals name it. */
  name: string;
  /**
   * The keys are column names of the table, since what is read goes to insertRow and updateRow as
   * it is.
   */
  columns: BodyColumns;
  /** What it can't be without, and the sentence that asks for it. */
  required: readonly string[];
  missing: string;
}

const positive = 'Capacity, ratio and staff must be positive numbers';
/**
 * Retiring takes exactly false or 'false'. Null, an empty text and 0 all read as active.
 */
const isActive = (value: unknown) => value !== false && value !== 'false';

export const classroomKind: RecordKind = {
  table: 'ps_classrooms',
  name: 'classroom',
  columns: {
    name: [readText],
    age_group: [readText],
    capacity: [wholeNumber(positive, { usual: 0 })],
    ratio_children_per_staff: [wholeNumber(positive, { least: 1, usual: 10 })],
    staff_assigned: [wholeNumber(positive, { usual: 1 })],
    is_active: [isActive],
  },
  required: ['name'],
  missing: 'Classroom name is required',
};

export const planKind: RecordKind = {
  table: 'ps_tuition_plans',
  name: 'plan',
  columns: {
    name: [readText],
    monthly_amount: [amountColumn('The monthly amount', 'Plan name and monthly amount are required')],
    schedule_description: [readText],
    is_active: [isActive],
  },
  required: ['name', 'monthly_amount'],
  missing: 'Plan name and monthly amount are required',
};

export function createRecord(client: Transaction, companyId: number, kind: RecordKind, body: unknown) {
  // A new record can't be created retired: is_active is dropped and left to the table.
  const { is_active: _, ...given } = readColumns(fieldsOf(body), kind.columns);
  // Comparing with null instead of testing for truth lets falsy values through, and the fallback
  // makes a column left out count as missing.
  if (kind.required.some((column) => (given[column] ?? null) === null)) throw badRequest(kind.missing);
  return refuseTaken(kind, () => insertRow<{ id: number }>(client, kind.table, companyId, given));
}

export function changeRecord(client: Transaction, companyId: number, kind: RecordKind, id: number, body: unknown) {
  const given = readColumns(fieldsOf(body), kind.columns);
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  // Unlike on creation, a required column may be left out here, but not emptied.
  if (kind.required.some((column) => given[column] === null)) throw badRequest(kind.missing);
  // The work is handed over as a function so that it starts inside the wrapper, where a duplicate
  // name can be caught.
  return refuseTaken(kind, async () => {
    const changed = await updateRow<{ id: number }>(client, kind.table, companyId, id, given);
    if (!changed) throw notFound(missingSentence(kind));
    return changed;
  });
}

/**
 * Turns 'classroom' into 'Classroom not found'.
 */
export const missingSentence = ({ name }: RecordKind): string => `${name[0]!.toUpperCase()}${name.slice(1)} not found`;

const refuseTaken = <Answer>({ name }: RecordKind, work: () => Promise<Answer>) =>
  refuseDuplicate(new Refusal(409, `A ${name} with that name already exists`), work);

export async function listClassrooms(companyId: number): Promise<Classroom[]> {
  // PostgreSQL counts in bigint, which Node drivers commonly deliver as text, so the cast keeps
  // enrolled a number. Descending order puts true first, thus active rooms lead.
  const { rows } = await query<Classroom>(
    `SELECT room.*, (
       SELECT count(*)::integer FROM ps_children WHERE classroom_id = room.id AND status = 'enrolled'
     ) AS enrolled
     FROM ps_classrooms room WHERE company_id = $1 ORDER BY is_active DESC, name`,
    [companyId],
  );
  return rows;
}

export async function listPlans(companyId: number): Promise<TuitionPlan[]> {
  // Within the active and the retired plans, the dearest comes first and names settle ties.
  const { rows } = await query<TuitionPlan>(
    `SELECT plan.*, (
       SELECT count(*)::integer FROM ps_children WHERE tuition_plan_id = plan.id AND status = 'enrolled'
     ) AS enrolled
     FROM ps_tuition_plans plan WHERE company_id = $1 ORDER BY is_active DESC, monthly_amount DESC, name`,
    [companyId],
  );
  return rows;
}

// What an accountant has to do for clients, and by when.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import type { AccountantTask, ChecklistItem } from '../../common/workspace.ts';
import { requireUser } from './clients.ts';
import { insertOwn, updateOwn } from './own-rows.ts';

/**
 * The same text serves two refusals: the routes hand it to pathId for the id in the path, and
 * changeTask hands it to updateOwn.
 */
export const missingTask = 'Task not found or access denied';

export async function listTasks(call: CompanyCall) {
  const { company_id, status, due_soon } = call.query;
  // Read once, so that the seven-day limit of the query and the summary below work from the same
  // date.
  const today = todayLocal();
  // A parameter that is null switches its condition off. A company_id that is given but can't be
  // read becomes 0 instead of null, as null would widen the list to all clients. With due_soon,
  // today the 10th gives a limit of the 17th; earlier dates pass too, tasks without a date drop
  // out, and IS DISTINCT FROM keeps a task whose status is null. A status outside the array has no
  // position and sorts last.
  const { rows: tasks } = await query<AccountantTask>(
    `SELECT task.*, company.name AS company_name
     FROM accountant_tasks task LEFT JOIN companies company ON company.id = task.company_id
     WHERE task.user_id = $1 AND ($2::integer IS NULL OR task.company_id = $2) AND ($3::text IS NULL OR status = $3)
       AND ($4::date IS NULL OR due_date <= $4 AND status IS DISTINCT FROM 'completed')
     ORDER BY array_position(ARRAY['pending', 'in_progress', 'deferred', 'completed'], status), due_date, task.id`,
    [
      requireUser(call),
      isEmptyField(company_id) ? null : (readId(company_id) ?? 0),
      status || null,
      due_soon === 'true' ? addDays(today, 7) : null,
    ],
  );
  // Counts run over the rows already filtered, so the summary describes the list that is returned
  // and not all of the user's tasks.
  const count = (isCounted: (task: AccountantTask) => boolean) => tasks.filter(isCounted).length;
  return {
    tasks,
    summary: {
      total: tasks.length,
      pending: count((task) => task.status === 'pending'),
      in_progress: count((task) => task.status === 'in_progress'),
      overdue: count((task) => task.status !== 'completed' && task.due_date !== null && task.due_date <= today),
    },
  };
}

export async function createTask(call: CompanyCall): Promise<{ task: AccountantTask }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const columns = readTask(fields);
  if (!columns.task_name || !columns.due_date) throw badRequest('Task name and due date are required');
  const company_id = await companyToRead(call, fields.company_id);
  // The company and the status come after the spread. readTask returns no status, so one sent in
  // the body is ignored and a new task starts as pending.
  return saveOnce(call.companyId, fields, async (client) => ({
    task: await insertOwn<AccountantTask>(client, 'accountant_tasks', userId, {
      ...columns,
      company_id,
      status: 'pending',
    }),
  }));
}

export async function changeTask(call: CompanyCall, id: number): Promise<{ task: AccountantTask }> {
  const fields = fieldsOf(call.body);
  // Unlike createTask, this takes the status from the body and sets no required fields. An empty
  // company_id is passed on as null without asking companyToRead.
  const columns = {
    ...readTask(fields),
    company_id: isEmptyField(fields.company_id) ? null : await companyToRead(call, fields.company_id),
    status: readText(fields.status),
  };
  return { task: await updateOwn('accountant_tasks', requireUser(call), id, columns, missingTask) };
}

function readTask(fields: Record<string, unknown>) {
  return {
    task_name: readText(fields.task_name),
    task_type: readText(fields.task_type),
    frequency: readText(fields.frequency),
    due_date: readDate(fields.due_date),
    checklist_items: JSON.stringify(readChecklist(fields.checklist_items)),
    notes: readText(fields.notes),
  };
}

function readChecklist(value: unknown): ChecklistItem[] {
  // Anything but an array counts as an empty list, so checklist_items is JSON text of an array in
  // every case, never null.
  const items = Array.isArray(value) ? value.map(fieldsOf) : [];
  // Only a real true ticks an item: { text: 'Call', completed: 'true' } is kept with completed
  // false. Other keys of an item are dropped, and a text that can't be read becomes ''.
  return items.map(({ text, completed }) => ({ text: readText(text) ?? '', completed: completed === true }));
}

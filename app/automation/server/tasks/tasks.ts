// Reminders of recurring work. Nothing here runs by itself: a task stays due until somebody completes or skips it.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { localDateStr, parseLocalDate, todayLocal } from '../../../frame/common/local-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Columns, holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import {
  calculateNextDueDate,
  type DueStatus,
  type DueTask,
  type DueTasks,
  dueStatusOf,
  findTaskKind,
  type ListedTask,
  type ScheduledTask,
  type TaskCompletion,
  type TaskHistory,
  type TaskRun,
} from '../../common/tasks.ts';

/** As the database has it; answers turn moments into text. */
type TaskRow = Omit<ScheduledTask, 'updated_at'> & { updated_at: Date };

export const missingTask = 'Task not found';

/** What stands first in the list. */
const urgency: Record<DueStatus, number> = { overdue: 0, due_today: 1, no_due_date: 2, upcoming: 3, future: 3 };
/** The dashboard looks so far ahead, and further where a task wants it. */
const daysAhead = 7;
/**
 * Caps the list only. The counts are taken before the cut.
 */
const tasksOnDashboard = 10;

export async function listTasks(companyId: number): Promise<ListedTask[]> {
  const { rows } = await database.query<ScheduledTask & { created_by_name: string | null }>(
    `SELECT task.*, username AS created_by_name
     FROM scheduled_tasks task LEFT JOIN users ON users.id = created_by
     WHERE task.company_id = $1 ORDER BY next_due_at, task.id`,
    [companyId],
  );
  // The sort is stable, so tasks of equal rank keep the query's order by date and id. Upcoming and
  // future tasks share rank 3 and therefore stay mixed by date, while tasks without a date come
  // before both.
  return rows.map(withDueStatus).sort((one, other) => urgency[one.due_status] - urgency[other.due_status]);
}

export async function readDueTasks(companyId: number): Promise<DueTasks> {
  const { rows } = await database.query<ScheduledTask>(
    'SELECT * FROM scheduled_tasks WHERE company_id = $1 AND is_active AND next_due_at IS NOT NULL ORDER BY next_due_at, id',
    [companyId],
  );
  const tasks = rows.map(withDueStatus);
  // This judges each task by the fixed seven days instead of its own notify_days_before. A task
  // that wants notice only 2 days ahead but is due in 5 belongs here, though its own due_status is
  // 'future'.
  const soon = tasks.filter(({ due_date }) => dueStatusOf(due_date, daysAhead, todayLocal()) !== 'future');
  const count = (status: DueStatus) => soon.filter((task) => task.due_status === status).length;
  const [overdue_count, due_today_count] = [count('overdue'), count('due_today')];
  // A task whose own notice reaches beyond seven days is listed through its 'upcoming' status
  // without being counted. The upcoming count is the remainder of the seven-day set: with 14 in
  // it, 3 overdue and 2 due today, it is 9, while the list stops at 10.
  return {
    tasks: tasks.filter((task) => soon.includes(task) || task.due_status === 'upcoming').slice(0, tasksOnDashboard),
    counts: { overdue_count, due_today_count, upcoming_count: soon.length - overdue_count - due_today_count },
  };
}

function withDueStatus<Task extends ScheduledTask>(task: Task): Task & DueTask {
  // The stored moment becomes a calendar day in local time, because statuses compare days. A task
  // without a date keeps null here.
  const due_date = task.next_due_at && localDateStr(new Date(task.next_due_at));
  return { ...task, due_date, due_status: dueStatusOf(due_date, task.notify_days_before, todayLocal()) };
}

export async function readTask(companyId: number, id: number): Promise<TaskHistory> {
  const { rows } = await database.query<TaskHistory['task']>(
    `SELECT task.*, username AS created_by_name
     FROM scheduled_tasks task LEFT JOIN users ON users.id = created_by
     WHERE task.id = $1 AND task.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missingTask);
  // This query doesn't check the company. It relies on the lookup above having refused a task of
  // another company.
  const { rows: history } = await database.query<TaskCompletion>(
    `SELECT completion.*, username AS completed_by_name
     FROM task_completions completion LEFT JOIN users ON users.id = completed_by
     WHERE task_id = $1 ORDER BY completed_at DESC, completion.id DESC LIMIT 20`,
    [id],
  );
  return { task: rows[0], history };
}

export function createTask({ companyId, userId }: Author, body: unknown): Promise<ScheduledTask> {
  const fields = readFields(body);
  // The fallback of 1 serves only the first due date. It is not put into the fields, so the insert
  // names no schedule_day when the body gave none.
  const { task_type, task_name, schedule_type, schedule_day = 1 } = fields;
  if (!task_type || !task_name || !schedule_type) throw badRequest('Task type, name, and schedule type are required');
  return saveOnce(companyId, body, (client) =>
    insertRow<ScheduledTask>(client, 'scheduled_tasks', companyId, {
      ...fields,
      description: readText(fieldsOf(body).description),
      next_due_at: nextDueAt(schedule_type, schedule_day),
      created_by: userId,
    }),
  );
}

/** A new schedule counts from today; any other change leaves the task due when it was. */
export function changeTask(companyId: number, id: number, body: unknown): Promise<ScheduledTask> {
  const fields = readFields(body);
  const { description, updated_at } = fieldsOf(body);
  return transaction(async (client) => {
    const task = await holdRecord<TaskRow>(client, 'scheduled_tasks', companyId, id, updated_at, missingTask);
    // What the body leaves out comes from the stored row, so a body with only a new schedule_day
    // is still combined with the stored schedule_type.
    const { schedule_type, schedule_day } = { ...task, ...fields };
    // Values are compared, not the presence of fields: a form that sends the stored day 15 again
    // leaves the due date alone, and one that sends 20 moves it.
    const isRescheduled = schedule_type !== task.schedule_type || schedule_day !== task.schedule_day;
    // The description bypasses readFields, which would drop a null, so emptying it reaches the
    // update. When isRescheduled is false, the spread adds nothing and next_due_at is not written.
    const changes: Columns = {
      ...fields,
      description: readText(description),
      updated_at: new Date(),
      ...(isRescheduled && { next_due_at: nextDueAt(schedule_type, schedule_day) }),
    };
    return (await updateRow<ScheduledTask>(client, 'scheduled_tasks', companyId, id, changes))!;
  });
}

export async function deleteTask(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM scheduled_tasks WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  // A task of another company gets the same answer as one that doesn't exist.
  if (rowCount === 0) throw notFound(missingTask);
}

export function completeTask(author: Author, id: number, body: unknown): Promise<ScheduledTask> {
  return moveOn(author, id, { completion_type: 'manual', notes: readText(fieldsOf(body).notes) });
}

export function skipTask(author: Author, id: number, body: unknown): Promise<ScheduledTask> {
  const notes = readText(fieldsOf(body).notes) ?? 'Skipped this occurrence';
  return moveOn(author, id, { completion_type: 'skipped', notes });
}

/**
 * Completing and skipping share this path. The history row and the new due date are written in one
 * transaction, so neither is stored without the other.
 */
function moveOn(
  { companyId, userId }: Author,
  id: number,
  completion: Pick<TaskCompletion, 'completion_type' | 'notes'>,
): Promise<ScheduledTask> {
  return transaction(async (client) => {
    const task = await holdRecord<TaskRow>(client, 'scheduled_tasks', companyId, id, undefined, missingTask);
    await insertRow(client, 'task_completions', companyId, { task_id: id, completed_by: userId, ...completion });
    const now = new Date();
    // The old next_due_at is not passed on, so a task that missed several occurrences is not
    // stepped through them one by one. A skip moves the date too but leaves last_completed_at as
    // it was.
    const changes: Columns = {
      next_due_at: nextDueAt(task.schedule_type, task.schedule_day),
      updated_at: now,
      ...(completion.completion_type === 'manual' && { last_completed_at: now }),
    };
    return (await updateRow<ScheduledTask>(client, 'scheduled_tasks', companyId, id, changes))!;
  });
}

/** Tells the page where the work is done. The task stays due. */
export async function runTask(companyId: number, id: number): Promise<TaskRun> {
  const { rows } = await database.query<ScheduledTask>(
    'SELECT * FROM scheduled_tasks WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  const [task] = rows;
  if (!task) throw notFound(missingTask);
  // A task type without a known kind is no error: the page gets null for both and still has the
  // message.
  const { navigate = null, action = null } = findTaskKind(task.task_type) ?? {};
  return { task, navigate, action, message: `Execute ${task.task_name}` };
}

const nextDueAt = (scheduleType: string, scheduleDay: number): Date =>
  parseLocalDate(calculateNextDueDate(scheduleType, scheduleDay))!;

/**
 * Text such as 'true' counts as nothing said and is ignored, not refused.
 */
const readFlag = (value: unknown) => (typeof value === 'boolean' ? value : null);

/**
 * Returns a reader for one column. With a limit of 31, '15' becomes 15, an empty value becomes
 * null, and -1, 1.5 or 32 is refused.
 */
const wholeNumber = (name: string, most: number) => (value: unknown) => {
  if (isEmptyField(value)) return null;
  // Number() would turn an array like [5] into 5, so objects are made to fail the check below.
  const number = typeof value === 'object' ? Number.NaN : Number(value);
  if (Number.isInteger(number) && number >= 0 && number <= most) return number;
  throw badRequest(`${name} must be a whole number from 0 to ${most}`);
};

const columns: BodyColumns = {
  task_type: [readText],
  task_name: [readText],
  schedule_type: [readText],
  schedule_day: [wholeNumber('schedule_day', 31)],
  notify_days_before: [wholeNumber('notify_days_before', 366)],
  auto_navigate: [readFlag],
  quick_action_enabled: [readFlag],
  is_active: [readFlag],
};

/** What the body says. An empty field says nothing, so that an edit keeps what is stored. */
function readFields(body: unknown): Partial<ScheduledTask> {
  // Only null is dropped. A 0 or a false is a real answer and must survive, or a task could never
  // be switched off.
  const given = Object.entries(readColumns(fieldsOf(body), columns));
  return Object.fromEntries(given.filter(([, value]) => value !== null));
}

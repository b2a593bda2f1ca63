// Signing tasks off, and whatever else people change at one.
import type { ReportSources } from '../../../cfo/server/report-sources.ts';
import { readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField, sanitizeString } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import {
  type CheckResult,
  type CloseState,
  type CloseTask,
  isFailing,
  isLockTask,
  shortestNote,
} from '../../common/month-end.ts';
import { actorLabel } from './close-actor.ts';
import { checkMonth, describeClose } from './close-state.ts';
import { boundsOf } from './months.ts';
import { holdPeriod, refuseClosed } from './periods.ts';
import { readMember } from './templates.ts';

/**
 * Changes one close task: its owner, due date, note and sign-off. The body is read and the month's
 * checks are run without a hold; then a transaction holds the period, refuses a closed one and
 * reads the task again, so that decisions rest on the current row. The rules for notes and
 * sign-offs only work out columns, which are merged and written by one statement. The answer
 * describes the whole close, using the checks that were already run.
 */
type TaskRow = Pick<CloseTask, 'id' | 'title' | 'auto_check_key' | 'done_at' | 'note' | 'overridden'> & {
  period_end: string;
};

async function loadTaskWithPeriod(client: Runner, companyId: number, taskId: number): Promise<TaskRow> {
  // The company is matched through the period, so a task of another company counts as not found.
  const { rows } = await client.query<TaskRow>(
    `SELECT task.id, title, auto_check_key, done_at, note, overridden, period_end
     FROM cfo_close_tasks task JOIN cfo_close_periods period ON period.id = close_period_id
     WHERE company_id = $1 AND task.id = $2`,
    [companyId, taskId],
  );
  if (!rows[0]) throw notFound('Task not found');
  return rows[0];
}

/** The checks run before anything is held: each of them may take a while, and colleagues tick other tasks meanwhile. */
export async function updateTask(
  author: Author,
  id: number,
  body: unknown,
  sources: ReportSources,
): Promise<CloseState> {
  const { companyId, actor } = author;
  const month = boundsOf((await loadTaskWithPeriod(database, companyId, id)).period_end);
  const fields = fieldsOf(body);
  // Read before the checks, so that a bad body is refused without waiting for them.
  const plain = await readTaskColumns(companyId, fields);
  const checked = await checkMonth(companyId, month, sources);
  const label = await actorLabel(author);
  await transaction(async (client) => {
    // The status is read under the hold, so a month that was closed while the checks ran is
    // refused here.
    refuseClosed((await holdPeriod(client, companyId, month.end))!.status);
    // The first read served only to find the month. Done, note and override may have changed
    // since, and the rules below need them as they are now.
    const task = await loadTaskWithPeriod(client, companyId, id);
    const check = (task.auto_check_key && checked.results[task.auto_check_key]) || null;
    const signing = fields.done === undefined ? null : signOff(task, check, fields, author, label);
    const changed: Record<string, unknown> = { ...plain, ...signing?.columns };
    // Undefined means that the note wasn't sent, null that it is to be cleared. Both rules in
    // keepNote need the stored row, so this can't happen while the body is read.
    if (plain.note !== undefined) changed.note = keepNote(task, plain.note as string | null, fields);
    // Ticking a task that is ticked already ends here, without an update or an audit entry; the
    // caller still gets the state.
    if (Object.keys(changed).length === 0) return;
    // json_populate_record starts from the present row and replaces just the columns named in the
    // JSON. So {"note":null} clears the note and leaves owner, date and sign-off as they were.
    await client.query(
      `UPDATE cfo_close_tasks task
       SET (owner_user_id, due_date, note, done_at, done_by, done_by_label, overridden, auto_check_status, auto_check_detail) = (
         SELECT owner_user_id, due_date, note, done_at, done_by, done_by_label, overridden, auto_check_status, auto_check_detail
         FROM json_populate_record(task, $2))
       WHERE id = $1`,
      [id, JSON.stringify(changed)],
    );
    if (signing) {
      const { action, summary, details } = signing;
      auditChange(client, companyId, actor, 'cfo_close_task', id, action, summary, { period: month.key, ...details });
    }
  });
  return describeClose(companyId, month, checked);
}

async function readTaskColumns(companyId: number, fields: Record<string, unknown>): Promise<Record<string, unknown>> {
  const columns: Record<string, unknown> = {};
  // Only checked here: signOff turns it into columns, since that depends on the stored task.
  if (fields.done !== undefined && typeof fields.done !== 'boolean') throw badRequest('done must be true or false');
  if (fields.note !== undefined) columns.note = readNote(fields.note);
  if (fields.owner_user_id !== undefined)
    columns.owner_user_id = await readMember(database, companyId, fields.owner_user_id);
  if (fields.due_date !== undefined) {
    // An empty value clears the date. A filled one that can't be read is refused below, or a
    // typing error would clear it too.
    columns.due_date = isEmptyField(fields.due_date) ? null : readDate(fields.due_date);
    if (columns.due_date === null && !isEmptyField(fields.due_date)) throw badRequest('The due date is no valid date.');
  }
  return columns;
}

const longestNote = 2000;

function readNote(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  if (typeof value !== 'string') throw badRequest('note must be text');
  // Text of which nothing remains after cleaning becomes null, so an empty string is never stored
  // as a note.
  return sanitizeString(value).slice(0, longestNote) || null;
}

/** What a colleague has written meanwhile stays, and so does the explanation of an override. */
function keepNote({ note: stored, overridden }: TaskRow, note: string | null, fields: Record<string, unknown>) {
  // note_before is the note that the sender started from. If the stored one differs, somebody has
  // written since. It goes through readNote so that cleaning and cutting alone make no difference.
  const isNews = fields.note_before !== undefined && stored !== null && stored !== readNote(fields.note_before);
  // With "Paid" stored, "Open" as note_before and "Done" sent, this keeps "Paid" and "Done" on two
  // lines. The stored text comes first, so the cut at the limit takes the end of the new one.
  const kept = isNews ? [stored, note].filter(Boolean).join('\n').slice(0, longestNote) : note;
  // Goes by the stored override. Removing the sign-off in the same request lifts the rule, because
  // the override ends with it.
  if (overridden && fields.done !== false && (kept ?? '').length < shortestNote)
    throw new Refusal(409, 'This task was signed off over a failing check, so it keeps an explanation.');
  return kept;
}

function signOff(
  task: TaskRow,
  check: CheckResult | null,
  { done, note }: Record<string, unknown>,
  { userId }: Author,
  label: string,
) {
  // Before either direction, so a lock task can be neither ticked nor unticked here.
  if (isLockTask(task)) throw new Refusal(409, 'This task completes when the month is locked.');
  if (!done) {
    if (!task.done_at) return null;
    // Clearing overridden also frees the note from its minimum length. The stored check result
    // stays.
    const columns = { done_at: null, done_by: null, done_by_label: null, overridden: false };
    return { columns, action: 'close_task_reopened', summary: `Sign-off removed: ${task.title}`, details: {} };
  }
  // Whoever ticked it first has signed it.
  if (task.done_at) return null;
  const overridden = isFailing(check);
  // Taken from this request alone: a note that the task already holds doesn't count as the
  // explanation.
  const reason = readNote(note);
  if (overridden && (reason ?? '').length < shortestNote)
    throw new Refusal(409, `The automatic check doesn't pass. Add a short explanation to sign it off.`, {
      needs_note: true,
    });
  // Keeps the check's result as it was at sign-off, next to who signed and when.
  const columns = {
    ...{ done_at: new Date(), done_by: userId, done_by_label: label, overridden },
    ...{ auto_check_status: check?.status ?? null, auto_check_detail: check?.summary ?? null },
  };
  if (!overridden)
    return { columns, action: 'close_task_signed_off', summary: `Signed off: ${task.title}`, details: {} };
  const details = { note: reason, check: { status: check.status, summary: check.summary } };
  const summary = `Signed off over a failing check: ${task.title}. ${reason}`;
  return { columns, action: 'close_task_overridden', summary, details };
}

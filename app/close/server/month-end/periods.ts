// The months that a company has begun to close, and their tasks.
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { ClosePeriod, CloseTask, MonthBounds, StoredStatus, TaskTemplate } from '../../common/month-end.ts';
import { monthLabel } from '../../common/month-end.ts';
import { addBusinessDays, periodBounds } from './months.ts';
import { ensureTemplates } from './templates.ts';

/**
 * Opens a company's month, fills it with tasks from the checklist and reads both back. A new month
 * gets its row and its tasks in one transaction, and the same copying step later adds whatever the
 * checklist has gained. Code that changes an existing month first holds its row, then refuses a
 * closed status, and only then writes. Plain reads take no hold, so a status read that way may be
 * out of date by the time something is written.
 */
const periodColumns = `period.id, period_start, period_end, status, closed_at, closed_by,
  COALESCE(closer.username, closed_by_label) AS closed_by_name, reopened_at, reopened_by,
  COALESCE(reopener.username, reopened_by_label) AS reopened_by_name, reopen_reason, lock_date_before, period.created_at`;

/**
 * Left joins keep a period that nobody has closed or reopened. Where no user is found, the names
 * above fall back to the stored labels.
 */
const periodSource = `cfo_close_periods period LEFT JOIN users closer ON closer.id = closed_by
  LEFT JOIN users reopener ON reopener.id = reopened_by`;

export async function findPeriod(client: Runner, companyId: number, end: string): Promise<ClosePeriod | null> {
  const { rows } = await client.query<ClosePeriod>(
    `SELECT ${periodColumns} FROM ${periodSource} WHERE company_id = $1 AND period_end = $2`,
    [companyId, end],
  );
  return rows[0] ?? null;
}

/** False when somebody else has opened the month already. */
export async function createPeriod(
  companyId: number,
  { start, end }: Pick<MonthBounds, 'start' | 'end'>,
): Promise<boolean> {
  // Comes first because the tasks are copied from the checklist: without it, the first month of a
  // new company would start empty.
  await ensureTemplates(companyId);
  return transaction(async (client) => {
    // A second request for the same month gets no row back instead of an error, and that is how
    // the caller learns that the month exists.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO cfo_close_periods (company_id, period_start, period_end) VALUES ($1, $2, $3)
       ON CONFLICT (company_id, period_end) DO NOTHING RETURNING id`,
      [companyId, start, end],
    );
    if (!rows[0]) return false;
    // In the same transaction as the period row, so a failure here leaves no month without its
    // tasks.
    await addTemplateTasks(client, companyId, rows[0].id, end);
    return true;
  });
}

/** What the checklist has and the month doesn't. Answers how many tasks that were. */
async function addTemplateTasks(
  client: Transaction,
  companyId: number,
  periodId: number,
  end: string,
): Promise<number> {
  // Skips templates that already have a task in this period, so running it again adds no
  // duplicates. Existing tasks are neither updated nor removed.
  const { rows: missing } = await client.query<Pick<TaskTemplate, 'id' | 'day_offset'>>(
    `SELECT id, day_offset FROM cfo_close_task_templates template
     WHERE company_id = $1 AND active
       AND NOT EXISTS (SELECT FROM cfo_close_tasks WHERE close_period_id = $2 AND template_id = template.id)`,
    [companyId, periodId],
  );
  // Stays in step with the ids: unnest pairs the two lists by position. Templates 4 and 9 with
  // offsets 1 and 5 become task 4 due one business day after the end and task 9 due five after.
  const due = missing.map(({ day_offset }) => addBusinessDays(end, day_offset));
  // Texts and owner are copied, so later edits of a template leave this month's tasks alone. With
  // nothing missing, both arrays are empty and no row is inserted.
  await client.query(
    `INSERT INTO cfo_close_tasks (close_period_id, template_id, title, description, category, owner_user_id, due_date,
       auto_check_key, sort_order)
     SELECT $1, template.id, title, description, category, default_owner_user_id, due_date, auto_check_key, sort_order
     FROM unnest($2::integer[], $3::date[]) AS task (id, due_date)
     JOIN cfo_close_task_templates template ON template.id = task.id
     ORDER BY sort_order, template.id`,
    [periodId, missing.map(({ id }) => id), due],
  );
  return missing.length;
}

export async function applyTemplatesToPeriod({ companyId, actor }: Author, key: string): Promise<number> {
  const { end } = periodBounds(key);
  await ensureTemplates(companyId);
  return transaction(async (client) => {
    // Held before the missing tasks are looked up, so a second call for this month waits here
    // rather than adding the same ones alongside.
    const period = await holdPeriod(client, companyId, end);
    if (!period) throw notFound('That month has not been opened yet.');
    refuseClosed(period.status);
    const added = await addTemplateTasks(client, companyId, period.id, end);
    if (added > 0) {
      const summary = `Checklist tasks added to ${monthLabel(key)}`;
      auditChange(client, companyId, actor, 'cfo_close_period', period.id, 'close_tasks_added', summary, { added });
    }
    return added;
  });
}

/** Whoever changes a month or its tasks holds it first, so that nothing changes while it is being locked. */
export async function holdPeriod(
  client: Transaction,
  companyId: number,
  end: string,
): Promise<Pick<ClosePeriod, 'id' | 'status'> | null> {
  // The lock lasts until the transaction ends. This mode shuts out other holders but still lets
  // foreign key checks against the row through.
  const { rows } = await client.query<Pick<ClosePeriod, 'id' | 'status'>>(
    'SELECT id, status FROM cfo_close_periods WHERE company_id = $1 AND period_end = $2 FOR NO KEY UPDATE',
    [companyId, end],
  );
  return rows[0] ?? null;
}

export function refuseClosed(status: StoredStatus): void {
  if (status === 'closed') throw new Refusal(409, 'This month is locked. Reopen it to change the checklist.');
}

export async function loadTasks(
  client: Runner,
  periodIds: readonly number[],
): Promise<(CloseTask & { close_period_id: number })[]> {
  // Reads several periods in one query. Rows are ordered by sort_order across all of them, so a
  // caller with more than one must separate them by close_period_id.
  const { rows } = await client.query<CloseTask & { close_period_id: number }>(
    `SELECT task.id, close_period_id, template_id, title, description, category, owner_user_id,
       owner.username AS owner_name, due_date, done_at, done_by, COALESCE(signer.username, done_by_label) AS done_by_name,
       note, auto_check_key, auto_check_status, auto_check_detail, overridden, sort_order
     FROM cfo_close_tasks task LEFT JOIN users owner ON owner.id = owner_user_id
     LEFT JOIN users signer ON signer.id = done_by
     WHERE close_period_id = ANY ($1) ORDER BY sort_order, task.id`,
    [periodIds],
  );
  return rows;
}

// The company's own checklist, from which each month starts.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import {
  type CheckKey,
  categories,
  checkLabels,
  type TaskTemplate,
  type TemplateList,
  type User,
} from '../../common/month-end.ts';
import { DEFAULT_TEMPLATE } from './default-checklist.ts';

/** Writes the usual list for a company that has none yet. One that was emptied since stays empty. */
export async function ensureTemplates(companyId: number): Promise<boolean> {
  // Once the list has been seeded, calls end with this one read and open no transaction.
  const { rowCount } = await database.query(
    'SELECT FROM cfo_close_settings WHERE company_id = $1 AND templates_seeded_at IS NOT NULL',
    [companyId],
  );
  // Zero rows means either no settings at all or settings without the mark. The answer is true
  // only if this very call did the seeding.
  return rowCount === 0 && transaction((client) => seedTemplates(client, companyId));
}

async function seedTemplates(client: Transaction, companyId: number): Promise<boolean> {
  // Makes sure that there is a row to lock, so that two first calls for a company meet at the same
  // one.
  await client.query('INSERT INTO cfo_close_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
  // The mark is tested again under the lock: another call may have seeded the list since the
  // unlocked look.
  const { rows } = await client.query<{ is_seeded: boolean }>(
    `SELECT templates_seeded_at IS NOT NULL AS is_seeded FROM cfo_close_settings WHERE company_id = $1 FOR NO KEY UPDATE`,
    [companyId],
  );
  if (rows[0]!.is_seeded) return false;
  // Numbers the tasks 10, 20, 30 and so on, which leaves room to place one between two others
  // without renumbering.
  const list = DEFAULT_TEMPLATE.map((task, index) => ({ ...task, sort_order: (index + 1) * 10 }));
  // A company that has templates but no mark keeps its own and gets none of these.
  await client.query(
    `INSERT INTO cfo_close_task_templates (company_id, title, description, category, day_offset, auto_check_key, sort_order)
     SELECT $1, title, description, category, day_offset, auto_check_key, sort_order
     FROM json_to_recordset($2) AS task (title text, description text, category text, day_offset integer,
       auto_check_key text, sort_order integer)
     WHERE NOT EXISTS (SELECT FROM cfo_close_task_templates WHERE company_id = $1)
     ORDER BY sort_order`,
    [companyId, JSON.stringify(list)],
  );
  // Set even when the insert added nothing. It shares the transaction with the insert, so a
  // failure leaves neither behind and the next call tries again.
  await client.query('UPDATE cfo_close_settings SET templates_seeded_at = now() WHERE company_id = $1', [companyId]);
  return true;
}

export async function listTemplates(companyId: number): Promise<TemplateList> {
  await ensureTemplates(companyId);
  // Inactive templates are listed too, with their flag, and those without a default owner stay
  // because of the left join.
  const { rows } = await database.query<TaskTemplate>(
    `SELECT template.id, title, description, default_owner_user_id, username AS default_owner_name, day_offset, category,
       auto_check_key, sort_order, active
     FROM cfo_close_task_templates template LEFT JOIN users ON users.id = default_owner_user_id
     WHERE company_id = $1 ORDER BY sort_order, template.id`,
    [companyId],
  );
  const checks = Object.entries(checkLabels) as [CheckKey, string][];
  return {
    templates: rows,
    categories,
    auto_checks: checks.map(([key, label]) => ({ key, label })),
    users: await companyUsers(database, companyId),
  };
}

export async function companyUsers(client: Runner, companyId: number): Promise<User[]> {
  const { rows } = await client.query<User>(
    `SELECT users.id, username FROM company_users member JOIN users ON users.id = member.user_id
     WHERE company_id = $1 ORDER BY lower(username), users.id`,
    [companyId],
  );
  return rows;
}

export async function createTemplate(
  { companyId, actor }: Author,
  body: unknown,
): Promise<TemplateList & { id: number }> {
  // Must come before the insert. Otherwise the new task would be the company's first template, and
  // seeding would then skip the usual list.
  await ensureTemplates(companyId);
  const { id } = await saveOnce(companyId, body, async (client) => {
    const given = await cleanTemplate(client, companyId, fieldsOf(body), true);
    // Puts the new task last: 10 on an empty list, 170 where the highest is 160.
    const { rows } = await client.query<{ next: number }>(
      'SELECT COALESCE(max(sort_order), 0) + 10 AS next FROM cfo_close_task_templates WHERE company_id = $1',
      [companyId],
    );
    // The body's columns come second, so a sort_order that was sent wins over the computed one.
    const columns = { sort_order: rows[0]!.next, ...given };
    const row = await insertRow<TaskTemplate>(client, 'cfo_close_task_templates', companyId, columns);
    auditChange(client, companyId, actor, 'close checklist task', row.id, 'create', `Task "${row.title}" added`);
    return { id: row.id };
  });
  return { id, ...(await listTemplates(companyId)) };
}

export async function updateTemplate({ companyId, actor }: Author, id: number, body: unknown): Promise<TemplateList> {
  await transaction(async (client) => {
    const columns = await cleanTemplate(client, companyId, fieldsOf(body), false);
    // Tested before updated_at is added, since after that the object would never be empty.
    if (Object.keys(columns).length === 0) throw badRequest('Nothing to update');
    const changed = { ...columns, updated_at: new Date() };
    const row = await updateRow<TaskTemplate>(client, 'cfo_close_task_templates', companyId, id, changed);
    if (!row) throw notFound('Template task not found');
    auditChange(client, companyId, actor, 'close checklist task', id, 'update', `Task "${row.title}" changed`);
  });
  return listTemplates(companyId);
}

/** The columns that a body names, cleaned. A new task has them all. */
async function cleanTemplate(client: Transaction, companyId: number, body: Record<string, unknown>, isNew: boolean) {
  const columns: Record<string, unknown> = {};
  // For a new task, title, category and day offset are worked out even if they weren't sent, which
  // is where their defaults apply. The other columns are set only when the body names them, also
  // for a new task.
  const isGiven = (name: string) => isNew || body[name] !== undefined;
  if (isGiven('title')) {
    // An update that sends an empty title is refused just like a new task without one; leaving the
    // title out of an update is fine.
    columns.title = readText(body.title)?.slice(0, 200);
    if (!columns.title) throw badRequest('A task needs a title.');
  }
  if (body.description !== undefined) columns.description = readText(body.description)?.slice(0, 2000) ?? null;
  if (isGiven('category')) columns.category = readText(body.category)?.slice(0, 60) ?? 'General';
  if (isGiven('day_offset')) columns.day_offset = readDayOffset(body.day_offset);
  if (body.default_owner_user_id !== undefined)
    columns.default_owner_user_id = await readMember(client, companyId, body.default_owner_user_id);
  if (body.auto_check_key !== undefined) {
    columns.auto_check_key = isEmptyField(body.auto_check_key) ? null : body.auto_check_key;
    // Only the object's own keys count, so an inherited name such as "toString" is refused as
    // well.
    if (columns.auto_check_key !== null && !Object.hasOwn(checkLabels, String(columns.auto_check_key)))
      throw badRequest('Unknown automatic check.');
  }
  // An unusable order is passed over, not refused: a missing one parses to NaN and leaves the
  // column out. The bound keeps the number within a 32-bit integer.
  const order = Number.parseInt(String(body.sort_order), 10);
  if (Number.isInteger(order) && Math.abs(order) < 1e9) columns.sort_order = order;
  if (body.active !== undefined) columns.active = Boolean(body.active);
  return columns;
}

function readDayOffset(value: unknown): number {
  // Empty means the default of 5, while a given 0 stays 0.
  if (isEmptyField(value)) return 5;
  const offset = Number.parseInt(String(value), 10);
  // NaN fails both comparisons, so text without a leading number reaches the refusal. "7.9" has
  // been parsed to 7 and passes.
  if (offset >= 0 && offset <= 60) return offset;
  throw badRequest('Due day must be between 0 and 60 business days after month end.');
}

/** Somebody who works in these books, or null for nobody. */
export async function readMember(client: Runner, companyId: number, value: unknown): Promise<number | null> {
  const id = readReference(value);
  if (id === null) return null;
  // Asks for membership in this company: being a known user elsewhere isn't enough to own a task
  // here.
  const { rowCount } = await client.query('SELECT FROM company_users WHERE company_id = $1 AND user_id = $2', [
    companyId,
    id,
  ]);
  if (rowCount === 0) throw badRequest('The owner must be a user of this company.');
  return id;
}

// Budgets: what a company plans to earn and to spend, by account and period.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addMonths } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, readSnapshot, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import {
  type Budget,
  type BudgetDetail,
  type BudgetLine,
  budgetStatuses,
  type ListedBudget,
  periodTypes,
} from '../../common/budgets/budgets.ts';

/**
 * Shared with the budgetary ledger, so an unknown budget and one of another company get the same
 * words everywhere.
 */
export const missingBudget = 'Budget not found';
const longestYears = 10;

/**
 * A row as the table gives it, with updated_at still a Date.
 */
export type BudgetRow = Omit<Budget, 'updated_at'> & { updated_at: Date };

/** For `budget`, a row of the table. */
const isPostedSql = 'EXISTS (SELECT FROM budgetary_journal_entries WHERE budget_id = budget.id) AS is_posted';

/**
 * The lines are counted and added up once for each budget in the lateral query. Its left join and
 * the COALESCE calls keep a budget without lines in the list, with zeros.
 */
export async function listBudgets(companyId: number): Promise<ListedBudget[]> {
  const { rows } = await database.query<ListedBudget>(
    `SELECT budget.*, creator.username AS created_by_name, COALESCE(line_count, 0)::integer AS line_count,
       COALESCE(total, 0) AS total_budgeted, ${isPostedSql}
     FROM budgets budget
     LEFT JOIN users creator ON creator.id = budget.created_by
     LEFT JOIN LATERAL (
       SELECT count(*) AS line_count, sum(amount) AS total FROM budget_lines WHERE budget_id = budget.id
     ) lines ON TRUE
     WHERE budget.company_id = $1 ORDER BY fiscal_year DESC, budget.created_at DESC, budget.id DESC`,
    [companyId],
  );
  return rows;
}

export function readBudget(companyId: number, id: number): Promise<BudgetDetail> {
  // Budget and lines come from one snapshot, so a save in between can't pair old lines with a new
  // header.
  return readSnapshot(async (client) => {
    const { rows: budgets } = await client.query<BudgetDetail['budget']>(
      `SELECT budget.*, ${isPostedSql} FROM budgets budget WHERE id = $1 AND company_id = $2`,
      [id, companyId],
    );
    // Thrown for another company's budget too, so the answer doesn't tell whether that id exists.
    if (!budgets[0]) throw notFound(missingBudget);
    const { rows: lines } = await client.query<BudgetLine>(
      `SELECT line.*, account_name, account_number, account_type
       FROM budget_lines line JOIN accounts account ON account.id = line.account_id
       WHERE budget_id = $1 ORDER BY account_number NULLS LAST, account_name, account.id, period_start, line.id`,
      [id],
    );
    return { budget: budgets[0], lines };
  });
}

/**
 * Takes the caller's client, so the check can be part of a transaction that is already open.
 */
export async function findOwnBudget(client: Runner, companyId: number, id: number): Promise<Budget> {
  const { rows } = await client.query<Budget>('SELECT * FROM budgets WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound(missingBudget);
  return rows[0];
}

/**
 * The named budget, else the one that suits these days best: one that covers all of them before one that doesn't, then an
 * approved one, the latest fiscal year, the newest.
 */
export async function findBudget(
  client: Runner,
  companyId: number,
  start: string,
  end: string,
  budgetId: number | null = null,
): Promise<Budget | null> {
  // A named budget comes first even if it lies outside the days, though it must belong to the
  // company. Without a name, or with one that isn't found, budgets that overlap the days compete:
  // for 1 May to 31 July, one for January to June overlaps but doesn't cover, and loses to one for
  // the whole year. With a null id the first sort key is null in every row and decides nothing.
  const { rows } = await client.query<Budget>(
    `SELECT * FROM budgets
     WHERE company_id = $1 AND (id = $4 OR (start_date <= $3 AND end_date >= $2))
     ORDER BY id = $4 DESC NULLS LAST, (start_date <= $2 AND end_date >= $3) DESC, (status = 'approved') DESC,
       fiscal_year DESC, id DESC
     LIMIT 1`,
    [companyId, start, end, budgetId],
  );
  return rows[0] ?? null;
}

export function createBudget({ companyId, userId, actor }: Author, body: unknown): Promise<BudgetRow> {
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  const fiscal_year = readId(fields.fiscal_year);
  if (!name || !fiscal_year) throw badRequest('Name and fiscal year are required');
  // Keeps the year at four digits, which the default dates below are built from.
  if (fiscal_year < 1900 || fiscal_year > 2999) throw badRequest('The fiscal year must be a year such as 2027');
  // Days that are left out fall on the calendar year: fiscal year 2025 runs from 2025-01-01 to
  // 2025-12-31.
  const start_date = readDay(fields.start_date, `${fiscal_year}-01-01`);
  const end_date = readDay(fields.end_date, `${fiscal_year}-12-31`);
  // Dates written as YYYY-MM-DD sort as text in the order of time, so they can be compared without
  // parsing.
  if (start_date > end_date) throw badRequest('The budget must not end before it starts');
  // The limit itself is already too late: a budget from 2025-01-01 may end on 2034-12-31, but not
  // on 2035-01-01.
  if (end_date >= addMonths(start_date, 12 * longestYears))
    throw badRequest(`A budget covers ${longestYears} years at most`);
  const period_type = readChoice('period_type', fields.period_type, periodTypes, 'monthly');
  return saveOnce(companyId, body, async (client) => {
    const notes = readText(fields.notes);
    const columns = { name, fiscal_year, start_date, end_date, period_type, notes, created_by: userId };
    const budget = await insertRow<BudgetRow>(client, 'budgets', companyId, columns);
    // Runs with the client of this save, as the insert does.
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'budget', budget.id, 'create', `Budget "${name}" created`);
    return budget;
  });
}

/** Year, days and kind of periods are settled once and for all: the amounts were entered for them. */
export function changeBudget({ companyId, actor }: Author, id: number, body: unknown): Promise<BudgetRow> {
  const fields = fieldsOf(body);
  // The id goes in with the fields, because the body alone doesn't say which budget it is for.
  return saveOnce(companyId, { ...fields, id }, async (client) => {
    // Takes along the updated_at that the caller sent. Deleting and posting pass undefined there.
    const budget = await holdRecord<BudgetRow>(client, 'budgets', companyId, id, fields.updated_at, missingBudget);
    // A field that is left out keeps its value; one that is sent empty doesn't. That clears the
    // notes, but a budget can't lose its name.
    const name = fields.name === undefined ? budget.name : readText(fields.name);
    if (!name) throw badRequest('Budget name is required');
    const status = readChoice('status', fields.status, budgetStatuses, budget.status);
    // A posted budget can still get another name or other notes; only leaving the approved status
    // is refused. The ledger is looked at just when the requested status isn't approved.
    if (status !== 'approved' && (await isPosted(client, id)))
      throw new Refusal(409, 'This budget stands in the budgetary ledger, so it stays approved.');
    const notes = fields.notes === undefined ? budget.notes : readText(fields.notes);
    // The new time stamp is set here with each change, so that an earlier copy of the budget can
    // be told apart.
    const columns = { name, status, notes, updated_at: new Date() };
    const changed = await updateRow<BudgetRow>(client, 'budgets', companyId, id, columns);
    // Which budget a forecast fills up from also goes by its status.
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'budget', id, 'update', `Budget "${name}" changed`);
    return changed!;
  });
}

export function deleteBudget({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    // The name is read before the row goes, because the audit entry still needs it.
    const { name } = await holdRecord<BudgetRow>(client, 'budgets', companyId, id, undefined, missingBudget);
    // Entries in the ledger outlive later edits of the budget, so their budget must not disappear
    // from under them.
    if (await isPosted(client, id))
      throw new Refusal(409, 'This budget stands in the budgetary ledger and cannot be deleted.');
    await client.query('DELETE FROM budgets WHERE id = $1', [id]);
    await invalidateReportCache(companyId, client);
    auditChange(client, companyId, actor, 'budget', id, 'delete', `Budget "${name}" deleted`);
  });
}

/**
 * Having a single entry is what makes a budget posted; there is no flag on the budget itself. The
 * query selects no columns, as the number of rows is enough.
 */
export async function isPosted(client: Runner, budgetId: number): Promise<boolean> {
  const { rowCount } = await client.query('SELECT FROM budgetary_journal_entries WHERE budget_id = $1 LIMIT 1', [
    budgetId,
  ]);
  return rowCount > 0;
}

/**
 * An empty field takes the usual day, while one that is filled but unreadable is refused and not
 * replaced in silence.
 */
function readDay(value: unknown, usual: string): string {
  if (isEmptyField(value)) return usual;
  const date = readDate(value);
  if (!date) throw badRequest('The dates of a budget must be written as YYYY-MM-DD');
  return date;
}

/**
 * The fallback is a fixed default for a new budget and the present value for a change. Matching is
 * exact, so "Approved" is refused where "approved" is meant, and the value returned comes from the
 * list, which gives it its type.
 */
function readChoice<Choice extends string>(
  name: string,
  value: unknown,
  choices: readonly Choice[],
  usual: Choice,
): Choice {
  if (isEmptyField(value)) return usual;
  const choice = choices.find((each) => each === value);
  if (!choice) throw badRequest(`${name} must be one of: ${choices.join(', ')}`);
  return choice;
}

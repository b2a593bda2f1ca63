// Closed fiscal years. Books stay correctable: a change of the income that a closing covers takes the closing back, since
// its entry would no longer carry all of it. The year can be closed again afterwards.
import { countOf } from '../../../frame/common/words.ts';
import { type Actor, auditChange, currentActor } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { Question } from '../../../frame/server/refusal.ts';
import { EXPENSE_TYPES_SQL, INCOME_TYPES_SQL } from '../../common/account-types.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { noteJournalChange } from '../journal/balances.ts';
import { removeEntries } from '../journal/entry-removal.ts';
import { lockRefusal, type PostingVerb } from './period-lock.ts';

/** What a change of the journal must know of the company before it is made. */
export interface PeriodState {
  lock_date: string | null;
  closings_made: number;
  /** A closing covers one of the days. */
  is_closed: boolean;
}

/** Whether the row `closing` covers a day, which is given as SQL. */
export const coversDaySql = (day: string): string =>
  `(closing.fiscal_year_end >= ${day} AND (closing.covers_from IS NULL OR closing.covers_from <= ${day}))`;

/** Prepares a change of the journal on these days: refuses locked ones. Answers whether a closing covers one of them. */
export async function openDays(
  client: Transaction,
  companyId: number,
  days: readonly string[],
  verb: PostingVerb,
): Promise<boolean> {
  const { rows } = await client.query<PeriodState>(
    `SELECT lock_date, closings_made, EXISTS (
       SELECT FROM fiscal_year_closings closing JOIN unnest($2::date[]) AS day ON ${coversDaySql('day')}
       WHERE closing.company_id = $1
     ) AS is_closed
     FROM companies WHERE id = $1`,
    [companyId, days],
  );
  const state = rows[0]!;
  if (days.some((day) => isLocked(day, state))) throw lockRefusal(verb, state.lock_date!);
  noteJournalChange(client, companyId, days, verb, state.closings_made);
  return state.is_closed;
}

export function isLocked(day: string, { lock_date }: Pick<PeriodState, 'lock_date'>): boolean {
  return lock_date !== null && day <= lock_date;
}

/** Prepares taking stored entries back: refuses locked days and reopens the closed years whose income they changed. */
export async function openEntries(
  client: Transaction,
  companyId: number,
  entries: readonly { id: number; transaction_date: string }[],
  verb: PostingVerb,
): Promise<ReopenedYear[]> {
  const days = new Set(entries.map((entry) => entry.transaction_date));
  if (!(await openDays(client, companyId, [...days], verb))) return [];
  const entryIds = entries.map((entry) => entry.id);
  return reopenYears(client, companyId, await readIncome(client, entryIds), entryIds);
}

/** What an entry adds to an income or expense account on its day. */
export interface IncomeChange {
  transaction_id: number;
  day: string;
  account_id: number;
  amount: string;
}

export async function readIncome(client: Runner, entryIds: readonly number[]): Promise<IncomeChange[]> {
  const { rows } = await client.query<IncomeChange>(
    `SELECT line.transaction_id, line.transaction_date AS day, account.id AS account_id, sum(debit - credit) AS amount
     FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
     WHERE line.transaction_id = ANY ($1)
       AND (account_type IN ${INCOME_TYPES_SQL} OR account_type IN ${EXPENSE_TYPES_SQL})
     GROUP BY line.transaction_id, line.transaction_date, account.id HAVING sum(debit - credit) <> 0
     ORDER BY line.transaction_id, account.id`,
    [entryIds],
  );
  return rows;
}

/**
 * Removes the closings that cover these changes, with their entries, and answers whose they were. Refuses when somebody
 * is there to be asked first.
 */
export async function reopenYears(
  client: Transaction,
  companyId: number,
  changes: readonly Pick<IncomeChange, 'day'>[],
  causeIds: readonly number[],
): Promise<ReopenedYear[]> {
  const { rows } = await client.query<{ id: number; fiscal_year_end: string; closing_transaction_id: number | null }>(
    `SELECT id, fiscal_year_end, closing_transaction_id FROM fiscal_year_closings closing
     WHERE company_id = $1 AND EXISTS (SELECT FROM unnest($2::date[]) AS day WHERE ${coversDaySql('day')})
     ORDER BY id FOR UPDATE`,
    [companyId, changes.map((change) => change.day)],
  );
  const years = [...new Set(rows.map((closing) => closing.fiscal_year_end))].sort().map(yearEndingOn);
  const actor = currentActor();
  const unasked = years.filter((year) => actor?.agreed && !actor.agreed.includes(year.fiscalYearEnd));
  if (unasked.length > 0)
    throw new Question(`This reopens closed fiscal years: ${unasked.map(({ year }) => year).join(', ')}`, {
      closedYears: unasked,
    });

  const entryIds = await readClosingEntries(client, companyId, rows);
  // Older books may hold a closing twice: both rows stand for the one entry and go with it.
  await client.query(
    'DELETE FROM fiscal_year_closings WHERE id = ANY ($1) OR (company_id = $2 AND closing_transaction_id = ANY ($3))',
    [rows.map((closing) => closing.id), companyId, entryIds],
  );
  await removeEntries(client, entryIds);
  if (causeIds.length > 0) await rememberYears(client, companyId, years);
  const cause = causeIds.length === 0 ? '' : ` by ${nameEntries(causeIds)}`;
  for (const { id, fiscal_year_end: end } of rows) {
    const summary = `Fiscal year ending ${end} reopened${cause}`;
    const details = cause ? { transaction_ids: causeIds } : {};
    auditChange(client, companyId, actor ?? nobody, 'fiscal_year', id, 'reopen', summary, details);
  }
  return years;
}

/** All that closings have posted. Those of older books don't own their entry. */
async function readClosingEntries(
  client: Runner,
  companyId: number,
  closings: readonly { id: number; closing_transaction_id: number | null }[],
): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM transactions
     WHERE company_id = $1 AND (id = ANY ($2) OR owner_type = 'year closing' AND owner_id = ANY ($3))`,
    [companyId, closings.map((each) => each.closing_transaction_id), closings.map((each) => each.id)],
  );
  return rows.map((entry) => entry.id);
}

async function rememberYears(client: Transaction, companyId: number, years: readonly ReopenedYear[]): Promise<void> {
  await client.query(
    `INSERT INTO reopened_fiscal_years (company_id, fiscal_year_end) SELECT $1, unnest($2::date[]) ON CONFLICT DO NOTHING`,
    [companyId, years.map((year) => year.fiscalYearEnd)],
  );
}

const nobody: Actor = { id: 0, ip: '' };

function nameEntries(ids: readonly number[]): string {
  return ids.length === 1 ? `transaction #${ids[0]}` : countOf(ids.length, 'transaction');
}

function yearEndingOn(fiscalYearEnd: string): ReopenedYear {
  return { year: Number(fiscalYearEnd.slice(0, 4)), fiscalYearEnd };
}

/** The closing that covers a date, or null. */
export async function isDateInClosedYear(
  runner: Runner,
  companyId: number,
  date: string,
): Promise<(ReopenedYear & { closingId: number }) | null> {
  const { rows } = await runner.query<{ id: number; fiscal_year_end: string }>(
    `SELECT id, fiscal_year_end FROM fiscal_year_closings closing
     WHERE company_id = $1 AND ${coversDaySql('$2::date')} ORDER BY fiscal_year_end LIMIT 1`,
    [companyId, date],
  );
  const closing = rows[0];
  if (!closing) return null;
  const { id, fiscal_year_end: end } = closing;
  return { ...yearEndingOn(end), closingId: id };
}

// Closed fiscal years. Books stay correctable: a change on a day that a closing covers takes the closing back, since
// its entry would no longer carry the whole income. The year can be closed again afterwards.

import type { Runner, Transaction } from '../../../frame/server/database.ts';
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

/** Prepares a change of the journal on these days: refuses locked ones and reopens the closed years that hold them. */
export async function openDays(
  client: Transaction,
  companyId: number,
  days: readonly string[],
  verb: PostingVerb,
): Promise<ReopenedYear[]> {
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
  return admitDays(client, companyId, days, verb, state);
}

/** The second half of `openDays`, for whoever has read the state and refused locked days already. */
export async function admitDays(
  client: Transaction,
  companyId: number,
  days: readonly string[],
  verb: PostingVerb,
  state: PeriodState,
): Promise<ReopenedYear[]> {
  noteJournalChange(client, companyId, days, verb, state.closings_made);
  return state.is_closed ? reopenYears(client, companyId, days) : [];
}

export function isLocked(day: string, { lock_date }: Pick<PeriodState, 'lock_date'>): boolean {
  return lock_date !== null && day <= lock_date;
}

/** Removes the closings that cover these days, with their entries, and answers whose they were. */
async function reopenYears(client: Transaction, companyId: number, days: readonly string[]): Promise<ReopenedYear[]> {
  const { rows } = await client.query<{ id: number; fiscal_year_end: string; closing_transaction_id: number | null }>(
    `SELECT id, fiscal_year_end, closing_transaction_id FROM fiscal_year_closings closing
     WHERE company_id = $1 AND EXISTS (SELECT FROM unnest($2::date[]) AS day WHERE ${coversDaySql('day')})
     ORDER BY id FOR UPDATE`,
    [companyId, days],
  );
  const entryIds = rows.map((closing) => closing.closing_transaction_id).filter((id) => id !== null);
  // Older books may hold a closing twice: both rows stand for the one entry and go with it.
  await client.query(
    'DELETE FROM fiscal_year_closings WHERE id = ANY ($1) OR (company_id = $2 AND closing_transaction_id = ANY ($3))',
    [rows.map((closing) => closing.id), companyId, entryIds],
  );
  await removeEntries(client, entryIds);
  const yearEnds = new Set(rows.map((closing) => closing.fiscal_year_end));
  return [...yearEnds].sort().map((end) => ({ year: Number(end.slice(0, 4)), fiscalYearEnd: end }));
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
  return { year: Number(end.slice(0, 4)), fiscalYearEnd: end, closingId: id };
}

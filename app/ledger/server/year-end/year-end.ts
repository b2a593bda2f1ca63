// Closing a fiscal year: an entry on its last day brings income and expenses to zero and carries their difference into retained
// earnings. Income that belongs to a purpose goes before, with entries of its own.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { EXPENSE_TYPES_SQL, INCOME_TYPES_SQL } from '../../common/account-types.ts';
import type { ReopenedYear, UnclosedYear } from '../../common/fiscal-years.ts';
import { type EquityAccount, findResultAccount } from '../../common/result-account.ts';
import { findOrCreateAccount, holdNewAccounts } from '../accounts/posting-accounts.ts';
import { holdAccounts, journalTransaction } from '../journal/balances.ts';
import { postEntry } from '../journal/journal.ts';
import type { EntryLine } from '../journal/journal-lines.ts';
import { coversDaySql, openDays, reopenYears } from './closings.ts';
import { assertYearEnd, assertYearEndOpen, completedFiscalYearEnds, resolveCloseYearPeriod } from './fiscal-years.ts';
import { localUserId } from './period-lock.ts';
import { carryReservedIncome } from './reserved-income.ts';

/** Net income and other measures of activity leave entries of this type out. */
export const closingType = 'Year-End Close';

/**
 * What a closing answers to its caller; the route passes these fields on in its response.
 */
export interface ClosedYear {
  closingId: number;
  /**
   * Null when no account had anything left to bring to zero.
   */
  closingTransactionId: number | null;
  /**
   * Includes the income that was carried into reserved accounts; below zero for a loss.
   */
  netIncome: number;
}

/**
 * Checks the date, takes the locks, finds out which days are still open and has writeClosing post
 * and record the result. All steps after the first two checks share one transaction, so a refusal
 * at any point leaves the books as they were.
 */
export async function closeFiscalYear(
  companyId: number,
  actor: Actor,
  yearEnd: string,
  notes: string | null = null,
): Promise<ClosedYear> {
  if (!isCalendarDate(yearEnd)) throw badRequest('A valid fiscal year end is required');
  // Dates written as YYYY-MM-DD sort as text in the order of the calendar. A year that ends today
  // may be closed.
  if (yearEnd > todayLocal()) throw badRequest(`The fiscal year ending ${yearEnd} is not over yet`);
  return journalTransaction(async (client) => {
    await assertYearEnd(client, companyId, yearEnd);
    await assertYearEndOpen(client, companyId, yearEnd, 'close');
    // A first closing may need an account for the result, while others who need new ones wait for the accounts.
    await holdNewAccounts(client, companyId);
    // From here on no posting of the company can commit, and no other closing begins: what is summed up stays true.
    await holdAccounts(client, companyId);
    await client.query('UPDATE companies SET closings_made = closings_made + 1 WHERE id = $1', [companyId]);
    // Read only once the locks are held. Two closings of the same year that start together would
    // otherwise both find it open.
    const { coversFrom, coveredBy } = await resolveCloseYearPeriod(client, companyId, yearEnd);
    // The same end is told apart from a later one: closing 2022-12-31 when 2023-12-31 already
    // covers it names the year that has to be reopened first.
    if (coveredBy === yearEnd) throw badRequest(`The fiscal year ending ${yearEnd} is already closed`);
    if (coveredBy) throw badRequest(`The closing of the year ending ${coveredBy} already covers ${yearEnd}`);
    // The year is no longer one that was opened again. For a first closing there is no such row
    // and nothing happens.
    await client.query('DELETE FROM reopened_fiscal_years WHERE company_id = $1 AND fiscal_year_end = $2', [
      companyId,
      yearEnd,
    ]);
    const closed = await writeClosing(client, companyId, actor, { yearEnd, coversFrom, notes });
    const summary = `Fiscal year ending ${yearEnd} closed`;
    auditChange(client, companyId, actor, 'fiscal_year', closed.closingId, 'close', summary);
    return closed;
  });
}

/**
 * coversFrom is the first open day, or null when the closing takes everything up to its year end.
 */
interface Closing {
  yearEnd: string;
  coversFrom: string | null;
  notes: string | null;
}

async function writeClosing(
  client: Transaction,
  companyId: number,
  actor: Actor,
  { yearEnd, coversFrom, notes }: Closing,
): Promise<ClosedYear> {
  // The entries name the closing as their owner and the closing names its entry, so the id is
  // drawn before either is written. A closing that fails leaves a gap in the numbers.
  const { rows } = await client.query<{ id: number }>("SELECT nextval('fiscal_year_closings_id_seq') AS id");
  const closingId = rows[0]!.id;
  const header = {
    transaction_date: yearEnd,
    description: `Closing of the fiscal year ending ${yearEnd}`,
    reference_number: yearEnd,
    transaction_type: closingType,
    owner: { type: 'year closing', id: closingId },
  };
  const closing = { companyId, userId: localUserId(actor.id), coversFrom, yearEnd, header };
  // Has to come before sumResults, which then sees only what the carriers left. If 30 of 100 is
  // reserved, 3000 cents come back here and 7000 are summed below, 10000 together. The other way
  // round, the 30 would count twice.
  const reservedCents = await carryReservedIncome(client, closing);
  const results = await sumResults(client, companyId, coversFrom, yearEnd);
  const restCents = results.reduce((sum, result) => sum + result.cents, 0);
  const netCents = reservedCents + restCents;
  // Income is above 0 and becomes a debit, an expense below 0 a credit, which brings each account
  // to zero.
  const lines = results.map(({ account_id, cents }) => lineOf(account_id, cents));
  // The opposite sign balances the entry: income of 100 and expenses of 30 leave 70 to credit to
  // the result account, and a loss is debited. When both are equal the lines balance already, and
  // no result account is looked up or created.
  if (restCents !== 0) lines.push(lineOf(await resultAccount(client, companyId), -restCents));
  const posting = { companyId, userId: actor.id, header, lines, takesInactiveAccounts: true };
  // A year with nothing to carry gets no entry, but the record below is written all the same and
  // marks it as closed.
  const entryId = lines.length > 0 ? (await postEntry(client, posting)).id : null;
  await client.query(
    `INSERT INTO fiscal_year_closings
       (id, company_id, fiscal_year_end, covers_from, net_income, closing_transaction_id, closed_by, notes)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8)`,
    [closingId, companyId, yearEnd, coversFrom, centsToDecimal(netCents), entryId, localUserId(actor.id), notes],
  );
  return { closingId, closingTransactionId: entryId, netIncome: centsToNumber(netCents) };
}

/** What each income and expense account added to the income of these days: income above 0, expenses below. */
async function sumResults(
  client: Transaction,
  companyId: number,
  firstDay: string | null,
  lastDay: string,
): Promise<{ account_id: number; cents: number }[]> {
  // Both ends of the period are included, and a null first day means no lower bound. Accounts that
  // come to zero are left out, so no line of the entry has an amount of 0.
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account.id AS account_id, sum(line.credit - line.debit) AS amount
     FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
     WHERE account.company_id = $1 AND (account_type IN ${INCOME_TYPES_SQL} OR account_type IN ${EXPENSE_TYPES_SQL})
       AND line.transaction_date >= COALESCE($2::date, '-infinity') AND line.transaction_date <= $3
     GROUP BY account.id HAVING sum(line.credit - line.debit) <> 0
     ORDER BY account.id`,
    [companyId, firstDay, lastDay],
  );
  return rows.map(({ account_id, amount }) => ({ account_id, cents: toCents(amount)! }));
}

/** Debits above 0, credits below. */
function lineOf(accountId: number, cents: number): EntryLine {
  // Zero never gets here: sumResults leaves it out and writeClosing tests the rest. An amount of
  // -2000 becomes a credit of 20.
  const side = cents > 0 ? 'debit' : 'credit';
  return { account_id: accountId, [side]: centsToDecimal(Math.abs(cents)) };
}

/** Where the result goes that belongs to no purpose, and whatever is released from one. */
export async function resultAccount(client: Transaction, companyId: number): Promise<number> {
  const { rows } = await client.query<EquityAccount>(
    `SELECT id, account_name AS "accountName", account_type AS "accountType", account_subtype AS subtype,
       system_account_type AS "systemType"
     FROM accounts WHERE company_id = $1 AND account_type = 'Equity'`,
    [companyId],
  );
  const needed = { name: 'Retained Earnings', type: 'Equity', subtype: 'retained_earnings' } as const;
  // Creates an account only when none of the company's equity accounts fits. closeFiscalYear has
  // called holdNewAccounts for this case before it locks the accounts.
  return findResultAccount(rows)?.id ?? findOrCreateAccount(client, companyId, needed);
}

/** Takes a closing back: its entry and its record go, and income and expenses have their balances again. */
export function reopenClosedYear(companyId: number, yearEnd: string): Promise<ReopenedYear> {
  return journalTransaction(async (client) => {
    await assertYearEndOpen(client, companyId, yearEnd, 'reopen');
    await openDays(client, companyId, [yearEnd], 'delete');
    const [reopened] = await reopenYears(client, companyId, [{ day: yearEnd }], []);
    // A day inside a longer closing is not enough: asking for 2022-12-31 when the closing of
    // 2023-12-31 covers it ends here. Throwing within the transaction undoes what was reopened.
    if (reopened?.fiscalYearEnd !== yearEnd) throw notFound('Fiscal year closing not found');
    return reopened;
  });
}

/** The years that are over and still open, oldest first; a year without income and expenses has nothing to close. */
export async function previewUnclosedYears(companyId: number): Promise<UnclosedYear[]> {
  // An aggregate without groups gives one row even when there are no transactions; its day is then
  // null.
  const { rows: first } = await database.query<{ day: string | null }>(
    'SELECT min(transaction_date) AS day FROM transactions WHERE company_id = $1',
    [companyId],
  );
  const firstDay = first[0]!.day;
  if (!firstDay) return [];
  // First entries in 2022, seen from 2025, give 3. Entries that all lie in a coming year would
  // give a negative number, hence the 0.
  const yearsBack = Math.max(Number(todayLocal().slice(0, 4)) - Number(firstDay.slice(0, 4)), 0);
  const years = await completedFiscalYearEnds(database, companyId, yearsBack);
  // Gathers every known year end; UNION drops duplicates. Each year starts on the day after the
  // end before it, the first one on the day of the first entry, as greatest skips the null that
  // lag gives there. An end before the first entry makes a span with no days and drops out. Years
  // whose last day a closing covers are left out. Income is summed by account first, so that
  // accounts can be counted, and then by year.
  const { rows } = await database.query<Omit<UnclosedYear, 'year' | 'netIncome'> & { income: string }>(
    `WITH year_end (day) AS (
       SELECT unnest($2::date[])
       -- Closings keep the ends that the company's years had then, also beside a year that was opened again.
       UNION SELECT fiscal_year_end FROM fiscal_year_closings WHERE company_id = $1
       UNION SELECT covers_from - 1 FROM fiscal_year_closings WHERE company_id = $1 AND covers_from IS NOT NULL
       UNION SELECT fiscal_year_end FROM reopened_fiscal_years WHERE company_id = $1
     ), year AS (
       SELECT greatest($3::date, lag(day) OVER (ORDER BY day) + 1) AS first_day, day AS last_day FROM year_end
     ), result AS (
       SELECT year.*, account_type IN ${INCOME_TYPES_SQL} AS is_income, sum(line.credit - line.debit) AS income
       FROM year JOIN accounts account ON account.company_id = $1
         AND (account_type IN ${INCOME_TYPES_SQL} OR account_type IN ${EXPENSE_TYPES_SQL})
       JOIN transaction_entries line ON line.account_id = account.id
         AND line.transaction_date BETWEEN year.first_day AND year.last_day
       WHERE NOT EXISTS (
         SELECT FROM fiscal_year_closings closing WHERE company_id = $1 AND ${coversDaySql('year.last_day')}
       )
       GROUP BY first_day, last_day, account.id HAVING sum(line.credit - line.debit) <> 0
     )
     SELECT last_day AS "fiscalYearEnd", first_day AS "startDate", sum(income) AS income,
       count(*) FILTER (WHERE is_income) AS "incomeAccounts", count(*) FILTER (WHERE NOT is_income) AS "expenseAccounts"
     FROM result GROUP BY first_day, last_day ORDER BY last_day`,
    [companyId, years.map((year) => year.end), firstDay],
  );
  // A year is named after the calendar year of its last day: the one from 2023-03-01 to 2024-02-29
  // is 2024.
  return rows.map(({ income, ...unclosed }) => ({
    year: Number(unclosed.fiscalYearEnd.slice(0, 4)),
    ...unclosed,
    netIncome: Number(income),
  }));
}

/**
 * The query selects all columns of the closing, and the index signature lets those through that
 * are not named here.
 */
export interface RecordedClosing {
  id: number;
  fiscal_year_end: string;
  net_income: string;
  /**
   * Null when the closing has no user recorded or none is found; the left join keeps such closings
   * in the list.
   */
  closed_by_name: string | null;
  [column: string]: unknown;
}

export async function listClosings(companyId: number): Promise<RecordedClosing[]> {
  // The order matters to callers: the route that reopens by calendar year takes the first match,
  // which is the latest end.
  const { rows } = await database.query<RecordedClosing>(
    `SELECT closing.*, person.username AS closed_by_name
     FROM fiscal_year_closings closing LEFT JOIN users person ON person.id = closing.closed_by
     WHERE company_id = $1 ORDER BY fiscal_year_end DESC, id DESC`,
    [companyId],
  );
  return rows;
}

// An accountant's own hours for clients. What a company bills its customers is tracked elsewhere.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, decimalColumn, readId } from '../../../frame/server/routes.ts';
import type { AccountantTimeEntry, TimeSheet } from '../../common/workspace.ts';
import { requireUser } from './clients.ts';
import { insertOwn, updateOwn } from './own-rows.ts';

export const missingTimeEntry = 'Time entry not found';

export async function listTimeEntries(call: CompanyCall): Promise<TimeSheet> {
  const userId = requireUser(call);
  const { company_id, start_date, end_date, is_billed } = call.query;
  // Null switches a filter off. A company_id that can't be read becomes 0 so that it doesn't open
  // the list to all clients, and any is_billed text other than 'true' asks for unbilled entries.
  const { rows: timeEntries } = await query<AccountantTimeEntry>(
    `SELECT entry.*, company.name AS company_name
     FROM accountant_time_entries entry JOIN companies company ON company.id = entry.company_id
     WHERE entry.user_id = $1 AND ($2::integer IS NULL OR entry.company_id = $2)
       AND ($3::date IS NULL OR entry_date >= $3) AND ($4::date IS NULL OR entry_date <= $4)
       AND ($5::boolean IS NULL OR is_billed = $5)
     ORDER BY entry_date DESC NULLS LAST, entry.id DESC`,
    [
      userId,
      isEmptyField(company_id) ? null : (readId(company_id) ?? 0),
      readDate(start_date),
      readDate(end_date),
      isEmptyField(is_billed) ? null : is_billed === 'true',
    ],
  );
  // The summary covers all of the user's entries, whatever filters the list has. With today the
  // 15th, hoursThisWeek counts from the 8th on, that day included. The unbilled amount is rounded
  // once, after summing: two entries of 1.25 hours at 33.33 make 83.325 and so 83.33, not twice
  // 41.66. Entries without a rate add nothing to it. avgRate weighs entries equally, not by hours,
  // and is null if none has a rate. The casts to float8 make the driver return numbers instead of
  // text.
  const { rows: sums } = await query<TimeSheet['summary']>(
    `SELECT COALESCE(sum(hours) FILTER (WHERE entry_date >= $2), 0)::float8 AS "hoursThisWeek",
       COALESCE(sum(hours) FILTER (WHERE NOT is_billed), 0)::float8 AS "unbilledHours",
       COALESCE(round(sum(hours * hourly_rate) FILTER (WHERE NOT is_billed), 2), 0)::float8 AS "unbilledAmount",
       round(avg(hourly_rate), 2)::float8 AS "avgRate"
     FROM accountant_time_entries WHERE user_id = $1`,
    [userId, addDays(todayLocal(), -7)],
  );
  // Aggregates without GROUP BY give exactly one row, even for a user with no entries, so the
  // assertion holds.
  return { timeEntries, summary: sums[0]! };
}

export async function createTimeEntry(call: CompanyCall): Promise<{ timeEntry: AccountantTimeEntry }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  // A client is optional here; one that is named goes through companyToRead before anything is
  // saved.
  const company_id = isEmptyField(fields.company_id) ? null : await companyToRead(call, fields.company_id);
  const columns = { ...readTimeEntry(fields), company_id };
  return saveOnce(call.companyId, fields, async (client) => ({
    timeEntry: await insertOwn<AccountantTimeEntry>(client, 'accountant_time_entries', userId, columns),
  }));
}

export async function changeTimeEntry(call: CompanyCall, id: number): Promise<{ timeEntry: AccountantTimeEntry }> {
  const fields = fieldsOf(call.body);
  // Only a real boolean is taken; the text 'true' becomes null, unlike in the query of the list.
  const is_billed = typeof fields.is_billed === 'boolean' ? fields.is_billed : null;
  // The company isn't among the columns, so a company_id in the body of a change has no effect. In
  // turn, createTimeEntry ignores is_billed.
  const columns = { ...readTimeEntry(fields), is_billed };
  return {
    timeEntry: await updateOwn('accountant_time_entries', requireUser(call), id, columns, missingTimeEntry),
  };
}

/**
 * This reader, the next one and readTimeEntry are constants and not hoisted functions. The
 * handlers above can use them because they run only after the module has loaded.
 */
const readHours = decimalColumn('The hours', { digits: 8, decimals: 2 });
const readRate = decimalColumn('The rate', { digits: 15, decimals: 2 });

const readTimeEntry = (fields: Record<string, unknown>) => ({
  entry_date: readDate(fields.entry_date),
  hours: readHours(fields.hours),
  description: readText(fields.description),
  hourly_rate: readRate(fields.hourly_rate),
});

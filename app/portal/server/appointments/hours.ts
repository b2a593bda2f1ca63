// When a company works, and when it doesn't although it usually would.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Columns, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { type BlockedTime, type BusinessDay, minutesOf, timeOf } from '../../common/appointments.ts';

/**
 * The position is the number stored as day_of_week, with Sunday as 0, just as getUTCDay counts.
 * saveHours also takes from here which numbers a week must have.
 */
const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/**
 * Empty for a company that has stored nothing; only readHours fills in a default. It takes the
 * client so that saveHours can read back its own rows before they are committed.
 */
export async function listHours(client: Runner, companyId: number): Promise<BusinessDay[]> {
  const { rows } = await client.query<BusinessDay>(
    'SELECT * FROM dovari_business_hours WHERE company_id = $1 ORDER BY day_of_week',
    [companyId],
  );
  return rows;
}

/** A company that has never said anything works from Monday to Friday. */
export async function readHours(companyId: number): Promise<BusinessDay[]> {
  const stored = await listHours(database, companyId);
  if (stored.length > 0) return stored;
  // Days 1 to 5 are open from 09:00 to 17:00; 0 and 6 get the same times but are closed. Two first
  // readers may arrive together: the conflict clause lets the later one pass, and both then read
  // what is stored.
  await database.query(
    `INSERT INTO dovari_business_hours (company_id, day_of_week, is_open, open_time, close_time)
     SELECT $1, day, day BETWEEN 1 AND 5, '09:00', '17:00' FROM generate_series(0, 6) AS day
     ON CONFLICT (company_id, day_of_week) DO NOTHING`,
    [companyId],
  );
  return listHours(database, companyId);
}

export async function saveHours({ companyId, actor }: Author, body: unknown): Promise<BusinessDay[]> {
  const { hours } = fieldsOf(body);
  const days = Array.isArray(hours) ? hours.map(fieldsOf) : [];
  // Seven entries that cover the numbers 0 to 6 can't contain a duplicate. Two Mondays in a list
  // of seven leave another day out and are refused. The set compares strictly, so a day sent as
  // the text "1" isn't found either.
  const numbers = new Set(days.map((day) => day.day_of_week));
  if (days.length !== 7 || weekdays.some((_, number) => !numbers.has(number)))
    throw badRequest('Must provide exactly 7 days of business hours');
  // All days are read before the transaction begins, so one bad day refuses the whole week with
  // nothing written.
  const week = days.map(readDay);
  return transaction(async (client) => {
    // Seven arrays of equal length are unnested side by side: the same position in each makes up
    // one row. Their order must match the column list above. Existing days are overwritten,
    // including a break that is now null.
    await client.query(
      `INSERT INTO dovari_business_hours
         (company_id, day_of_week, is_open, open_time, close_time, break_start, break_end)
       SELECT $1, * FROM unnest($2::integer[], $3::boolean[], $4::text[], $5::text[], $6::text[], $7::text[])
       ON CONFLICT (company_id, day_of_week) DO UPDATE SET
         is_open = excluded.is_open, open_time = excluded.open_time, close_time = excluded.close_time,
         break_start = excluded.break_start, break_end = excluded.break_end, updated_at = now()`,
      [
        companyId,
        week.map((day) => day.day_of_week),
        week.map((day) => day.is_open),
        week.map((day) => day.open_time),
        week.map((day) => day.close_time),
        week.map((day) => day.break_start),
        week.map((day) => day.break_end),
      ],
    );
    auditChange(client, companyId, actor, 'business_hours', companyId, 'update', 'Business hours changed');
    return listHours(client, companyId);
  });
}

/**
 * Going through minutes and back gives times one notation, which the comparisons below need
 * because they compare texts: "09:00" sorts before "17:00", while "9:00" would sort after it. What
 * minutesOf can't read becomes null.
 */
const readTime = (value: unknown): string | null => {
  const minutes = minutesOf(readText(value));
  return minutes === null ? null : timeOf(minutes);
};

function readDay(day: Record<string, unknown>): BusinessDay {
  // A missing or unreadable time falls back to the default instead of being refused, on closed
  // days as well.
  const open_time = readTime(day.open_time) ?? '09:00';
  const close_time = readTime(day.close_time) ?? '17:00';
  const [break_start, break_end] = [readTime(day.break_start), readTime(day.break_end)];
  const day_of_week = Number(day.day_of_week);
  const is_open = day.is_open === true;
  // Only open days are checked. A closed day keeps its times as they are, even if they are in the
  // wrong order.
  if (is_open && open_time >= close_time)
    throw badRequest(`${weekdays[day_of_week]}: the closing time must be after the opening time`);
  // A break needs both ends. With a start of 12:00 and no end, both are stored as null.
  const hasBreak = break_start !== null && break_end !== null;
  if (is_open && hasBreak && break_start >= break_end)
    throw badRequest(`${weekdays[day_of_week]}: the break must end after its start`);
  return {
    ...{ day_of_week, is_open, open_time, close_time },
    ...(hasBreak ? { break_start, break_end } : { break_start: null, break_end: null }),
  };
}

export async function listBlockedTimes(
  client: Runner,
  companyId: number,
  from: unknown,
  to: unknown,
): Promise<BlockedTime[]> {
  // A bound that is null leaves its side open, so one query serves both a range and the whole
  // list. Within a day, blocks without a start time come first.
  const { rows } = await client.query<BlockedTime>(
    `SELECT * FROM dovari_blocked_times
     WHERE company_id = $1 AND ($2::date IS NULL OR blocked_date >= $2) AND ($3::date IS NULL OR blocked_date <= $3)
     ORDER BY blocked_date, start_time NULLS FIRST, id`,
    [companyId, readDate(from), readDate(to)],
  );
  return rows;
}

function readBlock(body: unknown): Columns {
  const fields = fieldsOf(body);
  const [title, blocked_date] = [readText(fields.title), readDate(fields.blocked_date)];
  if (!title || !blocked_date) throw badRequest('Title and date are required');
  // Either time may be missing, and the order is checked only when both are there.
  const [start_time, end_time] = [readTime(fields.start_time), readTime(fields.end_time)];
  if (start_time && end_time && start_time >= end_time) throw badRequest('The end must be after the start');
  const recurrence = readText(fields.recurrence) ?? 'none';
  // Creating and changing share these columns, so a change replaces the whole block: notes left
  // out of the body become null, and a missing recurrence becomes "none".
  return { title, blocked_date, start_time, end_time, recurrence, notes: readText(fields.notes) };
}

export function blockTime({ companyId, userId }: Author, body: unknown): Promise<BlockedTime> {
  // Only creation sets created_by; a later change doesn't touch who made the block.
  const columns = { ...readBlock(body), created_by: userId };
  return saveOnce(companyId, body, (client) =>
    insertRow<BlockedTime>(client, 'dovari_blocked_times', companyId, columns),
  );
}

export async function changeBlock({ companyId }: Author, id: number, body: unknown): Promise<BlockedTime> {
  const block = await updateRow<BlockedTime>(database, 'dovari_blocked_times', companyId, id, readBlock(body));
  if (!block) throw notFound('Blocked time not found');
  return block;
}

export async function deleteBlock({ companyId }: Author, id: number): Promise<void> {
  // The company is part of the condition, so the id of another company's block deletes nothing and
  // is answered as not found.
  const { rowCount } = await database.query('DELETE FROM dovari_blocked_times WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Blocked time not found');
}

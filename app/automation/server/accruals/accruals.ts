// Amounts that are spread evenly over periods: insurance that was paid ahead, revenue that is earned later. A period is
// posted as an ordinary entry, by itself or when a user asks for it.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import {
  type AccrualPosting,
  type AccrualPreview,
  type AccrualSchedule,
  accrualTypes,
  type DueAccrual,
  isAccrualType,
  type ListedAccrual,
} from '../../common/accruals.ts';
import { dayOfPeriod, frequencies, isFrequency } from '../../common/periods.ts';

/**
 * Answers an unknown id and a schedule of another company alike, since the statements below look
 * for id and company together.
 */
export const missingSchedule = 'Schedule not found';

/**
 * Upper limit for the number of periods; with monthly ones it is a hundred years.
 */
const longestSchedule = 1200;

/** Of `entry` and `posting`: whether the posting still counts. */
export const isLiveSql = `NOT entry.is_voided AND NOT EXISTS (
    SELECT FROM transactions reversal WHERE reversal.id = posting.reversal_id AND NOT reversal.is_voided
  )`;

/** Of a schedule; the day comes from this system's own clock or a checked date. */
export const isDueSql = (day: string) =>
  `is_active AND periods_posted < periods_total AND next_accrual_date <= '${day}'`;

/**
 * Whoever voids or deletes the entry that has taken a period back lets its posting count again: then it isn't due once more.
 * Comes before everything that asks what is due.
 */
export async function passCountedPeriods(companyId: number): Promise<void> {
  // Finds live postings beyond the counter and takes the highest period of each schedule. With
  // periods_posted at 1 and the second posting live again, period is 2.
  const { rows } = await database.query<AccrualSchedule & { period: number }>(
    `SELECT schedule.*, max(period) AS period
     FROM accrual_schedules schedule
       JOIN accrual_postings posting ON accrual_schedule_id = schedule.id AND period > periods_posted
       JOIN transactions entry ON entry.id = transaction_id
     WHERE schedule.company_id = $1 AND ${isLiveSql} GROUP BY schedule.id`,
    [companyId],
  );
  if (rows.length === 0) return;
  // dayOfPeriod counts from 0, so the number of posted periods is also the index of the next one:
  // 2 posted from 2026-01-31 on gives 2026-03-31.
  const counted = rows.map(({ id, periods_posted: former, period, start_date, frequency }) => {
    return { id, former, period, next_date: dayOfPeriod(start_date, frequency, period) };
  });
  // One statement moves the schedules found above. The comparison with former skips a schedule
  // whose counter has changed since it was read, so a posting made in between isn't overwritten.
  await database.query(
    `UPDATE accrual_schedules schedule SET periods_posted = period, next_accrual_date = next_date, updated_at = now()
     FROM json_to_recordset($1) AS counted (id integer, former integer, period integer, next_date date)
     WHERE schedule.id = counted.id AND periods_posted = former`,
    [JSON.stringify(counted)],
  );
}

/**
 * A schedule with the id of the latest entry that still counts, or null when there is none.
 */
type StoredAccrual = AccrualSchedule & Pick<ListedAccrual, 'last_transaction_id'>;

/**
 * Lists the company's schedules, or a single one when an id is given. The counters are brought up
 * to date first, because the rows show them and are sorted by the next date.
 */
export async function listSchedules(companyId: number, id: number | null = null): Promise<ListedAccrual[]> {
  await passCountedPeriods(companyId);
  // The lateral subquery is an aggregate without GROUP BY, so it gives one row even for a schedule
  // without postings, and the cross join keeps that schedule. Its sum is null then, and COALESCE
  // makes the remainder the full total. Voided and reversed postings don't count: of 1000 with
  // three postings of 333.33, one of them reversed, 333.34 remain.
  const { rows } = await database.query<ListedAccrual>(
    `SELECT schedule.*, source.account_name AS source_account_name, source.account_number AS source_account_number,
       target.account_name AS target_account_name, target.account_number AS target_account_number,
       posted.last_transaction_id, total_amount - COALESCE(posted.amount, 0) AS remaining_amount
     FROM accrual_schedules schedule
       JOIN accounts source ON source.id = source_account_id JOIN accounts target ON target.id = target_account_id
       CROSS JOIN LATERAL (
         SELECT sum(entry.total_amount) AS amount, (array_agg(entry.id ORDER BY posting.id DESC))[1] AS last_transaction_id
         FROM accrual_postings posting JOIN transactions entry ON entry.id = transaction_id
         WHERE accrual_schedule_id = schedule.id AND ${isLiveSql}
       ) posted
     WHERE schedule.company_id = $1 AND ($2::integer IS NULL OR schedule.id = $2)
     ORDER BY schedule.is_active DESC, next_accrual_date, schedule.id`,
    [companyId, id],
  );
  return rows;
}

export function createSchedule(author: Author, body: unknown): Promise<StoredAccrual> {
  const { companyId, userId, actor } = author;
  // The body is checked before the database is touched, so a malformed request ends here.
  const columns = readSchedule(body);
  return saveOnce(companyId, body, async (client) => {
    // readSchedule only knows that the two ids differ. Whether the accounts belong to this company
    // is decided here, before the insert.
    await requireOwn(client, companyId, { accounts: [columns.source_account_id, columns.target_account_id] });
    // Takes just the columns that readSchedule has built, so other fields of the body never reach
    // the table.
    const schedule = await insertRow<AccrualSchedule>(client, 'accrual_schedules', companyId, {
      ...columns,
      created_by: userId,
    });
    const summary = `Accrual schedule "${schedule.schedule_name}" created`;
    auditChange(client, companyId, actor, 'accrual_schedule', schedule.id, 'create', summary);
    // A new schedule has no postings, so the null needs no query.
    return { ...schedule, last_transaction_id: null };
  });
}

/**
 * The refusal prints these names in this order. The start date isn't among them because it has a
 * message of its own.
 */
const requiredFields = [
  'schedule_name',
  'schedule_type',
  'source_account_id',
  'target_account_id',
  'total_amount',
  'periods',
];

/**
 * Turns the body into the columns of a new schedule and throws at the first rule that is broken.
 */
function readSchedule(body: unknown) {
  const fields = fieldsOf(body);
  // Zero counts as missing, as a number or as text. A name such as "Insurance" converts to NaN,
  // which isn't 0, and passes.
  const isMissing = (name: string) => isEmptyField(fields[name]) || Number(fields[name]) === 0;
  if (requiredFields.some(isMissing)) throw badRequest(`Missing required fields: ${requiredFields.join(', ')}`);
  const { schedule_type } = fields;
  // An empty text falls back to monthly as well, not only a field that is left out.
  const frequency = fields.frequency || 'monthly';
  if (!isAccrualType(schedule_type)) throw badRequest(`schedule_type must be one of: ${accrualTypes.join(', ')}`);
  if (!isFrequency(frequency)) throw badRequest(`frequency must be one of: ${frequencies.join(', ')}`);
  const [source_account_id, target_account_id] = [readId(fields.source_account_id), readId(fields.target_account_id)];
  // Posting to one and the same account would cancel itself out. An id that can't be read is
  // refused with the same sentence.
  if (!source_account_id || !target_account_id || source_account_id === target_account_id)
    throw badRequest('Choose two different accounts of this company');
  const start_date = readDate(fields.start_date);
  if (!start_date) throw badRequest('A valid start date is required');
  // Nothing is posted yet, so the first period falls on the start date itself. Posting by itself
  // stays on unless the body says exactly false.
  return {
    schedule_name: readText(fields.schedule_name),
    schedule_type,
    source_account_id,
    target_account_id,
    ...readAmounts(fields),
    frequency,
    start_date,
    end_date: readDate(fields.end_date),
    next_accrual_date: start_date,
    description: readText(fields.description),
    auto_post: fields.auto_post !== false,
  };
}

/** Every period gets the same amount: cents that rounding leaves stay on the source account, and the list shows them. */
function readAmounts(fields: Record<string, unknown>) {
  const periods = readId(fields.periods);
  if (!periods || periods > longestSchedule) throw badRequest(`periods must be a number from 1 to ${longestSchedule}`);
  // An amount that can't be read becomes 0 and is refused below together with those that are too
  // small.
  const cents = readCents(fields.total_amount) ?? 0;
  // The share of one period: 100000 cents over 3 give 33333, and 1 cent over 3 gives 0, which is
  // refused.
  const periodCents = shareCents(cents, 1, periods);
  if (periodCents <= 0) throw badRequest('The total amount must be at least a cent for each period');
  return {
    total_amount: centsToDecimal(cents),
    per_period_amount: centsToDecimal(periodCents),
    periods_total: periods,
  };
}

/** What the body says nothing of stays. An empty description takes the stored one away. */
export async function changeSchedule(companyId: number, id: number, body: unknown): Promise<StoredAccrual> {
  // Only these four fields can change. Amounts, accounts, periods and dates stay as they were
  // created, so existing postings keep matching their schedule.
  const { schedule_name: name, description, auto_post: autoPost, is_active: isActive } = fieldsOf(body);
  // What isn't a real boolean becomes null, and COALESCE then keeps the stored value.
  const flag = (value: unknown) => (typeof value === 'boolean' ? value : null);
  // The empty text has to stay distinct from null: null keeps the stored description, while ''
  // passes COALESCE and is turned into NULL by NULLIF.
  const text = description === '' ? '' : readText(description);
  // A change also clears the last failure, which was about the schedule as it stood before.
  const { rowCount } = await database.query(
    `UPDATE accrual_schedules
     SET schedule_name = COALESCE($3, schedule_name), description = NULLIF(COALESCE($4, description), ''),
       auto_post = COALESCE($5, auto_post), is_active = COALESCE($6, is_active), last_failure = NULL, updated_at = now()
     WHERE id = $1 AND company_id = $2`,
    [id, companyId, readText(name), text, flag(autoPost), flag(isActive)],
  );
  // Reads the row again through the list, since the answer carries account names and the
  // remainder, which the update doesn't return.
  const [changed] = rowCount > 0 ? await listSchedules(companyId, id) : [];
  if (!changed) throw notFound(missingSchedule);
  return changed;
}

/** Its entries stay in the books. */
export async function deleteSchedule(companyId: number, id: number): Promise<void> {
  const { rowCount } = await database.query('DELETE FROM accrual_schedules WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  // No row was deleted: the id is unknown or belongs to another company.
  if (rowCount === 0) throw notFound(missingSchedule);
}

/** All periods that are due on that day, by their dates. */
export async function previewPostings(companyId: number, asOfDate: string): Promise<AccrualPreview> {
  // Without this, a period whose reversal was voided would be shown as due although its posting
  // counts again.
  await passCountedPeriods(companyId);
  const { rows } = await database.query<AccrualSchedule & { source_account: string; target_account: string }>(
    `SELECT schedule.*, source.account_name AS source_account, target.account_name AS target_account
     FROM accrual_schedules schedule
       JOIN accounts source ON source.id = source_account_id JOIN accounts target ON target.id = target_account_id
     WHERE schedule.company_id = $1 AND schedule.is_active AND periods_posted < periods_total AND next_accrual_date <= $2
     ORDER BY next_accrual_date, schedule.id`,
    [companyId, asOfDate],
  );
  // Each schedule becomes one copy per due period, with the counter and date of that period laid
  // over its own. Dates as YYYY-MM-DD sort correctly as text, and the stable sort leaves entries
  // of one day in the order of the query.
  const entries = rows
    .flatMap((schedule) => duePeriods(schedule, asOfDate).map((period) => dueAccrual({ ...schedule, ...period })))
    .toSorted((one, other) => one.date.localeCompare(other.date));
  // Adds whole cents, because sums of decimal fractions drift: 3 times 33333 is 99999, shown as
  // 999.99.
  const totalCents = entries.reduce((sum, { amount }) => sum + toCents(amount)!, 0);
  return { asOfDate, pendingCount: entries.length, totalAmount: centsToNumber(totalCents), entries };
}

/**
 * Walks from the first unposted period up to the given day. With a start on 2026-01-31, nothing
 * posted and 2026-03-01 as the day, it gives 2026-01-31 and 2026-02-28 and stops at 2026-03-31.
 */
function duePeriods(
  { start_date, frequency, periods_posted, periods_total, next_accrual_date }: AccrualSchedule,
  asOfDate: string,
) {
  const periods = [];
  for (let posted = periods_posted, date = next_accrual_date; posted < periods_total && date <= asOfDate; ) {
    periods.push({ periods_posted: posted, next_accrual_date: date });
    posted += 1;
    // Counted from the start date. A month added to 2026-02-28 would lose the 31st for good.
    date = dayOfPeriod(start_date, frequency, posted);
  }
  return periods;
}

/**
 * Expects periods_posted as it is before this period, hence the 1 that is added for the label.
 */
function dueAccrual(schedule: AccrualSchedule & { source_account: string; target_account: string }): DueAccrual {
  return {
    schedule_id: schedule.id,
    schedule_name: schedule.schedule_name,
    schedule_type: schedule.schedule_type,
    date: schedule.next_accrual_date,
    amount: centsToNumber(toCents(schedule.per_period_amount)!),
    source_account: schedule.source_account,
    target_account: schedule.target_account,
    period: `${schedule.periods_posted + 1} of ${schedule.periods_total}`,
    description: describePosting(schedule),
  };
}

/**
 * Needs the schedule as it stands before the posting: with 0 of 3 posted it says (1/3). After the
 * counter has moved, the number would be one too high.
 */
export function describePosting(schedule: AccrualSchedule): string {
  return `Auto-accrual: ${schedule.schedule_name} (${schedule.periods_posted + 1}/${schedule.periods_total})`;
}

/**
 * The history of one schedule, oldest first; an unknown id gives an empty list. A caller can pass
 * its own runner to read on the same connection.
 */
export async function listPostings(companyId: number, scheduleId: number, runner: Runner = database) {
  // Voided entries are filtered out, so is_reversed can only mean here that a reversal exists
  // which isn't voided itself.
  const { rows } = await runner.query<AccrualPosting>(
    `SELECT entry.id, transaction_date, description, reference_number, total_amount, created_at,
       NOT (${isLiveSql}) AS is_reversed
     FROM accrual_postings posting JOIN transactions entry ON entry.id = transaction_id
     WHERE accrual_schedule_id = $1 AND posting.company_id = $2 AND NOT entry.is_voided
     ORDER BY transaction_date, posting.id`,
    [scheduleId, companyId],
  );
  return rows;
}

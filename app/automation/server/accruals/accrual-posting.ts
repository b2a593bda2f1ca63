// Posting the periods of accrual schedules, and taking the latest one back.
import { batchesOf } from '../../../frame/common/batches.ts';
import { readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import { postEntries, postEntry } from '../../../ledger/server/journal/journal.ts';
import type { PostedEntry, Posting } from '../../../ledger/server/journal/posting.ts';
import { holdEntries, linesOf } from '../../../ledger/server/journal/stored-entries.ts';
import { readRole, submitForApproval } from '../../../ledger/server/transactions/entry-approval.ts';
import { type AccrualSchedule, debitsTarget } from '../../common/accruals.ts';
import { dayOfPeriod } from '../../common/periods.ts';
import { holdDue, inTurns, postUnasked } from '../due.ts';
import { describePosting, isDueSql, isLiveSql, missingSchedule, passCountedPeriods } from './accruals.ts';

/**
 * Postings and their reversals both carry this type, so the two sides of a reversed period look
 * alike in the books. Only the reference tells them apart: ACCR- for a posting, ACCR-REV- for a
 * reversal.
 */
const entryType = 'Adjusting Entry';

export interface PostedAccruals {
  /**
   * Says how many entries were posted and names each schedule that was refused, with the reason.
   */
  message: string;
  /** The lock date has held some of them back. */
  locked: boolean;
  /**
   * Gathered entry by entry from what was posted; refused periods add nothing.
   */
  reopenedYears: ReopenedYear[];
}

/**
 * Posts the next period of the schedules that `scheduleIds` names, or all periods that are due. What can't be posted doesn't
 * keep the others back; where nothing could, the first refusal is the answer.
 */
export async function postAccruals(author: Author, body: unknown): Promise<PostedAccruals> {
  const { companyId } = author;
  const { scheduleIds } = fieldsOf(body);
  // Null means "everything due", and only a body without an array gives it. Ids that can't be read
  // are dropped, yet the list stays a list: ["x"] becomes [], which must not turn into a run over
  // the whole company.
  const named = Array.isArray(scheduleIds) ? scheduleIds.map(readId).filter((id) => id !== null) : null;
  await passCountedPeriods(companyId);
  return postOnce(companyId, body, async (client) => {
    const outcomes = await postPeriods(client, author, named ?? (await findDue(client, companyId)));
    // Nothing due is an error only for somebody who named schedules. A run over everything simply
    // reports it.
    if (outcomes.length === 0) {
      if (named) throw await whyNotDue(client, companyId, named);
      return { message: 'Nothing is due', locked: false, reopenedYears: [] };
    }
    // One after the other, each schedule until it is refused or up to date.
    for (let latest = outcomes; named === null && latest.length > 0; ) {
      // Only schedules that just moved on are tried again, so a refused one ends its turn here.
      // One that is three periods behind posts the first above and two more in this loop; after
      // that it is no longer due, postPeriods returns nothing for it and the loop ends.
      const moved = latest.filter(({ result }) => !(result instanceof Refusal));
      latest = await postPeriods(
        client,
        author,
        moved.map(({ schedule }) => schedule.id),
      );
      // In the first round `latest` is `outcomes` itself. It has been replaced by the new results
      // before this line, so the list is never appended to itself.
      outcomes.push(...latest);
    }
    const refusals = outcomes.flatMap(({ result }) => (result instanceof Refusal ? result : []));
    // Only when no entry at all was posted does the call fail. One success is enough for an answer
    // that lists the refusals beside it.
    if (refusals.length === outcomes.length) throw refusals[0]!;
    return {
      message: describe(outcomes),
      locked: refusals.some(isLockRefusal),
      reopenedYears: outcomes.flatMap(({ result }) => (result instanceof Refusal ? [] : result.reopenedYears)),
    };
  });
}

/**
 * One attempt at one period. A schedule that catches up appears once per period, and `schedule` is
 * the row as it stood before that period was posted, with `periods_posted` not yet raised.
 */
interface Outcome {
  schedule: AccrualSchedule;
  result: PostedEntry | Refusal;
}

/** One period of each schedule that is still due. */
async function postPeriods(
  client: Transaction,
  author: Pick<Author, 'companyId' | 'userId'>,
  ids: readonly number[],
): Promise<Outcome[]> {
  const { companyId } = author;
  // The ids may have been read a while ago, so the due condition is applied again as the rows are
  // held. A schedule that was posted or paused in between drops out without an outcome.
  const due = await holdDue<AccrualSchedule>(client, 'accrual_schedules', companyId, ids, isDueSql(todayLocal()));
  if (due.length === 0) return [];
  const results = await postEntries(
    client,
    due.map((schedule) => postingOf(author, schedule)),
  );
  // Results are matched to schedules by their index, here and in the next two steps, so neither
  // list may be filtered or sorted before all three are done.
  await moveOn(client, due, results);
  await submitToReviewers(client, companyId, due, results);
  return due.map((schedule, index) => ({ schedule, result: results[index]! }));
}

/**
 * The job works across companies, so each row brings its own `company_id`; the other fields serve
 * to post as the schedule's creator and to name it in the log.
 */
type OwnSchedule = Pick<AccrualSchedule, 'id' | 'created_by' | 'schedule_name'> & { company_id: number };

/** Posts what is due of the schedules that go on by themselves, each period on its own day. What fails is tried again. */
export async function postUnaskedAccruals(): Promise<void> {
  const failedIds: number[] = [];
  // Each round posts at most one period per schedule, then searches again. One that is two months
  // behind is found in two rounds and is missing from the third. Failed ids are left out of later
  // rounds, without which the loop would never end; the list is new with each run, so the next
  // hour tries them again.
  for (;;) {
    const due = await findUnasked(failedIds);
    if (due.length === 0) return;
    await inTurns(batchesOf(due, schedulesInBatch), async (batch) => {
      for (const { item, reason } of await postUnasked(batch, postNextPeriod)) {
        failedIds.push(item.id);
        console.log(`Accrual not posted: ${item.schedule_name}: ${reason}`);
        // Written with `query`, outside the transaction of the failed posting, so the reason
        // outlasts it. `moveOn` clears it once a period is posted.
        await query('UPDATE accrual_schedules SET last_failure = $2 WHERE id = $1', [item.id, reason]);
      }
    });
  }
}

/**
 * Size of the groups that take turns. Within a group each schedule still has a transaction of its
 * own, so one refusal doesn't undo its neighbours.
 */
const schedulesInBatch = 20;

async function findUnasked(failedIds: readonly number[]): Promise<OwnSchedule[]> {
  const read = async () => {
    // In the first round $2 is an empty array, and `<> ALL` of an empty array is true, so nothing
    // is left out. The schedules that are farthest behind come first.
    const { rows } = await query<OwnSchedule>(
      `SELECT schedule.id, company_id, schedule.created_by, schedule_name
       FROM accrual_schedules schedule JOIN companies company ON company.id = company_id
       WHERE auto_post AND schedule.is_active AND company.is_active AND periods_posted < periods_total
         AND next_accrual_date <= $1 AND schedule.id <> ALL ($2)
       ORDER BY next_accrual_date, schedule.id`,
      [todayLocal(), failedIds],
    );
    return rows;
  };
  // The first read only tells which companies have something due. After `passCountedPeriods` has
  // run for each of them the list is read anew, since dates and counts may have changed.
  for (const companyId of new Set((await read()).map((schedule) => schedule.company_id)))
    await passCountedPeriods(companyId);
  return read();
}

const postNextPeriod = ({ id, company_id: companyId, created_by: userId }: OwnSchedule): Promise<void> =>
  journalTransaction(async (client) => {
    const [outcome] = await postPeriods(client, { companyId, userId }, [id]);
    // `postPeriods` returns refusals as values. Here one has to be thrown, or the caller would
    // take the period for posted and never record a reason. No outcome at all means that the
    // schedule is no longer due, which is no failure.
    if (outcome?.result instanceof Refusal) throw outcome.result;
  });

/**
 * Runs at minute 15 of every hour. Hours in which the computer was off lose nothing, because a run
 * catches up on all periods due by then.
 */
export const accrualJob: Job = {
  name: 'Accrual schedules',
  // Not only at night: many computers sleep then.
  schedule: '15 * * * *',
  run: postUnaskedAccruals,
};

async function findDue(client: Transaction, companyId: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accrual_schedules WHERE company_id = $1 AND ${isDueSql(todayLocal())}`,
    [companyId],
  );
  return rows.map(({ id }) => id);
}

/**
 * Explains only one of the named schedules, the one with the earliest next date. Ids of another
 * company are answered as missing. The refusal is returned, and the caller throws it.
 */
async function whyNotDue(client: Transaction, companyId: number, ids: readonly number[]): Promise<Refusal> {
  const { rows } = await client.query<AccrualSchedule>(
    'SELECT * FROM accrual_schedules WHERE company_id = $1 AND id = ANY ($2) ORDER BY next_accrual_date LIMIT 1',
    [companyId, ids],
  );
  const [schedule] = rows;
  if (!schedule) return notFound(missingSchedule);
  const { schedule_name: name, next_accrual_date: date } = schedule;
  // Has to come before the date is mentioned: a finished schedule still holds a
  // `next_accrual_date`, that of a period after its last, which will never be posted.
  if (schedule.periods_posted >= schedule.periods_total) return badRequest(`All periods of "${name}" are posted`);
  return badRequest(schedule.is_active ? `"${name}" is not due before ${date}` : `"${name}" is paused`);
}

/**
 * The entry is dated on the period's own day, however late it is posted. With two periods posted,
 * schedule 7 gets the reference ACCR-7-3; if that period is reversed and posted again, it gets the
 * same reference again.
 */
function postingOf({ companyId, userId }: Pick<Author, 'companyId' | 'userId'>, schedule: AccrualSchedule): Posting {
  const { source_account_id: source, target_account_id: target, per_period_amount: amount } = schedule;
  const [debited, credited] = debitsTarget(schedule.schedule_type) ? [target, source] : [source, target];
  const memo = schedule.schedule_name;
  return {
    companyId,
    userId,
    header: {
      transaction_date: schedule.next_accrual_date,
      reference_number: `ACCR-${schedule.id}-${schedule.periods_posted + 1}`,
      description: describePosting(schedule),
      transaction_type: entryType,
    },
    lines: [
      { account_id: debited, debit: amount, memo },
      { account_id: credited, credit: amount, memo },
    ],
  };
}

async function moveOn(
  client: Transaction,
  schedules: readonly AccrualSchedule[],
  results: readonly (PostedEntry | Refusal)[],
): Promise<void> {
  const posted = schedules.flatMap((schedule, index) => {
    const result = results[index]!;
    if (result instanceof Refusal) return [];
    // `dayOfPeriod` counts from 0, so the raised count is the index of the following period: after
    // period 1 it is asked for 1, the second one. It starts from `start_date` each time, not from
    // the previous date.
    const nextDate = dayOfPeriod(schedule.start_date, schedule.frequency, schedule.periods_posted + 1);
    return [{ schedule_id: schedule.id, transaction_id: result.id, next_date: nextDate }];
  });
  // All parts of one statement see the tables as they were before it. The INSERT therefore still
  // reads the old `periods_posted` and adds 1 itself: with 2 posted, the schedule goes to 3 and
  // the posting is recorded as period 3. Split into two statements, it would record 4.
  await client.query(
    `WITH posted AS (
       SELECT * FROM json_to_recordset($1) AS posted (schedule_id integer, transaction_id integer, next_date date)
     ), moved AS (
       UPDATE accrual_schedules
       SET periods_posted = periods_posted + 1, next_accrual_date = next_date, last_failure = NULL, updated_at = now()
       FROM posted WHERE id = schedule_id
     )
     INSERT INTO accrual_postings (company_id, accrual_schedule_id, period, transaction_id)
     SELECT company_id, id, periods_posted + 1, transaction_id FROM posted JOIN accrual_schedules ON id = schedule_id`,
    [JSON.stringify(posted)],
  );
}

/** Whoever wrote the schedule has typed its entries. */
async function submitToReviewers(
  client: Transaction,
  companyId: number,
  schedules: readonly AccrualSchedule[],
  results: readonly (PostedEntry | Refusal)[],
): Promise<void> {
  const posted = schedules.flatMap(({ created_by: author }, index) => {
    const result = results[index]!;
    return result instanceof Refusal ? [] : [{ author, id: result.id }];
  });
  // The role that counts is that of the schedule's creator, not of whoever pressed the button.
  // Grouping reads it once per creator.
  for (const [author, entries] of Map.groupBy(posted, (entry) => entry.author)) {
    const role = await readRole(client, companyId, author);
    await submitForApproval(
      client,
      companyId,
      role,
      entries.map(({ id }) => id),
    );
  }
}

const isLockRefusal = (result: unknown) => result instanceof Refusal && result.status === 403;

function describe(outcomes: readonly Outcome[]): string {
  // A schedule that posted two periods and was refused the third adds two to the count and one
  // name to the refusals.
  const refused = outcomes.flatMap(({ schedule: { schedule_name: name }, result }) =>
    result instanceof Refusal ? `${name}: ${result.message}` : [],
  );
  const done = `${countOf(outcomes.length - refused.length, 'entry')} posted`;
  return refused.length === 0 ? done : `${done}. Not posted: ${refused.join(' ')}`;
}

/**
 * Reverses the latest posting that still counts. Its period falls due again on its own date, and waits for somebody. With a
 * `transaction_id` no other posting is taken back: somebody else may have been quicker, or the first answer was lost.
 */
export function reverseLatestPosting(author: Author, id: number, body: unknown): Promise<PostedEntry> {
  const { companyId, userId } = author;
  const { date: given, transaction_id: meant } = fieldsOf(body);
  const date = isEmptyField(given) ? todayLocal() : readDate(given);
  if (!date) throw badRequest('A valid date is required');
  // The id is in the path, not in the body. Without adding it, equal bodies for two schedules
  // would look like one request sent twice.
  return postOnce(companyId, { ...fieldsOf(body), id }, async (client) => {
    const schedule = await holdRecord<AccrualSchedule & { updated_at: never }>(
      client,
      'accrual_schedules',
      companyId,
      id,
      undefined,
      missingSchedule,
    );
    // Looked up only once the schedule is held, so of two simultaneous reversals the second sees
    // what the first has done.
    const posting = await findLatestPosting(client, id);
    if (!posting) throw badRequest('No posted entries to reverse');
    if (!isEmptyField(meant) && readId(meant) !== posting.transaction_id)
      throw badRequest("Another posting is the latest one by now. Look at the schedule's history again.");
    const entry = (await holdEntries(client, companyId, [posting.transaction_id]))[0]!;
    // The entry may have been voided between the lookup and the moment it was held.
    if (entry.is_voided) throw badRequest('No posted entries to reverse');
    const { schedule_name: name, periods_total: total } = schedule;
    const header = {
      transaction_date: date,
      reference_number: `ACCR-REV-${id}-${posting.period}`,
      description: `Reversing entry: ${name} (period ${posting.period}/${total})`,
      transaction_type: entryType,
    };
    // Taken from the entry as it stands now, not from the schedule, so the reversal cancels it
    // even if either was changed since. A debit of 100 becomes a credit of 100 on the same
    // account.
    const lines = (await linesOf(client, entry)).map((line) => ({
      ...line,
      debit: line.credit,
      credit: line.debit,
      memo: `Reversing: ${line.memo || name}`,
    }));
    const reversal = await postEntry(client, { companyId, userId, header, lines, takesInactiveAccounts: true });
    // Later periods, whose entries were voided, come again as well.
    const periodsPosted = posting.period - 1;
    await client.query('UPDATE accrual_postings SET reversal_id = $2 WHERE id = $1', [posting.id, reversal.id]);
    // `auto_post` has to go off: the period's date is usually past, and the hourly job would post
    // it again at once. Reversing period 3 leaves 2 posted, and index 2 is the date of period 3.
    await client.query(
      `UPDATE accrual_schedules SET periods_posted = $2, next_accrual_date = $3, auto_post = FALSE, updated_at = now()
       WHERE id = $1`,
      [id, periodsPosted, dayOfPeriod(schedule.start_date, schedule.frequency, periodsPosted)],
    );
    return reversal;
  });
}

/** Without the posting, the entry that has taken it back would stand in the books alone. */
export async function keepReversedPostings(client: Transaction, { entryIds }: EntriesThatGo): Promise<[]> {
  // Passes if the reversal goes in the same deletion or if either entry is voided. Once the
  // reversal alone is deleted, the foreign key empties `reversal_id`, and the posting can go too.
  const { rows } = await client.query<{ reference: string }>(
    `SELECT reversal.reference_number AS reference
     FROM accrual_postings posting
       JOIN transactions entry ON entry.id = transaction_id JOIN transactions reversal ON reversal.id = reversal_id
     WHERE transaction_id = ANY ($1) AND reversal_id <> ALL ($1) AND NOT entry.is_voided AND NOT reversal.is_voided LIMIT 1`,
    [entryIds],
  );
  if (rows[0])
    throw badRequest(`This accrual is taken back by the entry ${rows[0].reference} already. Delete that one first.`);
  return [];
}

async function findLatestPosting(client: Transaction, scheduleId: number) {
  // Ordered by id, not by period, because a period that was reversed and posted again has several
  // rows.
  const { rows } = await client.query<{ id: number; period: number; transaction_id: number }>(
    `SELECT posting.id, period, transaction_id
     FROM accrual_postings posting JOIN transactions entry ON entry.id = transaction_id
     WHERE accrual_schedule_id = $1 AND ${isLiveSql} ORDER BY posting.id DESC LIMIT 1`,
    [scheduleId],
  );
  return rows[0];
}

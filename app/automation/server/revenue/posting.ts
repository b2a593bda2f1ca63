// Contract revenue that is due, on its way into the books. It is posted whatever its day: what is locked or closed gets it on
// the first open day after it.
import { batchesOf } from '../../../frame/common/batches.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import type { PendingEntries, PendingEntry, PostedRevenue } from '../../common/revenue/contracts.ts';
import { holdDue, inTurns, type OpenDay, postUnasked, readOpenDays } from '../due.ts';
import { isFulfilledSql } from './planning.ts';

/** Owns the entries of a contract, by the contract's id. */
export const revenueOwner = 'revenue contract';

/**
 * The day is an SQL expression such as '$2', and the query around it has to name its tables entry
 * and contract. An entry without a period_end is never due, since a comparison with NULL does not
 * hold.
 */
const isDueSql = (day: string) =>
  `entry.status = 'pending' AND entry.period_end <= ${day} AND contract.status = 'active'`;

/**
 * The accounts are joined loosely so that an entry without one still comes back, with a null id
 * that missingAccount can turn into a reason. An account of the obligation goes before that of the
 * contract. There is no WHERE here: the callers append their own.
 */
const dueEntries = `
  SELECT entry.*, contract_name, contract.recognition_method, contract.customer_id, customer_name,
    obligation.id AS obligation_id_actual, obligation.name AS obligation_name,
    deferred.id AS effective_deferred_account_id, deferred.account_name AS deferred_account_name,
    revenue.id AS effective_revenue_account_id, revenue.account_name AS revenue_account_name
  FROM revenue_recognition_entries entry
    JOIN revenue_contracts contract ON contract.id = entry.contract_id
    LEFT JOIN performance_obligations obligation ON obligation.id = entry.obligation_id
    LEFT JOIN customers customer ON customer.id = contract.customer_id
    LEFT JOIN accounts deferred
      ON deferred.id = COALESCE(obligation.deferred_revenue_account_id, contract.deferred_revenue_account_id)
    LEFT JOIN accounts revenue ON revenue.id = COALESCE(obligation.revenue_account_id, contract.revenue_account_id)`;

/**
 * This takes no lock and accepts a day in the future, so it can list entries that postBatch would
 * not post yet.
 */
export async function readPending(client: Runner, companyId: number, asOfDate: string): Promise<PendingEntries> {
  const { rows: entries } = await client.query<PendingEntry>(
    `${dueEntries} WHERE entry.company_id = $1 AND ${isDueSql('$2')} ORDER BY entry.period_end, entry.id`,
    [companyId, asOfDate],
  );
  // Summed in whole cents, because adding decimal fractions as floating point numbers would drift.
  const totalCents = entries.reduce((sum, entry) => sum + toCents(entry.recognition_amount)!, 0);
  return { asOfDate, pendingCount: entries.length, totalAmount: centsToNumber(totalCents), entries };
}

/** The job posts in nobody's name. */
type Poster = Pick<Author, 'companyId' | 'userId'>;

/** Small enough that others who post to the same accounts hardly wait. */
const entriesInBatch = 250;

/** Posts what is due today, of these contracts or of all. */
export async function postDueRevenue(author: Poster, contractIds: readonly number[] | null): Promise<PostedRevenue> {
  // These ids are candidates, read before anything is locked. postBatch reads them again once it
  // holds their contracts.
  const { rows } = await query<{ id: number; contract_id: number }>(
    `SELECT entry.id, contract_id FROM revenue_recognition_entries entry
     JOIN revenue_contracts contract ON contract.id = contract_id
     WHERE entry.company_id = $1 AND ${isDueSql('$2')} AND ($3::integer[] IS NULL OR contract_id = ANY ($3))
     ORDER BY period_end, entry.id`,
    [author.companyId, todayLocal(), contractIds],
  );
  const outcomes: Outcome[] = [];
  // A batch adds its outcomes after its own transaction has gone through, so one that throws
  // leaves none behind that would be counted as posted.
  await inTurns(batchesOf(rows, entriesInBatch), async (batch) => {
    outcomes.push(...(await journalTransaction((client) => postBatch(client, author, batch))));
  });
  return summarize(outcomes);
}

/** Posts what is due by then, and not after today, of a contract that the caller holds. */
export async function postHeldContract(
  client: Transaction,
  author: Poster,
  contractId: number,
  by: string,
): Promise<void> {
  // The earlier of two days decides: this query stops at the given one, and postBatch at today.
  // Asked on 15 March for everything by 31 March, it posts entries up to 15 March.
  const { rows } = await client.query<{ id: number; contract_id: number }>(
    `SELECT id, contract_id FROM revenue_recognition_entries
     WHERE contract_id = $1 AND status = 'pending' AND period_end <= $2`,
    [contractId, by],
  );
  // The outcomes are not handed on, so the caller does not learn of entries that were left. Their
  // reasons are stored with them in failure_reason.
  await postBatch(client, author, rows);
}

/**
 * There is one outcome for each entry that was still due under the lock, whether it was posted or
 * not.
 */
interface Outcome {
  contract_name: string;
  cents: number;
  isMoved: boolean;
  /** Why it was not posted. */
  reason: string | null;
}

type DueEntry = PendingEntry & { customer_id: number | null };

/**
 * The order matters: lock the contracts, read the entries again, post them, then mark them. It all
 * runs on the caller's transaction, so journal and entries change together or not at all.
 */
async function postBatch(
  client: Transaction,
  { companyId, userId }: Poster,
  batch: readonly { id: number; contract_id: number }[],
): Promise<Outcome[]> {
  // Whoever changes a contract or posts its entries locks the contract, so its entries stay as they are read here.
  await holdDue(client, 'revenue_contracts', companyId, [...new Set(batch.map((entry) => entry.contract_id))]);
  // The conditions are tested again because the ids may be older than the lock. An entry that was
  // posted or cancelled in the meantime drops out here, gets no second posting and appears in no
  // outcome.
  const { rows: entries } = await client.query<DueEntry>(
    `${dueEntries} WHERE entry.id = ANY ($1) AND ${isDueSql('$2')} ORDER BY entry.period_end, entry.id`,
    [batch.map((entry) => entry.id), todayLocal()],
  );
  const openDay = await readOpenDays(client, companyId);
  // The reason starts with a missing account and may be filled in later by a refusal of the
  // journal. The items are shared between due and ready, so a change through one list shows in the
  // other.
  const due = entries.map((entry) => ({ entry, day: openDay(entry.period_end!), reason: missingAccount(entry) }));
  const ready = due.filter(({ reason }) => reason === null);
  const results = await postEntries(
    client,
    ready.map(({ entry, day }) => postingOf(companyId, userId, entry, day)),
  );
  const posted: PostedRow[] = [];
  // Results are matched to entries by position, so ready must not be reordered or filtered after
  // the call. A refusal comes back as a value here, which lets the other entries of the batch go
  // on.
  for (const [index, item] of ready.entries()) {
    const result = results[index]!;
    if (result instanceof Refusal) item.reason = result.message;
    else posted.push({ id: item.entry.id, date: item.day.date, transaction_id: result.id });
  }
  await moveOn(client, posted);
  // Filtered only now, so that it takes in both the entries without an account and those that the
  // journal has just refused.
  await keepReasons(
    client,
    due.filter(({ reason }) => reason !== null).map(({ entry, reason }) => ({ id: entry.id, reason: reason! })),
  );
  return due.map(({ entry, day, reason }) => ({
    contract_name: entry.contract_name,
    cents: toCents(entry.recognition_amount)!,
    isMoved: day.note !== '',
    reason,
  }));
}

/**
 * When both accounts are missing, the deferred one is named. An entry that passes has both ids,
 * which is what the non-null assertions in postingOf rely on.
 */
function missingAccount(entry: DueEntry): string | null {
  if (entry.effective_deferred_account_id === null) return 'There is no deferred revenue account';
  return entry.effective_revenue_account_id === null ? 'There is no revenue account' : null;
}

/** Corrections may be negative: the journal puts such an amount on the other side. */
function postingOf(companyId: number, userId: number | null, entry: DueEntry, { date, note }: OpenDay): Posting {
  const { contract_id, contract_name, obligation_name, customer_id, recognition_amount: amount } = entry;
  // The obligation is named only if it adds something: "Setup" in the contract "Support" gives
  // "Revenue of Support, Setup", while an obligation that is called "Support" too gives "Revenue
  // of Support".
  const subject = obligation_name && obligation_name !== contract_name ? `, ${obligation_name}` : '';
  const party = customer_id === null ? {} : { entity_type: 'customer', entity_id: customer_id };
  // Both lines carry the same amount, so the posting balances: deferred revenue goes down and
  // revenue goes up. The third entry of contract 12 gets the reference REV-12-3.
  return {
    companyId,
    userId,
    header: {
      transaction_date: date,
      transaction_type: 'Revenue Recognition',
      reference_number: `REV-${contract_id}-${entry.period_number}`,
      description: `Revenue of ${contract_name}${subject}${note && `. ${note}`}`,
      owner: { type: revenueOwner, id: contract_id },
      ...party,
    },
    lines: [
      { account_id: entry.effective_deferred_account_id!, debit: amount, ...party },
      { account_id: entry.effective_revenue_account_id!, credit: amount, ...party },
    ],
  };
}

/**
 * The names of these fields are the column names in the record set of moveOn. Renaming one here
 * alone would make its column NULL there. The date is the day of the posting, which may be later
 * than the entry's period_end.
 */
interface PostedRow {
  id: number;
  date: string;
  transaction_id: number;
}

/**
 * The amounts are added to the running totals, so an entry may pass through here once. Obligations
 * come before contracts, because the test for completion compares what the obligations have
 * recognized.
 */
async function moveOn(client: Transaction, posted: readonly PostedRow[]): Promise<void> {
  if (posted.length === 0) return;
  await client.query(
    `UPDATE revenue_recognition_entries entry
     SET status = 'recognized', recognized_date = posted.date, transaction_id = posted.transaction_id, failure_reason = NULL
     FROM json_to_recordset($1) AS posted (id integer, date date, transaction_id integer) WHERE entry.id = posted.id`,
    [JSON.stringify(posted)],
  );
  const ids = posted.map((entry) => entry.id);
  // Grouped first, since an UPDATE with FROM changes a row once even if several source rows match
  // it. Two entries of 100 and 50 for one obligation have to arrive as 150.
  await client.query(
    `UPDATE performance_obligations obligation
     SET recognized_amount = recognized_amount + posted.amount, updated_at = now()
     FROM (
       SELECT obligation_id, sum(recognition_amount) AS amount FROM revenue_recognition_entries
       WHERE id = ANY ($1) GROUP BY obligation_id
     ) posted WHERE obligation.id = posted.obligation_id`,
    [ids],
  );
  // This statement already sees the obligations as updated above. Run before them, it would leave
  // a contract active although its last entry had just been posted.
  await client.query(
    `UPDATE revenue_contracts contract
     SET recognized_amount = recognized_amount + posted.amount, periods_recognized = periods_recognized + posted.count,
       status = CASE WHEN ${isFulfilledSql} THEN 'completed' ELSE status END, updated_at = now()
     FROM (
       SELECT contract_id, sum(recognition_amount) AS amount, count(*) FROM revenue_recognition_entries
       WHERE id = ANY ($1) GROUP BY contract_id
     ) posted WHERE contract.id = posted.contract_id`,
    [ids],
  );
}

/**
 * The entries stay pending, so a later run tries them again, and moveOn clears the reason once one
 * succeeds. A reason that has not changed is not written again; IS DISTINCT FROM also lets the
 * first one replace a NULL.
 */
async function keepReasons(client: Transaction, failed: readonly { id: number; reason: string }[]): Promise<void> {
  if (failed.length === 0) return;
  await client.query(
    `UPDATE revenue_recognition_entries entry SET failure_reason = failed.reason
     FROM json_to_recordset($1) AS failed (id integer, reason text)
     WHERE entry.id = failed.id AND failure_reason IS DISTINCT FROM failed.reason`,
    [JSON.stringify(failed)],
  );
}

/** Refuses when there was something to post and nothing could be. */
function summarize(outcomes: readonly Outcome[]): PostedRevenue {
  const posted = outcomes.filter(({ reason }) => reason === null);
  const moved = posted.filter(({ isMoved }) => isMoved).length;
  // Keyed by contract name, so many failing entries of one contract make one line, with the last
  // reason found.
  const reasons = new Map(outcomes.flatMap(({ contract_name, reason }) => (reason ? [[contract_name, reason]] : [])));
  const failed = [...reasons].map(([contract_name, reason]) => ({ contract_name, reason }));
  // The message names three at most; the full list travels in failed.
  const waiting = failed.map(({ contract_name, reason }) => `${contract_name}: ${reason}`).slice(0, 3);
  const waits =
    failed.length === 0
      ? ''
      : `${countOf(outcomes.length - posted.length, 'entry')} could not be posted. ${waiting.join('. ')}`;
  // By now the batches are through, so refusing does not undo the reasons they stored. With
  // nothing due at all, waits is empty and the answer is a plain message instead.
  if (posted.length === 0 && waits) throw badRequest(waits, { failed });
  const total = formatMoney(posted.reduce((sum, { cents }) => sum + cents, 0));
  const sentences = [
    posted.length === 0 ? 'No revenue is due' : `${countOf(posted.length, 'entry')} posted, ${total} in all`,
    moved > 0 && `${countOf(moved, 'entry')} went to the first open day, since their own is locked or in a closed year`,
    waits,
  ];
  return { message: sentences.filter(Boolean).join('. '), posted: posted.length, moved, failed };
}

export const revenueJob: Job = {
  name: 'Contract revenue that is due',
  schedule: '20 * * * *',
  // Companies with nothing due are left out beforehand. For the others, null instead of a list of
  // contracts means all of them.
  run: async () => {
    const { rows } = await query<{ id: number }>(
      `SELECT company.id FROM companies company WHERE is_active AND EXISTS (
         SELECT FROM revenue_recognition_entries entry JOIN revenue_contracts contract ON contract.id = contract_id
         WHERE entry.company_id = company.id AND ${isDueSql('$1')}
       ) ORDER BY id`,
      [todayLocal()],
    );
    // What could not be posted says so itself, where the user looks for it.
    await postUnasked(rows, ({ id }) => postDueRevenue({ companyId: id, userId: null }, null));
  },
};

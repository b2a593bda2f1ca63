// What falls due by itself is posted once, whether the night's run, a button or another server asks for it: templates,
// accruals, loan payments and contract revenue. Whoever posts holds the due row first, sees whether it is still due, writes the
// document or entry and moves the row on, all in one `journalTransaction`.
import { setTimeout as delay } from 'node:timers/promises';
import { addDays } from '../../frame/common/dates.ts';
import { refusalOf } from '../../frame/server/answers.ts';
import { actAs } from '../../frame/server/audit.ts';
import { isConnectionError, type Runner, type Transaction } from '../../frame/server/database.ts';
import { Question } from '../../frame/server/refusal.ts';

/**
 * Locks those of the rows that are still due, by their ids, and answers them as they are now. Comes before everything else in
 * the transaction, number series included; only a request key may come earlier. `isDueSql` is looked at once more after
 * waiting for somebody who is posting the same row: moved on by them, it is missing here.
 */
export async function holdDue<Row extends object>(
  client: Transaction,
  table: string,
  companyId: number,
  ids: readonly number[],
  isDueSql = 'TRUE',
): Promise<Row[]> {
  const { rows } = await client.query<Row>(
    `SELECT * FROM ${table} WHERE company_id = $1 AND id = ANY ($2) AND (${isDueSql}) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids],
  );
  return rows;
}

export interface Failed<Item> {
  item: Item;
  /** In words for people. */
  reason: string;
}

/**
 * Posts one after the other while nobody is there to be asked, so closed years stay closed. What fails doesn't keep the others
 * back; `post` has written nothing of it then, and its reason belongs where the user looks. Without a database the run ends.
 */
export async function postUnasked<Item extends { id: number; created_by?: number | null }>(
  items: readonly Item[],
  post: (item: Item) => Promise<unknown>,
): Promise<Failed<Item>[]> {
  const failed: Failed<Item>[] = [];
  for (const item of items) {
    try {
      await actAs({ id: item.created_by ?? 0, ip: '', agreed: [] }, () => post(item));
    } catch (error) {
      if (isConnectionError(error)) throw error;
      failed.push({ item, reason: reasonOf(error) });
    }
  }
  return failed;
}

/**
 * Works through batches, one after the other. Whoever posts in the meantime gets the machine for a quarter of the time that each
 * of them has taken.
 */
export async function inTurns<Batch>(
  batches: readonly Batch[],
  work: (batch: Batch) => Promise<unknown>,
): Promise<void> {
  for (const [index, batch] of batches.entries()) {
    const startedAt = performance.now();
    await work(batch);
    if (index < batches.length - 1) await delay((performance.now() - startedAt) / 4);
  }
}

/** Why something could not be posted by itself. Only the log hears of faults in the code. */
export function reasonOf(error: unknown): string {
  if (error instanceof Question) return `${error.message}. Create it yourself if they may be reopened.`;
  const refusal = refusalOf(error);
  if (refusal) return refusal.message;
  console.error('Something due could not be posted:', error);
  return 'Something went wrong on the server. It is tried again with the next run.';
}

export interface OpenDay {
  date: string;
  /** Says that the date moved, for the entry's description; otherwise empty. */
  note: string;
}

/**
 * For what has to be posted even if its own day is locked or in a closed year: answers the first later day that is neither.
 * Read within the transaction that posts.
 */
export async function readOpenDays(client: Runner, companyId: number): Promise<(date: string) => OpenDay> {
  const { rows: closed } = await client.query<{ first_day: string | null; last_day: string }>(
    `SELECT NULL::date AS first_day, lock_date AS last_day FROM companies WHERE id = $1 AND lock_date IS NOT NULL
     UNION ALL SELECT covers_from, fiscal_year_end FROM fiscal_year_closings WHERE company_id = $1
     ORDER BY last_day`,
    [companyId],
  );
  return (original) => {
    let date = original;
    // From the earliest end to the latest: a later period may begin where an earlier one ends.
    for (const { first_day, last_day } of closed)
      if (date <= last_day && (first_day === null || first_day <= date)) date = addDays(last_day, 1);
    const note = date === original ? '' : `Originally dated ${original}; posted ${date}, the first open day after it`;
    return { date, note };
  };
}

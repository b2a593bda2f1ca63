// The rules of the journal that hold for entries out of a file as for all others.
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { getLockDate, lockRefusal } from '../../../ledger/server/year-end/period-lock.ts';
import { type Incoming, incomingName } from './incoming.ts';

const entries = () => incomingName('transactions');

/**
 * Debits and credits are summed per transaction over the incoming rows, so lines of 100 against 60
 * and 30 are refused as 100 <> 90. The ids are still the file's own, and the lowest unbalanced one
 * is reported.
 */
export async function refuseUnbalanced(client: Runner, { tables }: Incoming): Promise<void> {
  if (!tables.has('transaction_entries')) return;
  const { rows } = await client.query<{ id: number; name: string | null }>(
    `SELECT transaction_id AS id FROM ${incomingName('transaction_entries')}
     GROUP BY transaction_id HAVING sum(debit) <> sum(credit) ORDER BY id LIMIT 1`,
  );
  if (!rows[0]) return;
  // Lines can arrive without their transactions; the message then falls back on the bare id.
  const found = tables.has('transactions')
    ? await client.query<{ name: string }>(
        `SELECT format('"%s" of %s', description, transaction_date) AS name FROM ${entries()} WHERE id = $1`,
        [rows[0].id],
      )
    : null;
  throw badRequest(`The entry ${found?.rows[0]?.name ?? rows[0].id} does not balance. Nothing was imported.`);
}

/** Entries that come to existing books belong to periods that are open on both sides. */
export async function refuseClosedPeriods(client: Runner, { tables }: Incoming, companyId: number): Promise<void> {
  // Must run before the file's rows are inserted: afterwards the last query would count them among
  // the entries of the books.
  if (!tables.has('transactions')) return;
  const { rows } = await client.query<{ first_day: string | null }>(
    `SELECT min(transaction_date) AS first_day FROM ${entries()}`,
  );
  const lockDate = await getLockDate(companyId, client);
  // The earliest day speaks for all the others. The lock date itself is still locked: with a lock
  // on 2023-12-31, an entry of that day is refused and one of 2024-01-01 passes.
  if (lockDate && rows[0]!.first_day && rows[0]!.first_day <= lockDate) throw lockRefusal('create', lockDate);
  const closedHere = await client.query<{ year_end: string }>(
    `SELECT fiscal_year_end AS year_end FROM fiscal_year_closings closing
     WHERE company_id = $1 AND EXISTS (SELECT FROM ${entries()} entry WHERE ${isCovered}) LIMIT 1`,
    [companyId],
  );
  if (closedHere.rows[0]) throw closedRefusal(closedHere.rows[0].year_end, 'these books', 'the file');
  if (!tables.has('fiscal_year_closings')) return;
  const closedThere = await client.query<{ year_end: string }>(
    `SELECT fiscal_year_end AS year_end FROM ${incomingName('fiscal_year_closings')} closing
     WHERE EXISTS (SELECT FROM transactions entry WHERE company_id = $1 AND ${isCovered}) LIMIT 1`,
    [companyId],
  );
  if (closedThere.rows[0]) throw closedRefusal(closedThere.rows[0].year_end, 'the file', 'these books');
}

/**
 * Expects the aliases `entry` and `closing` in the query around it. Both ends count, and without
 * `covers_from` a closing reaches back without limit: one for 2023-12-31 then covers an entry of
 * 2019 too.
 */
const isCovered = `entry.transaction_date <= closing.fiscal_year_end
  AND (closing.covers_from IS NULL OR entry.transaction_date >= closing.covers_from)`;

function closedRefusal(yearEnd: string, closed: string, open: string) {
  return badRequest(
    `The fiscal year that ended ${yearEnd} is closed in ${closed}, and ${open} has entries in it. Open the year again first.`,
  );
}

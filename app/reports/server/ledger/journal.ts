// The journal: every entry of a period with all of its lines, part by part.

import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type JournalView, journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import type { JournalEntryOfReport, JournalPage } from '../../common/ledgers.ts';
import { type ReportCall, readPeriod } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import type { Period } from '../statements/income-statement.ts';
import { type Place, readPlace } from './general-ledger.ts';

const usualPartSize = 100;
const largestPartSize = 2000;

export function journalHandler(call: ReportCall): Promise<JournalPage> {
  const { companyId, userRole, query } = call;
  const limit = Math.min(readId(query.limit) ?? usualPartSize, largestPartSize);
  // Entries, running total and totals come from one snapshot, so they agree within a part; a
  // further part is a call of its own and sees the books as they are by then.
  return reportSnapshot((client) =>
    readJournalPage(client, companyId, journalFor(userRole), readPeriod(call), readPlace(query.after), limit),
  );
}

interface EntryRow extends Omit<JournalEntryOfReport, 'total' | 'runningTotal'> {
  total: string;
}

/** Its totals are those of the entries as the reader gets them. */
export async function readJournalPage(
  client: Runner,
  companyId: number,
  journal: JournalView,
  { from, to }: Period,
  after: Place | null,
  limit: number,
): Promise<JournalPage> {
  // Places hold the day and id of an entry here. Id 0 on the first day lets all entries of that
  // day through.
  const start = after ?? { day: from, id: 0 };
  const before = after ? await totalUpTo(client, companyId, journal, from, after) : 0;
  // The lines of an entry come along as a JSON array, so a part takes one query however many
  // entries it has; an entry without lines gets an empty array instead of null. The limit is
  // applied first, so lines are gathered only for the entries of this part. The name of the
  // entry's party fills in for lines without their own.
  const { rows } = await client.query<EntryRow>(
    `SELECT id, transaction_date AS date, transaction_type AS type, reference_number AS number, description,
       is_voided AS "isVoided", total_amount AS total, (
         SELECT COALESCE(json_agg(json_build_object('id', line.id, 'accountId', account.id, 'accountName', account_name,
           'accountNumber', account_number, 'name', COALESCE(line.entity_name, party.name), 'memo', line.memo,
           'debit', line.debit, 'credit', line.credit) ORDER BY line.id), '[]')
         FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
         WHERE line.transaction_id = entry.id
       ) AS lines
     FROM (
       SELECT * FROM ${journal.entries} entry WHERE company_id = $1 AND (transaction_date, id) > ($2::date, $3::integer) AND transaction_date <= $4
       ORDER BY transaction_date, id LIMIT $5
     ) entry CROSS JOIN LATERAL (SELECT ${partyNameSql} AS name) party
     ORDER BY transaction_date, id`,
    [companyId, start.day, start.id, to, limit + 1],
  );
  let running = before;
  const transactions = rows.slice(0, limit).map(({ total, ...entry }): JournalEntryOfReport => {
    // Added in cents, since sums of decimal fractions would drift, and begun with the total of the
    // parts before, so the running total goes on through the whole period.
    running += toCents(total)!;
    return { ...entry, total: Number(total), runningTotal: centsToNumber(running) };
  });
  const last = transactions.at(-1);
  // The totals cover the whole period and not just this part, so they are read with the first part
  // only; further parts carry null.
  return {
    dateFrom: from,
    dateTo: to,
    transactions,
    totals: after ? null : await readTotals(client, companyId, journal, { from, to }),
    next: last && rows.length > limit ? `${last.date}_${last.id}` : null,
  };
}

/**
 * Includes the entry at the place itself, as the next part begins right behind it. The lower bound
 * matters too: without it, entries from before the period would enter the running total.
 */
async function totalUpTo(
  client: Runner,
  companyId: number,
  journal: JournalView,
  from: string,
  place: Place,
): Promise<number> {
  const { rows } = await client.query<{ total: string }>(
    `SELECT COALESCE(sum(total_amount), 0) AS total FROM ${journal.entries} entry
     WHERE company_id = $1 AND transaction_date >= $2 AND (transaction_date, id) <= ($3::date, $4::integer)`,
    [companyId, from, place.day, place.id],
  );
  return toCents(rows[0]!.total)!;
}

async function readTotals(
  client: Runner,
  companyId: number,
  journal: JournalView,
  { from, to }: Period,
): Promise<JournalPage['totals']> {
  const { rows } = await client.query<{ count: number; total: number }>(
    `SELECT count(*)::integer AS count, COALESCE(sum(total_amount), 0)::float8 AS total FROM ${journal.entries} entry
     WHERE company_id = $1 AND transaction_date BETWEEN $2 AND $3`,
    [companyId, from, to],
  );
  const { count, total } = rows[0]!;
  // Both sides are the same sum of the entries' totals, so they are equal by construction and say
  // nothing about whether the lines balance; the diagnostics look for that.
  return { transactionCount: count, debit: total, credit: total };
}

// Recent entries of all clients, which an accountant approves or flags one by one.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { OpenBooks } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import {
  type JournalView,
  journalFor,
  journalWithoutPay,
  wholeJournal,
} from '../../../ledger/server/journal/journal-view.ts';
import type { QueuedEntry, ReviewQueue } from '../../common/workspace.ts';
import { clientsOf } from './clients.ts';

/**
 * Limits the whole queue, not one status or one client.
 */
const longestQueue = 100;

/** What needs somebody comes first. Few entries are flagged, and reviewed ones are read only where there is room for them. */
const statusesInOrder = [`= 'flagged'`, `= 'pending'`, `NOT IN ('flagged', 'pending')`];

/**
 * Fills the queue status by status, and a later one gets the room that is left: after 10 flagged
 * and 60 pending entries, up to 30 others are read. With 100 flagged ones the other queries don't
 * run.
 */
export async function readReviewQueue(call: CompanyCall): Promise<ReviewQueue> {
  const clients = await clientsOf(call);
  const entries: QueuedEntry[] = [];
  for (const status of statusesInOrder)
    if (entries.length < longestQueue)
      entries.push(...(await findLatest(clients, status, longestQueue - entries.length)));
  // Counts what is in the queue, not in the books, so that no figure exceeds 100. An entry with a
  // status besides these three would count in the total alone.
  const count = (status: string) => entries.filter((entry) => entry.review_status === status).length;
  return {
    entries,
    summary: {
      total: entries.length,
      pending: count('pending'),
      flagged: count('flagged'),
      reviewed: count('reviewed'),
    },
  };
}

/**
 * Roles are held per company, so the clients are split: those where the role sees pay are read
 * through wholeJournal, the rest through journalWithoutPay. A company falls into exactly one of
 * the groups, and UNION ALL brings no entry twice.
 */
async function findLatest(clients: readonly OpenBooks[], status: string, atMost: number): Promise<QueuedEntry[]> {
  // Both halves are cut to $3 before they are merged and cut again. Nothing is lost, because the
  // latest 30 of both together are among the latest 30 of each, and names are joined to 60 rows at
  // most.
  const idsOf = (isChosen: (role: string) => boolean) =>
    clients.filter(({ role }) => isChosen(role)).map(({ id }) => id);
  // Names are looked up for the few that are shown.
  const { rows } = await query<QueuedEntry>(
    `SELECT entry.*, company.name AS company_name, author.username AS created_by_username
     FROM ((${latestEntries(wholeJournal, '$1', status)}) UNION ALL (${latestEntries(journalWithoutPay, '$2', status)})) entry
     JOIN companies company ON company.id = entry.company_id
     JOIN users author ON author.id = entry.created_by
     ORDER BY transaction_date DESC, entry.id DESC LIMIT $3`,
    [idsOf(seesPay), idsOf((role) => !seesPay(role)), atMost],
  );
  return rows;
}

/**
 * The status is a piece of SQL from statusesInOrder and must not come from a request. Entries
 * without an author are left out here, before the LIMIT: the join to users would drop them
 * afterwards and leave the queue short. The 90 days go by when an entry was made, the order by its
 * own date.
 */
const latestEntries = ({ entries }: JournalView, companyIds: string, status: string) => `
  SELECT id, company_id, transaction_date, description, reference_number, total_amount, review_status, created_by,
    reviewed_by, reviewed_at
  FROM ${entries} entry
  WHERE company_id = ANY (${companyIds}) AND review_status ${status} AND created_by IS NOT NULL
    AND created_at > now() - interval '90 days'
  ORDER BY transaction_date DESC, id DESC LIMIT $3`;

/** Says nothing of the books: entries of locked periods can be reviewed, and reports stay as they are. */
export async function reviewEntry(call: CompanyCall, id: number): Promise<{ transaction: unknown }> {
  const { action } = fieldsOf(call.body);
  if (action !== 'approve' && action !== 'flag') throw badRequest('Invalid action. Must be "approve" or "flag"');
  // The role decides which view of the journal is searched, so that an entry hidden from the
  // caller is neither changed nor shown, and is answered like a missing one.
  const { entries } = journalFor(call.userRole);
  const seenSql = `SELECT * FROM ${entries} entry WHERE id = $1 AND company_id = $2`;
  // seenSql uses $1 and $2, so the values set here have to be $3 and $4. A reviewer without an
  // account here leaves reviewed_by null.
  const { rowCount } = await query(
    `UPDATE transactions SET review_status = $3, reviewed_by = $4, reviewed_at = now()
     WHERE id IN (SELECT id FROM (${seenSql}) seen)`,
    [id, call.companyId, action === 'approve' ? 'reviewed' : 'flagged', call.localUserId],
  );
  if (rowCount === 0) throw notFound('Transaction not found');
  // Read again through the view, because RETURNING would give the row of the table itself, past
  // what the role may see.
  const { rows } = await query(seenSql, [id, call.companyId]);
  return { transaction: rows[0] };
}

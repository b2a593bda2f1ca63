// Keeps each link's copy at the maker's service in step with the revision that it should show. Whatever fails is tried again
// each hour, and whenever somebody looks at the links.
import { hash } from 'node:crypto';
import { database, withOwnConnection } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { renderViewerDocument } from '../../../reports/common/board-packs/boardroom-render.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { docInputFor, loadRevisionRow, type RevisionRow } from '../packs/revisions.ts';
import { callRelay, checkSize, linkPath } from './relay.ts';
import { isActive, loadShare, type ShareRow, targetFor } from './share-rows.ts';

export interface Snapshot {
  title: string;
  company_name: string;
  period_label: string;
  revision_no: number;
  revised_at: string | null;
  change_summary: { label: string; from: number | null; to: number | null; unit: string }[];
  html: string;
}

export async function buildSnapshot(row: RevisionRow): Promise<Snapshot> {
  const input = await docInputFor(database, row);
  const isRevised = row.revision_no > 1;
  return {
    title: input.title || input.packName || 'Board pack',
    company_name: input.companyName,
    period_label: periodLabel(row.period_start, row.period_end),
    revision_no: row.revision_no,
    revised_at: isRevised ? row.generated_at.toISOString() : null,
    change_summary: isRevised ? row.change_summary.map(({ label, from, to, unit }) => ({ label, from, to, unit })) : [],
    html: renderViewerDocument(input),
  };
}

export const digestOf = (content: object): string => hash('sha256', JSON.stringify(content), 'base64url');

/** How many notes of the language model nobody has looked at, where somebody has to. */
export const waitingDrafts = ({ ai_review_required, ai_insights }: RevisionRow): number =>
  ai_review_required ? ai_insights.filter(({ status }) => status === 'draft').length : 0;

const sharingLock = 7_301_036;
const queues = new Map<number, Promise<unknown>>();

/** One at a time for each company, over all servers: otherwise an older revision might land last. */
export function inOrder<Result>(companyId: number, work: () => Promise<Result>): Promise<Result> {
  const before = queues.get(companyId) ?? Promise.resolve();
  const next = before.then(() =>
    withOwnConnection(async (client) => {
      await client.query('SELECT pg_advisory_lock($1, $2)', [sharingLock, companyId]);
      try {
        return await work();
      } finally {
        await client.query('SELECT pg_advisory_unlock($1, $2)', [sharingLock, companyId]);
      }
    }),
  );
  const settled = next.catch(() => {});
  queues.set(companyId, settled);
  void settled.then(() => queues.get(companyId) === settled && queues.delete(companyId));
  return next;
}

/** Brings the copy behind a link up to date, within `inOrder`. Never rejects for what the service does. */
export async function syncShare(companyId: number, shareId: number): Promise<void> {
  const share = await loadShare(database, companyId, shareId);
  if (!isActive(share)) return;
  const targetId = await targetFor(database, share);
  if (targetId === null) return;
  const target = await loadRevisionRow(database, companyId, targetId);
  // What is public already shows at once what was approved or taken back. Only a new revision waits for its review.
  if (share.published_revision_id !== targetId && waitingDrafts(target) > 0)
    return markPending(share, 'review', targetId, null);
  const snapshot = await buildSnapshot(target);
  const digest = digestOf(snapshot);
  const { rows } = await database.query<{ content_digest: string | null }>(
    'SELECT content_digest FROM board_pack_links WHERE relay_token = $1',
    [share.relay_token],
  );
  const isThere = rows[0]?.content_digest === digest;
  if (isThere && share.published_digest === digest && share.pending_reason === null) return;
  if (!isThere) {
    try {
      checkSize(snapshot);
      // Until the service has answered, nobody knows which copy it shows.
      await noteContent(share.relay_token, null);
      await callRelay(linkPath(share.relay_token), { method: 'PUT', body: snapshot });
      await noteContent(share.relay_token, digest);
    } catch (error) {
      const { message } = error as Error;
      const isForGood = error instanceof Refusal && !error.flags.offline;
      return markPending(share, isForGood ? null : 'retry', isForGood ? null : targetId, message);
    }
  }
  await database.query(
    `UPDATE board_pack_shares SET published_revision_id = $2, published_at = now(), published_digest = $3, pending_reason = NULL,
       pending_revision_id = NULL, last_error = NULL, updated_at = now()
     WHERE id = $1`,
    [share.id, targetId, digest],
  );
}

export async function noteContent(token: string, digest: string | null): Promise<void> {
  await database.query(
    `INSERT INTO board_pack_links (relay_token, content_digest) VALUES ($1, $2)
     ON CONFLICT (relay_token) DO UPDATE SET content_digest = excluded.content_digest`,
    [token, digest],
  );
}

async function markPending(
  { id }: ShareRow,
  reason: 'review' | 'retry' | null,
  revisionId: number | null,
  error: string | null,
): Promise<void> {
  await database.query(
    `UPDATE board_pack_shares share SET pending_reason = $2::text, pending_revision_id = $3, last_error = $4, updated_at = now(),
       last_attempt_at = CASE WHEN $2::text = 'retry' THEN now() ELSE last_attempt_at END,
       -- What will not get better by itself is left alone until there is something new to show.
       published_digest = (SELECT content_digest FROM board_pack_links link WHERE link.relay_token = share.relay_token)
     WHERE id = $1`,
    [id, reason, revisionId, error],
  );
}

/** Within `inOrder`. True once the service has taken the link away. */
export async function revokeAtRelay({ id, relay_token }: Pick<ShareRow, 'id' | 'relay_token'>): Promise<boolean> {
  const error = await withdraw(relay_token);
  await database.query(
    `UPDATE board_pack_shares SET revoke_pending = $2, last_error = $3, last_attempt_at = now(), updated_at = now(),
       pending_reason = CASE WHEN $2 THEN pending_reason END, pending_revision_id = CASE WHEN $2 THEN pending_revision_id END
     WHERE id = $1`,
    [id, error !== null, error],
  );
  return error === null;
}

/** Answers why it failed. What the service doesn't know any more is gone. */
async function withdraw(token: string): Promise<string | null> {
  try {
    await callRelay(linkPath(token), { method: 'DELETE', isQuick: true });
  } catch (error) {
    if (!(error instanceof Refusal && error.flags.gone)) return (error as Error).message;
  }
  await database.query('DELETE FROM board_pack_links WHERE relay_token = $1', [token]);
  return null;
}

/** After a revision was made or edited: nobody waits for what becomes of its links. */
export function publishRevision(companyId: number, revisionId: number): void {
  const links = `SELECT share.id FROM board_pack_shares share JOIN board_pack_revisions revision USING (company_id, pack_id)
    WHERE company_id = $1 AND revision.id = $2 AND revoked_at IS NULL ORDER BY share.id`;
  void inOrder(companyId, async () => {
    const { rows } = await database.query<{ id: number }>(links, [companyId, revisionId]);
    for (const { id } of rows) await syncShare(companyId, id);
  }).catch((error) => console.error('Boardroom sharing:', error.message));
}

interface WaitingShare {
  id: number;
  company_id: number;
  relay_token: string;
  revoke_pending: boolean;
}

/** Also links whose copy isn't the one that their row knows, as after a restore. */
export async function retryPending(companyId: number | null = null): Promise<void> {
  const { rows } = await database.query<WaitingShare>(
    `SELECT share.id, company_id, share.relay_token, revoke_pending
     FROM board_pack_shares share LEFT JOIN board_pack_links link ON link.relay_token = share.relay_token
     WHERE ($1::integer IS NULL OR company_id = $1)
       AND (revoke_pending OR revoked_at IS NULL AND (pending_reason IS NOT NULL OR content_digest IS DISTINCT FROM published_digest))
     ORDER BY company_id, share.id`,
    [companyId],
  );
  for (const share of rows)
    await inOrder(share.company_id, async () => {
      await (share.revoke_pending ? revokeAtRelay(share) : syncShare(share.company_id, share.id));
    }).catch((error) => console.error('Boardroom sharing:', error.message));
}

/** Links that no share knows are public for good unless somebody takes them away. New ones are about to get theirs. */
async function withdrawOrphans(): Promise<void> {
  const { rows } = await database.query<{ relay_token: string }>(
    `SELECT relay_token FROM board_pack_links link
     WHERE created_at < now() - interval '10 minutes'
       AND NOT EXISTS (SELECT FROM board_pack_shares share WHERE share.relay_token = link.relay_token)`,
  );
  for (const { relay_token } of rows) await withdraw(relay_token);
}

export const sharingJob: Job = {
  name: 'board pack links',
  schedule: '23 * * * *',
  async run() {
    await withdrawOrphans();
    await retryPending();
  },
};

// The links of a company as they are stored, and which revision each of them should show.
import type { Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import type { Share } from '../../common/shares.ts';

/**
 * A stored link together with what `sharesSql` joins to it, from `created_by_name` on. The joined
 * fields are null when the user, revision or edition isn't there.
 */
export interface ShareRow {
  id: number;
  company_id: number;
  pack_id: number | null;
  edition_id: number | null;
  revision_id: number | null;
  scope: Share['scope'];
  follow_latest: boolean;
  relay_token: string;
  url: string;
  label: string | null;
  has_pin: boolean;
  expires_at: Date | null;
  revoked_at: Date | null;
  /**
   * True from the revocation here until the service has taken the link away.
   */
  revoke_pending: boolean;
  /**
   * May lie in the past, which means that the lock is over; `statusOf` and `shapeShare` compare it
   * with the clock.
   */
  locked_until: Date | null;
  view_count: number;
  last_viewed_at: Date | null;
  published_revision_id: number | null;
  published_at: Date | null;
  /**
   * Compared with `content_digest` in board_pack_links: where the two differ, the copy isn't the
   * one this row knows and `retryPending` takes it up.
   */
  published_digest: string | null;
  pending_revision_id: number | null;
  /**
   * `review` waits for somebody to look at the drafts of a new revision, `retry` for the service
   * to answer.
   */
  pending_reason: 'review' | 'retry' | null;
  last_error: string | null;
  created_at: Date;
  created_by_name: string | null;
  created_revision_no: number | null;
  published_revision_no: number | null;
  pending_revision_no: number | null;
  /**
   * These are the dates of the link's own edition; the published ones below belong to the revision
   * on show, which can be of another edition when the scope is the whole pack.
   */
  edition_start: string | null;
  edition_end: string | null;
  published_start: string | null;
  published_end: string | null;
}

/**
 * The revisions are joined three times: as the one the link was made from, the one on show and the
 * one that waits. LEFT JOIN keeps a link in the list when one of them is missing.
 */
const sharesSql = `
  SELECT share.*, username AS created_by_name, created.revision_no AS created_revision_no,
    published.revision_no AS published_revision_no, pending.revision_no AS pending_revision_no,
    edition.period_start AS edition_start, edition.period_end AS edition_end,
    shown.period_start AS published_start, shown.period_end AS published_end
  FROM board_pack_shares share LEFT JOIN users ON users.id = created_by
  LEFT JOIN board_pack_revisions created ON created.id = revision_id
  LEFT JOIN board_pack_revisions published ON published.id = published_revision_id
  LEFT JOIN board_pack_revisions pending ON pending.id = pending_revision_id
  LEFT JOIN board_pack_editions edition ON edition.id = share.edition_id
  LEFT JOIN board_pack_editions shown ON shown.id = published.edition_id`;

/**
 * Newest first, with revoked and expired links among them; `listShares` relies on that order when
 * it picks which ones to count.
 */
export async function readShares(client: Runner, companyId: number, packId: number): Promise<ShareRow[]> {
  const { rows } = await client.query<ShareRow>(
    `${sharesSql} WHERE share.company_id = $1 AND share.pack_id = $2 ORDER BY share.created_at DESC, share.id DESC`,
    [companyId, packId],
  );
  return rows;
}

/**
 * Asks for the company as well as the id, so a link of another company is reported as not found.
 */
export async function loadShare(client: Runner, companyId: number, shareId: number): Promise<ShareRow> {
  const { rows } = await client.query<ShareRow>(`${sharesSql} WHERE share.company_id = $1 AND share.id = $2`, [
    companyId,
    shareId,
  ]);
  if (!rows[0]) throw notFound('Shared link not found');
  return rows[0];
}

/**
 * The order decides when several apply: a revoked link stays revoked after its expiry, and an
 * expired one isn't shown as locked. At the very moment of `expires_at` a link has expired, and at
 * `locked_until` its lock is over.
 */
export function statusOf({ revoked_at, expires_at, locked_until }: ShareRow, now = new Date()): Share['status'] {
  if (revoked_at) return 'revoked';
  if (expires_at && expires_at <= now) return 'expired';
  return locked_until && locked_until > now ? 'locked' : 'active';
}

/**
 * A locked link counts as active, so its copy is still kept up to date.
 */
export const isActive = (row: ShareRow): boolean => !['revoked', 'expired'].includes(statusOf(row));

const moment = (date: Date | null) => date?.toISOString() ?? null;
/**
 * Needs both dates; a missing edition gives null instead of half a label.
 */
const labelOf = (start: string | null, end: string | null) => (start && end ? periodLabel(start, end) : null);

/**
 * Leaves out `relay_token` and the digest, which the server needs for itself. A lock that is over
 * goes out as null.
 */
export function shapeShare(row: ShareRow): Share {
  const status = statusOf(row);
  return {
    ...{ id: row.id, pack_id: row.pack_id, edition_id: row.edition_id, revision_id: row.revision_id, url: row.url },
    ...{ label: row.label ?? '', has_pin: row.has_pin, scope: row.scope, follow_latest: row.follow_latest, status },
    ...{ expires_at: moment(row.expires_at), revoked_at: moment(row.revoked_at), revoke_pending: row.revoke_pending },
    locked_until: row.locked_until && row.locked_until > new Date() ? moment(row.locked_until) : null,
    ...{ view_count: row.view_count, last_viewed_at: moment(row.last_viewed_at), created_at: moment(row.created_at)! },
    ...{ created_by_name: row.created_by_name, created_revision_no: row.created_revision_no },
    edition_period_label: labelOf(row.edition_start, row.edition_end),
    ...{ published_revision_id: row.published_revision_id, published_revision_no: row.published_revision_no },
    published_period_label: labelOf(row.published_start, row.published_end),
    published_at: moment(row.published_at),
    pending: row.pending_reason && {
      ...{ reason: row.pending_reason, revision_id: row.pending_revision_id, revision_no: row.pending_revision_no },
    },
    last_error: row.last_error,
  };
}

/**
 * Just what `targetFor` needs, so that `createShare` can ask for the target before the link is
 * stored.
 */
export type Followed = Pick<
  ShareRow,
  'company_id' | 'pack_id' | 'edition_id' | 'revision_id' | 'scope' | 'follow_latest'
>;

/** The revision that a link should show by now; null when there is none any more. */
export async function targetFor(client: Runner, share: Followed): Promise<number | null> {
  // A link to a fixed revision keeps it, and has null if the row no longer names one.
  if (!share.follow_latest) return share.revision_id;
  // For the scope `pack` the $3 lets in all editions, and the latest period wins: with editions
  // for January and February the link shows February, even if January was revised later. Otherwise
  // the link's own edition is the only candidate, in its latest revision.
  const { rows } = await client.query<{ id: number }>(
    `SELECT revision.id FROM board_pack_editions edition
     JOIN board_pack_revisions revision ON revision.edition_id = edition.id AND revision_no = latest_revision
     WHERE edition.company_id = $1 AND edition.pack_id = $2 AND ($3 OR edition.id = $4)
     ORDER BY period_end DESC, period_start DESC, edition.id DESC LIMIT 1`,
    [share.company_id, share.pack_id, share.scope === 'pack', share.edition_id],
  );
  return rows[0]?.id ?? null;
}

// What scheduled packs leave behind for whoever looks at them next.
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { Notice } from '../../common/packs.ts';

/**
 * Without an edition_id the notice is stored with NULL there, so a run that led to no edition can
 * be told of too.
 */
type NewNotice = Pick<Notice, 'pack_id' | 'kind' | 'message'> & { companyId: number; edition_id?: number };

/** Never rejects: the run has happened, whether or not anybody can be told. */
export async function recordNotice({ companyId, pack_id, edition_id, kind, message }: NewNotice): Promise<void> {
  // The catch turns a refused insert into a line on the console, so a caller can await this
  // without a try of its own. A kind that the CHECK of the table doesn't list ends there as well.
  await database
    .query(
      'INSERT INTO board_pack_notices (company_id, pack_id, edition_id, kind, message) VALUES ($1, $2, $3, $4, $5)',
      [...[companyId, pack_id, edition_id ?? null, kind, message.slice(0, 1000)]],
    )
    .catch((error) => console.error('Board packs: could not record notice:', error.message));
}

/**
 * Unread notices are listed whatever their age, read ones until they are 30 days old. Unread ones
 * come first, since false sorts before true. The window count is taken before LIMIT cuts: with 70
 * unread, 50 notices come back and unread is 70.
 */
export async function listNotices(companyId: number): Promise<{ notices: Notice[]; unread: number }> {
  const { rows } = await database.query<Notice & { unread: number }>(
    `SELECT notice.id, pack_id, edition_id, kind, message, notice.created_at, read_at, pack.name AS pack_name,
       (count(*) FILTER (WHERE read_at IS NULL) OVER ())::integer AS unread
     FROM board_pack_notices notice LEFT JOIN board_packs pack ON pack.id = pack_id
     WHERE notice.company_id = $1 AND (read_at IS NULL OR notice.created_at > now() - interval '30 days')
     ORDER BY read_at IS NOT NULL, notice.created_at DESC, notice.id DESC LIMIT 50`,
    [companyId],
  );
  // Every row carries the same count, so the first one is enough; without rows it is 0.
  return { notices: rows.map(({ unread: _unread, ...notice }) => notice), unread: rows[0]?.unread ?? 0 };
}

/** One, or all of them. */
export async function markNoticeRead(companyId: number, id: string): Promise<{ success: true; updated?: number }> {
  // This has to come before readId, as the word is no id.
  if (id === 'all') {
    const { rowCount } = await database.query(
      'UPDATE board_pack_notices SET read_at = now() WHERE company_id = $1 AND read_at IS NULL',
      [companyId],
    );
    return { success: true, updated: rowCount };
  }
  // COALESCE keeps the time of the first reading, and a second call still matches the row, so it
  // succeeds too.
  const { rowCount } = await database.query(
    'UPDATE board_pack_notices SET read_at = COALESCE(read_at, now()) WHERE company_id = $1 AND id = $2',
    [companyId, readId(id)],
  );
  // A notice of another company matches nothing either, and gets the same answer as one that
  // doesn't exist.
  if (rowCount === 0) throw notFound('Notice not found');
  return { success: true };
}

// The links that somebody has made for a pack: new ones, their expiry and PIN, who has opened them, and their end.
import { setTimeout as delay } from 'node:timers/promises';
import { toString as drawQrCode } from 'qrcode';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readRequestKey, saveOnce } from '../../../frame/server/request-keys.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { type Expiry, expiries, isPin, type Share, type ShareView, type ShareViews } from '../../common/shares.ts';
import { loadPackRow } from '../packs/packs.ts';
import { loadRevisionRow } from '../packs/revisions.ts';
import {
  buildSnapshot,
  digestOf,
  inOrder,
  noteContent,
  retryPending,
  revokeAtRelay,
  syncShare,
  waitingDrafts,
} from './publishing.ts';
import { callRelay, checkSize, linkPath } from './relay.ts';
import { type Followed, isActive, loadShare, readShares, type ShareRow, shapeShare, targetFor } from './share-rows.ts';

const dayMs = 86_400_000;
const catchUpMs = 3000;
/**
 * How many views are passed on for one link, and how many links are asked about when a pack's
 * links are listed.
 */
const [mostViews, mostCounted] = [500, 20];

/**
 * Nothing sent means 30 days, also for an expiry of null; no end at all has to be asked for with
 * `none`. `hasOwn` keeps out names that objects inherit, such as `toString`. In demo mode each
 * valid choice ends after one day, even `none`.
 */
function expiryFrom(value: unknown): Date | null {
  const choice = isEmptyField(value) ? '30d' : String(value);
  if (!Object.hasOwn(expiries, choice)) throw badRequest('expiry must be 7d, 30d, 90d or none');
  const days = expiries[choice as Expiry];
  if (isDemoMode()) return new Date(Date.now() + dayMs);
  return days === null ? null : new Date(Date.now() + days * dayMs);
}

/**
 * Null stands for no PIN, so an empty value removes the PIN when it comes through `updateShare`.
 */
function pinFrom(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  if (isPin(String(value))) return String(value);
  throw badRequest('The PIN must be 4 to 8 digits.');
}

function scopeFrom(value: unknown): Share['scope'] {
  if (isEmptyField(value)) return 'edition';
  if (value === 'edition' || value === 'pack') return value;
  throw badRequest("scope must be 'edition' or 'pack'");
}

/** The service makes one link for a request, however often it is sent; its share is stored once, too. */
export async function createShare(author: Author, revisionId: number, body: unknown): Promise<Share> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const label = readText(fields.label)?.slice(0, 120) ?? 'Shared link';
  // All three are checked before the service is called, so a bad field can't leave a link behind.
  const [pin, expires, scope] = [pinFrom(fields.pin), expiryFrom(fields.expiry), scopeFrom(fields.scope)];
  // Following the latest revision is the default; just `false`, as a boolean or as text, turns it
  // off.
  const follow_latest = !(fields.follow_latest === false || fields.follow_latest === 'false');
  // The body alone doesn't say which revision is meant, so that is added to what identifies the
  // request.
  const request = { ...fields, revision_id: revisionId };
  const key = readRequestKey({ request_key: fields.request_key, content: request });
  const revision = await loadRevisionRow(database, companyId, revisionId);
  const { pack_id, edition_id } = revision;
  const followed: Followed = {
    company_id: companyId,
    pack_id,
    edition_id,
    revision_id: revisionId,
    scope,
    follow_latest,
  };
  // The link may open with another revision than the one asked for: if revision 1 is shared while
  // its edition is at revision 3, a following link starts with 3. Review, size and content are
  // therefore checked on the target.
  const target = await loadRevisionRow(database, companyId, (await targetFor(database, followed)) ?? revisionId);
  refuseUnreviewed(target, target.id === revisionId);
  const snapshot = await buildSnapshot(target);
  const payload = { ...snapshot, expires_at: expires?.toISOString() ?? null, pin, label, scope };
  checkSize(payload);
  // The company's id goes in front of the key, so equal keys from two companies stay apart at the
  // service.
  const call = {
    method: 'POST',
    body: payload,
    ...(key && { requestKey: `${companyId}-${key.request_key}` }),
  } as const;
  const made = await callRelay('', call);
  const { token, url } = made;
  // The answer is untyped. Without a token the link could be neither updated nor withdrawn, and
  // the URL is what people open and what the QR code holds.
  if (typeof token !== 'string' || typeof url !== 'string' || !token || !/^https?:\/\//.test(url))
    throw new Refusal(502, 'The sharing service did not return a link. Try again.');
  // Taken from the snapshot without expiry, PIN and label, because `syncShare` compares it with
  // the digest of a snapshot that it builds itself. A digest of the payload would never match.
  const digest = digestOf(snapshot);
  // Whatever becomes of the share: a link that it doesn't know is taken away within the hour.
  await noteContent(token, digest);
  const { id } = await saveOnce(companyId, request, async (client) => {
    // `revision_id` keeps the revision that was asked for, while `edition_id` and the published
    // columns come from the target.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO board_pack_shares (company_id, pack_id, edition_id, revision_id, scope, follow_latest, relay_token, url, label,
         has_pin, expires_at, published_revision_id, published_at, published_digest, created_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, now(), $13, $14) RETURNING id`,
      [
        ...[companyId, pack_id, target.edition_id, revisionId, scope, follow_latest, token, url, label],
        ...[pin !== null, momentOf(made.expires_at, expires), target.id, digest, userId],
      ],
    );
    const shareId = rows[0]!.id;
    const summary = `Link "${label}" to ${revision.pack_name} made${pin ? ' with a PIN' : ''}`;
    auditChange(client, companyId, actor, 'board pack share', shareId, 'create', summary);
    return { id: shareId };
  });
  // A newer revision may have come while this one was on its way.
  await inOrder(companyId, () => syncShare(companyId, id));
  return withQr(await loadShare(database, companyId, id));
}

/**
 * Runs before anything is sent. The sentence names the revision when it isn't the one asked for,
 * since its drafts would otherwise be hard to find; the flags carry its id.
 */
function refuseUnreviewed(target: Awaited<ReturnType<typeof loadRevisionRow>>, isAsked: boolean): void {
  const drafts = waitingDrafts(target);
  if (drafts === 0) return;
  const period = periodLabel(target.period_start, target.period_end);
  const which = isAsked ? 'This revision' : `The newest revision (Revision ${target.revision_no}, ${period})`;
  const sentence = `${which} has ${countOf(drafts, 'AI insight')} waiting for review. Approve or delete ${drafts === 1 ? 'it' : 'them'} before sharing, so nothing unreviewed leaves the building.`;
  throw new Refusal(409, sentence, { code: 'review_required', revision_id: target.id });
}

/** What the service says of an expiry counts; null there is for ever. */
const momentOf = (said: unknown, ours: Date | null): Date | null => {
  // No answer keeps our date, and so does one that can't be read as a date.
  if (said === undefined) return ours;
  const date = said === null ? null : new Date(String(said));
  return date && Number.isNaN(date.getTime()) ? ours : date;
};

/**
 * A revoked or expired link gets no `qr_svg` at all. If drawing fails the field is null, so one
 * bad code doesn't spoil the whole list.
 */
async function withQr(row: ShareRow): Promise<Share> {
  const share = shapeShare(row);
  if (!isActive(row)) return share;
  const qr_svg = await drawQrCode(row.url, { type: 'svg', errorCorrectionLevel: 'M', margin: 2 }).catch(() => null);
  // An XML declaration is valid only at the start of a document, so it is cut off for use inside a
  // page.
  return { ...share, qr_svg: qr_svg?.replace(/^<\?xml[^>]*>\s*/, '') ?? null };
}

/** Waits a moment for what the service has to tell of them; the numbers that were last known stand there otherwise. */
export async function listShares(companyId: number, packId: number): Promise<Share[]> {
  await loadPackRow(database, companyId, packId);
  const catchUp = async () => {
    await retryPending(companyId);
    // The newest 20 active links are asked about; the others keep the numbers stored for them.
    const active = (await readShares(database, companyId, packId)).filter(isActive).slice(0, mostCounted);
    // One link that fails doesn't stop the counting of the others.
    await Promise.allSettled(active.map(countViews));
  };
  // Whichever comes first ends the wait. After three seconds the catching up goes on in the
  // background, and what it stores shows in a later list. Its errors are logged here, so they
  // don't fail the request, and the timer doesn't keep the process alive.
  await Promise.race([
    catchUp().catch((error) => console.error('Boardroom sharing:', error.message)),
    delay(catchUpMs, undefined, { ref: false }),
  ]);
  // Read again, because the counts may have been stored since.
  return Promise.all((await readShares(database, companyId, packId)).map(withQr));
}

/**
 * Brings back more than the views: a lock, an expiry or a revocation that the service knows of is
 * stored here too.
 */
async function countViews({ id, relay_token }: ShareRow): Promise<Record<string, unknown>> {
  const told = await callRelay(`${linkPath(relay_token)}/views`, { isQuick: true });
  const count = Number(told.view_count);
  // The fields follow different rules. A count that is no whole number from 0 to below 2^31 leaves
  // the old one, and a first `revoked_at` stays. `locked_until` is overwritten even with null,
  // which is how a lock ends here. The expiry changes only if the service mentioned it.
  await database.query(
    `UPDATE board_pack_shares SET view_count = COALESCE($2, view_count), last_viewed_at = COALESCE($3, last_viewed_at),
       locked_until = $4, revoked_at = COALESCE(revoked_at, $5), expires_at = CASE WHEN $6 THEN $7 ELSE expires_at END
     WHERE id = $1`,
    [
      ...[id, Number.isInteger(count) && count >= 0 && count < 2 ** 31 ? count : null],
      ...[told.last_viewed_at, told.locked_until, told.revoked_at].map((moment) => momentOf(moment ?? null, null)),
      ...[told.expires_at !== undefined, momentOf(told.expires_at, null)],
    ],
  );
  return told;
}

export async function getViews(companyId: number, shareId: number): Promise<ShareViews> {
  const stored = await loadShare(database, companyId, shareId);
  // Loads the share again, so that it includes what `countViews` has just stored.
  const answer = async (offline: boolean, views: ShareView[]): Promise<ShareViews> => {
    const share = await withQr(await loadShare(database, companyId, shareId));
    return { share, offline, views, view_count: share.view_count, last_viewed_at: share.last_viewed_at };
  };
  try {
    const { views } = await countViews(stored);
    // Cut to 500 in the order of the service and sorted afterwards.
    const read = (Array.isArray(views) ? views : []).slice(0, mostViews).map((each): ShareView => {
      const { viewed_at, country, device_type } = fieldsOf(each);
      return { viewed_at: String(viewed_at), country: readText(country), device_type: readText(device_type) };
    });
    return await answer(
      false,
      read.sort((one, other) => other.viewed_at.localeCompare(one.viewed_at)),
    );
  } catch (error) {
    // Only a service out of reach is answered with the stored count; a link that is gone there,
    // for example, still ends in an error.
    if (!(error instanceof Refusal && error.flags.offline)) throw error;
    const message = 'The sharing service could not be reached, so this is the view count last synced.';
    return { ...(await answer(true, [])), message };
  }
}

export async function updateShare({ companyId, actor }: Author, shareId: number, body: unknown): Promise<Share> {
  const share = await loadShare(database, companyId, shareId);
  // An expired link may still be changed, which is how it comes back to life with a new expiry.
  if (share.revoked_at) throw new Refusal(409, 'This link has been revoked. Create a new link instead.');
  const { expiry, pin, unlock } = fieldsOf(body);
  const expires = expiry === undefined ? undefined : expiryFrom(expiry);
  // Holds just what was sent. A PIN of null stays in it and takes the PIN away, while a missing
  // one leaves it alone.
  const changed = {
    ...(expires !== undefined && { expires_at: expires?.toISOString() ?? null }),
    ...(pin !== undefined && { pin: pinFrom(pin) }),
    ...((unlock === true || unlock === 'true') && { unlock: true }),
  };
  if (Object.keys(changed).length === 0) throw badRequest('Nothing to change: send expiry, pin or unlock.');
  // The service comes first: if it refuses or can't be reached, this throws and nothing changes
  // here.
  const told = await callRelay(linkPath(share.relay_token), { method: 'PATCH', body: changed });
  await transaction(async (client) => {
    // Each column has its own sign for "leave as it is". With just a PIN of 1234 sent, `has_pin`
    // becomes true, the lock stays, and the expiry moves only if the service named one.
    await client.query(
      `UPDATE board_pack_shares SET expires_at = CASE WHEN $2 THEN $3 ELSE expires_at END, has_pin = COALESCE($4, has_pin),
         locked_until = CASE WHEN $5 THEN NULL ELSE locked_until END, updated_at = now()
       WHERE id = $1`,
      [
        ...[
          shareId,
          expires !== undefined || told.expires_at !== undefined,
          momentOf(told.expires_at, expires ?? null),
        ],
        ...[changed.pin === undefined ? null : changed.pin !== null, changed.unlock === true],
      ],
    );
    const parts = [expiry !== undefined && 'expiry', pin !== undefined && 'PIN', changed.unlock && 'lock'].filter(
      Boolean,
    );
    const summary = `${parts.join(', ')} of link "${share.label}" changed`;
    auditChange(client, companyId, actor, 'board pack share', shareId, 'update', summary);
  });
  // One that had expired may have missed revisions.
  await inOrder(companyId, () => syncShare(companyId, shareId));
  return withQr(await loadShare(database, companyId, shareId));
}

/**
 * A link is marked as revoked here first and then withdrawn at the service. Calling this again
 * while that is pending makes another attempt; once it is done, the answer comes without a call.
 */
export async function revokeShare({ companyId, actor }: Author, shareId: number) {
  const share = await loadShare(database, companyId, shareId);
  if (!share.revoked_at) {
    // Committed before the service is called, so if the process stops in between, `retryPending`
    // still finds the mark.
    await transaction(async (client) => {
      await client.query(
        'UPDATE board_pack_shares SET revoked_at = now(), revoke_pending = TRUE, updated_at = now() WHERE id = $1',
        [shareId],
      );
      auditChange(client, companyId, actor, 'board pack share', shareId, 'revoke', `Link "${share.label}" revoked`);
    });
  } else if (!share.revoke_pending) return { success: true, pending: false, message: null, share: shapeShare(share) };
  // Waits for its turn, so that an update already on its way can't put the copy back after the
  // withdrawal.
  const isDone = await inOrder(companyId, () => revokeAtRelay(share));
  const message = isDone
    ? null
    : 'The sharing service could not be reached. The link is marked revoked here and will be switched off as soon as this computer is back online.';
  // Loaded anew, as `revokeAtRelay` has changed the pending mark and the last error.
  return { success: true, pending: !isDone, message, share: shapeShare(await loadShare(database, companyId, shareId)) };
}

/** In the transaction that deletes a pack: its links end with it, however long the service can't be reached. */
export async function revokeSharesOf(client: Runner, packId: number): Promise<void> {
  // Only marks the links, so no call to the service holds up the transaction; `retryPending`
  // withdraws them later. It has to run while the links still carry the pack's id. Links revoked
  // earlier keep their time and aren't marked again.
  await client.query(
    `UPDATE board_pack_shares SET revoked_at = now(), revoke_pending = TRUE, updated_at = now()
     WHERE pack_id = $1 AND revoked_at IS NULL`,
    [packId],
  );
}

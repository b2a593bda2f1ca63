// The sign-up forms of a company: made, changed, given a new link and deleted here. The online service learns of it afterwards,
// and no save waits for it to succeed.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import { regPullSubmissions } from './collection.ts';
import { regNormalizeFields } from './form-fields.ts';
import {
  type Counts,
  missingPortal,
  type PortalRow,
  regDecoratePortal,
  regNewToken,
  regPortalIsOpen,
  regShareUrl,
  requirePortal,
} from './portal-row.ts';
import { type Publication, regPublishPortal, regRetireTokensInCloud } from './publication.ts';

/**
 * The submissions are counted once for the whole company and then joined. A form that nobody has
 * filled in has no row in that count, so the LEFT JOIN keeps it in the list and COALESCE gives it
 * zeros.
 */
export async function listPortals(companyId: number) {
  const { rows } = await database.query<PortalRow & Counts>(
    `SELECT portal.*, COALESCE(pending_count, 0) AS pending_count, COALESCE(total_count, 0) AS total_count
     FROM registration_portals portal LEFT JOIN (
       SELECT portal_id, count(*)::integer AS total_count,
         (count(*) FILTER (WHERE status = 'pending'))::integer AS pending_count
       FROM registration_submissions WHERE company_id = $1 GROUP BY portal_id
     ) counted ON portal_id = portal.id
     WHERE portal.company_id = $1 AND deleted_at IS NULL ORDER BY created_at DESC, portal.id DESC`,
    [companyId],
  );
  // Each row holds the form and its two counts, so it serves as both arguments.
  return rows.map((portal) => regDecoratePortal(portal, portal));
}

/**
 * Reads a whole form, not a patch: a value that is left out gets its default. A missing is_active
 * means open, while auto_create needs a literal true.
 */
export function regNormalizePortalBody(body: unknown) {
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  if (!name) throw badRequest('Give the portal a name.');
  // Digits at the start are enough: "50 a day" gives 50. Then 5000 is cut to 2000, while 0, -3 or
  // plain words end at 200, because NaN >= 1 is false as well.
  const most = Number.parseInt(String(fields.max_submissions_per_day), 10);
  return {
    name: name.slice(0, 255),
    description: readText(fields.description),
    confirmation_message: readText(fields.confirmation_message),
    closes_at: readMoment(fields.closes_at),
    max_submissions_per_day: most >= 1 ? Math.min(most, 2000) : 200,
    is_active: fields.is_active !== false,
    auto_create: fields.auto_create === true,
  };
}

function readMoment(value: unknown): Date | null {
  if (isEmptyField(value)) return null;
  // Anything but a string becomes an invalid date with NaN for its year. The test below is written
  // as a negation so that NaN is refused together with years outside the range.
  const moment = new Date(typeof value === 'string' ? value : Number.NaN);
  const year = moment.getUTCFullYear();
  if (!(year >= 1900 && year <= 9999)) throw badRequest('The closing date is not a valid date.');
  return moment;
}

export interface SavedPortal {
  success: true;
  portal: ReturnType<typeof regDecoratePortal>;
  published: boolean;
  publish_error: string | null;
}

export async function createPortal(author: Author, body: unknown): Promise<SavedPortal> {
  const { companyId, userId, actor } = author;
  const values = regNormalizePortalBody(body);
  const fields = await regNormalizeFields(companyId, fieldsOf(body).fields);
  // The callback hands back just the id. The form is read again in publish, after the online
  // service has been told of it.
  const { id } = await saveOnce(companyId, body, async (client) => {
    const portal = await insertRow<PortalRow>(client, 'registration_portals', companyId, {
      ...values,
      fields: JSON.stringify(fields),
      share_token: regNewToken(),
      created_by: userId,
    });
    auditChange(
      client,
      companyId,
      actor,
      'registration_portal',
      portal.id,
      'create',
      `Sign-up form ${portal.name} made`,
    );
    return { id: portal.id };
  });
  return publish(companyId, id);
}

/** The body replaces every value, so it names the version that its sender has read. */
export async function changePortal(author: Author, id: number, body: unknown): Promise<SavedPortal> {
  const { companyId, actor } = author;
  // An unknown or deleted form is answered as missing before its body is looked at.
  await requirePortal(companyId, id);
  const values = regNormalizePortalBody(body);
  const fields = await regNormalizeFields(companyId, fieldsOf(body).fields);
  await transaction(async (client) => {
    // Holds the row at the version named in the body. An updated_at from an older page ends in a
    // 409 before anything is written.
    const stored = await holdPortal(client, companyId, id, fieldsOf(body).updated_at);
    // The CASE expressions see the row as it was before. Closing an open form stamps
    // deactivated_at, saving a closed one keeps the earlier stamp, and opening it clears the
    // stamp. Closing also ends live mode. Since needs_publish is set in the same transaction, a
    // failed publication is still remembered.
    await client.query(
      `UPDATE registration_portals SET name = $2, description = $3, confirmation_message = $4, closes_at = $5,
         max_submissions_per_day = $6, is_active = $7, auto_create = $8, fields = $9,
         deactivated_at = CASE WHEN $7 THEN NULL WHEN is_active THEN now() ELSE deactivated_at END,
         live_until = CASE WHEN $7 THEN live_until END, needs_publish = TRUE, updated_at = now()
       WHERE id = $1`,
      [
        id,
        values.name,
        values.description,
        values.confirmation_message,
        values.closes_at,
        values.max_submissions_per_day,
        values.is_active,
        values.auto_create,
        JSON.stringify(fields),
      ],
    );
    // Compares with the row as held before the update, so the audit entry tells a mere change from
    // opening or closing.
    const done = stored.is_active === values.is_active ? 'changed' : values.is_active ? 'reopened' : 'closed';
    const summary = `Sign-up form ${values.name} ${done}`;
    auditChange(client, companyId, actor, 'registration_portal', id, 'update', summary);
  });
  return publish(companyId, id);
}

/**
 * Deleted forms keep their row, so holding one can succeed. The second check catches a form that
 * was deleted after requirePortal had read it.
 */
async function holdPortal(client: Transaction, companyId: number, id: number, updatedAt?: unknown) {
  const portal = await holdRecord<PortalRow>(client, 'registration_portals', companyId, id, updatedAt, missingPortal);
  if (portal.deleted_at) throw notFound(missingPortal);
  return portal;
}

/**
 * Reads the form again after publishing, because regPublishPortal updates needs_publish in the
 * row. A form deleted in between ends as not found.
 */
async function publish(companyId: number, id: number): Promise<SavedPortal> {
  const outcome = await regPublishPortal(id);
  const portal = await requirePortal(companyId, id);
  return {
    success: true,
    portal: regDecoratePortal(portal),
    published: 'published' in outcome,
    publish_error: whyNot(outcome),
  };
}

/**
 * A skipped publication gives its reason, such as no_credential; a failed one gives the service's
 * own message or the HTTP status.
 */
function whyNot(outcome: Publication): string | null {
  if ('published' in outcome) return null;
  return 'error' in outcome ? outcome.error : outcome.reason;
}

/** What has arrived under the old link so far comes in first. */
export async function rotateToken({ companyId, actor }: Author, id: number): Promise<string | null> {
  // Runs before the transaction, so the change of link doesn't stay open while the online service
  // is asked.
  await collectLast(await requirePortal(companyId, id));
  const share_token = regNewToken();
  await transaction(async (client) => {
    // The old token comes from the held row, not from the earlier read. If somebody else changed
    // the link in between, it is their token that has to be retired now.
    const { name, share_token: old } = await holdPortal(client, companyId, id);
    await retire(client, old);
    const changes = { share_token, needs_publish: true, updated_at: new Date() };
    await updateRow(client, 'registration_portals', companyId, id, changes);
    auditChange(client, companyId, actor, 'registration_portal', id, 'update', `New link for sign-up form ${name}`);
  });
  // The new link goes out before the old one is withdrawn. If the service can't be reached,
  // needs_publish and the stored retired token leave both jobs to the minutely pass.
  await regPublishPortal(id);
  await regRetireTokensInCloud();
  return regShareUrl(share_token);
}

export async function deletePortal({ companyId, actor }: Author, id: number): Promise<void> {
  await collectLast(await requirePortal(companyId, id));
  await transaction(async (client) => {
    const { name, share_token } = await holdPortal(client, companyId, id);
    // The row stays, marked as deleted, so that registrations still waiting online can be
    // collected for it later. It needs no further publishing, because its token is retired
    // instead.
    await client.query(
      `UPDATE registration_portals SET deleted_at = now(), is_active = FALSE, live_until = NULL, needs_publish = FALSE,
         updated_at = now() WHERE id = $1`,
      [id],
    );
    await retire(client, share_token);
    auditChange(client, companyId, actor, 'registration_portal', id, 'delete', `Sign-up form ${name} deleted`);
  });
  await regRetireTokensInCloud();
}

/**
 * A token may be in the table already, as noteOutcome in the publication code can add the same
 * one. The conflict is then ignored.
 */
async function retire(client: Transaction, token: string): Promise<void> {
  await client.query(
    'INSERT INTO registration_portal_retired_tokens (share_token) VALUES ($1) ON CONFLICT DO NOTHING',
    [token],
  );
}

/**
 * A failed collection is logged and swallowed, so an unreachable service can't hold up a new link
 * or a deletion.
 */
async function collectLast(portal: PortalRow): Promise<void> {
  await regPullSubmissions([portal]).catch((error: Error) =>
    console.warn(`[Registration] The last registrations of portal ${portal.id} come later: ${error.message}`),
  );
}

const usualLiveHours = 3;
const REG_LIVE_HOURS_MAX = 12;

/** While people register in a room, each one is to appear within a minute. */
export async function setLiveMode({ companyId }: Author, id: number, body: unknown): Promise<Date | null> {
  const { on, hours } = fieldsOf(body);
  const portal = await requirePortal(companyId, id);
  // A body that doesn't mention "on" starts live mode; just a literal false ends it.
  const isOn = on !== false;
  if (isOn && !regPortalIsOpen(portal)) throw badRequest('Open the portal before starting live mode.');
  // 99 hours are cut to 12, half an hour becomes 30 minutes below, and a missing, zero or
  // unreadable value gives 3 hours.
  const asked = Number(hours) > 0 ? Math.min(Number(hours), REG_LIVE_HOURS_MAX) : usualLiveHours;
  // Repeats the check for an open form within the statement, since it may have been closed after
  // the read. Ending live mode works on a closed form too, and the CASE then yields NULL.
  // updated_at stays as it was, so a page that is open for editing keeps a valid version.
  const { rows } = await database.query<{ live_until: Date | null }>(
    `UPDATE registration_portals SET live_until = CASE WHEN $3 THEN now() + make_interval(mins => $4) END
     WHERE id = $1 AND company_id = $2 AND deleted_at IS NULL AND (is_active OR NOT $3) RETURNING live_until`,
    [id, companyId, isOn, Math.round(asked * 60)],
  );
  // No row comes back if the form was closed or deleted since it was read.
  if (!rows[0]) throw badRequest('Open the portal before starting live mode.');
  return rows[0].live_until;
}

/** The forms of an archived company close until it is back. */
export async function followCompany(client: Transaction, companyId: number): Promise<void> {
  // Reads is_active from the company's row, so the caller must have changed that row first, in the
  // same transaction. The form's own is_active isn't touched: a form that somebody had closed
  // stays closed when the company returns. Publishing is left to the minutely pass.
  await client.query(
    `UPDATE registration_portals SET needs_publish = TRUE,
       archived_at = CASE WHEN company.is_active THEN NULL ELSE now() END
     FROM companies company WHERE company.id = $1 AND company_id = $1 AND deleted_at IS NULL`,
    [companyId],
  );
}

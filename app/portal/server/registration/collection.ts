// Brings home what people have sent through the forms. Each registration is stored once, whoever collects how often and
// whatever answer gets lost: the service keeps it until it hears that it has arrived.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudCall, callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import { authorOutside } from '../../../receivables/server/company-author.ts';
import type { FormField } from '../../common/registration.ts';
import { readTypedLine } from '../typed-lines.ts';
import type { PortalRow } from './portal-row.ts';
import { type RegistrationRow, regApplySubmission, regFindMatches } from './review.ts';

type Collected = Pick<PortalRow, 'id' | 'company_id' | 'fields' | 'auto_create'>;

const usual: CloudCall = { method: 'POST', retries: 0, timeoutMs: 20_000 };

/** Answers how many registrations are new. */
export async function regPullSubmissions(portals: readonly Collected[]): Promise<number> {
  if (portals.length === 0 || !(await isKnownToCloud())) return 0;
  const portal_ids = portals.map((portal) => portal.id);
  let stored = 0;
  for (;;) {
    const answer = await callCloud('/api/registration/sync/submissions', { ...usual, body: { portal_ids } });
    const { submissions, error } = fieldsOf(answer.body);
    if (!answer.ok || !Array.isArray(submissions)) throw new Error(readText(error) ?? `HTTP ${answer.status}`);
    const arrived: unknown[] = [];
    let fresh = 0;
    for (const submission of submissions.map(fieldsOf)) {
      const portal = portals.find(({ id }) => id === readId(submission.desktop_portal_id));
      const isNew = portal && (await keep(portal, submission).catch(noteFailure));
      if (typeof isNew !== 'boolean') continue;
      arrived.push(submission.id);
      if (isNew) fresh += 1;
    }
    stored += fresh;
    if (arrived.length === 0 || !(await acknowledge(arrived)) || fresh === 0) return stored;
  }
}

/** The failure of one holds up no other; it comes again. */
const noteFailure = (error: Error): null => {
  console.warn('A registration could not be stored yet:', error.message);
  return null;
};

const acknowledge = (ids: unknown[]): Promise<boolean> =>
  callCloud('/api/registration/sync/acknowledge', { ...usual, body: { ids } }).then(
    (answer) => answer.ok,
    () => false,
  );

async function keep({ id, company_id, fields, auto_create }: Collected, submission: Record<string, unknown>) {
  const key = readText(submission.id);
  if (!key) throw new Error('it has no id');
  const sentAt = new Date(String(submission.submitted_at));
  const author = await authorOutside(company_id, 'Sign-up form', '');
  return transaction(async (client) => {
    const { rows } = await client.query<RegistrationRow>(
      `INSERT INTO registration_submissions (company_id, portal_id, arrival_key, answers, submitted_at)
       VALUES ($1, $2, $3, $4, $5) ON CONFLICT (company_id, arrival_key) DO NOTHING RETURNING *`,
      [
        company_id,
        id,
        key.slice(0, 200),
        JSON.stringify(readAnswers(fields, submission.answers)),
        Number.isNaN(sentAt.getTime()) ? new Date() : sentAt,
      ],
    );
    const [registration] = rows;
    if (!registration) return false;
    // Somebody of that name may be the same person: a member of the company knows.
    if (auto_create && (await regFindMatches(client, company_id, registration.answers)).length === 0)
      await client
        .savepoint(() => regApplySubmission(client, { ...author, userId: null }, registration, null))
        .catch((error: Error) => console.warn(`Registration ${registration.id} waits for a person: ${error.message}`));
    return true;
  });
}

/** What the customer's columns have room for; other answers are texts of any length. */
const longest: Readonly<Record<string, number>> = {
  first_name: 100,
  last_name: 100,
  company_name: 100,
  contact_name: 200,
  email: 254,
  phone: 40,
  address: 255,
  city: 50,
  state: 50,
  zip: 20,
  country: 100,
};
const longestText = 4000;

/** Strangers' texts: only what the form asks for, and no more of it than is stored. */
export function readAnswers(fields: readonly FormField[], sent: unknown): Record<string, string> {
  const given = fieldsOf(sent);
  const answers = fields.flatMap(({ key, type }) => {
    const read = type === 'textarea' ? readText : readTypedLine;
    const value = given[key];
    const text = Array.isArray(value) ? value.map(read).filter(Boolean).join(', ') : read(value);
    return text ? [[key, text.slice(0, longest[key] ?? longestText).toWellFormed()]] : [];
  });
  return Object.fromEntries(answers);
}

/**
 * The forms worth asking about: those that are open, or were until a day ago, so that the last registrations arrive. A form
 * that was closed or changed while the service was out of reach stays among them until it knows.
 */
export async function regPollablePortals(companyId: number | null): Promise<PolledPortal[]> {
  const { rows } = await database.query<PolledPortal>(
    `SELECT portal.*, deleted_at IS NOT NULL AND NOT EXISTS (
         SELECT FROM registration_portal_retired_tokens retired WHERE retired.share_token = portal.share_token
       ) AS is_ending
     FROM registration_portals portal
     WHERE ($1::integer IS NULL OR company_id = $1) AND CASE WHEN deleted_at IS NOT NULL THEN settled_at IS NULL
       ELSE needs_publish AND last_published_at IS NOT NULL OR COALESCE(LEAST(
         closes_at, archived_at, CASE WHEN NOT is_active THEN COALESCE(deactivated_at, '-infinity') END
       ), 'infinity') > now() - ${REG_CLOSE_GRACE_SQL} END
     ORDER BY id`,
    [companyId],
  );
  return rows;
}

const REG_CLOSE_GRACE_SQL = "interval '1 day'";

export interface PolledPortal extends PortalRow {
  /** It is deleted, and nobody registers there any more: what is collected now is the last. */
  is_ending: boolean;
}

/** Called after a collection that has succeeded. */
export async function settleDeletedPortals(portals: readonly PolledPortal[]): Promise<void> {
  const ids = portals.filter((portal) => portal.is_ending).map((portal) => portal.id);
  if (ids.length > 0)
    await database.query('UPDATE registration_portals SET settled_at = now() WHERE id = ANY ($1)', [ids]);
}

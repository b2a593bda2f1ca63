// Fetches what payees have submitted to the hosted portal. Each submission becomes one request, whoever pulls how often and
// whatever answer gets lost, and nothing that a payee wrote disappears.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { callCloud, isKnownToCloud, refusalOfCloud, unreachable } from '../../../frame/server/cloud.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { priorities } from '../../common/requests.ts';
import { type NewFile, storeFile } from '../requests/files.ts';
import { readPaymentMethod } from '../requests/request-fields.ts';
import { createRequest } from '../requests/requests.ts';
import { findIdentifier, keepIdentifier, tellPortal } from './portal-sync.ts';
import { digestOf } from './profiles.ts';

/** How many submissions wait. Whatever goes wrong is none: the page asks again. */
export async function countWaiting(companyId: number): Promise<number> {
  // Local changes go out before the service is asked for its count.
  await tellPortal(companyId);
  const identifier = await findIdentifier(companyId);
  if (!identifier || !(await isKnownToCloud())) return 0;
  try {
    const query = new URLSearchParams({ company_identifier: identifier });
    const { ok, body } = await callCloud(`/api/tamrix/sync/check?${query}`, { retries: 0, timeoutMs: 10_000 });
    const count = Number(fieldsOf(body).pending_count);
    // A refused call counts as none even if its body holds a number, and a missing pending_count
    // becomes NaN, which is none as well.
    return ok && Number.isInteger(count) ? count : 0;
  } catch {
    return 0;
  }
}

/**
 * One entry per company while its pull runs, in the memory of this process only. Pulls from
 * elsewhere are kept apart by the insert into tamrix_submissions in keep.
 */
const running = new Map<number, Promise<number>>();

/** Answers how many requests are new. Whoever asks while a pull is under way gets its answer. */
export function pullSubmissions(companyId: number): Promise<number> {
  // The entry goes away after a failure too, so the next call starts afresh. The removal can't
  // come before the set below, since callbacks of a promise run only after the present code has
  // finished.
  const pull = running.get(companyId) ?? fetchAll(companyId).finally(() => running.delete(companyId));
  running.set(companyId, pull);
  return pull;
}

/**
 * Goes round by round: read a page, drop what this pull has seen, store the rest, acknowledge what
 * is settled. It ends when a round settles nothing or the acknowledgement fails.
 */
async function fetchAll(companyId: number): Promise<number> {
  if (!(await isKnownToCloud())) throw badRequest('This installation is not connected to the payee portal');
  await tellPortal(companyId);
  const identifier = await keepIdentifier(companyId);
  /** The portal may hand out again what waits, or what it was told has arrived. */
  const seen = new Set<string>();
  let imported = 0;
  for (;;) {
    // The empty page leaves no ids to acknowledge, so the loop ends below and returns the count so
    // far. With nothing imported yet, the caller gets the error.
    const handedOut = await readPage(identifier).catch((error) => {
      // What has arrived so far is worth more than the failure; the rest comes next time.
      if (imported > 0) return [];
      throw error;
    });
    // Without this, a portal that keeps handing out an acknowledged submission would keep the loop
    // going for ever: it would be 'known' each time, be acknowledged again and lead to another
    // round.
    const page = handedOut.filter(({ id }) => !seen.has(String(id)));
    for (const { id } of page) seen.add(String(id));
    const outcomes = await storeAll(companyId, page);
    imported += outcomes.filter((outcome) => outcome === 'new').length;
    // Ids are taken from the whole page before filtering, so that each place still matches its
    // outcome. With 'new', 'waits' and 'known' for ids 1, 2 and 3, ids 1 and 3 are acknowledged
    // and 2 is left to come again.
    const ids = page.map((submission) => submission.id).filter((_, place) => outcomes[place] !== 'waits');
    // If the acknowledgement gets lost, the requests are stored all the same. The next pull is
    // handed them again, finds them 'known' and acknowledges them then.
    if (ids.length === 0 || !(await acknowledge(ids))) return imported;
  }
}

/**
 * Nothing in a submission has been checked, so each field has to pass through a reader before it
 * is used.
 */
type Submission = Record<string, unknown>;

async function readPage(identifier: string): Promise<Submission[]> {
  const query = new URLSearchParams({ company_identifier: identifier });
  const call = { retries: 1, timeoutMs: 30_000 };
  const answer = await callCloud(`/api/tamrix/sync/submissions?${query}`, call).catch((error) => {
    throw unreachable(error);
  });
  if (!answer.ok) throw refusalOfCloud(answer.status, 'The payee portal refused to hand over its submissions');
  const { submissions } = fieldsOf(answer.body);
  // An answer without a list counts as an empty page, which ends the pull without an error.
  return Array.isArray(submissions) ? submissions.map(fieldsOf) : [];
}

/**
 * Never rejects: a refusal and a broken connection are both false. By this time the submissions
 * are committed, so a failure here mustn't turn the pull into an error.
 */
async function acknowledge(ids: unknown[]): Promise<boolean> {
  const call = { method: 'POST', body: { ids }, retries: 1, timeoutMs: 30_000 } as const;
  return callCloud('/api/tamrix/sync/acknowledge', call).then(
    (answer) => answer.ok,
    () => false,
  );
}

/**
 * 'known' was stored by an earlier attempt, and 'left out' came through access that had ended.
 * Only 'waits' isn't acknowledged, so anything that may succeed later has to end up as that.
 */
type Outcome = 'new' | 'known' | 'left out' | 'waits';

/** Receipts are large: two groups of so many submissions are in memory at a time, and each commits once. */
const atOnce = 5;

/**
 * In the order of the group, with null for a submission whose files couldn't all be fetched.
 */
type Fetched = (FetchedFiles | null)[];

/** While one group is stored, the files of the next are on their way. */
async function storeAll(companyId: number, page: readonly Submission[]): Promise<Outcome[]> {
  const outcomes: Outcome[] = [];
  let coming = fetchGroup(page.slice(0, atOnce));
  for (let start = 0; start < page.length; start += atOnce) {
    const fetched = await coming;
    // Not awaited until the next round. That can't leave a rejection unhandled, because fetchGroup
    // turns each failure into null. For 12 submissions the groups are 0 to 4, 5 to 9 and 10 to 11;
    // past the end the slice is empty and resolves at once.
    coming = fetchGroup(page.slice(start + atOnce, start + 2 * atOnce));
    outcomes.push(...(await storeGroup(companyId, page.slice(start, start + atOnce), fetched)));
  }
  return outcomes;
}

/**
 * The submissions of a group are fetched side by side, the files of each one after another.
 * Catching per submission keeps one missing answer from failing the whole group.
 */
const fetchGroup = (group: readonly Submission[]): Promise<Fetched> =>
  Promise.all(group.map((submission) => fetchFiles(submission.files).catch(noteFailure)));

/** The failure of one holds up no other; it comes again with the next pull. */
async function storeGroup(companyId: number, group: readonly Submission[], fetched: Fetched): Promise<Outcome[]> {
  // The files are in memory before the transaction opens, so it holds no locks while waiting for
  // the portal.
  const storing = transaction(async (client) => {
    const outcomes: Outcome[] = [];
    for (const [place, submission] of group.entries()) {
      const files = fetched[place];
      // Without files there is nothing to try, and null becomes 'waits'. The savepoint has to undo
      // all that keep wrote, its row in tamrix_submissions included, or the next pull would take a
      // failed submission for a known one. It also lets the transaction go on, which PostgreSQL
      // otherwise refuses after an error.
      const outcome = files && client.savepoint(() => keep(client, companyId, submission, files)).catch(noteFailure);
      outcomes.push((await outcome) ?? 'waits');
    }
    return outcomes;
  });
  // If the commit fails, nothing of the group is stored, so all its submissions wait, even those
  // whose outcome was already 'new'.
  return (await storing.catch(noteFailure)) ?? group.map(() => 'waits');
}

/**
 * Returns null so that it can stand directly in a catch, where the callers read null as not stored
 * yet.
 */
const noteFailure = (error: Error): null => {
  console.warn('A submission to the payee portal could not be stored yet:', error.message);
  return null;
};

interface FetchedFiles {
  files: NewFile[];
  /** Those that the service no longer has, by name. */
  lost: string[];
}

async function fetchFiles(named: unknown): Promise<FetchedFiles> {
  const fetched: FetchedFiles = { files: [], lost: [] };
  // Anything but a list means no files, so a submission without receipts goes through.
  for (const { id, name, type } of Array.isArray(named) ? named.map(fieldsOf) : []) {
    // The id comes from the submission, so it is escaped to remain a single part of the path.
    const path = `/api/tamrix/sync/files/${encodeURIComponent(String(id))}`;
    const { ok, status, body } = await callCloud(path, { retries: 1, timeoutMs: 60_000 });
    const { data } = fieldsOf(body);
    const fileName = readText(name) ?? 'receipt';
    // There are three ways on: the content is kept, a file that is gone is noted by name, and
    // anything else throws, so the whole submission waits. Throwing for a 404 or 410 as well would
    // make it wait for a file that isn't coming back.
    if (ok && typeof data === 'string')
      fetched.files.push({ name: fileName, type: readText(type), content: Buffer.from(data, 'base64') });
    else if (status === 404 || status === 410) fetched.lost.push(fileName);
    else throw new Refusal(502, `The portal answered ${status} when it was asked for ${fileName}`);
  }
  return fetched;
}

async function keep(
  client: Transaction,
  companyId: number,
  submission: Submission,
  { files, lost }: FetchedFiles,
): Promise<Outcome> {
  const key = readText(submission.id);
  if (!key) throw new Error('it has no id');
  // Claims the submission before anything else is written. If another transaction is storing the
  // same key, PostgreSQL makes this insert wait for it: once that one commits, no row is inserted
  // here and the outcome is 'known'.
  const { rowCount } = await client.query(
    'INSERT INTO tamrix_submissions (company_id, submission_key) VALUES ($1, $2) ON CONFLICT DO NOTHING',
    [companyId, key],
  );
  if (rowCount === 0) return 'known';
  const origin = await findOrigin(client, companyId, submission);
  // A normal return, so the claimed key is committed. Should the submission be handed out again,
  // it is 'known' and isn't judged a second time.
  if (origin.hasEnded) return 'left out';
  const name = readText(submission.submitted_by_name);
  // No user of this installation stands behind the request, so userId is null and the label
  // carries the name the payee gave.
  const caller: Author = { companyId, userId: null, actor: { id: 0, ip: '', label: name ?? 'Payee portal' } };
  const { columns, isReadable } = readSubmission(submission, name);
  const { portalUserId, profileId } = origin;
  const columnsOfOrigin = { submitted_by_portal_user_id: portalUserId, portal_profile_id: profileId };
  // The origin comes from the lookups above and is spread last, so it takes precedence over the
  // columns read from the submission.
  const request = await createRequest(client, caller, { ...columns, ...columnsOfOrigin }, !isReadable);
  for (const file of files) await storeFile(client, caller, request.id, file);
  if (lost.length > 0)
    await client.query('INSERT INTO tamrix_messages (request_id, message, is_internal) VALUES ($1, $2, TRUE)', [
      request.id,
      `The portal no longer had these files: ${lost.join(', ')}`,
    ]);
  return 'new';
}

/** What a stranger may fill in. Statuses, ids and further addressees aren't theirs to set. */
function readSubmission(submission: Submission, submitter: string | null) {
  // An amount that can't be read, or isn't above zero, doesn't lose the submission. It is stored
  // as 0 and the text moves into the description: "about fifty" becomes "Amount as submitted:
  // about fifty", and an empty field "none".
  const text = readText(submission.amount) ?? '';
  const cents = parseAmount(text);
  const isReadable = cents !== null && cents > 0;
  const description = readText(submission.description);
  const unread = isReadable ? null : `Amount as submitted: ${text || 'none'}`;
  const isVendor = submission.pay_to_type === 'vendor';
  // Values outside the known choices fall back: any pay_to_type but 'vendor' is 'submitter', and
  // an unknown priority is 'normal'. In the description empty parts are dropped before joining, so
  // no stray blank lines remain.
  const columns = {
    title: readText(submission.title) ?? `Request of ${submitter ?? 'a payee'}`,
    description: [description, unread].filter(Boolean).join('\n\n') || null,
    amount: centsToDecimal(isReadable ? cents : 0),
    category: readText(submission.category)?.slice(0, 200) ?? null,
    priority: priorities.find((each) => each === submission.priority) ?? 'normal',
    due_date: readDate(submission.due_date),
    pay_to_type: isVendor ? 'vendor' : 'submitter',
    pay_to_name: readText(submission.pay_to_name),
    pay_to_zelle_email: readText(submission.pay_to_zelle_email),
    pay_to_zelle_phone: readText(submission.pay_to_zelle_phone),
    preferred_payment_method: readPaymentMethod(submission.preferred_payment_method),
    submitted_by_name: submitter,
    submitted_by_email: readText(submission.submitted_by_email) ?? readText(submission.portal_user_email),
  };
  return { columns, isReadable };
}

interface Origin {
  portalUserId: number | null;
  profileId: number | null;
  /** It came through access that had ended here, while the service hadn't heard of that yet. */
  hasEnded: boolean;
}

/** What was submitted before an end still counts, and so does what nobody here knows: the service let it in. */
async function findOrigin(client: Transaction, companyId: number, submission: Submission): Promise<Origin> {
  // Without a readable time a submission counts as sent just now, so any end that has already
  // passed applies to it.
  const submittedAt = new Date(String(submission.submitted_at));
  const moment = Number.isNaN(submittedAt.getTime()) ? new Date() : submittedAt;
  const email = readText(submission.portal_user_email);
  const token = readText(submission.share_token);
  const digest = token && digestOf(token);
  // Lookup and update in one. GREATEST skips null and keeps an older submission from moving
  // last_login back. An ended_at of null gives false through IS TRUE. For access that ended at
  // 10:00, a submission of 9:00 counts and one of 10:00 doesn't.
  const { rows: users } = await client.query<{ id: number; has_ended: boolean }>(
    `UPDATE tamrix_portal_users SET last_login = GREATEST(last_login, $3)
     WHERE company_id = $1 AND lower(email) = lower($2) RETURNING id, ended_at <= $3 IS TRUE AS has_ended`,
    [companyId, email, moment],
  );
  // Matches by token or by profile number; a null on either side matches nothing. Besides its own
  // end, a profile counts as ended for a token when it is no longer in link mode and was last
  // changed before the submission.
  const { rows: profiles } = await client.query<{ id: number; has_ended: boolean }>(
    `SELECT id, ended_at <= $4 IS TRUE
       -- Only invited people may use it now, and since its last change at the latest.
       OR share_digest = $2 IS TRUE AND access_mode <> 'link' AND updated_at <= $4 AS has_ended
     FROM tamrix_portal_profiles
     WHERE company_id = $1 AND (share_digest = $2 OR id = $3)`,
    [companyId, digest, readId(submission.desktop_profile_id), moment],
  );
  // Covers access whose row is gone. An email or profile number counts only if no row was found
  // for it above, so someone removed and invited again is judged by the present row. A token
  // digest counts in any case, as a replaced token belongs to a profile that still exists.
  const { rows: ended } = await client.query<{ has_ended: boolean }>(
    `SELECT EXISTS (
       SELECT FROM tamrix_ended_access
       WHERE company_id = $1 AND ended_at <= $2
         AND (lower(email) = lower($3) AND $4 OR share_digest = $5 OR profile_number = $6 AND $7)
     ) AS has_ended`,
    [
      companyId,
      moment,
      email,
      users.length === 0,
      digest,
      readId(submission.desktop_profile_id),
      profiles.length === 0,
    ],
  );
  // A single end is enough to leave the submission out, whichever of the three lookups reports it.
  return {
    portalUserId: users[0]?.id ?? null,
    profileId: profiles[0]?.id ?? null,
    hasEnded: [...users, ...profiles, ...ended].some((each) => each.has_ended),
  };
}

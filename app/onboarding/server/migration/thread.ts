// The conversation between a customer and the people who move their books: the job's ticket at the maker's support service. It
// belongs to whoever opened the job.
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { appVersion } from '../../../frame/server/branding.ts';
import { type CloudAnswer, callCloud } from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { digestOf } from '../../../practice/server/remote/identity.ts';
import { type MigrationJob, platforms, recordDetails } from '../../common/migration/answers.ts';
import { isFileKind, WHITE_GLOVE_FILE_KINDS } from '../../common/migration/file-kinds.ts';
import { findJob, type StoredJob } from './jobs.ts';

/**
 * Each call to the service gets 15 seconds and no second try, since somebody may be waiting for
 * the answer.
 */
const timeoutMs = 15_000;
const longestMessage = 10_000;

/** What the maker's team needs to get in. It goes there with the ticket, and in no text that people read. */
export interface OperatorPass {
  invitation_code: string;
  relay_connection_id: string | null;
}

interface Contact {
  email: string | null;
  name: string | null;
}

/** The installation proves itself with each call, whoever writes. */
export async function whiteGloveContact(userId: number | null): Promise<Contact> {
  const { rows } = await database.query<{ email: string | null; username: string | null }>(
    'SELECT email, username FROM users WHERE id = $1',
    [userId],
  );
  // An empty string counts as no address or name, hence `||` and not `??`. An unknown user gives
  // null for both, and the callers put "Customer" in place of the name.
  return { email: rows[0]?.email || null, name: rows[0]?.username || null };
}

/**
 * The id is encoded because it becomes one segment of the path: a slash or question mark in it
 * would otherwise lead to another address.
 */
const messagesOf = (ticketId: string) => `/api/bug-reports/${encodeURIComponent(ticketId)}/messages`;

async function post(
  job: MigrationJob,
  userId: number | null,
  message: string,
  further: object = {},
  requestKey?: string,
): Promise<CloudAnswer> {
  // Messages go out under the address of whoever opened the job, and under the writer's only where
  // no opener is recorded. readThread and openWhiteGloveTicket choose in the same way; if one of
  // them differed, the service would see two different people on one ticket.
  const { email, name } = await whiteGloveContact(job.created_by ?? userId);
  const body = { email, message, sender_name: name ?? 'Customer', ...further };
  return callCloud(messagesOf(job.ticket_id!), { method: 'POST', body, timeoutMs, retries: 0, requestKey });
}

/** Tells the team of a change. Nobody's work fails for it. */
export async function postWhiteGloveTicketNote(
  job: MigrationJob | null,
  userId: number | null,
  message: string,
  further?: object,
  requestKey?: string,
): Promise<void> {
  // Without a job or a ticket there is nobody to tell, and the note is dropped without an error.
  if (!job?.ticket_id) return;
  try {
    await post(job, userId, message, further, requestKey);
  } catch (error) {
    console.error('A note could not be posted on the migration ticket:', (error as Error).message);
  }
}

/** Without it the team couldn't come in: true once they have it. */
export async function sendAccess(job: StoredJob, userId: number, pass: OperatorPass): Promise<boolean> {
  const message = 'I have given you new access to my books.';
  // The key follows from the pass: sending the same invitation again gives the same key, and a new
  // invitation gives another. The digest stands in for the code, so the code itself doesn't appear
  // in the key.
  const key = `${job.ticket_key}-access-${digestOf(pass.invitation_code).slice(0, 16)}`;
  // A call that fails and an answer that isn't ok both come out as false, so the caller has one
  // case to handle and no error to catch.
  const answer = await post(job, userId, message, { operator_access: pass }, key).catch(() => null);
  return answer?.ok === true;
}

const nameOfKind = (kind: string) => (isFileKind(kind) ? WHITE_GLOVE_FILE_KINDS[kind].label : kind);

/** Opens the job's ticket, by which the team hears of it. The service knows it again, whoever asks a second time. */
export async function openWhiteGloveTicket(
  job: StoredJob,
  files: readonly { file_kind: string }[],
  missing: readonly string[],
  userId: number,
  access: { invitationId: number; pass: OperatorPass } | null,
): Promise<string> {
  const { email, name } = await whiteGloveContact(job.created_by ?? userId);
  // Each kind is named once, however many files there are of it: three files of one kind give one
  // entry.
  const kinds = [...new Set(files.map((file) => nameOfKind(file.file_kind)))];
  // Platform and record detail fall back to the stored word where they have no label. Lines
  // without a value, such as missing notes, are left out when the description is put together.
  const lines = [
    ['Coming from', platforms[job.platform as keyof typeof platforms] ?? job.platform],
    [job.history_depth === 'full' ? 'Everything since' : 'Migration date', job.cutover_date],
    ['Invoices and bills', recordDetails[job.record_detail as keyof typeof recordDetails] ?? job.record_detail],
    ['Other systems', job.connected_systems],
    ['Notes', job.customer_notes],
    ['Start by', job.start_by],
    ['Files', kinds.join(', ') || 'none yet'],
    ['Still missing for the proof', missing.map(nameOfKind).join(', ') || 'nothing'],
  ];
  const answer = await callCloud('/api/bug-reports', {
    method: 'POST',
    requestKey: job.ticket_key,
    retries: 0,
    timeoutMs,
    body: {
      contact_email: email,
      contact_name: name ?? 'Customer',
      subject: `[Assisted migration] ${job.company_name}`,
      description: lines.flatMap(([label, value]) => (value ? `${label}: ${value}` : [])).join('\n'),
      severity: 'normal',
      category: 'white-glove-import',
      app_version: appVersion,
      operator_access: access?.pass ?? null,
    },
  });
  const id = fieldsOf(answer.body).report_id;
  // An answer that is ok but has no id is a failure as well. Nothing has been written to the job
  // by then, so the ticket can be asked for again with the same key.
  if (!answer.ok || !id) throw new Error(`The service answered ${answer.status} to a migration ticket`);
  // Both at once: whoever found the ticket alone would send the access a second time.
  const { rows } = await database.query<{ ticket_id: string }>(
    `UPDATE white_glove_jobs SET ticket_id = COALESCE(ticket_id, $2), updated_at = now(),
       sent_invitation_id = CASE WHEN ticket_id IS NULL THEN $3 ELSE sent_invitation_id END
     WHERE id = $1 RETURNING ticket_id`,
    [job.id, String(id), access?.invitationId ?? null],
  );
  // The first ticket stays. If the job already holds "A" and this call comes with "B", COALESCE
  // keeps "A" and the recorded invitation doesn't change, because the CASE sees the row as it was
  // before the update. Both callers then return "A". The own id is used only if the job's row is
  // gone.
  return rows[0]?.ticket_id ?? String(id);
}

const notLoaded = 'Could not load the conversation just now';

async function readThread({ companyId, user }: CompanyCall) {
  const job = await findJob(companyId);
  // A job without a ticket is no error: the page gets an empty conversation.
  if (!job?.ticket_id) return { messages: [], ticketId: null };
  const { email } = await whiteGloveContact(job.created_by ?? user.id);
  const address = `${messagesOf(job.ticket_id)}?email=${encodeURIComponent(email ?? '')}`;
  const answer = await callCloud(address, { timeoutMs, retries: 0 }).catch(() => null);
  if (!answer) throw new Refusal(502, notLoaded);
  // Here the service did answer, so the refusal carries the ticket's id. The one above, for a call
  // that failed altogether, doesn't.
  if (!answer.ok) throw new Refusal(502, notLoaded, { ticketId: job.ticket_id });
  const { messages } = fieldsOf(answer.body);
  return { messages: Array.isArray(messages) ? messages : [], ticketId: job.ticket_id };
}

async function writeMessage({ companyId, user, body }: CompanyCall) {
  const { message, request_key } = fieldsOf(body);
  if (typeof message !== 'string' || message.trim() === '') throw badRequest('Write a message first');
  const job = await findJob(companyId);
  if (!job?.ticket_id) throw badRequest('There is no migration conversation open yet');
  // Longer messages are cut to 10,000 characters without a word to the writer. Blanks at the ends
  // are ignored by the check above but sent as they were written.
  const text = message.slice(0, longestMessage);
  // The key comes from the writer's side, so that a repeated attempt can carry the same one. A
  // missing key is passed as undefined, and the message then goes without any.
  const answer = await post(job, user.id, text, {}, textOrNull(request_key) ?? undefined).catch(() => null);
  if (!answer?.ok) throw new Refusal(502, 'Could not send that just now — try again in a moment');
  return { success: true };
}

const path = '/api/white-glove/job/messages';

export const threadRoutes: Route[] = [
  { method: 'GET', path, handle: readThread },
  { method: 'POST', path, handle: writeMessage },
];

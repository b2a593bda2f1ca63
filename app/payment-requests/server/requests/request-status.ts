// Changes of a request's status, and the decisions of its approvers.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type RequestStatus, requestStatuses } from '../../common/requests.ts';
import { logActivity } from './activity.ts';
import { isApproverOf } from './approvals.ts';
import { sendTamrixNewRequestAlert, tellSoon } from './notices.ts';
import { type HeldRequest, holdRequest, plain } from './requests.ts';

/**
 * These two statuses are the ones a reader may set as an approver, and the ones whose log entry
 * keeps the version of the terms that was decided on.
 */
const isDecision = (status: RequestStatus) => status === 'approved' || status === 'rejected';

/** `isReader`: the author's role writes nothing. As an approver they decide all the same. */
export async function changeStatus(
  author: Author,
  id: number,
  body: unknown,
  isReader: boolean,
): Promise<RequestStatus> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  // Read before the transaction opens, so an unknown status is refused without locking anything.
  const status = readStatus(fields.status);
  const notes = readText(fields.notes);
  await transaction(async (client) => {
    // The lock comes first: the approver check, the comparison of versions and the update must all
    // speak of the same row. An edit that goes through holdRequest waits until this is done.
    const request = await holdRequest(client, companyId, id);
    if (isReader) await requireApprover(client, author, status, [id]);
    // Approval alone is compared with what the person saw. With `terms_version` 1 in the body and
    // 2 in the row it is refused with 409, while a rejection goes through.
    if (status === 'approved') refuseChanged([request], { [id]: fields.terms_version });
    await client.query('UPDATE tamrix_requests SET status = $2, updated_at = now() WHERE id = $1', [id, status]);
    // `request` was read before the update, so its status is still the old one: "Status changed
    // from pending to paid". Notes, where given, take the place of this sentence.
    const details = notes ?? `Status changed from ${request.status} to ${status}`;
    await logActivity(client, author, id, {
      action: `status_${status}`,
      details,
      ...(isDecision(status) && { termsVersion: request.terms_version }),
    });
    // Someone who isn't named as an approver matches no row here, and neither does an author
    // without a user id, since a comparison with NULL is never true. The request's own status has
    // changed all the same.
    if (isDecision(status))
      await client.query(
        `UPDATE tamrix_request_approvals SET status = $3, notes = $4, decided_at = now()
         WHERE request_id = $1 AND approver_user_id = $2 AND status = 'pending'`,
        [id, userId, status, notes],
      );
    const summary = `Payment request ${request.request_number}: ${status}`;
    auditChange(client, companyId, actor, 'payment request', id, 'update', summary, {
      status: { from: request.status, to: status },
    });
    // Mails wait for the commit, so a change that is rolled back tells nobody. `request` still
    // carries the old status, which is why tellSoon is given the new one separately. Nothing waits
    // for the alert.
    client.afterCommit(() => {
      tellSoon(plain(request), status, notes);
      if (status === 'approved') void sendTamrixNewRequestAlert(plain(request), companyId);
    });
  });
  return status;
}

/** Answers how many requests have the status now. */
export async function changeStatuses(
  author: Author,
  body: unknown,
  isReader: boolean,
): Promise<{ status: RequestStatus; updated: number }> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  if (!Array.isArray(fields.request_ids) || fields.request_ids.length === 0)
    throw badRequest('Request IDs are required');
  const status = readStatus(fields.status);
  // Ids that can't be read are dropped instead of failing the batch. The check for an empty list
  // comes earlier, so a list of nothing but unreadable ids passes it and finds no requests.
  const ids = fields.request_ids.map(readId).filter((id) => id !== null);
  const updated = await transaction(async (client) => {
    // Other companies' ids simply find no row, and an id sent twice finds its row once. Locking in
    // the order of ids keeps two overlapping batches from waiting for each other in a circle. NO
    // KEY UPDATE still lets other transactions insert rows that refer to these requests.
    const { rows: requests } = await client.query<HeldRequest>(
      'SELECT * FROM tamrix_requests WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE',
      [companyId, ids],
    );
    const held = requests.map((request) => request.id);
    if (isReader) await requireApprover(client, author, status, held);
    // `terms_versions` maps ids to versions, such as {"7": 1}. One changed request refuses the
    // whole batch, and an id missing from the map isn't compared.
    if (status === 'approved') refuseChanged(requests, fieldsOf(fields.terms_versions));
    await client.query('UPDATE tamrix_requests SET status = $2, updated_at = now() WHERE id = ANY ($1)', [
      held,
      status,
    ]);
    // Writes the log of the whole batch in one statement. The name is the actor's label or else
    // the username, looked up once per request in the LATERAL part and used twice. Without any
    // name the details end in "by " instead of becoming NULL. `array_position` inserts the entries
    // in the order in which the caller sent the ids, not in the order of locking.
    await client.query(
      `INSERT INTO tamrix_activity_log (request_id, action, performed_by_user_id, performed_by_name, details, terms_version)
       SELECT request.id, 'batch_' || $2, $3, name, 'Batch ' || $2 || ' by ' || COALESCE(name, ''),
         CASE WHEN $5 THEN terms_version END
       FROM tamrix_requests request, LATERAL (SELECT COALESCE($4, (SELECT username FROM users WHERE id = $3)) AS name) who
       WHERE request.id = ANY ($1) ORDER BY array_position($6, request.id)`,
      [held, status, userId, actor.label ?? null, isDecision(status), ids],
    );
    // Runs over the rows as they were read before the update, so `from` has each request's own
    // earlier status.
    for (const request of requests)
      auditChange(
        client,
        companyId,
        actor,
        'payment request',
        request.id,
        'update',
        `Payment request ${request.request_number}: ${status}`,
        {
          status: { from: request.status, to: status },
        },
      );
    if (status === 'approved')
      client.afterCommit(() => {
        // The alerts go out one after another, while `void` lets the answer leave without waiting
        // for them.
        void (async () => {
          for (const request of requests) await sendTamrixNewRequestAlert(plain(request), companyId);
        })();
      });
    return held.length;
  });
  return { status, updated };
}

/**
 * Compares strictly with the known statuses, so another spelling, a number or a missing value is
 * answered with 400.
 */
function readStatus(value: unknown): RequestStatus {
  const status = requestStatuses.find((each) => each === value);
  if (!status) throw badRequest('Invalid status');
  return status;
}

async function requireApprover(
  client: Transaction,
  { userId }: Author,
  status: RequestStatus,
  requestIds: readonly number[],
): Promise<void> {
  // Called for readers only. The cheap conditions come first, so the database is asked just for a
  // decision by a known user. A reader who sets `paid` is refused even where they are an approver.
  if (userId !== null && isDecision(status) && (await isApproverOf(client, requestIds, userId))) return;
  throw forbidden('Your role only reads. You can approve or reject the requests that name you as an approver.');
}

/** Nobody approves or pays an amount or a payee that they haven't seen. Callers that say nothing take what is there. */
export function refuseChanged(requests: readonly HeldRequest[], seen: Record<string, unknown>): void {
  // `Number` lets "2" match 2. Text that is no number becomes NaN, which equals nothing, so it
  // counts as changed and is refused.
  const changed = requests.filter(({ id, terms_version: now }) => seen[id] !== undefined && Number(seen[id]) !== now);
  if (changed.length === 0) return;
  const names = changed.map((request) => `${request.title} (${request.request_number})`).join(', ');
  // `changedMeanwhile` reaches the body of the answer, where a page can tell this 409 from others
  // and load the request again.
  throw new Refusal(409, `The amount or the payee has changed since you looked: ${names}. Look at it again first.`, {
    changedMeanwhile: true,
  });
}

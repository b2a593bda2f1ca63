// Sends money from a linked bank account. Money that left can't be called back: everything is checked first, what is sent is
// stored before, and whatever the outcome, nothing is sent a second time by itself.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type CloudAnswer, CloudFailure, callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { type RequestKey, readRequestKey, requestKeyLock } from '../../../frame/server/request-keys.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { tryOut } from '../../../receivables/server/gateways/bookings.ts';
import type { SentTransfer } from '../../common/bank-transfers.ts';
import { bookTransfer } from './book-transfer.ts';
import type { PlannedTransfer, TransferOwner } from './transfer-owners.ts';

/** The body says all that is asked for, also which record is paid where the path names it. */
export async function sendTransfer<Plan extends PlannedTransfer>(
  author: Author,
  owner: TransferOwner<Plan>,
  body: unknown,
): Promise<SentTransfer> {
  // The key carries a digest of the whole body, so findSent can tell a repeated form from a
  // changed one that reuses its key.
  const key = readRequestKey({ request_key: fieldsOf(body).request_key, content: body });
  if (!key) throw badRequest('request_key is required');
  // This comes before the other checks, so a repeated form gets its stored answer even if the
  // cloud is no longer connected or the bill is paid by now.
  const earlier = await findSent(author.companyId, key);
  if (earlier) return earlier;
  if (!(await isKnownToCloud()))
    throw badRequest('This installation is not connected to the service that sends transfers');
  const plan = await owner.plan(author, body);
  // Comes before the row is stored, so a booking that the books refuse leaves no transfer behind.
  await tryOut((client) => owner.tryOut(client, author, plan));
  // The row has to be committed before the money moves: if the server stops during the call, the
  // transfer is still on record as 'unclear' and the same form can't send it again.
  const id = await storeTransfer(author, owner, plan, key);
  if (id === null) return (await findSent(author.companyId, key))!;
  // The service gets the form's key with the row's id, such as 'transfer-3:12'. After a refusal
  // the form is stored as a new row, say 13, and goes out as 'transfer-3:13', a new request to the
  // service. For a failed or unclear outcome keepOutcome throws, so booking is not reached.
  await keepOutcome(id, await send(plan, `${key.request_key}:${id}`));
  const reopenedYears = await bookTransfer(author, id);
  // The row is read again after booking. findSent gives an empty reopenedYears, so the years that
  // this booking reopened are put in over it.
  return { ...(await findSent(author.companyId, key))!, reopenedYears };
}

/** What became of the same form when it was sent before. */
async function findSent(
  companyId: number,
  { request_key: requestKey, content_digest: digest }: RequestKey,
): Promise<SentTransfer | null> {
  const { rows } = await query<Omit<SentTransfer, 'reopenedYears'> & { content_digest: string }>(
    `SELECT id, status, transaction_id, content_digest FROM bank_transfers WHERE company_id = $1 AND request_key = $2`,
    [companyId, requestKey],
  );
  if (!rows[0]) return null;
  const { content_digest, ...sent } = rows[0];
  // One key stands for one content. Answering with the earlier transfer would hide that the
  // changed form was never sent.
  if (content_digest !== digest)
    throw new Refusal(409, 'This transfer was sent already, as the form was then. Open the form anew for another one.');
  // A repeated form gets the same refusal as the first time, and nothing goes to the bank.
  // Transfers refused at once aren't found here, because keepOutcome has changed their key; one
  // that failed later still is, with its status.
  if (sent.status === 'unclear') throw unclear();
  return { ...sent, reopenedYears: [] };
}

/** Null when the same form is being sent at this moment. */
function storeTransfer<Plan extends PlannedTransfer>(
  author: Author,
  owner: TransferOwner<Plan>,
  plan: Plan,
  key: RequestKey,
): Promise<number | null> {
  const { companyId, actor } = author;
  const { pays, cents, payment, tellerAccountId } = plan;
  return journalTransaction(async (client) => {
    const place = [companyId, key.request_key];
    // Held until the transaction ends. A second sending of the same form waits here, then finds
    // the row of the first and returns null.
    await client.query(`SELECT pg_advisory_xact_lock(${requestKeyLock('$1', '$2')})`, place);
    const { rowCount } = await client.query(
      'SELECT FROM bank_transfers WHERE company_id = $1 AND request_key = $2',
      place,
    );
    if (rowCount > 0) return null;
    // Must run before the insert: an owner that looks for open transfers would otherwise come upon
    // this very row.
    await owner.hold(client, author, plan);
    const { id } = await insertRow<{ id: number }>(client, 'bank_transfers', companyId, {
      owner_type: owner.type,
      ...pays,
      amount: centsToDecimal(cents),
      payment: JSON.stringify(payment),
      teller_account_id: tellerAccountId,
      status: 'unclear',
      ...key,
    });
    await owner.noteStored?.(client, id, plan);
    const payee = owner.type === null ? 'a vendor' : plan.recipient.name;
    auditChange(
      client,
      companyId,
      actor,
      'bank_transfer',
      id,
      'create',
      `Transfer of ${formatMoney(cents)} to ${payee} sent`,
    );
    return id;
  });
}

/**
 * What send hands to keepOutcome. 'failed', 'returned' and 'unclear' end in a refusal there; other
 * statuses are stored in the bank's own words and go on to booking.
 */
interface Outcome {
  status: string;
  transferId?: string | null;
  detail?: string | null;
  /** Why nothing was sent. */
  reason?: string;
  /** The same for programs, where the service knows it. */
  errorType?: string;
}

/** One attempt. Only a plain refusal, or a service that wasn't there, is sure to have sent nothing. */
async function send(
  { recipient, tellerAccountId, cents, payment }: PlannedTransfer,
  requestKey: string,
): Promise<Outcome> {
  const body = {
    teller_account_id: tellerAccountId,
    amount: centsToDecimal(cents),
    memo: payment.notes,
    recipient,
  };
  try {
    // No retries: when an answer is lost, the money may have left already, and a second call could
    // send it twice.
    const call = { method: 'POST', body, requestKey, retries: 0, timeoutMs: 60_000 } as const;
    return outcomeOf(await callCloud('/api/bank/transfer', call));
  } catch (error) {
    // A refused connection means that the request never arrived. A timeout or a broken connection
    // proves nothing, so it counts as unclear.
    const isUnsent = error instanceof CloudFailure && error.errorType === 'connection_refused';
    console.warn('A transfer got no answer:', (error as Error).message);
    return isUnsent ? { status: 'failed', reason: 'The service could not be reached' } : { status: 'unclear' };
  }
}

/**
 * With these the service has turned the request down. Other error answers leave open whether money
 * moved: 422 becomes 'failed', 502 becomes 'unclear'.
 */
const plainRefusals = [400, 401, 402, 403, 404, 422, 429];

function outcomeOf({ ok, status, body }: CloudAnswer): Outcome {
  const fields = fieldsOf(body);
  if (!ok) {
    if (!plainRefusals.includes(status)) return { status: 'unclear' };
    const errorType = readText(fields.errorType) ?? undefined;
    return { status: 'failed', reason: readText(fields.error) ?? 'The bank refused the transfer', errorType };
  }
  const transferId = readText(fields.transfer_id ?? fields.id);
  const told = readText(fields.status);
  // A success that names neither a transfer nor a status confirms nothing. With an id alone, the
  // transfer counts as 'pending'.
  if (!transferId && !told) return { status: 'unclear' };
  const reason = readText(fields.failure_reason) ?? undefined;
  return { status: told ?? 'pending', transferId, detail: readText(fields.status_detail), reason };
}

/** Refuses what was not sent, and what nobody knows: neither is booked. The form of a plain refusal may be sent again. */
async function keepOutcome(id: number, outcome: Outcome): Promise<void> {
  const { status, transferId = null, detail = null, reason, errorType } = outcome;
  const isFailed = status === 'failed' || status === 'returned';
  // A failed row gives up its key: 'transfer-3' on row 12 becomes 'transfer-3:12', so findSent no
  // longer finds it and the form can be sent again. An unclear row keeps its key, which blocks
  // that. The update comes before the throw, so the outcome is on record even though the user gets
  // a refusal.
  await query(
    `UPDATE bank_transfers SET status = $2, teller_transfer_id = $3, status_detail = $4, failure_reason = $5,
       failed_at = CASE WHEN $6 THEN now() END, completed_at = CASE WHEN $2 = 'completed' THEN now() END, updated_at = now(),
       request_key = CASE WHEN $6 THEN request_key || ':' || id ELSE request_key END
     WHERE id = $1`,
    [id, status, transferId, detail, isFailed ? (reason ?? '') : null, isFailed],
  );
  if (isFailed)
    throw badRequest(`The transfer was not sent: ${reason ?? 'the bank refused it'}`, errorType ? { errorType } : {});
  if (status === 'unclear') throw unclear();
}

const unclear = () =>
  new Refusal(
    409,
    'The service did not confirm the transfer. It may have been sent all the same: look at your bank account before you pay again. Nothing was recorded in your books.',
    { transferUnclear: true },
  );

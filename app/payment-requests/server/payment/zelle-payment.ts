// Requests that are paid by bank transfer. Money that leaves has been approved as it is sent: for this amount and this payee.
import { randomUUID } from 'node:crypto';
import type { SentTransfer } from '../../../banking/common/bank-transfers.ts';
import { takeEntryBack } from '../../../banking/server/transfers/book-transfer.ts';
import { sendTransfer } from '../../../banking/server/transfers/send-transfer.ts';
import type { PlannedTransfer, TransferOwner } from '../../../banking/server/transfers/transfer-owners.ts';
import { findSource } from '../../../banking/server/transfers/transfer-source.ts';
import { openTransferRefusal } from '../../../banking/server/transfers/vendor-transfers.ts';
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { logActivity } from '../requests/activity.ts';
import { missingApprovals } from '../requests/approvals.ts';
import { refuseChanged } from '../requests/request-status.ts';
import { type HeldRequest, holdRequest } from '../requests/requests.ts';
import { rememberUnsupported } from '../requests/settings.ts';
import { describe, postPayment, settleRequest } from './payment-entry.ts';

interface ZellePayment extends PlannedTransfer {
  requestId: number;
  /** What was approved when the recipient was read. */
  termsVersion: number;
}

export async function payViaZelle(author: Author, id: number, body: unknown): Promise<SentTransfer> {
  const fields = fieldsOf(body);
  // An account that isn't linked for this company is refused here. The institution's name is kept
  // for the catch below.
  const source = await findSource(author.companyId, {
    tellerAccountId: readText(fields.teller_account_id) ?? '',
    accountId: readId(fields.source_account_id),
  });
  try {
    // The body's request_key wins over the random one, so a repeated form is recognised while a
    // call without a key counts as new. The id comes last, so the body can't name another request
    // than the path.
    return await sendTransfer(author, zellePayments, { request_key: randomUUID(), ...fields, id });
  } catch (error) {
    // Only adds to the settings; the refusal itself still goes on to the user.
    if (error instanceof Refusal && error.flags.errorType === 'unsupported_institution')
      await rememberUnsupported(author.companyId, source.institution_name);
    throw error;
  }
}

/**
 * What sending a transfer needs to know about requests. The plan is made first, hold checks it
 * again, book settles what was sent and takeBack undoes that. The type is the owner_type that the
 * queries here and in recordPayment look for, so they have to change together.
 */
export const zellePayments: TransferOwner<ZellePayment> = {
  type: 'payment request',
  plan: planPayment,
  // Posts the entry that book would post, so that a refusal by the ledger shows. It settles
  // nothing and leaves undoing the entry to its caller.
  async tryOut(client, author, { requestId, payment, cents }) {
    const request = await holdRequest(client, author.companyId, requestId);
    await post(client, author, request, payment, centsToDecimal(cents));
  },
  // The plan's transaction is over by now and its hold on the request with it, so everything that
  // may have changed is checked once more.
  async hold(client, author, { requestId, termsVersion, cents, isDespiteOthers }) {
    const request = await holdRequest(client, author.companyId, requestId);
    if (request.terms_version !== termsVersion)
      throw new Refusal(409, 'Somebody has just changed the amount or the payee. Look at the request again first.');
    await refuseUnpayable(client, request, cents);
    await refuseSecondTransfer(client, request, isDespiteOthers);
  },
  holdPaid: holdRequest,
  // The request becomes paid whether or not an entry is posted, as the money was sent. One left
  // without an entry can be given it by recordPayment.
  async book(client, author, transfer, isRefused) {
    const request = await holdRequest(client, author.companyId, transfer.owner_id!);
    const sum = formatMoney(toCents(transfer.amount)!);
    // Somebody may have recorded the payment while the bank was asked.
    const posted =
      request.transaction_id || isRefused
        ? null
        : await post(client, author, request, transfer.payment, transfer.amount);
    await settleRequest(client, author, request, {
      transactionId: posted?.id ?? null,
      amount: transfer.amount,
      action: 'zelle_payment',
      details: `${sum} sent by Zelle${posted || request.transaction_id ? '' : ', not in the books yet'}`,
    });
    // Where somebody recorded the payment meanwhile, that entry is the one to report.
    return { transaction_id: posted?.id ?? request.transaction_id, reopenedYears: posted?.reopenedYears ?? [] };
  },
  async takeBack(client, author, transfer, status) {
    const request = await holdRequest(client, author.companyId, transfer.owner_id!);
    const reopenedYears = await takeEntryBack(client, author, transfer, status);
    // Only 'paid' turns into 'approved'; another status stays. NULLIF clears the link only if it
    // is this transfer's entry: if that is 12, a request on 12 loses it and one on 15 keeps it. If
    // the transfer has no entry, the link stays as it is.
    await client.query(
      `UPDATE tamrix_requests SET updated_at = now(),
         status = CASE status WHEN 'paid' THEN 'approved' ELSE status END,
         transaction_id = NULLIF(transaction_id, $2)
       WHERE id = $1`,
      [request.id, transfer.transaction_id],
    );
    const details = `The Zelle payment of ${formatMoney(toCents(transfer.amount)!)} ${status === 'failed' ? 'failed' : 'came back'}`;
    await logActivity(client, author, request.id, { action: 'zelle_failed', details });
    return reopenedYears;
  },
};

/** Null where the request names no account: the desk then goes on offering to record the payment. */
async function post(
  client: Transaction,
  author: Author,
  request: HeldRequest,
  payment: PlannedTransfer['payment'],
  amount: string,
) {
  const [debitAccountId, creditAccountId] = [readId(payment.account_id), readId(payment.source_account_id)];
  // The same account on both sides would move nothing, so that counts as no account, too.
  if (!debitAccountId || !creditAccountId || debitAccountId === creditAccountId) return null;
  const description = payment.notes;
  return postPayment(client, author, request, {
    date: payment.payment_date,
    description,
    debitAccountId,
    creditAccountId,
    amount,
  });
}

/**
 * Runs in a transaction of its own. What it read goes along in the plan, with termsVersion to show
 * a later change.
 */
function planPayment(author: Author, body: unknown): Promise<ZellePayment> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    const request = await holdRequest(client, companyId, readId(fields.id) ?? 0);
    const cents = readAmount(fields.amount);
    if (cents === null) throw badRequest('Enter a valid amount.');
    refuseChanged([request], { [request.id]: fields.terms_version });
    await refuseUnpayable(client, request, cents);
    const { pay_to_zelle_email: email, pay_to_zelle_phone: phone } = request;
    if (!email && !phone) throw badRequest('The request has no Zelle address or phone number');
    const isVendor = request.pay_to_type === 'vendor';
    // A vendor goes by pay_to_name, anybody else by the name of whoever submitted the request. If
    // that is missing, pay_to_name serves, and at last 'Payee'.
    const name = (isVendor ? request.pay_to_name : request.submitted_by_name) ?? request.pay_to_name ?? 'Payee';
    const source_account_id = readId(fields.source_account_id);
    return {
      requestId: request.id,
      termsVersion: request.terms_version,
      pays: { owner_id: request.id },
      recipient: { name, type: isVendor ? 'business' : 'person', email, phone },
      tellerAccountId: String(fields.teller_account_id),
      cents,
      payment: {
        payment_date: todayLocal(),
        notes: describe(request),
        account_id: request.account_id,
        source_account_id,
      },
      isDespiteOthers: fields.despite_open_transfers === true,
    };
  });
}

async function refuseUnpayable(client: Transaction, request: HeldRequest, cents: number): Promise<void> {
  if (['paid', 'rejected', 'cancelled'].includes(request.status))
    throw badRequest(`This request is ${request.status} already.`);
  if (request.transaction_id) throw badRequest('The payment of this request is in the books already.');
  const asked = toCents(request.amount)!;
  // Less is allowed, and the request is paid by it: 40.00 for 50.00 passes, 50.01 doesn't.
  if (cents > asked) throw badRequest(`The request asks for ${formatMoney(asked)}. Change it first to send more.`);
  // Asked of the request as it is held now, since an approval given for earlier terms doesn't
  // count.
  const missing = await missingApprovals(client, request);
  if (missing.length > 0)
    throw new Refusal(409, `Still to be approved by ${missing.join(', ')}, as the request is now.`, {
      missing_approvals: missing,
    });
}

/** One that may have arrived is enough. Only where nobody knows whether the last one was sent, the user may decide. */
async function refuseSecondTransfer(client: Transaction, { id }: HeldRequest, isDespiteOthers: boolean): Promise<void> {
  // False sorts before true, so a transfer that did go out comes before an unclear one, even a
  // newer one. With number 1 pending and number 2 unclear the row is number 1, and insisting
  // doesn't help.
  const { rows } = await client.query<{ amount: string; status: string }>(
    `SELECT amount, status FROM bank_transfers
     WHERE owner_type = 'payment request' AND owner_id = $1 AND status NOT IN ('failed', 'returned')
     ORDER BY status = 'unclear', id DESC LIMIT 1`,
    [id],
  );
  const [other] = rows;
  // Nothing open, or one unclear transfer that the user accepts: go ahead. An unclear one without
  // that consent gets a refusal the user can answer.
  if (!other || (other.status === 'unclear' && isDespiteOthers)) return;
  if (other.status === 'unclear') throw openTransferRefusal(other);
  throw badRequest(`${formatMoney(toCents(other.amount)!)} were sent for this request already.`);
}

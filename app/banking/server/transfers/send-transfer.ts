// Sends a payment to a vendor from a linked bank account. Money that left can't be called back: everything is checked first,
// what is sent is stored before, and whatever the outcome, nothing is sent a second time by itself.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type CloudAnswer, CloudFailure, callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readRequestKey, requestKeyLock } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import {
  type Allocation,
  holdBills,
  isForeign,
  readAllocations,
} from '../../../purchases/server/payments/allocations.ts';
import { readPaymentHeader } from '../../../purchases/server/payments/bill-payments.ts';
import { recordBillPayment } from '../../../purchases/server/payments/payment-form.ts';
import { tryOut } from '../../../receivables/server/gateways/bookings.ts';
import type { SentTransfer, VendorBankInfo } from '../../common/bank-transfers.ts';
import { bookTransfer } from './book-transfer.ts';
import { readVendorBankInfo } from './vendor-bank-info.ts';

interface AskedTransfer {
  vendorId: number;
  recipient: VendorBankInfo;
  tellerAccountId: string;
  cents: number;
  allocations: Allocation[];
  /** What the payment form would send. */
  payment: Record<string, unknown>;
  /** The user knows of other transfers for these bills. */
  isDespiteOthers: boolean;
}

export async function sendTransfer(author: Author, body: unknown): Promise<SentTransfer> {
  const key = readRequestKey({ request_key: fieldsOf(body).request_key, content: body });
  if (!key) throw badRequest('request_key is required');
  const earlier = await findSent(author.companyId, key.request_key, key.content_digest);
  if (earlier) return earlier;
  if (!(await isKnownToCloud()))
    throw badRequest('This installation is not connected to the service that sends transfers');
  const asked = await readAsked(author.companyId, body);
  await tryOut((client) => recordBillPayment(client, author, asked.payment));
  const id = await storeTransfer(author, asked, key);
  if (id === null) return (await findSent(author.companyId, key.request_key, key.content_digest))!;
  await keepOutcome(id, await send(asked, `${key.request_key}:${id}`));
  const reopenedYears = await bookTransfer(author, id);
  return { ...(await findSent(author.companyId, key.request_key, key.content_digest))!, reopenedYears };
}

/** What became of the same form when it was sent before. */
async function findSent(companyId: number, requestKey: string, digest: string): Promise<SentTransfer | null> {
  const { rows } = await query<Omit<SentTransfer, 'reopenedYears'> & { content_digest: string }>(
    `SELECT id, status, transaction_id, content_digest FROM bank_transfers WHERE company_id = $1 AND request_key = $2`,
    [companyId, requestKey],
  );
  if (!rows[0]) return null;
  const { content_digest, ...sent } = rows[0];
  if (content_digest !== digest)
    throw new Refusal(409, 'This transfer was sent already, as the form was then. Open the form anew for another one.');
  if (sent.status === 'unclear') throw unclear();
  return { ...sent, reopenedYears: [] };
}

async function readAsked(companyId: number, body: unknown): Promise<AskedTransfer> {
  const fields = fieldsOf(body);
  const [vendorId, sourceId] = [readId(fields.vendor_id), readId(fields.source_id)];
  if (vendorId === null) throw badRequest('Please choose a vendor');
  const recipient = await readVendorBankInfo(companyId, vendorId);
  if (!recipient.has_bank_info) throw badRequest('No Zelle details on file for this vendor');
  const { rows } = await query<{ teller_account_id: string; linked_account_id: number }>(
    `SELECT teller_account_id, linked_account_id FROM bank_sync_accounts
     WHERE id = $1 AND company_id = $2 AND linked_account_id IS NOT NULL`,
    [sourceId, companyId],
  );
  if (!rows[0]) throw badRequest('Please choose the bank account that the money comes from');
  const { teller_account_id: tellerAccountId, linked_account_id: payment_account_id } = rows[0];
  if (Array.isArray(fields.credit_applications) && fields.credit_applications.length > 0)
    throw badRequest('Apply the credits first, then send what is left');
  const allocations = readAllocations(fields.allocations);
  const cents = toCents(fields.amount as string) ?? 0;
  if (cents <= 0) throw badRequest('Please enter the amount that is paid');
  const header = { ...readPaymentHeader(body), payment_account_id, payment_method: 'Zelle', reference_number: null };
  const amounts = allocations.map(({ bill_id, cents }) => ({ bill_id, amount: centsToDecimal(cents) }));
  const payment = { ...header, vendor_id: vendorId, amount: centsToDecimal(cents), allocations: amounts };
  const isDespiteOthers = fields.despite_open_transfers === true;
  return { vendorId, recipient, tellerAccountId, cents, allocations, payment, isDespiteOthers };
}

/** Null when the same form is being sent at this moment. */
function storeTransfer(
  author: Author,
  asked: AskedTransfer,
  key: { request_key: string; content_digest: string },
): Promise<number | null> {
  const { companyId, actor } = author;
  const { vendorId: vendor_id, allocations, cents, payment } = asked;
  return journalTransaction(async (client) => {
    const ids = allocations.map((each) => each.bill_id);
    await client.query(`SELECT pg_advisory_xact_lock(${requestKeyLock('$1', '$2')})`, [companyId, key.request_key]);
    const bills = await holdBills(client, companyId, ids);
    if ([...bills.values()].some(isForeign)) throw badRequest('Transfers pay bills in US dollars only');
    const { rowCount } = await client.query('SELECT FROM bank_transfers WHERE company_id = $1 AND request_key = $2', [
      companyId,
      key.request_key,
    ]);
    if (rowCount > 0) return null;
    if (!asked.isDespiteOthers) await refuseOthers(client, companyId, vendor_id, ids);
    const { allocations: _, ...header } = payment;
    const { id } = await insertRow<{ id: number }>(client, 'bank_transfers', companyId, {
      vendor_id,
      bill_id: ids[0] ?? null,
      amount: centsToDecimal(cents),
      payment: JSON.stringify(header),
      teller_account_id: asked.tellerAccountId,
      status: 'unclear',
      ...key,
    });
    await client.query(
      `INSERT INTO bank_transfer_bills (transfer_id, bill_id, amount)
       SELECT $1, * FROM unnest($2::integer[], $3::numeric[])`,
      [id, ids, allocations.map((each) => centsToDecimal(each.cents))],
    );
    const summary = `Transfer of ${formatMoney(cents)} to a vendor sent`;
    auditChange(client, companyId, actor, 'bank_transfer', id, 'create', summary);
    return id;
  });
}

/** Whoever can't see whether a transfer arrived is about to pay twice. */
async function refuseOthers(
  client: Transaction,
  companyId: number,
  vendorId: number,
  billIds: number[],
): Promise<void> {
  const { rows } = await client.query<{ amount: string; status: string; created_at: Date }>(
    `SELECT amount, status, created_at FROM bank_transfers transfer
     WHERE company_id = $1 AND vendor_id = $2 AND status NOT IN ('completed', 'failed', 'returned')
       AND (cardinality($3::integer[]) = 0
         OR EXISTS (SELECT FROM bank_transfer_bills WHERE transfer_id = transfer.id AND bill_id = ANY ($3)))
     ORDER BY id DESC LIMIT 1`,
    [companyId, vendorId, billIds],
  );
  if (!rows[0]) return;
  const sum = formatMoney(toCents(rows[0].amount)!);
  const sentence =
    rows[0].status === 'unclear'
      ? `Nobody knows whether an earlier transfer of ${sum} for this was sent. Look at your bank account first.`
      : `A transfer of ${sum} for this is under way already.`;
  throw new Refusal(409, sentence, { openTransfer: true });
}

interface Outcome {
  status: string;
  transferId?: string | null;
  detail?: string | null;
  /** Why nothing was sent. */
  reason?: string;
}

/** One attempt. Only a plain refusal, or a service that wasn't there, is sure to have sent nothing. */
async function send(
  { recipient, tellerAccountId, cents, payment }: AskedTransfer,
  requestKey: string,
): Promise<Outcome> {
  const body = {
    teller_account_id: tellerAccountId,
    amount: centsToDecimal(cents),
    memo: payment.notes,
    recipient: {
      name: recipient.zelle_recipient_name,
      type: recipient.zelle_recipient_type,
      email: recipient.zelle_email || null,
      phone: recipient.zelle_phone || null,
    },
  };
  try {
    const call = { method: 'POST', body, requestKey, retries: 0, timeoutMs: 60_000 } as const;
    return outcomeOf(await callCloud('/api/bank/transfer', call));
  } catch (error) {
    const isUnsent = error instanceof CloudFailure && error.errorType === 'connection_refused';
    console.warn('A transfer got no answer:', (error as Error).message);
    return isUnsent ? { status: 'failed', reason: 'The service could not be reached' } : { status: 'unclear' };
  }
}

const plainRefusals = [400, 401, 402, 403, 404, 422, 429];

function outcomeOf({ ok, status, body }: CloudAnswer): Outcome {
  const fields = fieldsOf(body);
  if (!ok) {
    if (!plainRefusals.includes(status)) return { status: 'unclear' };
    return { status: 'failed', reason: readText(fields.error) ?? 'The bank refused the transfer' };
  }
  const transferId = readText(fields.transfer_id ?? fields.id);
  const told = readText(fields.status);
  if (!transferId && !told) return { status: 'unclear' };
  const reason = readText(fields.failure_reason) ?? undefined;
  return { status: told ?? 'pending', transferId, detail: readText(fields.status_detail), reason };
}

/** Refuses what was not sent, and what nobody knows: neither is booked. The form of a plain refusal may be sent again. */
async function keepOutcome(id: number, { status, transferId = null, detail = null, reason }: Outcome): Promise<void> {
  const isFailed = status === 'failed' || status === 'returned';
  await query(
    `UPDATE bank_transfers SET status = $2, teller_transfer_id = $3, status_detail = $4, failure_reason = $5,
       failed_at = CASE WHEN $6 THEN now() END, completed_at = CASE WHEN $2 = 'completed' THEN now() END, updated_at = now(),
       request_key = CASE WHEN $6 THEN request_key || ':' || id ELSE request_key END
     WHERE id = $1`,
    [id, status, transferId, detail, isFailed ? (reason ?? '') : null, isFailed],
  );
  if (isFailed) throw badRequest(`The transfer was not sent: ${reason ?? 'the bank refused it'}`);
  if (status === 'unclear') throw unclear();
}

const unclear = () =>
  new Refusal(
    409,
    'The service did not confirm the transfer. It may have been sent all the same: look at your bank account before you pay again. Nothing was recorded in your books.',
    { transferUnclear: true },
  );

// Recording that a request was paid, by check or however else: one entry between the two accounts that somebody chose.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { refuseChanged } from '../requests/request-status.ts';
import { holdRequest } from '../requests/requests.ts';
import { postPayment, settleRequest } from './payment-entry.ts';

export interface RecordedPayment {
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

export function recordPayment(author: Author, id: number, body: unknown): Promise<RecordedPayment> {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const [debitAccountId, creditAccountId] = [readId(fields.debit_account_id), readId(fields.credit_account_id)];
  // The id comes from the path, so it is added to the fields by which a repeated form is known.
  // Such a repeat gets the first answer instead of the refusal below.
  return postOnce(companyId, { ...fields, id }, async (client) => {
    // The checks come after the hold, so nobody else can pay or record the request between them
    // and the entry.
    const request = await holdRequest(client, companyId, id);
    // The entry decides, not the status: a request that Zelle paid without posting is 'paid' but
    // still has to be recorded here.
    if (request.transaction_id) throw badRequest('The payment of this request is in the books already.');
    if (request.status === 'rejected' || request.status === 'cancelled')
      throw badRequest(`This request was ${request.status}. Reopen it before you record a payment.`);
    // The version that the user's form was filled in for; a change of payee or amount since then
    // is refused.
    refuseChanged([request], { [id]: fields.terms_version });
    if (!debitAccountId || !creditAccountId) throw badRequest('Please select both debit and credit accounts');
    if (debitAccountId === creditAccountId) throw badRequest('Debit and credit accounts must be different');
    if (!validateDate(fields.transaction_date, todayLocal())) throw badRequest('A valid date is required');
    // Both ids come from the body and could belong to another company.
    await requireOwn(client, companyId, { accounts: [debitAccountId, creditAccountId] });
    // What was sent by bank transfer is what the bank's statement will show. An unclear one may never have left.
    const { rows: sent } = await client.query<{ id: number; amount: string }>(
      `SELECT id, amount FROM bank_transfers
       WHERE owner_type = 'payment request' AND owner_id = $1 AND status NOT IN ('unclear', 'failed', 'returned')
       ORDER BY id DESC LIMIT 1`,
      [id],
    );
    // Of 50 asked for, 40 were sent: the entry is over 40. With no such transfer it is over the
    // request's amount.
    const amount = sent[0]?.amount ?? request.amount;
    if (toCents(amount)! <= 0) throw badRequest('Give the request an amount first');
    const entry = await postPayment(client, author, request, {
      date: String(fields.transaction_date).slice(0, 10),
      description: readText(fields.memo),
      debitAccountId,
      creditAccountId,
      amount,
    });
    // Ties the entry to the transfer. If the money comes back later, takeBack uses this id to
    // clear the request's link.
    if (sent[0])
      await client.query('UPDATE bank_transfers SET transaction_id = $2 WHERE id = $1', [sent[0].id, entry.id]);
    // After a Zelle payment the held request is 'paid' already, so settleRequest sends no second
    // notice.
    await settleRequest(client, author, request, {
      transactionId: entry.id,
      amount,
      action: 'payment_recorded',
      details: `Payment recorded as transaction #${entry.id}`,
    });
    return { transaction_id: entry.id, reopenedYears: entry.reopenedYears };
  });
}

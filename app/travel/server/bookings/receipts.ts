// The supplier pays the commission of a booking, and may pay another amount than was booked.
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { refuseIfReconciled } from '../../../ledger/server/reconciliation/reconciled-lock.ts';
import { agentShare } from '../../common/shares.ts';
import { bookingNamesSql } from '../booking-sql.ts';
import { ensureTravelAccounts, requireDepositAccount } from '../travel-accounts.ts';
import { bookingOwner, memos, postBookings } from './booking-entries.ts';
import { holdBooking, nameBooking, wasReceivedHere } from './bookings.ts';
import { tagEntries } from './entry-tags.ts';
import { lineOf, readHeld, sumOf } from './held-amounts.ts';

/**
 * The result of a posted payment: amount is the sum received as a decimal string, which is now
 * also the booking's commission.
 */
export interface ReceivedCommission {
  id: number;
  amount: string;
  reopenedYears: ReopenedYear[];
}

/**
 * What arrived becomes the commission, and the agent's share follows. The earning entry stays as it was booked: the entry of the
 * payment takes up the differences, so that reversing it brings the old figures back.
 */
export async function receiveCommission(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<ReceivedCommission> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  const date = readDate(fields.received_date);
  const cents = readAmount(fields.amount_received);
  const accounts = await ensureTravelAccounts(client, companyId);
  const booking = await holdBooking(client, companyId, id);
  const account = await requireDepositAccount(client, companyId, fields.deposit_account_id, 'Pick a deposit account');
  if (date === null) throw badRequest('Enter the date received');
  if (cents === null) throw badRequest('Enter a positive amount received');
  // A void booking needs its own message first, because the next check would tell the user that
  // its commission was received already.
  if (booking.status === 'void') throw new Refusal(409, 'This booking is void. Set it to booked first.');
  if (booking.status !== 'booked') throw new Refusal(409, 'The commission of this booking was received already.');
  // What the booking still holds as receivable, one amount for each account, debits positive. It
  // may lie on more than one account, so the entry below clears each where it stands.
  const due = await readHeld(client, accounts, [id], 'receivable');
  // With nothing due, the whole payment would count as new income, although the imported books
  // have earned this commission already.
  if (booking.synthesized_from_import && sumOf(due) === 0)
    throw new Refusal(
      409,
      'Nothing is due for this commission on Commissions Receivable: the imported books have it elsewhere, such as on an invoice. Receive the payment there, then edit the booking and set it to received.',
    );
  // A share that is still owed is a credit and so negative here, which makes the sum the part not
  // yet booked. At 80 percent, a commission booked at 100.00 holds -80.00; if 120.00 arrives, the
  // share is 96.00 and moreShare is 16.00.
  const owed = await readHeld(client, accounts, [id], 'payable');
  const moreShare = agentShare(cents, booking.agent_commission_percent) + sumOf(owed);
  const name = nameBooking(booking);
  const summary = `${name}: commission of ${formatMoney(cents)} received`;
  const change = { type: bookingOwner(id).type, ids: [id], action: 'receive', summary };
  return auditPostings(client, companyId, actor, change, async () => {
    // The lines cancel out whatever arrives. With 100.00 due, 120.00 received and 16.00 more
    // share, they are 120 on the deposit account, -100 receivable, -20 income, 16 expense and -16
    // payable. If less arrives than was due, the income line turns into a debit. A typed reference
    // wins over the booking's own, and either is cut to 100 characters.
    const posted = await postEntry(client, {
      companyId,
      userId,
      header: {
        ...{ transaction_date: date, transaction_type: 'Deposit', owner: bookingOwner(id) },
        description: await describeReceipt(client, id),
        reference_number: readText(fields.reference)?.slice(0, 100) ?? booking.booking_reference?.slice(0, 100),
      },
      lines: [
        lineOf(account, cents, [readText(fields.payment_method), readText(fields.notes)].filter(Boolean).join(' · ')),
        ...due.map((held) => lineOf(held.account_id, -held.cents, memos.receivable)),
        lineOf(accounts.income, sumOf(due) - cents, memos.income),
        lineOf(accounts.expense, moreShare, memos.expense),
        lineOf(accounts.payable, -moreShare, memos.payable),
      ],
    });
    await tagEntries(client, companyId, [{ ...booking, transaction_id: posted.id }]);
    // SQL evaluates the right-hand sides on the old row, so booked_commission keeps the amount
    // from before the payment, although commission_amount changes in the same statement.
    // reverseReceipt restores it from there. A booking whose agent was paid earlier goes straight
    // to paid.
    await client.query(
      `UPDATE travel_bookings SET status = CASE WHEN commission_paid_date IS NULL THEN 'commission_received' ELSE 'paid' END,
         commission_received_date = $2,
         commission_receipt_transaction_id = $3, booked_commission = COALESCE(commission_amount, 0), commission_amount = $4,
         books_differ = FALSE, updated_at = now()
       WHERE id = $1`,
      [id, date, posted.id, centsToDecimal(cents)],
    );
    return { id, amount: centsToDecimal(cents), reopenedYears: posted.reopenedYears };
  });
}

/**
 * Names that are missing drop out together with their dash: without a supplier, the text is
 * "Commission received — Smith, Eve".
 */
async function describeReceipt(client: Transaction, id: number): Promise<string> {
  const { rows } = await client.query<{ supplier_name: string | null; guest_name: string | null }>(
    `SELECT ${bookingNamesSql.columns} FROM travel_bookings booking ${bookingNamesSql.joins} WHERE booking.id = $1`,
    [id],
  );
  return ['Commission received', rows[0]!.supplier_name, rows[0]!.guest_name].filter(Boolean).join(' — ');
}

/** Takes the payment back. The commission is again what it was, unless somebody has changed it since. */
export async function reverseReceipt(client: Transaction, author: Author, id: number): Promise<ReopenedYear[]> {
  const { companyId, actor } = author;
  const booking = await holdBooking(client, companyId, id);
  const { status, commission_receipt_transaction_id: receiptId } = booking;
  // The payout rests on the received commission, so it has to be undone first. A paid booking
  // without a payout run passes on to the next check.
  if (status === 'paid' && booking.commission_payout_run_id !== null)
    throw new Refusal(409, 'The agent was paid for this booking. Void the payout run first.');
  // A paid booking counts as received only if its receipt was recorded here.
  const isReceived = status === 'commission_received' || (status === 'paid' && wasReceivedHere(booking));
  if (!isReceived) throw new Refusal(409, 'No commission was received for this booking.');
  const summary = `${nameBooking(booking)}: receipt of the commission reversed`;
  const change = { type: bookingOwner(id).type, ids: [id], action: 'reverse', summary };
  return auditPostings(client, companyId, actor, change, async () => {
    // A booking can be marked as received without an entry of its own. Then nothing is deleted,
    // and the commission stays as it is.
    const isOwn = wasReceivedHere(booking) && receiptId !== null;
    // This has to be read before takeBack, which deletes the entry whose lines are summed.
    const received = isOwn ? await readReceived(client, receiptId) : null;
    const reopenedYears = isOwn ? await takeBack(client, companyId, id, receiptId) : [];
    // Booked at 100.00 and received at 120.00, a commission that still says 120.00 goes back to
    // 100.00. If it was edited to 130.00 in the meantime, it stays 130.00.
    const isUntouched = received !== null && toCents(booking.commission_amount) === received;
    await client.query(
      `UPDATE travel_bookings SET status = 'booked', commission_received_date = NULL, booked_commission = NULL,
         commission_receipt_transaction_id = NULL, commission_amount = $2, updated_at = now()
       WHERE id = $1`,
      [id, isUntouched ? booking.booked_commission : booking.commission_amount],
    );
    // Posting comes after the update, since postBookings gets only the id and must find the
    // booking as booked again. Both steps may reopen years, so the caller gets both lists.
    return [...reopenedYears, ...(await postBookings(client, author, [id])).reopenedYears];
  });
}

async function takeBack(
  client: Transaction,
  companyId: number,
  id: number,
  receiptId: number,
): Promise<ReopenedYear[]> {
  // The check has to precede the deletion: once the entry is gone, nothing is left to compare with
  // a reconciliation.
  await refuseIfReconciled(client, companyId, receiptId, 'Cannot reverse this receipt');
  return deleteTransaction(receiptId, companyId, { owner: bookingOwner(id), client });
}

/** What arrived at the bank: the entry earns as much as it pays in. */
async function readReceived(client: Transaction, receiptId: number): Promise<number> {
  // Credits count as positive here. Lines of -100.00 receivable and -20.00 income give 120.00;
  // with only 70.00 received, -100.00 and a debit of 30.00 give 70.00.
  const { rows } = await client.query<{ amount: string }>(
    `SELECT -sum(debit - credit) AS amount FROM transaction_entries WHERE transaction_id = $1 AND memo = ANY ($2)`,
    [receiptId, [memos.receivable, memos.income]],
  );
  // The sum over no matching lines is NULL, which counts as 0.
  return toCents(rows[0]!.amount) ?? 0;
}

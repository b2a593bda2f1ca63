// Keeps the journal in step with the bookings: what suppliers owe on booked trips, and what agents are still to get.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import { deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { editEntries } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryOwner, Posting } from '../../../ledger/server/journal/posting.ts';
import { refuseIfReconciled } from '../../../ledger/server/reconciliation/reconciled-lock.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import type { Booking } from '../../common/bookings.ts';
import { agentShare } from '../../common/shares.ts';
import { bookingNamesSql } from '../booking-sql.ts';
import { ensureTravelAccounts, type TravelAccounts } from '../travel-accounts.ts';
import { tagEntries } from './entry-tags.ts';

/** Owns the entry with which a commission is earned, and that of the supplier's payment. */
export const bookingOwner = (id: number): EntryOwner => ({ type: 'travel booking', id });

/** By these the lines of bookings are found again: accounts may be renamed, and others of the name created. */
export const memos: Record<keyof TravelAccounts, string> = {
  receivable: 'Commission due',
  income: 'Commission earned',
  expense: 'Agent commission',
  payable: 'Agent commission due',
};

/**
 * Years that had to be reopened are gathered from edits, deletions and new entries alike, so one
 * answer tells of them all.
 */
export interface Postings {
  reopenedYears: ReopenedYear[];
  /** What to tell of bookings whose entries say something else, by their ids. */
  warnings: Map<number, string>;
}

/**
 * Brings the earning entries of these bookings in step with them. The caller holds the bookings. What money has settled keeps
 * its amounts, and so do entries on locked days or with reconciled lines: such bookings are marked, and the answer says why.
 * With `refused`, such as 'Cannot void this booking', they refuse the change instead. Imported entries stay as they are.
 */
export async function postBookings(
  client: Transaction,
  author: Pick<Author, 'companyId' | 'userId'>,
  ids: readonly number[],
  refused?: string,
): Promise<Postings> {
  const { companyId } = author;
  // Holds only bookings of this company that did not come from an import, so it may be shorter
  // than `ids`. If none is left, nothing is written and no accounts are set up.
  const bookings = await readPosted(client, companyId, ids);
  if (bookings.length === 0) return { reopenedYears: [], warnings: new Map() };
  const accounts = await ensureTravelAccounts(client, companyId);
  // A forced change doesn't ask for the lock date, because planEntry then lets nothing hold it
  // back.
  const lockDate = refused ? null : await getLockDate(companyId, client);
  const plans = bookings.map((booking) => planEntry(booking, lockDate, refused !== undefined));
  const changes = plans.filter(({ isChanged }) => isChanged);
  // Looks at every entry to be changed before the first one is written. Bookings without an entry
  // have no lines that could be reconciled.
  if (refused)
    for (const { booking } of changes)
      if (booking.transaction_id !== null) await refuseIfReconciled(client, companyId, booking.transaction_id, refused);
  const reopenedYears = await writeEntries(client, author, accounts, changes);
  // Taken from all plans, not only the changed ones: a booking whose entry had to stay as it was
  // is just the one to be told of.
  const warnings = new Map(plans.flatMap(({ booking, warning }) => (warning ? [[booking.id, warning]] : [])));
  // Sets the mark on bookings with a warning and takes it from those that agree again. The second
  // condition passes over rows whose mark is right already.
  await client.query(
    `UPDATE travel_bookings SET books_differ = id = ANY ($2)
     WHERE id = ANY ($1) AND books_differ <> (id = ANY ($2))`,
    [ids, [...warnings.keys()]],
  );
  return { reopenedYears, warnings };
}

interface PostedBooking extends Booking {
  supplier_name: string | null;
  guest_name: string | null;
  entry_date: string | null;
  entry_text: string | null;
  entry_reference: string | null;
  entry_rep: number | null;
  entry_tags: number[];
  is_reconciled: boolean | null;
  /** On the earning entry. */
  receivable: string;
  /**
   * Credits are negated in the query, so this and the two sums below are positive in the usual
   * case. A supplier who paid less than was booked makes the last two negative.
   */
  payable: string;
  /** What the supplier's payment has added to the commission and to the agent's share. */
  more_commission: string;
  more_payable: string;
}

async function readPosted(client: Transaction, companyId: number, ids: readonly number[]): Promise<PostedBooking[]> {
  // Sums the lines of one entry that carry the given memo, debits less credits, and gives 0 where
  // there are none. The memo is how lines are told apart, so with other wording in `memos` the
  // lines posted before would no longer be counted.
  const sumOf = (entry: string, memo: string) =>
    `COALESCE(sum(debit - credit) FILTER (WHERE line.transaction_id = booking.${entry} AND memo = '${memo}'), 0)`;
  // The inner query is an aggregate without grouping, so it gives one row even for a booking
  // without entries, and the cross join doesn't lose that booking. `is_reconciled` is then null
  // and counts as not reconciled.
  const { rows } = await client.query<PostedBooking>(
    `SELECT booking.*, ${bookingNamesSql.columns}, entry.transaction_date AS entry_date, entry.description AS entry_text,
       entry.reference_number AS entry_reference, entry.sales_rep_id AS entry_rep, ARRAY(
         SELECT value_id FROM tracking_assignments WHERE entity_type = 'transaction' AND entity_id = entry.id
       ) AS entry_tags, posted.*
     FROM travel_bookings booking ${bookingNamesSql.joins}
     LEFT JOIN transactions entry ON entry.id = booking.transaction_id
     CROSS JOIN LATERAL (
       SELECT bool_or(is_reconciled = 2 AND line.transaction_id = booking.transaction_id) AS is_reconciled,
         ${sumOf('transaction_id', memos.receivable)} AS receivable,
         -${sumOf('transaction_id', memos.payable)} AS payable,
         -${sumOf('commission_receipt_transaction_id', memos.income)} AS more_commission,
         -${sumOf('commission_receipt_transaction_id', memos.payable)} AS more_payable
       FROM transaction_entries line
       WHERE line.transaction_id IN (booking.transaction_id, booking.commission_receipt_transaction_id)
     ) posted
     WHERE booking.company_id = $1 AND booking.id = ANY ($2) AND NOT synthesized_from_import
     ORDER BY booking.id`,
    [companyId, ids],
  );
  return rows;
}

interface Plan {
  booking: PostedBooking;
  /** The earning entry as it will be. */
  date: string;
  text: string;
  reference: string | null;
  receivable: number;
  payable: number;
  /** It names the agent and the supplier already. */
  isTagged: boolean;
  isChanged: boolean;
  warning: string | null;
}

/**
 * Works out what the earning entry should say, compares it with what is stored and decides whether
 * it may be changed. It writes nothing itself, so plans for many bookings can be made and checked
 * first.
 */
function planEntry(booking: PostedBooking, lockDate: string | null, isForced: boolean): Plan {
  const { status, entry_date: entryDate } = booking;
  const stored = { receivable: toCents(booking.receivable)!, payable: toCents(booking.payable)! };
  const more = { commission: toCents(booking.more_commission)!, payable: toCents(booking.more_payable)! };
  const isVoid = status === 'void';
  const commission = isVoid ? 0 : (toCents(booking.commission_amount) ?? 0);
  const share = agentShare(commission, booking.agent_commission_percent);
  const isReceived = status === 'commission_received' || status === 'paid';
  // What the supplier paid fixes the receivable, and what the agent was paid fixes the payable.
  // Say 1000.00 was booked at 80 percent and the supplier paid 1100.00: the payment added 100.00
  // to the commission and 80.00 to the share. With the percent now 70, the share is 770.00, so
  // this entry gets 770.00 − 80.00 = 690.00, while its receivable stays at 1000.00.
  const wanted = {
    receivable: isReceived ? stored.receivable : commission,
    payable: status === 'paid' ? stored.payable : share - more.payable,
  };
  // The day that the entry has goes before today, so a booking without dates doesn't move its
  // entry with each save.
  const date = booking.commission_period ?? booking.travel_start ?? entryDate ?? todayLocal();
  const text = ['Commission', booking.supplier_name, booking.guest_name].filter(Boolean).join(' — ');
  // Cut before it is compared as well as before it is written, or a longer reference would look
  // changed each time.
  const reference = booking.booking_reference?.slice(0, 100) ?? null;
  // Arrays are compared as texts: [7] matches supplier 7, and no tags match no supplier. A second
  // tag gives '7,9', which matches neither, so the entry is tagged anew.
  const isTagged =
    booking.sales_rep_id === booking.entry_rep &&
    String(booking.entry_tags) === String(booking.supplier_value_id ?? '');
  // Without an entry only the amounts count. A booking with no commission then wants 0 and has 0,
  // so none is posted for it.
  const isSame =
    wanted.receivable === stored.receivable &&
    wanted.payable === stored.payable &&
    (booking.transaction_id === null ||
      (date === entryDate && text === booking.entry_text && reference === booking.entry_reference && isTagged));
  // Both days matter, since moving an entry out of a locked period changes that period too. The
  // lock day itself is locked, and dates written as year, month and day compare rightly as text.
  const isLocked = lockDate !== null && (date <= lockDate || (entryDate !== null && entryDate <= lockDate));
  const obstacle = isForced
    ? null
    : booking.is_reconciled
      ? 'its journal entry has been reconciled'
      : isLocked
        ? `the books are locked up to ${lockDate}`
        : null;
  // An entry that is held back keeps its stored amounts, and the comparison with the booking goes
  // by those.
  const isChanged = !isSame && obstacle === null;
  const after = isChanged ? wanted : stored;
  // The whole commission in the books is the earning entry plus what the payment added. Only
  // amounts are compared, so a held-back entry that differs just in its text or date brings no
  // warning.
  const inBooks = { commission: after.receivable + more.commission, share: after.payable + more.payable };
  const differs = inBooks.commission !== commission || inBooks.share !== share;
  // Without an obstacle a difference can come only from amounts that a payment has settled. If a
  // received commission of 1000.00 is edited to 1200.00, the receivable stays at 1000.00 and the
  // warning names the supplier's payment.
  const reason =
    obstacle ??
    (status === 'paid' ? 'the agent has been paid already' : 'the supplier has paid the commission already');
  const warning = differs
    ? `The books still have a commission of ${formatMoney(inBooks.commission)} and an agent share of ${formatMoney(inBooks.share)} for this booking, because ${reason}.`
    : null;
  return { booking, date, text, reference, ...wanted, isTagged, isChanged, warning };
}

/** Entries are changed in place: thousands at once with a new percent of their agent. Only those without an amount go. */
async function writeEntries(
  client: Transaction,
  { companyId, userId }: Pick<Author, 'companyId' | 'userId'>,
  accounts: TravelAccounts,
  plans: readonly Plan[],
): Promise<ReopenedYear[]> {
  // Both must be zero: an entry that still has an agent's share to correct stays, even with no
  // commission left.
  const isEmpty = ({ receivable, payable }: Plan) => receivable === 0 && payable === 0;
  const stored = plans.filter(({ booking }) => booking.transaction_id !== null);
  const edited = stored.filter((plan) => !isEmpty(plan));
  const reopenedYears = await editEntries(
    client,
    companyId,
    edited.map((plan) => ({ id: plan.booking.transaction_id!, ...entryOf(plan, accounts) })),
  );
  // Voiding a booking that was never paid for ends here, as both of its amounts become zero. The
  // deletion is made in the name of the booking, which owns the entry.
  for (const { booking } of stored.filter(isEmpty)) {
    const asOwner = { owner: bookingOwner(booking.id), client };
    reopenedYears.push(...(await deleteTransaction(booking.transaction_id!, companyId, asOwner)));
  }
  const added = plans.filter((plan) => plan.booking.transaction_id === null && !isEmpty(plan));
  // The results are matched to `added` by their position, here and in the two steps below, so
  // neither list may be filtered or sorted in between.
  const results = await postEntries(
    client,
    added.map((plan): Posting => {
      const { owner, header, lines } = entryOf(plan, accounts);
      return { companyId, userId, header: { ...header, owner }, lines };
    }),
  );
  const addedIds = results.map((result) => {
    // Refusals come back as values. Thrown here, one stops the work before any new entry is linked
    // to its booking.
    if (result instanceof Refusal) throw result;
    reopenedYears.push(...result.reopenedYears);
    return result.id;
  });
  // The two arrays are unnested side by side, so each booking gets the id at its own position, all
  // in one statement.
  await client.query(
    `UPDATE travel_bookings SET transaction_id = given.transaction_id
     FROM unnest($1::integer[], $2::integer[]) AS given (id, transaction_id) WHERE travel_bookings.id = given.id`,
    [added.map(({ booking }) => booking.id), addedIds],
  );
  // Edited entries are tagged only if their agent or supplier has changed. The booking rows were
  // read before the entries were posted, so new ones need their transaction id put in.
  await tagEntries(client, companyId, [
    ...edited
      .filter((plan) => !plan.isTagged)
      .map(({ booking }) => ({ ...booking, transaction_id: booking.transaction_id! })),
    ...added.map(({ booking }, index) => ({ ...booking, transaction_id: addedIds[index]! })),
  ]);
  return reopenedYears;
}

/**
 * Two pairs that each balance by themselves: 1000.00 at 80 percent gives 1000.00 from receivable
 * to income and 800.00 from expense to payable. Edits and new entries share this, so both carry
 * the memos by which readPosted finds the lines again.
 */
function entryOf({ booking, date, text, reference, receivable, payable }: Plan, accounts: TravelAccounts) {
  return {
    owner: bookingOwner(booking.id),
    header: {
      ...{ transaction_date: date, description: text, reference_number: reference },
      transaction_type: 'Commission',
    },
    lines: [
      { account_id: accounts.receivable, debit: centsToDecimal(receivable), memo: memos.receivable },
      { account_id: accounts.income, credit: centsToDecimal(receivable), memo: memos.income },
      { account_id: accounts.expense, debit: centsToDecimal(payable), memo: memos.expense },
      { account_id: accounts.payable, credit: centsToDecimal(payable), memo: memos.payable },
    ],
  };
}

// Entering, changing and deleting bookings. Each keeps its entries in the journal in step.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { amountColumn, decimalColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { setEntryOwner } from '../../../ledger/server/journal/entry-owner.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import type { AppliedPercent } from '../../../parties/common/sales-rep.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import type { Booking, BookingStatus, ChangedBooking, SavedBooking } from '../../common/bookings.ts';
import { agentShare, commissionOn, usualAgentPercent } from '../../common/shares.ts';
import { payoutOwner } from '../payouts/payout-entry.ts';
import { requireSupplier } from '../suppliers/suppliers.ts';
import { ensureTravelAccounts } from '../travel-accounts.ts';
import { bookingOwner, memos, postBookings } from './booking-entries.ts';
import { lineOf, moveWithinEntry, readHeld, sumOf } from './held-amounts.ts';

/**
 * Rows read for work on the server carry `updated_at` as a Date, unlike the shared `Booking` type.
 */
export type BookingRow = Omit<Booking, 'updated_at'> & { updated_at: Date };

/**
 * The fields a body may set directly. `status` and `guest_name` are left out because they need
 * rules of their own, in `readStatus` and `findOrCreateGuest`. A commission period is kept as the
 * first of its month: 2024-03-17 is stored as 2024-03-01.
 */
const columns: BodyColumns = {
  supplier_value_id: [readReference],
  sales_rep_id: [readReference],
  booking_reference: [readText],
  travel_start: [readDay],
  travel_end: [readDay],
  commission_period: [(value) => readDay(value)?.replace(/\d\d$/, '01') ?? null],
  gross_trip_cost: [amountColumn('The gross trip cost')],
  commissionable_amount: [amountColumn('The commissionable amount')],
  commission_amount: [amountColumn('The commission')],
  agent_commission_percent: [percentColumn],
  notes: [readText],
  source_receipt_id: [readReference],
};

function percentColumn(value: unknown): string | null {
  const percent = decimalColumn("The agent's percent", { digits: 5, decimals: 2 })(value);
  // `Number(null)` is 0, so an empty percent passes and is returned as null.
  if (Number(percent) < 0) throw badRequest("The agent's percent can't be below 0");
  return percent;
}

/**
 * `changeBooking` passes on the `updated_at` of its body, while `deleteBooking` gives none.
 */
export const holdBooking = (
  client: Transaction,
  companyId: number,
  id: number,
  updatedAt?: unknown,
): Promise<BookingRow> =>
  holdRecord<BookingRow>(client, 'travel_bookings', companyId, id, updatedAt, 'Booking not found');

/** As people know it, for the audit log and refusals. */
export const nameBooking = ({ id, booking_reference }: Pick<Booking, 'id' | 'booking_reference'>): string =>
  booking_reference ? `Booking ${booking_reference}` : `Booking #${id}`;

/**
 * Links are checked before anything is written, then the gaps are filled, and the row is inserted
 * before posting because `postBookings` finds its booking by id. The row is read again at the end,
 * so that what posting wrote to it is in the answer.
 */
export async function createBooking(client: Transaction, author: Author, body: unknown): Promise<SavedBooking> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  const given = readColumns(fields, columns);
  await requireLinks(client, companyId, given);
  // Only a missing or null percent falls back to the usual one; a given 0 stays 0.
  const agent_commission_percent =
    given.agent_commission_percent ?? (await usualPercentOf(client, given.sales_rep_id as number | null | undefined));
  // The guest is looked up or created while these values are gathered, so the customer exists
  // before the booking points at it. A commission given as 0.00 is kept, and only a missing one is
  // worked out. Each new booking starts as booked, whatever status the body names.
  const booking = await insertRow<BookingRow>(client, 'travel_bookings', companyId, {
    ...given,
    agent_commission_percent,
    commission_amount: given.commission_amount ?? (await usualCommission(client, companyId, given)),
    customer_id: await findOrCreateGuest(client, author, readText(fields.guest_name)),
    status: 'booked',
  });
  const { reopenedYears } = await postBookings(client, author, [booking.id], 'Cannot save this booking');
  auditChange(client, companyId, actor, 'travel_booking', booking.id, 'create', `${nameBooking(booking)} entered`);
  // Worked out from the stored row, so defaults filled in above are included. No commission counts
  // as 0 here, though the booking itself keeps its null.
  const commission = toCents(booking.commission_amount) ?? 0;
  const share = agentShare(commission, booking.agent_commission_percent);
  return {
    id: booking.id,
    booking: await readBack(client, companyId, booking.id),
    computed: { commission: centsToDecimal(commission), agent_share: centsToDecimal(share) },
    reopenedYears,
  };
}

/**
 * Ids in a body could belong to another company, so both entering and changing come through here
 * before they write.
 */
async function requireLinks(client: Transaction, companyId: number, given: Record<string, unknown>): Promise<void> {
  await requireOwn(client, companyId, { sales_reps: [given.sales_rep_id], receipts: [given.source_receipt_id] });
  await requireSupplier(client, companyId, (given.supplier_value_id ?? null) as number | null);
}

async function usualPercentOf(client: Transaction, repId: number | null | undefined): Promise<string | number> {
  const { rows } = await client.query<{ percent: string | null }>(
    'SELECT default_commission_percent AS percent FROM sales_reps WHERE id = $1',
    [repId ?? null],
  );
  // No agent, an unknown agent and an agent without a percent all end here, since `id = NULL`
  // matches no row.
  return rows[0]?.percent ?? usualAgentPercent;
}

/** What the supplier usually pays, where the booking says nothing of it. */
async function usualCommission(
  client: Transaction,
  companyId: number,
  given: Record<string, unknown>,
): Promise<string | null> {
  // The commissionable amount goes before the gross cost, even when it is 0.00. With a gross cost
  // of 2500.00 and no commissionable amount, the base is 250000 cents.
  const base = toCents((given.commissionable_amount ?? given.gross_trip_cost ?? null) as string | null);
  const { rows } = await client.query<{ percent: string | null }>(
    `SELECT default_commission_percent AS percent FROM supplier_commission_rates
     WHERE company_id = $1 AND supplier_value_id = $2`,
    [companyId, given.supplier_value_id ?? null],
  );
  const percent = rows[0]?.percent ?? null;
  // Without a base or a rate the commission stays null, meaning not known, which is not the same
  // as 0.
  return base === null || percent === null ? null : centsToDecimal(commissionOn(base, percent));
}

/** A guest is a customer, known by the name in whatever letter case. */
async function findOrCreateGuest(
  client: Transaction,
  { companyId, actor }: Author,
  name: string | null,
): Promise<number | null> {
  if (name === null) return null;
  // Of several customers with the same name an active one wins, then the lowest id. FOR KEY SHARE
  // keeps the row from being deleted before this transaction has saved its booking.
  const find = async () => {
    const { rows } = await client.query<{ id: number }>(
      `SELECT id FROM customers WHERE company_id = $1 AND lower(customer_name) = lower($2)
       ORDER BY is_active DESC, id LIMIT 1 FOR KEY SHARE`,
      [companyId, name],
    );
    return rows[0]?.id;
  };
  const known = await find();
  if (known) return known;
  // DO NOTHING returns no row on a conflict, so an empty result means that the name exists and its
  // id has to be looked up again.
  const { rows } = await client.query<PartyRow>(
    `INSERT INTO customers (company_id, customer_name) VALUES ($1, $2)
     ON CONFLICT (company_id, customer_name) DO NOTHING RETURNING *`,
    [companyId, name],
  );
  const [guest] = rows;
  // Somebody else has entered the same guest meanwhile.
  if (!guest) return (await find()) ?? null;
  auditChange(client, companyId, actor, 'customer', guest.id, 'create', `Customer created: ${name}`);
  // Waits for the commit, or others would hear of a customer that a rollback then takes away.
  client.afterCommit(() => announceParty(customerKind, guest, 'created'));
  return guest.id;
}

/** Other payments of suppliers stand in imported entries, which nobody changes from here. */
export const wasReceivedHere = (booking: Pick<Booking, 'booked_commission'>): boolean =>
  booking.booked_commission !== null;

/** Changes what the body carries. What the journal could not follow is told in `gl_drift_warning`. */
export async function changeBooking(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<ChangedBooking> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  // `source_receipt_id` is read only to be taken out: it is set when a booking is entered, and a
  // change leaves it alone.
  const { source_receipt_id, ...given } = readColumns(fields, columns);
  // Held before the status is read, because the rules of `readStatus` judge by the stored row.
  const stored = await holdBooking(client, companyId, id, fields.updated_at);
  const status = readStatus(stored, fields.status);
  await requireLinks(client, companyId, given);
  // True only when the booking enters or leaves void: booked to void is, but booked to
  // commission_received is not.
  const changesState = (status === 'void') !== (stored.status === 'void');
  const name = nameBooking(stored);
  const change = { type: bookingOwner(id).type, ids: [id], action: 'update', summary: `${name} changed` };
  const { reopenedYears, warnings } = await auditPostings(client, companyId, actor, change, async () => {
    // The row is updated first, since `postBookings` gets no more than the id and has to find the
    // new values there. Both steps run inside `auditPostings`, so that the change and its postings
    // are audited together.
    await updateRow(client, 'travel_bookings', companyId, id, { ...given, status, updated_at: new Date() });
    return postBookings(
      client,
      author,
      [id],
      changesState ? `Cannot ${status === 'void' ? 'void' : 'reopen'} this booking` : undefined,
    );
  });
  // Warnings are kept by booking id. Without one, the key is left out of the answer altogether.
  const gl_drift_warning = warnings.get(id);
  return {
    id,
    booking: await readBack(client, companyId, id),
    reopenedYears,
    ...(gl_drift_warning && { gl_drift_warning }),
  };
}

/**
 * People switch between booked and void. What says that money has moved follows from the money; only of bookings made of
 * imported entries may people say so, since their money stands in the imported books.
 */
function readStatus(stored: BookingRow, given: unknown): BookingStatus {
  const asked = readText(given)?.toLowerCase();
  if (!asked) return stored.status;
  if (asked === 'paid') throw badRequest('Only a payout run marks a booking as paid.');
  // A client may send the whole booking back, so an unchanged status passes before the stricter
  // rules below, which would refuse commission_received for a booking entered here.
  if (asked === stored.status) return stored.status;
  // A paid booking can't be switched by hand. Without a payout run there is nothing to void, so
  // the two cases need different advice.
  if (stored.status === 'paid')
    throw new Refusal(
      409,
      stored.commission_payout_run_id === null
        ? 'The imported books say that the agent was paid for this booking. Delete it if that is wrong, and enter it anew.'
        : 'The agent was paid for this booking. Void the payout run first.',
    );
  // Once its commission is booked here, an imported booking follows the same rules as one entered
  // by hand.
  const isImported = stored.synthesized_from_import && !wasReceivedHere(stored);
  const byHand: BookingStatus[] = isImported ? ['booked', 'void', 'commission_received'] : ['booked', 'void'];
  const status = byHand.find((each) => each === asked);
  if (!status)
    throw badRequest(
      asked === 'commission_received'
        ? 'Record the payment of the supplier: that marks the booking as received.'
        : 'The status of a booking is booked or void.',
    );
  // The wish may be allowed while the present state is not: a booking entered here with its
  // commission received can't go to void, because its receipt would be left standing.
  if (!byHand.includes(stored.status))
    throw new Refusal(409, 'The commission of this booking was received. Reverse the receipt first.');
  return status;
}

/**
 * Takes the booking and its earning entry back. Money that has moved stays in the books: the supplier's payment becomes plain
 * commission income, and the run's part of it an expense, or both accounts of the commissions would be out for ever. Of a
 * booking made of imported entries these stay as they are.
 */
export async function deleteBooking(client: Transaction, author: Author, id: number): Promise<ReopenedYear[]> {
  // The order of the steps matters: what is owed is read while the earning entry still stands, the
  // money that moved is settled next, then the earning entry is taken back, and the row goes last
  // because the steps before it need it.
  const { companyId, actor } = author;
  const accounts = await ensureTravelAccounts(client, companyId);
  const booking = await holdBooking(client, companyId, id);
  const change = {
    type: bookingOwner(id).type,
    ids: [id],
    action: 'delete',
    summary: `${nameBooking(booking)} deleted`,
  };
  return auditPostings(client, companyId, actor, change, async () => {
    const reopenedYears: ReopenedYear[] = [];
    const { commission_payout_run_id: runId, commission_receipt_transaction_id: receiptId } = booking;
    const isOwn = !booking.synthesized_from_import;
    // Has to come before the posting below, which changes the very entry that this reads.
    const owed = await readHeld(client, accounts, [id], 'payable');
    if (isOwn && runId !== null)
      reopenedYears.push(...(await leavePayout(client, companyId, runId, owed, accounts.expense)));
    // Unlike the payout above, this also covers imported bookings whose payment was recorded here.
    if (receiptId !== null && wasReceivedHere(booking))
      reopenedYears.push(...(await leaveReceipt(client, companyId, booking, receiptId, accounts.income)));
    if (isOwn) {
      // The row is made void first and posted afterwards, so that the journal lets go of the
      // earning entry while the booking still exists to be posted.
      await client.query("UPDATE travel_bookings SET status = 'void' WHERE id = $1", [id]);
      reopenedYears.push(...(await postBookings(client, author, [id], 'Cannot delete this booking')).reopenedYears);
    }
    await client.query('DELETE FROM travel_bookings WHERE id = $1', [id]);
    return reopenedYears;
  });
}

/** What the run paid for the booking was an expense of its day, now that no booking owes it. */
async function leavePayout(
  client: Transaction,
  companyId: number,
  runId: number,
  owed: Awaited<ReturnType<typeof readHeld>>,
  expenseId: number,
): Promise<ReopenedYear[]> {
  // Locks the run until the transaction ends, so its entry can't be exchanged for another
  // meanwhile.
  const { rows } = await client.query<{ transaction_id: number | null }>(
    'SELECT transaction_id FROM commission_payout_runs WHERE id = $1 FOR NO KEY UPDATE',
    [runId],
  );
  const transactionId = rows[0]?.transaction_id ?? null;
  // A run without an entry, or amounts that cancel out, leave nothing to move.
  if (transactionId === null || sumOf(owed) === 0) return [];
  // Held credits are below 0, so they can be used as they are and the expense takes the opposite
  // sign. With 120.00 owed, -12000 cents give a credit of 120.00 on the payable account and a
  // debit of 120.00 on the expense, which come to zero as `moveWithinEntry` needs.
  return moveWithinEntry(client, companyId, transactionId, payoutOwner(runId), [
    ...owed.map(({ account_id, cents }) => lineOf(account_id, cents, memos.payable)),
    lineOf(expenseId, -sumOf(owed), memos.expense),
  ]);
}

/** What the supplier has paid was earned on its day, and no agent is owed a part of it any more. */
async function leaveReceipt(
  client: Transaction,
  companyId: number,
  booking: BookingRow,
  receiptId: number,
  incomeId: number,
): Promise<ReopenedYear[]> {
  const owner = bookingOwner(booking.id);
  // Nets the lines of the receipt by account and memo, debits above 0. The bank line has none of
  // these memos, so it stays out.
  const { rows } = await client.query<{ account_id: number; memo: string; amount: string }>(
    `SELECT account_id, memo, sum(debit - credit) AS amount FROM transaction_entries
     WHERE transaction_id = $1 AND memo = ANY ($2) GROUP BY account_id, memo`,
    [receiptId, [memos.receivable, memos.payable, memos.expense]],
  );
  // All three memos move for a booking entered here. For an imported one the receivable never
  // moves, and the payable and expense move only while no run has paid the agent.
  const isOwn = !booking.synthesized_from_import;
  // What imported entries say is due was settled by this payment, and by the run that paid the agent.
  const isLeft = (memo: string) => isOwn || (memo !== memos.receivable && booking.commission_payout_run_id === null);
  // Each amount is turned round, which brings its line in the receipt to zero. A receivable
  // credited with 500.00 reads as -50000 and gets a debit of 500.00.
  const moves = rows
    .filter(({ memo }) => isLeft(memo))
    .map(({ account_id, memo, amount }) => lineOf(account_id, -toCents(amount)!, memo));
  // Adds up the same lines without turning them round, so the income line balances the moves: the
  // -50000 above becomes a credit of 500.00 to income.
  const earned = sumOf(rows.filter(({ memo }) => isLeft(memo)).map((row) => ({ ...row, cents: toCents(row.amount)! })));
  const reopenedYears =
    moves.length === 0
      ? []
      : await moveWithinEntry(client, companyId, receiptId, owner, [...moves, lineOf(incomeId, earned, memos.income)]);
  // Comes after the move, which still holds the entry under the booking as its owner. It also runs
  // when nothing moved, so the receipt doesn't stay tied to a booking that is about to be deleted.
  await setEntryOwner(client, receiptId, null);
  return reopenedYears;
}

/**
 * Callers have just written or held this row in the same transaction, so it is there.
 */
async function readBack(client: Transaction, companyId: number, id: number): Promise<Booking> {
  const { rows } = await client.query<Booking>('SELECT * FROM travel_bookings WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  return rows[0]!;
}

/** The agent's bookings that aren't paid out take the new percent, and the journal follows. */
export async function applyAgentPercent(
  client: Transaction,
  author: Author,
  repId: number,
  percent: string,
): Promise<AppliedPercent> {
  // Paid and void bookings keep their old percent. Locking in order of id lets two such changes
  // wait for each other instead of running into a deadlock.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM travel_bookings
     WHERE company_id = $1 AND sales_rep_id = $2 AND status IN ('booked', 'commission_received')
     ORDER BY id FOR NO KEY UPDATE`,
    [author.companyId, repId],
  );
  const ids = rows.map(({ id }) => id);
  await client.query(
    'UPDATE travel_bookings SET agent_commission_percent = $2, updated_at = now() WHERE id = ANY ($1)',
    [ids, percent],
  );
  // Posted without a text for a refusal, so a booking whose entry can't follow still takes the
  // percent and is counted by its warning. Five bookings with one warning give `bookings_updated`
  // 5 and `bookings_differing` 1.
  const { reopenedYears, warnings } = await postBookings(client, author, ids);
  return { bookings_updated: ids.length, bookings_differing: warnings.size, reopenedYears };
}

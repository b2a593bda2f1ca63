// Money that a service sends to the bank. It is taken from where its sales have put it, so that nothing is left there; only fees
// that nobody has booked yet are an expense.
import type { OpenDay } from '../../../automation/server/due.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, formatMoney } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { createDeposit } from '../../../receivables/server/deposits/bank-deposits.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import {
  type BankMoney,
  type ConnectionRow,
  type ConnectorEntry,
  type ConnectorLine,
  type Payout,
  type PayoutItem,
  type Refused,
  refuse,
  refuseForNow,
} from './connector.ts';
import { toJournal } from './journal-lines.ts';
import { findOwnMoney, findOwnNames, findOwnRefunds, type OwnMoney } from './own-money.ts';
import { findPayments, findWaitingPayments } from './payment-list.ts';

/** A deposit of the bank feed may already stand for the payout. */
export const alreadyAccepted = 'already_accepted';

/**
 * All of this runs in the caller's transaction, so a failure later on undoes the deposit, the
 * transfer and the paid-out marks together.
 */
interface Placing {
  client: Transaction;
  author: Author;
  connection: ConnectionRow;
  /**
   * Gives the date to book on and a note for the memo, which `moveOwnMoney` puts on both the
   * deposit and the transfer.
   */
  openDay: (date: string) => OpenDay;
  ignoresDeposits: boolean;
}

type Placed = Refused | { ok: true; lines: ConnectorLine[]; memo: string };

/** Makes the lines of a payout, after the company's own money in it was moved to the clearing account. */
export async function placePayout(placing: Placing, entry: ConnectorEntry): Promise<Placed> {
  // The caller passes entries that carry a payout. Both refusals below return before
  // `moveOwnMoney` and `markPaidOut` write anything, so a refused payout moves no money and can be
  // tried again.
  const payout = entry.payout!;
  const day = entry.date ?? todayLocal();
  const { bankAccountId: accountId, netCents: cents } = payout;
  const accepted = await refuseAccepted(placing, { accountId, cents }, day, 'payout');
  if (accepted) return accepted;
  // Has to be read before `markPaidOut`, because the search for waiting payments skips what is
  // marked as paid out.
  const items = payout.items ?? (await readWaitingItems(placing, day));
  const lying = await findMoney(placing, payout, items);
  // `LyingMoney` has no `ok`, so the mere presence of that key tells a refusal from a result.
  if ('ok' in lying) return lying;
  await moveOwnMoney(placing, payout, day, lying);
  await markPaidOut(placing, items);
  return { ok: true, ...describe(entry, payout, items, lying) };
}

/** Why money that reaches the bank by itself may be in the books already, or null. */
export async function refuseAccepted(
  { client, author, ignoresDeposits = false }: { client: Transaction; author: Author; ignoresDeposits?: boolean },
  money: BankMoney,
  day: string,
  what: 'payout' | 'payment',
): Promise<Refused | null> {
  // A retry that ignores deposits skips the search altogether, or the same deposit would refuse
  // the payout again.
  const accepted = ignoresDeposits ? null : await findAcceptedDeposit(client, author.companyId, money, day);
  if (!accepted) return null;
  return refuse(
    alreadyAccepted,
    `The bank feed has brought a deposit of ${formatMoney(money.cents)} already, accepted as "${accepted.name}" on ${accepted.date}. If that is this ${what}, undo it there first. Retry records the ${what} all the same.`,
  );
}

/** The items of a payout that doesn't name any. */
async function readWaitingItems({ client, connection }: Placing, day: string): Promise<PayoutItem[]> {
  // Each waiting payment becomes a sale at its full amount, with a fee of 0 where the service has
  // told none. The list holds sales alone, so no refund turns up here.
  const waiting = await findWaitingPayments(client, connection.id, day);
  return waiting.map(({ names, cents, unbookedFeeCents }) => {
    return { kind: 'sale', names, grossCents: cents, feeCents: unbookedFeeCents ?? 0, description: '' };
  });
}

/**
 * Amounts are positive where the payout takes money and negative where a refund has lowered what
 * lies there.
 */
interface LyingMoney {
  /** By account, what the payout takes from there. */
  places: Map<number, number>;
  /**
   * Those still waiting go into one deposit; the others travel through `moves`.
   */
  own: OwnMoney[];
  /** Own money outside of Undeposited Funds, by account. */
  moves: Map<number, number>;
  /** Of the fees, what was booked with the sales. */
  bookedFeeCents: number;
}

/**
 * Sorts each item into one of four cases: an own sale, an own refund, an own sale that isn't
 * booked yet, or anything else, which is looked up in the payment list. It only reads and adds up.
 * One unbooked own sale refuses the whole payout.
 */
async function findMoney(
  { client, author }: Placing,
  payout: Payout,
  items: readonly PayoutItem[],
): Promise<LyingMoney | Refused> {
  const { companyId } = author;
  const { clearingAccountId } = payout;
  const names = items.flatMap((item) => item.names);
  const listed = await findPayments(client, companyId, names);
  const ownMoney = await findOwnMoney(client, companyId, names);
  const ownNames = await findOwnNames(client, companyId, names);
  const ownRefunds = await findOwnRefunds(
    client,
    companyId,
    items.flatMap((item) => item.refundId ?? []),
  );
  const waitingIn = await findUndepositedFunds(client, companyId);
  const found: LyingMoney = { places: new Map(), own: [], moves: new Map(), bookedFeeCents: 0 };
  // Several items may share an account, and a refund reduces what the sales there have added.
  const add = (sums: Map<number, number>, accountId: number, cents: number) =>
    sums.set(accountId, (sums.get(accountId) ?? 0) + cents);
  for (const item of items) {
    // An item may carry several names for one payment; the first that is known decides.
    const own = item.names.map((name) => ownMoney.get(name)).find((money) => money);
    const ownRefund = ownRefunds.get(item.refundId ?? '');
    if (item.kind === 'sale' && own) {
      // Counted on the clearing account although it may still lie elsewhere, because
      // `moveOwnMoney` brings it there before the payout is posted.
      add(found.places, clearingAccountId, own.cents);
      found.own.push(own);
      // Waiting money is left to the deposit; listed here too, it would be moved twice. What lies
      // on the clearing account needs no move.
      if (!own.isWaiting && own.accountId !== null && own.accountId !== clearingAccountId)
        add(found.moves, own.accountId, own.lyingCents);
    } else if (item.kind === 'refund' && ownRefund) {
      add(found.places, clearingAccountId, -ownRefund.cents);
      const { accountId } = ownRefund;
      if (accountId !== null && accountId !== clearingAccountId && accountId !== waitingIn)
        add(found.moves, accountId, -ownRefund.cents);
    } else if (item.kind === 'sale' && item.names.some((name) => ownNames.has(name))) {
      // Reached when the name is known as the company's own but no booked money was found for it.
      // Without this stop the sale would fall into the last case and be taken from an account that
      // never received it.
      return refuseForNow(
        'own_payment_unbooked',
        `This payout contains a payment of ${formatMoney(item.grossCents)} that ${payout.label} has taken for you and that is not in the books yet. Record it in the list of payments to be recorded, then press Retry.`,
      );
    } else {
      const payment = item.names.map((name) => listed.get(name)).find((known) => known);
      // Never more than the item's own fee. With 100.00 gross, a fee of 3.00 and 2.00 booked with
      // the sale, 98.00 is taken from the account, since the 2.00 never arrived there.
      const booked = item.kind === 'sale' ? Math.min(payment?.bookedFeeCents ?? 0, item.feeCents) : 0;
      found.bookedFeeCents += booked;
      add(found.places, payment?.account_id ?? clearingAccountId, item.grossCents - booked);
    }
  }
  return found;
}

/** What the company's own gateway has booked reaches the clearing account first, as if it had been taken to the bank. */
async function moveOwnMoney(
  { client, author, openDay }: Placing,
  { clearingAccountId, label }: Payout,
  day: string,
  { own, moves }: LyingMoney,
): Promise<void> {
  const { date, note } = openDay(day);
  const waiting = own.filter((money) => money.isWaiting);
  // The deposit takes payments and receipts as separate lists of ids.
  const idsOf = (type: OwnMoney['type']) => waiting.filter((money) => money.type === type).map(({ id }) => id);
  const memo = [`Paid out by ${label}`, note].filter(Boolean).join('. ');
  if (waiting.length > 0)
    await createDeposit(client, author, {
      deposit_date: date,
      bank_account_id: clearingAccountId,
      memo,
      payment_ids: idsOf('payment'),
      receipt_ids: idsOf('receipt'),
    });
  // A sale and a refund on the same account may cancel out, which leaves nothing to move.
  const moved = [...moves].filter(([, cents]) => cents !== 0);
  if (moved.length === 0) return;
  // With 50.00 on one account and a refund of 12.00 on another, the clearing account gets 38.00,
  // the first gives 50.00 and the second is made good by 12.00.
  const total = moved.reduce((sum, [, cents]) => sum + cents, 0);
  const lines = [
    { account_id: clearingAccountId, cents: total },
    ...moved.map(([account_id, cents]) => ({ account_id, cents: -cents })),
  ];
  // The total can be zero while single moves are not, so zero lines are dropped here once more.
  await postEntry(client, {
    companyId: author.companyId,
    userId: author.userId,
    header: { transaction_date: date, description: memo, transaction_type: 'Transfer' },
    lines: lines.filter((line) => line.cents !== 0).map(toJournal),
  });
}

/**
 * Refunds are left out, as a refund in this payout doesn't mean that the money of its sale is in
 * it. What was marked before keeps its first time, and names that aren't in the list change
 * nothing.
 */
async function markPaidOut({ client, author }: Placing, items: readonly PayoutItem[]): Promise<void> {
  await client.query(
    `UPDATE integration_payments SET paid_out_at = now()
     WHERE paid_out_at IS NULL AND id IN (
       SELECT payment_id FROM integration_payment_names WHERE company_id = $1 AND name = ANY ($2)
     )`,
    [author.companyId, items.filter((item) => item.kind === 'sale').flatMap((item) => item.names)],
  );
}

/** One line for the bank, the net, which its statement shows. */
function describe(
  { memo }: ConnectorEntry,
  payout: Payout,
  items: readonly PayoutItem[],
  { places, bookedFeeCents }: LyingMoney,
): { lines: ConnectorLine[]; memo: string } {
  const { netCents, bankAccountId, clearingAccountId, feeAccountId, label } = payout;
  // To go on with the example of 98.00 taken and 97.00 reaching the bank: named items give a fee
  // of 98.00 - 97.00 = 1.00, and the told fees give 3.00 - 2.00 = 1.00 as well.
  const taken = [...places.values()].reduce((sum, cents) => sum + cents, 0);
  // Where the service names everything, what it kept beyond the fees in the books is the difference. Otherwise it says its fees.
  const feeCents = payout.items ? taken - netCents : items.reduce((sum, item) => sum + item.feeCents, -bookedFeeCents);
  const elsewhere = [...places].filter(([accountId]) => accountId !== clearingAccountId);
  // Worked out as the remainder, so that the lines add up to zero whichever way the fee was found.
  // Where the waiting payments don't match the net, the difference ends up on the clearing
  // account; it may even turn negative, and then that account is debited.
  const fromClearing = netCents + feeCents - elsewhere.reduce((sum, [, cents]) => sum + cents, 0);
  const lines: ConnectorLine[] = [
    { account_id: bankAccountId, cents: netCents },
    { account_id: feeAccountId, cents: feeCents, memo: `${label} fees` },
    { account_id: clearingAccountId, cents: -fromClearing },
    ...elsewhere.map(([account_id, cents]) => ({ account_id, cents: -cents })),
  ];
  const loose = items.filter((item) => item.kind === 'other' && item.description);
  const note = loose.length > 0 ? `Without a sale, and so still on the clearing account: ${nameSome(loose)}` : '';
  return { lines: lines.filter((line) => line.cents !== 0), memo: [memo, note].filter(Boolean).join('. ') };
}

const mostNamed = 5;

function nameSome(items: readonly PayoutItem[]): string {
  // Of seven items five are spelled out, followed by "and 2 more".
  const named = items.slice(0, mostNamed).map((item) => `${item.description} ${formatMoney(item.grossCents)}`);
  const rest = items.length - named.length;
  return named.join(', ') + (rest > 0 ? ` and ${rest} more` : '');
}

/**
 * Both ends count: for a payout of the 10th, lines from the 5th to the 15th are compared.
 */
const mostDaysApart = 5;

/** An entry that somebody has accepted for the bank's line of this money, before that was known here. */
async function findAcceptedDeposit(
  client: Transaction,
  companyId: number,
  { accountId, cents }: BankMoney,
  day: string,
): Promise<{ name: string; date: string } | null> {
  // The amount must match to the cent. Of several matches the nearest day wins, then the lower id.
  // The name falls back from the reference number to the description and then to the id, so the
  // message can point at something.
  const { rows } = await client.query<{ name: string; date: string }>(
    `SELECT COALESCE(NULLIF(entry.reference_number, ''), entry.description, 'entry ' || entry.id) AS name,
       entry.transaction_date AS date
     FROM pending_transactions line JOIN transactions entry ON entry.id = line.imported_transaction_id AND NOT is_voided
     WHERE line.company_id = $1 AND line.bank_account_id = $2 AND line.status = 'imported' AND line.owns_entry
       AND line.source_amount = $3 AND line.source_date BETWEEN $4 AND $5
     ORDER BY abs(line.source_date - $6::date), line.id LIMIT 1`,
    [companyId, accountId, centsToDecimal(cents), addDays(day, -mostDaysApart), addDays(day, mostDaysApart), day],
  );
  return rows[0] ?? null;
}

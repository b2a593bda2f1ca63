// Brings what connectors have read into the journal, many records at once. Each is claimed first: events come again, late and in any
// order, from shops and payment services alike, and two servers may work on the same ones.

import { readOpenDays } from '../../../automation/server/due.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { formatMoney, shareCents, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { postEntries, postEntry } from '../../../ledger/server/journal/journal.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import { noteOutsideInvoices } from '../../../reports/server/engine/outside-invoices.ts';
import { rememberEntries } from '../contacts/waiting-entries.ts';
import { booksRefused } from '../mapping/mapping-store.ts';
import { type Amendment, giveOrderLines, refundsOf } from './amendments.ts';
import { claimRecords, keyOf, type Recorded, settleClaims } from './claims.ts';
import {
  type ConnectionRow,
  type Connector,
  type ConnectorEntry,
  type ConnectorLine,
  paidByGiftCard,
  refuse,
  refuseForNow,
} from './connector.ts';
import { toJournal } from './journal-lines.ts';
import { findOwnNames } from './own-money.ts';
import {
  findPayments,
  keepPayments,
  type ListedPayment,
  newPayments,
  nextRefund,
  takeConnectorTurn,
} from './payment-list.ts';
import { placePayout, refuseAccepted } from './payouts.ts';

/**
 * Handed down through all steps, so that everything is written in the one transaction of `client`.
 */
export interface Recording {
  client: Transaction;
  author: Author;
  connector: Connector;
  connection: ConnectionRow;
  /** People have seen that a deposit of the bank feed may be this payout, and want it recorded all the same. */
  ignoresDeposits?: boolean;
}

/** Records the entries, each once and for ever. Runs in a `journalTransaction`, before that locks anything. */
export async function recordEntries(
  recording: Recording,
  entries: readonly ConnectorEntry[],
): Promise<Map<ConnectorEntry, Recorded>> {
  const { client, author, connection } = recording;
  // The turn lasts until the transaction ends. `listPayments` reads payments that `keepPayments`
  // writes back whole much later, and without the turn another connection could change them in
  // between and lose its change.
  await takeConnectorTurn(client, author.companyId);
  const recorded = await claimRecords(client, connection, entries);
  // Entries that aren't new keep the answer of `claimRecords` and are not touched again below.
  const fresh = entries.filter((entry) => recorded.get(entry)!.isNew);
  if (fresh.length === 0) return recorded;
  const openDay = await readOpenDays(client, author.companyId);
  const freshKeys = new Set(fresh.map(keyOf));
  // An entry that is part of another with the same external id is held back when that other one is
  // fresh in this batch too, so the same money isn't posted twice.
  const isHeld = ({ isPartOf, external_id }: ConnectorEntry) =>
    isPartOf !== undefined && freshKeys.has(keyOf({ external_type: isPartOf, external_id }));
  // Settles before anything is posted which entries drop out. A held or refused one loses `isNew`,
  // which is what the filter for movements looks at. If both apply, the refusal stands.
  for (const entry of fresh) {
    if (isHeld(entry)) recorded.set(entry, { isNew: false, transactionId: null });
    const refusal =
      entry.deposit && (await refuseAccepted(recording, entry.deposit, entry.date ?? todayLocal(), 'payment'));
    if (refusal) recorded.set(entry, { isNew: false, transactionId: null, refusal });
  }
  // Movements come before payouts, because a payout in the same batch looks up its sales in the
  // payment list, which `recordMovements` has written by then.
  await recordMovements(
    { ...recording, openDay },
    fresh.filter((entry) => !entry.payout && recorded.get(entry)!.isNew),
    recorded,
  );
  // One after the other: each payout marks its payments as paid out, and the next must not find
  // them waiting.
  for (const entry of fresh)
    if (entry.payout) recorded.set(entry, await recordPayout({ ...recording, openDay }, entry));
  // Comes last, when each fresh entry has its final outcome in `recorded`.
  await settleClaims(client, connection, fresh, recorded);
  return recorded;
}

type OpenRecording = Recording & { openDay: Awaited<ReturnType<typeof readOpenDays>> };

/** What becomes of a sale or refund, once it is known who else has reported it. */
interface Movement {
  entry: ConnectorEntry;
  payments: ListedPayment[];
  /** Absent for what is in the books already. */
  lines?: readonly ConnectorLine[];
}

/**
 * Decides first for each entry whether its money is in the books already, then posts the rest in
 * two rounds, and only then writes the payment list. The payments are shared objects that the
 * steps change in memory, so entries of one batch see what earlier ones did to them.
 */
async function recordMovements(
  recording: OpenRecording,
  entries: readonly ConnectorEntry[],
  recorded: Map<ConnectorEntry, Recorded>,
): Promise<void> {
  if (entries.length === 0) return;
  const { client, author, connection } = recording;
  const { companyId } = author;
  const parts = entries.flatMap((entry) => entry.payments ?? []);
  // The other names count too, since the company's own gateway may know a payment by one of those.
  const own = await findOwnNames(
    client,
    companyId,
    parts.flatMap((part) => [...part.names, ...(part.alsoKnownAs ?? [])]),
  );
  const listed = await listPayments(client, companyId, connection, entries);
  const amendments: Amendment[] = [];
  const movements: Movement[] = [];
  for (const entry of entries) {
    const payments = (entry.payments ?? []).flatMap((part) => listed.get(part.names[0] ?? '') ?? []);
    const isOwn = (entry.payments ?? []).some(
      (part) => part.isOwn || [...part.names, ...(part.alsoKnownAs ?? [])].some((name) => own.has(name)),
    );
    // Runs even for sales that turn out to be booked, as payouts that name no items depend on it.
    // It has to come before `ownRecord`, which clears the fee that is set here.
    noteHolder(connection, entry, payments);
    const known = isOwn
      ? (refuseUnknownRefund(recording, entry, own) ?? ownRecord(entry, payments))
      : findTwin(connection, entry, payments, amendments);
    if (known) recorded.set(entry, known);
    // Without lines a movement is not posted. A refund whose sale is new in the same batch finds
    // no account yet and keeps the one in its own lines.
    movements.push({ entry, payments, ...(!known && { lines: placeMoney(entry, payments) }) });
  }
  const fresh = movements.filter((movement) => movement.lines);
  // Whatever is not a refund goes with the sales, also entries that have no movement at all.
  const [sales, refunds] = [true, false].map((isSale) =>
    fresh.filter(({ entry }) => (entry.movement !== 'refund') === isSale),
  ) as [Movement[], Movement[]];
  // Refunds that were known before their itemized sale. Collected ahead of the posting, which adds
  // this batch's own refunds to the same payments.
  const early = sales.flatMap(({ entry, payments }) =>
    entry.isItemized ? payments.flatMap((payment) => refundsOf(entry, payment, connection.id)) : [],
  );
  await post(recording, sales, recorded);
  // After the sales: many a refund comes with its own.
  await takeTaxBack(client, refunds);
  // `takeTaxBack` has to be done by now, as it replaces the lines that are posted here.
  await post(recording, refunds, recorded);
  // Both rounds have changed the payments by now, so one write keeps their sales, accounts and
  // refunds.
  await keepPayments(client, companyId, listed);
  await giveOrderLines(client, author, recording.openDay, [...amendments, ...early]);
}

/** The payments of all entries by each of their names. What nobody knows yet gets a place in the list. */
async function listPayments(
  client: Transaction,
  companyId: number,
  connection: ConnectionRow,
  entries: readonly ConnectorEntry[],
): Promise<Map<string, ListedPayment>> {
  const parts = entries.flatMap((entry) => entry.payments ?? []).filter((part) => part.names.length > 0);
  const listed = await findPayments(client, companyId, [...new Set(parts.flatMap((part) => part.names))].sort());
  // Two unknown parts may share a name and then need just one payment, so this count can be too
  // high but not too low. A spare id stays unused.
  const unknown = parts.filter((part) => !part.names.some((name) => listed.has(name)));
  const free = await newPayments(client, connection.id, unknown.length);
  for (const { names } of parts) {
    // One known name is enough: if a part is called A and B and the list has A, then B leads to
    // the same payment from now on. A name that is in the list already is not pointed elsewhere.
    const payment = names.map((name) => listed.get(name)).find((known) => known) ?? free.shift()!;
    for (const name of names) if (!listed.has(name)) listed.set(name, payment);
  }
  return listed;
}

/** The company's own gateway hears of no refund that was made at the service itself. One that it makes now is known in a moment. */
function refuseUnknownRefund(
  { connector }: Recording,
  { movement, external_id: id, payments = [] }: ConnectorEntry,
  own: ReadonlySet<string>,
): Recorded | null {
  // Finds the payment that lists the refund's own id among its other names. If the gateway knows
  // that id, the refund is its own and needs no message.
  const refunded = payments.find((part) => part.alsoKnownAs?.includes(id));
  if (movement !== 'refund' || !refunded || own.has(id)) return null;
  const sentence = `Somebody has paid ${formatMoney(refunded.cents)} back at ${connector.label} (${id}), of a payment that you have recorded here. Enter a refund to that customer, paid from the clearing account, then put this item away.`;
  return { isNew: false, transactionId: null, refusal: refuseForNow('own_refund_missing', sentence) };
}

/** The company's own gateway records it, with its fee. */
function ownRecord(entry: ConnectorEntry, payments: readonly ListedPayment[]): Recorded {
  // A refund changes nothing in the list here; a sale is marked with its amount.
  if (entry.movement === 'sale')
    for (const [place, payment] of payments.entries()) {
      const { cents } = entry.payments![place]!;
      // Counts as itemized, so that no order asks to divide it later, and has no fee left to book.
      Object.assign(payment, { is_sold: true, is_itemized: true, cents, unbookedFeeCents: null });
    }
  // No entry is made, and none is linked, because the gateway's own one stands.
  return { isNew: false, transactionId: null };
}

/** Not every payout names what it consists of: then it is what the service said it would hold until that day. */
function noteHolder(connection: ConnectionRow, entry: ConnectorEntry, payments: readonly ListedPayment[]): void {
  for (const [place, payment] of payments.entries()) {
    const { feeCents = null, availableOn } = entry.payments![place]!;
    // Without a day on which the money is available, `findWaitingPayments` could not find the
    // payment anyway.
    if (entry.movement !== 'sale' || !availableOn) continue;
    Object.assign(payment, { holder_id: connection.id, available_on: availableOn, unbookedFeeCents: feeCents });
  }
}

/** Whether another connection has brought this sale or refund. An order then still has something to tell. */
function findTwin(
  connection: ConnectionRow,
  entry: ConnectorEntry,
  payments: readonly ListedPayment[],
  amendments: Amendment[],
): Recorded | null {
  // A refund is compared by its first payment alone.
  if (entry.movement === 'refund') return findRefundTwin(connection, entry, payments[0], amendments);
  // A sale of this same connection is no twin: a second order that names the same payment is
  // posted by itself.
  const twin = payments.find((payment) => payment.is_sold && payment.connection_id !== connection.id);
  if (!twin) return null;
  // The money lines alone, which is what the payment service has seen of the order.
  const paid = entry.lines.reduce((sum, line) => sum + (line.isMoney ? line.cents : 0), 0);
  if (entry.isItemized && !twin.is_itemized && paid !== twin.cents)
    return refusedAs(
      'amount_differs',
      `${entry.memo} is over ${formatMoney(paid)}, but its payment is in your books with ${formatMoney(twin.cents)}. Divide that entry yourself: its tax and shipping can't be told from this order.`,
    );
  // The sale was posted from a service that knows no goods or tax, and the order can now supply
  // them. Its refunds so far are amended with it. Where the entry is gone or was booked elsewhere,
  // there is nothing to amend.
  if (entry.isItemized && !twin.is_itemized && twin.transaction_id !== null) {
    amendments.push({ transactionId: twin.transaction_id, accountId: twin.account_id, entry });
    amendments.push(...refundsOf(entry, twin, connection.id));
    // Kept with the payment, so a further order that names it doesn't divide the entry a second
    // time.
    twin.is_itemized = true;
  }
  return { isNew: false, transactionId: twin.transaction_id };
}

function findRefundTwin(
  connection: ConnectionRow,
  entry: ConnectorEntry,
  payment: ListedPayment | undefined,
  amendments: Amendment[],
): Recorded | null {
  // A refund without a known payment can't be compared with others and is posted as new.
  if (!payment) return null;
  const { cents } = entry.payments![0]!;
  // If another connection has reported 5.00 twice and this one once, the place is 1, counted from
  // 0, and the twin is the other's second refund.
  const { place, twin } = nextRefund(payment, connection.id, cents);
  if (!twin) return null;
  const { transaction_id: transactionId } = twin;
  const isItemized = entry.isItemized ?? false;
  if (isItemized && !twin.is_itemized && transactionId !== null)
    amendments.push({ transactionId, accountId: payment.account_id, entry });
  const refund = { connection_id: connection.id, cents, place, transaction_id: transactionId };
  // This connection gets a refund of its own in the list, linked to the twin's entry. Otherwise
  // its next refund of the same amount would get the same place and match the same twin again.
  payment.refunds.push({ ...refund, is_itemized: isItemized || twin.is_itemized, isNew: true });
  return { isNew: false, transactionId };
}

/** A refund leaves the account where the money of its sale lies, which another connection may have chosen. */
function placeMoney(entry: ConnectorEntry, payments: readonly ListedPayment[]): readonly ConnectorLine[] {
  const account_id = entry.movement === 'refund' ? payments[0]?.account_id : null;
  // Only the money lines change their account; goods, tax and fees stay where the connector has
  // put them.
  return account_id ? entry.lines.map((line) => (line.isMoney ? { ...line, account_id } : line)) : entry.lines;
}

/** A refund that tells nothing of tax takes it back in the share that its sale has. */
async function takeTaxBack(client: Transaction, movements: readonly Movement[]): Promise<void> {
  // Needs the entry of the sale. One posted in this same batch counts as well, because
  // `notePayment` has just filled it in.
  const silent = movements.filter(
    ({ entry, payments }) => entry.movement === 'refund' && !entry.isItemized && payments[0]?.transaction_id,
  );
  if (silent.length === 0) return;
  // A sale may have been paid in several ways, of which the refund knows one.
  const { rows } = await client.query<
    Record<'memo' | 'amount' | 'paid', string> & Record<'transaction_id' | 'account_id', number>
  >(
    `SELECT transaction_id, account_id, memo, credit - debit AS amount, (
       SELECT COALESCE(sum(debit - credit), 0) FROM transaction_entries money JOIN accounts ON accounts.id = account_id
       WHERE money.transaction_id = tax.transaction_id AND (account_type IN ('Bank', 'Other Current Asset') OR memo = $2)
     ) AS paid
     FROM transaction_entries tax WHERE transaction_id = ANY ($1) AND memo LIKE 'Sales tax - %' ORDER BY id`,
    [silent.map(({ payments }) => payments[0]!.transaction_id), paidByGiftCard],
  );
  for (const movement of silent) {
    const [sale] = movement.payments;
    const taxes = rows.filter((line) => line.transaction_id === sale!.transaction_id);
    // Each tax line of a sale carries the same sum, so the first will do. A sale without tax lines
    // gives 0 and is skipped, which also keeps the division below from dividing by zero.
    const paid = toCents(taxes[0]?.paid ?? 0)!;
    if (paid <= 0) continue;
    const [money, goods] = [
      movement.lines!.filter((line) => line.isMoney),
      movement.lines!.find((line) => !line.isMoney)!,
    ];
    // Money lines of a refund are negative; turned around, this is what the customer got back.
    const refunded = -money.reduce((sum, line) => sum + line.cents, 0);
    const shares = taxes.map(({ account_id, memo, amount }) => {
      // Of a sale of 119.00 with 19.00 tax, a refund of 59.50 takes back 19.00 × 59.50 / 119.00 =
      // 9.50.
      return { account_id, memo, cents: shareCents(toCents(amount)!, refunded, paid) };
    });
    // The goods get what is left, here 50.00, so rounded shares can't put the entry out of
    // balance: -59.50 + 50.00 + 9.50 = 0.
    const rest = refunded - shares.reduce((sum, share) => sum + share.cents, 0);
    movement.lines = [...money, { ...goods, cents: rest }, ...shares].filter((line) => line.cents !== 0);
  }
}

async function post(
  recording: OpenRecording,
  movements: readonly Movement[],
  recorded: Map<ConnectorEntry, Recorded>,
): Promise<void> {
  if (movements.length === 0) return;
  const { client, connector, connection } = recording;
  const customers = await findCustomers(
    recording,
    movements.map(({ entry }) => entry),
  );
  // In the order of the movements, because the results are matched to them by position.
  const postings = movements.map(({ entry, lines }) => postingOf(recording, entry, lines!, customers.get(entry)));
  const results = await postEntries(client, postings);
  for (const [place, { entry, payments }] of movements.entries()) {
    const result = results[place]!;
    // One refused entry doesn't hold up the others. Its payments stay as they were, so nothing in
    // the list points to an entry that doesn't exist.
    if (result instanceof Refusal) {
      recorded.set(entry, refusedAs(booksRefused, result.message));
      continue;
    }
    recorded.set(entry, { isNew: true, transactionId: result.id });
    for (const [place, payment] of payments.entries()) notePayment(connection, entry, payment, place, result.id);
  }
  // Follows the loop, since it reads the ids of the new entries from `recorded` and passes over
  // the refused ones.
  await noteInvoices(recording, movements, recorded);
  if (!connector.onPosted) return;
  const posted = movements.flatMap(({ entry }) => {
    const { transactionId } = recorded.get(entry)!;
    // Kept only where no customer was found, so that the entry can be told apart from one that has
    // its customer.
    const unknownClient = customers.has(entry) ? null : (entry.customer_external_id ?? null);
    return transactionId === null ? [] : [{ entry, transactionId, unknownClient }];
  });
  await rememberEntries(client, connection, posted);
}

/** The cash basis asks for them. */
async function noteInvoices(
  { client, author, connector }: Recording,
  movements: readonly Movement[],
  recorded: ReadonlyMap<ConnectorEntry, Recorded>,
): Promise<void> {
  // Connected anew, an account there has the same invoices.
  const nameOf = (entry: Pick<ConnectorEntry, 'external_type' | 'external_id'>) => `${connector.slug} ${keyOf(entry)}`;
  // Refused entries have no id and drop out, with their invoices and with what they pay.
  const posted = movements.flatMap(({ entry }) => {
    const { transactionId } = recorded.get(entry)!;
    return transactionId === null ? [] : [{ entry, transactionId }];
  });
  await noteOutsideInvoices(
    client,
    author.companyId,
    posted.flatMap(({ entry, transactionId }) => (entry.isInvoice ? [{ name: nameOf(entry), transactionId }] : [])),
    posted.flatMap(({ entry, transactionId }) =>
      (entry.pays ?? []).map((paid) => ({ transactionId, invoice: nameOf(paid), cents: paid.cents })),
    ),
  );
}

const refusedAs = (reason: string, message: string): Recorded => ({
  isNew: false,
  transactionId: null,
  refusal: refuse(reason, message),
});

/**
 * Brings the payment in line with the entry just posted, in memory; `keepPayments` writes it
 * later.
 */
function notePayment(
  connection: ConnectionRow,
  entry: ConnectorEntry,
  payment: ListedPayment,
  place: number,
  transactionId: number,
): void {
  const { cents, accountId } = entry.payments![place]!;
  const is_itemized = entry.isItemized ?? false;
  if (entry.movement === 'refund') {
    // Counted before the push, or the refund would count itself. The twin is of no interest here,
    // as `findRefundTwin` has looked for one already.
    const next = nextRefund(payment, connection.id, cents).place;
    const refund = { connection_id: connection.id, cents, place: next, is_itemized, transaction_id: transactionId };
    payment.refunds.push({ ...refund, isNew: true });
    payment.account_id ??= accountId;
    return;
  }
  // Two orders may name one payment: the first of them stays its sale.
  if (payment.is_sold) return;
  // The connection may change here: a payment first known by another's refund now belongs to
  // whoever brought the sale. An account that is already set stays.
  Object.assign(payment, {
    connection_id: connection.id,
    is_sold: true,
    is_itemized,
    transaction_id: transactionId,
    account_id: payment.account_id ?? accountId,
    cents,
  });
}

/** A customer who can't be found keeps no money out of the books. */
async function findCustomers(
  { client, author, connector, connection }: Recording,
  entries: readonly ConnectorEntry[],
): Promise<ReadonlyMap<ConnectorEntry, number>> {
  if (!connector.resolveCustomers || entries.length === 0) return new Map();
  try {
    // In Postgres a failed statement spoils the whole transaction. The savepoint limits that to
    // the lookup, and the entries can still be posted without customers.
    return await client.savepoint(() => connector.resolveCustomers!(client, connection, entries, author));
  } catch (error) {
    console.error(`[${connector.label}] customer lookup failed, posting unattached:`, (error as Error).message);
    return new Map();
  }
}

/**
 * Shared by movements and payouts. An entry without a date is taken as today's, and `openDay` then
 * decides on the date that is booked and may add a note to the description.
 */
function postingOf(
  { author, openDay }: OpenRecording,
  entry: ConnectorEntry,
  lines: readonly ConnectorLine[],
  customerId: number | undefined,
): Posting {
  const { date, note } = openDay(entry.date ?? todayLocal());
  // Statements of customers are made of lines, most other lists of entries.
  const party = customerId ? { entity_type: 'customer', entity_id: customerId } : {};
  return {
    companyId: author.companyId,
    userId: author.userId,
    header: {
      transaction_date: date,
      description: [entry.memo, note].filter(Boolean).join('. '),
      reference_number: entry.reference?.slice(0, 100) ?? null,
      transaction_type: entry.transaction_type,
      ...party,
    },
    lines: lines.map((line) => ({ ...toJournal(line), ...party })),
  };
}

async function recordPayout(recording: OpenRecording, entry: ConnectorEntry): Promise<Recorded> {
  const { client, author, connection, openDay, ignoresDeposits = false } = recording;
  // Own money has reached the clearing account when this returns, so the entry below can take it
  // from there.
  const placed = await placePayout({ client, author, connection, openDay, ignoresDeposits }, entry);
  if (!placed.ok) return { isNew: false, transactionId: null, refusal: placed };
  // The memo is the one from `placePayout`, which may name items without a sale. A payout belongs
  // to no customer.
  const { id } = await postEntry(
    client,
    postingOf(recording, { ...entry, memo: placed.memo }, placed.lines, undefined),
  );
  return { isNew: true, transactionId: id };
}

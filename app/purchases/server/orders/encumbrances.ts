// Governments reserve budget with an order, long before its bill: in the fund's own books an entry moves the order's total from
// unassigned to committed fund balance. What arrives, and in the end the bill, releases it again.
import { centsToDecimal, centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import {
  _openEncumbranceForItem,
  type EncumbranceStatus,
  isOpenEncumbrance,
  openEncumbrance,
  statusInWords,
} from '../../common/encumbrances.ts';

/**
 * Columns of purchase_orders that matter here. Money comes as decimal text and is turned into
 * cents before any arithmetic.
 */
export interface EncumberedOrder {
  id: number;
  po_number: string;
  status: string;
  total_amount: string;
  base_currency_total: string | null;
  encumbrance_status: EncumbranceStatus;
}

/**
 * "amount" is the line's own price in the order's currency. "encumbered_amount" is its share of
 * the order's total in dollars, with tax and shipping, as stampLines last wrote it.
 */
export interface EncumberedLine {
  id: number;
  quantity: string;
  quantity_received: string;
  unit_price: string;
  amount: string;
  encumbered_amount: string;
}

interface Settlement {
  /** The day of the entry, if one is needed. */
  day: string;
  /** Before the number of the order. */
  reason: string;
}

/**
 * Brings the entries of a held order in line with what should be reserved for it now. Whatever changes an order ends with this, so
 * that nothing stays reserved and nothing is released twice. Answers what was released, in cents.
 */
export async function settleEncumbrance(
  client: Transaction,
  { companyId, userId }: Pick<Author, 'companyId' | 'userId'>,
  orderId: number,
  { day, reason }: Settlement,
): Promise<number> {
  // The order is read afresh, so callers must write their changes first and within the same
  // transaction. What they change afterwards is not reflected in the reserve.
  const order = await readOrder(client, orderId);
  // Such an order has nothing reserved and should have nothing, so callers may settle any order
  // without checking first.
  if (order.encumbrance_status === 'not_encumbered') return 0;
  const isOpen = isOpenEncumbrance(order.encumbrance_status);
  // For a cancelled encumbrance no lines are stamped. Its target is zero, and all that is still
  // held gets released.
  const lines = isOpen ? await stampLines(client, order) : [];
  const held = await readHeld(client, companyId, orderId);
  // Only the difference is posted. With 480 held and one of four pumps arrived, the target is 390
  // and the change is -90, so 90 is released. A second call finds 390 held and posts nothing.
  const change = openEncumbrance(order, lines) - held.cents;
  // Days are compared as text, which works as long as they are written year first. A release asked
  // for 2024-12-03 on a reserve that last grew on 2024-12-05 is dated 2024-12-05.
  if (change !== 0) {
    // Never before the reserve was there: it would be below zero in between.
    const date = change < 0 && held.since && held.since > day ? held.since : day;
    const description = `${reason} — PO ${order.po_number}`;
    const direction = change > 0 ? 'encumber' : 'liquidate';
    const owner = { companyId, userId, orderId };
    const entryId = await _postEncumbranceJE(client, owner, { date, description, cents: Math.abs(change), direction });
    // Without an earlier credit this is the entry that opened the reserve. The order keeps its id,
    // from which encumberOrder reads the sum and readOpenEncumbrances the day. Later entries must
    // not replace it.
    if (held.since === null)
      await client.query('UPDATE purchase_orders SET encumbrance_transaction_id = $2 WHERE id = $1', [
        orderId,
        entryId,
      ]);
  }
  // The status follows the lines in both directions: when all receipts are taken back it returns
  // to "encumbered". A complete delivery stays "partially_received", so it can still be cancelled.
  // A cancelled encumbrance skips this and keeps its status.
  if (isOpen) {
    const hasArrived = lines.some((line) => Number(line.quantity_received) > 0);
    await client.query('UPDATE purchase_orders SET encumbrance_status = $2 WHERE id = $1', [
      orderId,
      hasArrived ? 'partially_received' : 'encumbered',
    ]);
  }
  // A change of -9000 answers 9000. When the reserve grew or stayed the same, nothing was released
  // and the answer is 0.
  return Math.max(-change, 0);
}

async function readOrder(client: Runner, orderId: number): Promise<EncumberedOrder> {
  // The order has to exist. The functions here find it by its company before they settle it.
  const { rows } = await client.query<EncumberedOrder>('SELECT * FROM purchase_orders WHERE id = $1', [orderId]);
  return rows[0]!;
}

/** Gives each line its part of the order's total in dollars; tax, shipping and discounts are shared like the amounts. */
async function stampLines(client: Transaction, order: EncumberedOrder): Promise<EncumberedLine[]> {
  // The order of the lines is fixed because the rounding depends on it, and so does the choice of
  // the last line below.
  const { rows: lines } = await client.query<EncumberedLine>(
    'SELECT * FROM purchase_order_items WHERE purchase_order_id = $1 ORDER BY sort_order, id',
    [order.id],
  );
  // A total below zero reserves nothing. The weights use absolute amounts, so that a line with a
  // negative amount does not get a negative share.
  const total = Math.max(totalInDollars(order), 0);
  const weights = lines.map((line) => Math.abs(toCents(line.amount)!));
  const whole = weights.reduce((sum, weight) => sum + weight, 0);
  let before = 0;
  let given = 0;
  const stamped = lines.map((line, index) => {
    before += weights[index]!;
    // Of an order without prices only the shipping costs anything: the last line takes it.
    const upTo = whole > 0 ? shareCents(total, before, whole) : index === lines.length - 1 ? total : 0;
    const cents = upTo - given;
    given = upTo;
    return { ...line, encumbered_amount: centsToDecimal(cents) };
  });
  // Ids and amounts are paired by position in the two arrays, so both must come from the same
  // list. Lines whose share stayed the same are not written.
  await client.query(
    `UPDATE purchase_order_items line SET encumbered_amount = given.amount
     FROM unnest($1::integer[], $2::numeric[]) AS given (id, amount)
     WHERE line.id = given.id AND encumbered_amount <> given.amount`,
    [stamped.map((line) => line.id), stamped.map((line) => line.encumbered_amount)],
  );
  return stamped;
}

/**
 * Without a total in dollars the order's own total is taken as dollars.
 */
const totalInDollars = ({ base_currency_total, total_amount }: EncumberedOrder): number =>
  toCents(base_currency_total ?? total_amount)!;

/** What the order's entries have reserved so far, and the last day on which that grew. */
async function readHeld(
  client: Runner,
  companyId: number,
  orderId: number,
): Promise<{ cents: number; since: string | null }> {
  // Only the reserve's side of each entry is summed, since both sides together would always give
  // zero. Credits reserve and debits release: a credit of 480 and a debit of 90 leave 390. The
  // date looks at credits alone. Without entries the sum is 0 and the date null, which
  // settleEncumbrance takes as a sign of the first entry.
  const { rows } = await client.query<{ amount: string; since: string | null }>(
    `SELECT COALESCE(sum(credit - debit), 0) AS amount, max(line.transaction_date) FILTER (WHERE credit > 0) AS since
     FROM transactions entry
     JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = account_id AND system_account_type = '${reserve.marker}'
     WHERE entry.company_id = $1 AND owner_type = 'encumbrance' AND owner_id = $2`,
    [companyId, orderId],
  );
  return { cents: toCents(rows[0]!.amount)!, since: rows[0]!.since };
}

/**
 * The marker identifies the account in the books, so users may rename or renumber it. Changing the
 * marker here would cut off the accounts and entries that already exist.
 */
const reserve = {
  marker: 'reserve_for_encumbrance',
  number: 3800,
  name: 'Reserve for Encumbrances',
  subtype: 'fund_balance_committed',
} as const;
/**
 * The other side of each entry: it goes down by what the reserve goes up, so total equity does not
 * change.
 */
const offset = {
  marker: 'encumbrance_offset',
  number: 3850,
  name: 'Encumbrance Offset',
  subtype: 'fund_balance_unassigned',
} as const;

/** Both accounts of the fund, by their markers. */
export async function _ensureEncumbranceAccounts(
  client: Transaction,
  companyId: number,
): Promise<{ reserve_for_encumbrance: number; encumbrance_offset: number }> {
  return {
    reserve_for_encumbrance: await provideAccount(client, companyId, reserve),
    encumbrance_offset: await provideAccount(client, companyId, offset),
  };
}

async function provideAccount(
  client: Transaction,
  companyId: number,
  { marker, number, name, subtype }: typeof reserve | typeof offset,
): Promise<number> {
  // The marker is tried before the name, so a renamed account is still found. Should several carry
  // it, the lowest id is used each time.
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = $2 ORDER BY id LIMIT 1',
    [companyId, marker],
  );
  if (rows[0]) return rows[0].id;
  // Names are taken once: an account that an import has brought along has to serve.
  const id = await findOrCreateAccount(client, companyId, { name, type: 'Equity', subtype, number, keepsNumber: true });
  // The account found by name is marked only if it is an Equity account without a marker of
  // another kind. From then on the query above finds it. An account that fails this is not
  // updated, and the row count of 0 leads to the refusal.
  const { rowCount } = await client.query(
    `UPDATE accounts SET system_account_type = $2, account_subtype = $3, updated_at = now()
     WHERE id = $1 AND account_type = 'Equity' AND COALESCE(system_account_type, $2) = $2`,
    [id, marker, subtype],
  );
  if (rowCount === 0)
    throw badRequest(`Rename the account "${name}": reserved budget needs an Equity account of that name`);
  return id;
}

/**
 * "cents" is a size without a sign, and the direction alone says which way the money moves.
 */
interface BudgetaryEntry {
  date: string;
  description: string;
  cents: number;
  direction: 'encumber' | 'liquidate';
}

export async function _postEncumbranceJE(
  client: Transaction,
  { companyId, userId, orderId }: { companyId: number; userId: number | null; orderId: number },
  { date, description, cents, direction }: BudgetaryEntry,
): Promise<number> {
  const accounts = await _ensureEncumbranceAccounts(client, companyId);
  // Reserving 480 debits the offset and credits the reserve. Releasing swaps the two, so equal
  // sums in both directions cancel out.
  const [debited, credited] =
    direction === 'encumber'
      ? [accounts.encumbrance_offset, accounts.reserve_for_encumbrance]
      : [accounts.reserve_for_encumbrance, accounts.encumbrance_offset];
  const amount = centsToDecimal(cents);
  // The owner ties the entry to its order. readHeld finds entries by it, and so does the deletion
  // of an order; an entry without it would never be counted as held.
  const entry = await postEntry(client, {
    companyId,
    userId,
    header: { transaction_date: date, description, owner: { type: 'encumbrance', id: orderId } },
    lines: [
      { account_id: debited, debit: amount, memo: description },
      { account_id: credited, credit: amount, memo: description },
    ],
    takesInactiveAccounts: true,
  });
  return entry.id;
}

/** Reserves an order's total, less what has arrived of it already. */
export async function encumberOrder(
  client: Transaction,
  author: Author,
  id: number,
  day: string,
): Promise<{ message: string; encumbered_amount: number; transaction_id: number }> {
  const { companyId, actor } = author;
  // The row stays locked until the transaction ends. Of two requests at the same time the second
  // waits, then sees the new status and is refused, so nothing is reserved twice.
  const order = await holdOrder(client, companyId, id);
  if (!order) throw orderNotFound();
  // This also refuses a cancelled encumbrance: once cancelled or lapsed, an order cannot be
  // encumbered again.
  if (order.encumbrance_status !== 'not_encumbered')
    throw badRequest(`Purchase order is already ${statusInWords(order.encumbrance_status)}`);
  if (order.status === 'converted' || order.status === 'cancelled')
    throw badRequest(`Cannot encumber a ${order.status} purchase order`);
  if (totalInDollars(order) <= 0) throw badRequest('Purchase order total must be greater than zero to encumber');
  if (order.status === 'received') throw badRequest('All of this order has arrived, so nothing is left to reserve');
  // The status has to come first, because settleEncumbrance returns at once for an order that is
  // not encumbered. It may then change it to "partially_received".
  await setStatus(client, id, 'encumbered');
  await settleEncumbrance(client, author, id, { day, reason: 'Encumbrance' });
  // The answer gives the sum of the posted entry, not the order's total. If one of four pumps had
  // arrived before, an order of 480 answers 390.
  const { rows } = await client.query<{ entry_id: number; total_amount: string }>(
    `SELECT entry.id AS entry_id, entry.total_amount FROM purchase_orders purchase
     JOIN transactions entry ON entry.id = encumbrance_transaction_id WHERE purchase.id = $1`,
    [id],
  );
  auditChange(client, companyId, actor, 'purchase_order', id, 'update', `Purchase order ${order.po_number} encumbered`);
  const [{ entry_id, total_amount }] = rows as [(typeof rows)[0]];
  return {
    message: 'Purchase order encumbered — budget reserved',
    encumbered_amount: Number(total_amount),
    transaction_id: entry_id,
  };
}

export async function cancelEncumbrance(
  client: Transaction,
  author: Author,
  id: number,
  day: string,
): Promise<{ message: string; reversed_amount: number }> {
  const order = await holdOrder(client, author.companyId, id);
  if (!order) throw orderNotFound();
  // Open covers "encumbered" and "partially_received". An order never encumbered is refused, and
  // so is one already cancelled.
  if (!isOpenEncumbrance(order.encumbrance_status))
    throw badRequest(`No open encumbrance to cancel (status: ${statusInWords(order.encumbrance_status)})`);
  const reversed_amount = await releaseForGood(client, author, order, { day, reason: 'Encumbrance cancelled' });
  return { message: 'Encumbrance cancelled — reserved budget released', reversed_amount };
}

async function releaseForGood(
  client: Transaction,
  author: Author,
  { id, po_number }: EncumberedOrder,
  settlement: Settlement,
): Promise<number> {
  // Cancelled before settling: this is what brings the target to zero. In the other order the
  // reserve would match the open order and nothing would be released.
  await setStatus(client, id, 'cancelled');
  const cents = await settleEncumbrance(client, author, id, settlement);
  const summary = `${settlement.reason} — PO ${po_number}`;
  auditChange(client, author.companyId, author.actor, 'purchase_order', id, 'update', summary);
  return centsToNumber(cents);
}

const setStatus = (client: Runner, id: number, status: EncumbranceStatus) =>
  client.query('UPDATE purchase_orders SET encumbrance_status = $2, updated_at = now() WHERE id = $1', [id, status]);

const orderNotFound = () => notFound('Purchase order not found');

/**
 * Another company's order gives null just like a missing one, and so does a null id, which equals
 * nothing in SQL. The lock holds off other changes to the row but still lets rows that refer to
 * the order be inserted.
 */
async function holdOrder(client: Transaction, companyId: number, id: number | null): Promise<EncumberedOrder | null> {
  const { rows } = await client.query<EncumberedOrder>(
    'SELECT * FROM purchase_orders WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    [id, companyId],
  );
  return rows[0] ?? null;
}

/** What becomes of an open encumbrance when its year ends. */
interface Decision {
  /**
   * Both come from the request unchecked. decide turns a missing order or a strange action into an
   * error text.
   */
  po_id: number | null;
  action: unknown;
  note?: string;
  reversed_amount?: number;
  error?: string;
}

/** Keeps encumbrances for the new year or lets them lapse, one by one: what is wrong with one is told in its result. */
export async function decideEncumbrances(
  client: Transaction,
  author: Author,
  decisions: readonly Pick<Decision, 'po_id' | 'action'>[],
  day: string,
): Promise<Decision[]> {
  // One after the other, so a second decision on the same order sees the first: lapsing it twice
  // gives an error in the second result. Exceptions are not caught here, so a locked day stops the
  // whole request.
  const results: Decision[] = [];
  for (const decision of decisions) results.push({ ...decision, ...(await decide(client, author, decision, day)) });
  return results;
}

async function decide(
  client: Transaction,
  author: Author,
  { po_id, action }: Pick<Decision, 'po_id' | 'action'>,
  day: string,
): Promise<Partial<Decision>> {
  // Keeping needs no entry, as the reserve simply stays in the books. The order is neither read
  // nor locked for it.
  if (action === 'carryforward') return { note: 'Encumbrance carried into new fiscal year' };
  if (action !== 'lapse') return { error: 'Unknown action — use carryforward or lapse' };
  const order = await holdOrder(client, author.companyId, po_id);
  if (!order) return { error: 'Purchase order not found' };
  const { encumbrance_status: status } = order;
  if (!isOpenEncumbrance(status)) return { error: `No open encumbrance (status: ${status})` };
  const reason = 'Encumbrance lapsed at fiscal year end';
  return { reversed_amount: await releaseForGood(client, author, order, { day, reason }) };
}

/**
 * Amounts are dollars, not cents, and the encumbered amount is the liquidated and the open amount
 * together.
 */
export interface OpenEncumbrance {
  po_id: number;
  po_number: string;
  po_date: string;
  expected_date: string | null;
  vendor_name: string | null;
  encumbrance_status: EncumbranceStatus;
  /** The day on which the budget was reserved. */
  encumbered_on: string | null;
  encumbered_amount: number;
  liquidated_amount: number;
  open_amount: number;
  /** By the accounts that the order's lines are to be booked on. */
  accounts: { account_id: number | null; open_amount: number }[];
}

/** Orders for which something is reserved now. They add up to the reserve. */
export async function readOpenEncumbrances(client: Runner, companyId: number): Promise<OpenEncumbrance[]> {
  const { rows: orders } = await client.query<
    EncumberedOrder & Pick<OpenEncumbrance, 'po_date' | 'expected_date' | 'vendor_name' | 'encumbered_on'>
  >(
    `SELECT purchase.*, vendor_name, entry.transaction_date AS encumbered_on
     FROM purchase_orders purchase
     LEFT JOIN vendors ON vendors.id = vendor_id
     LEFT JOIN transactions entry ON entry.id = encumbrance_transaction_id
     WHERE purchase.company_id = $1 AND encumbrance_status IN ('encumbered', 'partially_received')
     ORDER BY po_date, po_number`,
    [companyId],
  );
  // One query fetches the lines of all orders. Without orders the list is empty and matches
  // nothing.
  const { rows: lines } = await client.query<EncumberedLine & { purchase_order_id: number; account_id: number | null }>(
    'SELECT * FROM purchase_order_items WHERE purchase_order_id = ANY ($1) ORDER BY sort_order, id',
    [orders.map((order) => order.id)],
  );
  const byOrder = Map.groupBy(lines, (line) => line.purchase_order_id);
  return orders.flatMap((order) => {
    const own = byOrder.get(order.id) ?? [];
    const open = openEncumbrance(order, own);
    // An order can have an open status with nothing left to reserve, for example when all its
    // goods have arrived. It is left out.
    if (open <= 0) return [];
    // The shares stamped on the lines add up to the full reservation. With 360 and 120 and one of
    // four pumps arrived, 480 is encumbered, 390 open and 90 liquidated.
    const encumbered = own.reduce((cents, line) => cents + toCents(line.encumbered_amount)!, 0);
    // Lines without an account form a group of their own under null, so the groups cover every
    // line. In the same example the pumps' account has 270 open and the valves' account 120.
    const accounts = [...Map.groupBy(own, (line) => line.account_id)].map(([account_id, ofAccount]) => ({
      account_id,
      open_amount: centsToNumber(ofAccount.reduce((cents, line) => cents + _openEncumbranceForItem(line), 0)),
    }));
    return [
      {
        po_id: order.id,
        po_number: order.po_number,
        po_date: order.po_date,
        expected_date: order.expected_date,
        vendor_name: order.vendor_name,
        encumbrance_status: order.encumbrance_status,
        encumbered_on: order.encumbered_on,
        encumbered_amount: centsToNumber(encumbered),
        liquidated_amount: centsToNumber(encumbered - open),
        open_amount: centsToNumber(open),
        accounts,
      },
    ];
  });
}

// Purchase orders: written, received in parts, and turned into the bill that books them.

import { lineTypeOf } from '../../../documents/common/line-types.ts';
import type { DocumentRow } from '../../../documents/server/document-kind.ts';
import { createOnce, savedAnswer } from '../../../documents/server/document-saves.ts';
import { changeDocument } from '../../../documents/server/document-writer.ts';
import { readDecimal } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, updateRow } from '../../../frame/server/rows.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { daysOfTerms, type NamedTerms } from '../../../sales/common/payment-terms.ts';
import { getOrCreateSalesTaxExpenseAccount } from '../../../tax/server/tax-accounts.ts';
import type { SavedBill } from '../../common/bills.ts';
import type { OrderLine, SavedOrder } from '../../common/purchase-orders.ts';
import { insertBill } from '../bills/bills.ts';
import { settleEncumbrance } from './encumbrances.ts';
import { orderKind, statusOfReceipt } from './order-kind.ts';

/**
 * The rates are put right before createOnce sees the body, just as changeOrder does before saving,
 * so a 0 means the same on a new order and on a changed one.
 */
export function createOrder(author: Author, body: unknown): Promise<SavedOrder> {
  return createOnce(orderKind, author, withUsualRates(body));
}

export function changeOrder(author: Author, id: number, body: unknown): Promise<SavedOrder> {
  const fields = withUsualRates(body);
  // The path's id is written last, so it wins over an id in the body. It also keeps the same
  // fields sent to two orders from looking like one request.
  return postOnce(author.companyId, { ...fields, id }, async (client) => {
    const saved = await changeDocument(client, orderKind, author, id, fields);
    // Must come after changeDocument and on the same client: it is given only the order's id, so
    // what it learns of the new lines it has to read from the database.
    await settleEncumbrance(client, author, id, { day: todayLocal(), reason: 'Encumbrance adjusted' });
    return savedAnswer<SavedOrder>(orderKind, saved);
  });
}

/** On an order a rate of 0 says nothing: the line takes the order's. */
function withUsualRates(body: unknown): Record<string, unknown> {
  const fields = fieldsOf(body);
  // A change may send only a status, for example. It must not gain an items key here, which would
  // look like a new list of lines.
  if (!Array.isArray(fields.items)) return fields;
  // Whatever Number() turns into 0 or NaN becomes null: 0, '0.00', an empty text, a missing rate.
  // A rate such as '5' is kept just as it was sent.
  const items = fields.items
    .map(fieldsOf)
    .map((item) => ({ ...item, tax_rate: Number(item.tax_rate) ? item.tax_rate : null }));
  return { ...fields, items };
}

/**
 * The columns that readLines selects. The query's type isn't checked against its SQL, so a field
 * added here has to be added there as well.
 */
type OrderedLine = Pick<
  OrderLine,
  | 'id'
  | 'line_type'
  | 'description'
  | 'quantity'
  | 'quantity_received'
  | 'unit_price'
  | 'tax_rate'
  | 'amount'
  | 'product_id'
  | 'account_id'
>;

/** Keeps how much of each line has arrived so far, and answers the order's status. Stock comes with the bill. */
export async function receiveOrder(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<{ status: string }> {
  const { items, updated_at } = fieldsOf(body);
  if (!Array.isArray(items)) throw badRequest('items must be an array');
  const order = await holdOpenOrder(client, author.companyId, id, updated_at);
  // All lines are read, not just those the body names, because the status depends on the ones left
  // out too.
  const lines = await readLines(client, id);
  for (const { id: lineId, quantity_received } of items.map(fieldsOf)) {
    // The search covers this order's lines alone, so the id of another order's line is refused.
    const line = lines.find((each) => each.id === readId(lineId));
    if (!line) throw notFound('This order does not have the line that was received');
    const received = readDecimal(quantity_received, { digits: 15, decimals: 4 });
    // Zero passes, which lets a receipt entered by mistake be set back.
    if (received === null || received.startsWith('-')) throw badRequest(`How much of "${line.description}" came?`);
    // Compared as numbers, since as text '10' would sort before '4'. The full quantity is allowed:
    // of 10 ordered, 10 passes and 11 is refused.
    if (Number(received) > Number(line.quantity))
      throw badRequest(`Only ${Number(line.quantity)} of "${line.description}" were ordered`);
    // Replaces the earlier figure and doesn't add to it; if a line is named twice, the last one
    // counts. Changing the line in memory is what lets the update and statusOfReceipt below see
    // it.
    line.quantity_received = received;
  }
  // One statement writes every line, and those not named get their old figure again. The two
  // arrays are paired by position, so both must be built from the same list in the same order.
  await client.query(
    `UPDATE purchase_order_items line SET quantity_received = given.received
     FROM unnest($1::integer[], $2::numeric[]) AS given (id, received) WHERE line.id = given.id`,
    [lines.map((line) => line.id), lines.map((line) => line.quantity_received)],
  );
  const status = statusOfReceipt(lines);
  await updateRow(client, 'purchase_orders', author.companyId, id, { status, updated_at: new Date() });
  // Follows the two updates because it gets no lines or status handed over and can only find them
  // stored.
  await settleEncumbrance(client, author, id, { day: todayLocal(), reason: 'Encumbrance released by receipt' });
  const summary = `Purchase order ${order.po_number}: goods received`;
  auditChange(client, author.companyId, author.actor, 'purchase_order', id, 'update', summary);
  return { status };
}

/** Makes the order's bill, with the ordered quantities and the order's total. */
export async function convertOrder(client: Transaction, author: Author, id: number): Promise<SavedBill> {
  // Refusing a converted order here is what keeps an order from having two bills. It needn't be
  // fully received: drafts convert too.
  const order = await holdOpenOrder(client, author.companyId, id);
  const content = {
    vendor_id: order.vendor_id,
    ...(await readTerms(client, author.companyId, order.vendor_id, todayLocal())),
    reference_number: order.po_number,
    notes: order.notes,
    currency: order.currency,
    exchange_rate: order.exchange_rate,
    discount_amount: order.discount_amount,
    ...(await billedLines(client, author.companyId, order)),
  };
  // The bill comes first, since the order's row is to store its id.
  const bill = await insertBill(client, author, content, 'program');
  // From here on holdOpenOrder refuses the order, for receipts as well as for another conversion.
  await updateRow(client, 'purchase_orders', author.companyId, id, {
    status: 'converted',
    bill_id: bill.id,
    updated_at: new Date(),
  });
  await settleEncumbrance(client, author, id, { day: todayLocal(), reason: 'Encumbrance released by bill' });
  const summary = `Purchase order ${order.po_number} turned into bill ${bill.bill_number}`;
  auditChange(client, author.companyId, author.actor, 'purchase_order', id, 'update', summary);
  return bill;
}

/** When a bill of this day is due by the vendor's usual terms, or in a month where these name no day. */
async function readTerms(client: Transaction, companyId: number, vendorId: number, bill_date: string) {
  const { rows: vendors } = await client.query<{ payment_terms: string | null }>(
    'SELECT payment_terms FROM vendors WHERE id = $1 AND company_id = $2',
    [vendorId, companyId],
  );
  const { rows: named } = await client.query<NamedTerms>(
    'SELECT term_name, net_days FROM payment_terms WHERE company_id = $1 AND is_active',
    [companyId],
  );
  // An empty text counts as no terms, like null or a missing vendor.
  const payment_terms = vendors[0]?.payment_terms || 'Net 30';
  // With 'Net 15' a bill of 2026-03-05 is due on 2026-03-20. The ?? keeps terms of 0 days at 0;
  // only terms without a known number of days get 30.
  return { bill_date, payment_terms, due_date: addDays(bill_date, daysOfTerms(payment_terms, named) ?? 30) };
}

/** A bill has one tax rate and no shipping: where that doesn't do, both become lines, so that its total survives edits. */
async function billedLines(client: Transaction, companyId: number, order: DocumentRow) {
  const lines = await readLines(client, order.id);
  // The line's id and received quantity belong to the order. Its tax rate is dropped because the
  // tax goes to the bill as one rate or as a line of its own.
  const items: object[] = lines.map(({ id: _, quantity_received: __, tax_rate: ___, ...line }) => line);
  // Discount lines are left out: one without a rate would count at the order's rate and could make
  // a second rate where the goods have only one.
  const taxed = lines.filter((line) => lineTypeOf(line.line_type) === 'item');
  // Number() makes '8.00' and 8 the same rate. Lines of null and 5 on an order of 8 give the set
  // {8, 5}.
  const rates = new Set(taxed.map((line) => Number(line.tax_rate ?? order.tax_rate ?? 0)));
  const hasShipping = Number(order.shipping_amount) !== 0;
  if (hasShipping) {
    const account_id = await findOrCreateAccount(client, companyId, freight);
    items.push({ description: 'Shipping', unit_price: order.shipping_amount, account_id });
  }
  const [rate] = rates;
  // One rate can stay a rate unless there is shipping to be taxed with it: 8 % on a shipping line
  // of 7.50 would add 0.60 that the order never had. At a rate of 0 shipping does no harm. An
  // order without item lines has no rate at all and goes on below.
  if (rates.size === 1 && (rate === 0 || !hasShipping)) return { tax_rate: rate, items };
  const account_id = await getOrCreateSalesTaxExpenseAccount(client, companyId);
  // The order's tax is taken over as an amount, and the bill's rate is 0 so that nothing is taxed
  // twice. For lines of 33.33 and 20.00, shipping of 7.50, tax of 3.67 and a discount of 1.00, the
  // bill comes to 63.50 like the order.
  items.push({ description: 'Sales tax', unit_price: order.tax_amount, account_id });
  return { tax_rate: 0, items };
}

/**
 * servesToo is an SQL condition, in which ~* ignores case: an account 'Inbound FREIGHT' under Cost
 * of Goods Sold meets it.
 */
const freight = {
  name: 'Freight and Shipping',
  type: 'Expense',
  servesToo: "account_type IN ('Expense', 'Cost of Goods Sold') AND account_name ~* 'freight|shipping'",
} as const;

const holdOrder = (client: Transaction, companyId: number, id: number, updatedAt?: unknown) =>
  holdRecord<DocumentRow>(client, 'purchase_orders', companyId, id, updatedAt, 'Purchase order not found');

/**
 * Both receiving and converting start here. The status is judged on the row that holdOrder
 * returns, so it must not be replaced by a check on an order read earlier.
 */
async function holdOpenOrder(
  client: Transaction,
  companyId: number,
  id: number,
  updatedAt?: unknown,
): Promise<DocumentRow> {
  const order = await holdOrder(client, companyId, id, updatedAt);
  if (order.status === 'converted') throw badRequest('This order was turned into a bill already');
  if (order.status === 'cancelled') throw badRequest('This order is cancelled');
  return order;
}

/**
 * Filters by order alone and not by company, so callers must have held the order for their company
 * first. Lines of equal sort_order follow their id, which gives the bill a steady order of lines.
 */
async function readLines(client: Transaction, orderId: number): Promise<OrderedLine[]> {
  const { rows } = await client.query<OrderedLine>(
    `SELECT id, line_type, description, quantity, quantity_received, unit_price, tax_rate, amount, product_id, account_id
     FROM purchase_order_items WHERE purchase_order_id = $1 ORDER BY sort_order, id`,
    [orderId],
  );
  return rows;
}

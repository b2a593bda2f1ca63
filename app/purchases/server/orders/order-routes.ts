/*
 * Binds the web addresses of purchase orders to the functions that do the work. Listing, creating
 * and changing go through the shared kindRoutes. Each further step on an order takes the order's
 * id from the path and hands the client of one journalTransaction to its function, together with
 * the author of the call. Dates are read from the body before that transaction opens, so a bad one
 * is refused before any work starts. The year-end route stands apart: it takes a list of orders
 * from the body and no id from the path.
 */
import { listDocuments, type Matching } from '../../../documents/server/document-reads.ts';
import { kindRoutes } from '../../../documents/server/kind-routes.ts';
import { readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { assertPeriodOpenForDate } from '../../../ledger/server/year-end/period-lock.ts';
import type { OrderSummary } from '../../common/purchase-orders.ts';
import { cancelEncumbrance, decideEncumbrances, encumberOrder } from './encumbrances.ts';
import { orderKind } from './order-kind.ts';
import { changeOrder, convertOrder, createOrder, receiveOrder } from './orders.ts';

const orderId = (call: CompanyCall) => pathId(call, 'Purchase order not found');

export const orderRoutes: Route[] = [
  ...kindRoutes(orderKind, '/api/purchase-orders', {
    list: (companyId, query) => listDocuments(orderKind, companyId, query, { summarize: summarizeOrders }),
    create: createOrder,
    change: changeOrder,
  }),
  {
    method: 'PATCH',
    path: '/api/purchase-orders/:id/receive',
    failure: 'Failed to update received quantities',
    handle: (call) => journalTransaction((client) => receiveOrder(client, authorOf(call), orderId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/purchase-orders/:id/convert',
    failure: 'Failed to convert purchase order',
    handle: async (call) => {
      // The bill's id goes out as bill_id, because a plain id in the answer to a call on an order
      // would read as the order's own.
      const { id, ...bill } = await journalTransaction((client) => convertOrder(client, authorOf(call), orderId(call)));
      return { bill_id: id, ...bill };
    },
  },
  {
    method: 'POST',
    path: '/api/purchase-orders/:id/encumber',
    failure: 'Failed to encumber purchase order',
    handle: (call) => {
      const day = dayIn(call.body, 'encumbrance_date');
      return journalTransaction((client) => encumberOrder(client, authorOf(call), orderId(call), day));
    },
  },
  {
    method: 'POST',
    path: '/api/purchase-orders/:id/cancel-encumbrance',
    failure: 'Failed to cancel encumbrance',
    handle: (call) => {
      const day = dayIn(call.body, 'cancel_date');
      return journalTransaction((client) => cancelEncumbrance(client, authorOf(call), orderId(call), day));
    },
  },
  {
    method: 'POST',
    path: '/api/fiscal-year-close/encumbrance-decisions',
    failure: 'Failed to process encumbrance decisions',
    handle: decideAtYearEnd,
  },
];

/** The day that a body names, else today. */
function dayIn(body: unknown, name: string): string {
  const value = fieldsOf(body)[name];
  // Only an empty field falls back to today. A date that was given but can't be read is refused
  // below, so that a typing error never books on today's date unnoticed.
  const day = isEmptyField(value) ? todayLocal() : readDate(value);
  if (!day) throw badRequest(`${name} is no valid date`);
  return day;
}

async function decideAtYearEnd(call: CompanyCall) {
  const { decisions } = fieldsOf(call.body);
  // An empty list is refused like a missing one, so a call that decides nothing doesn't report
  // success.
  if (!Array.isArray(decisions) || decisions.length === 0)
    throw badRequest('decisions array is required: [{ po_id, action: "carryforward"|"lapse" }]');
  const day = dayIn(call.body, 'lapse_date');
  // The action is passed on as it came; this function itself only compares it with 'lapse'.
  const asked = decisions.map(fieldsOf).map(({ po_id, action }) => ({ po_id: readId(po_id), action }));
  // The whole list shares one day and one transaction. A single lapse is enough to ask for an open
  // period, while a list of carryforwards alone skips that check.
  const results = await journalTransaction(async (client) => {
    // Before anything is done, also where the orders turn out to have nothing reserved.
    if (asked.some(({ action }) => action === 'lapse')) await assertPeriodOpenForDate(call.companyId, day, client);
    return decideEncumbrances(client, authorOf(call), asked, day);
  });
  return { message: 'Encumbrance decisions processed', results };
}

/** Orders in other currencies count as they were worth in US dollars. */
async function summarizeOrders(client: Runner, { condition, values }: Matching): Promise<OrderSummary> {
  // The condition comes from the list's own filter, so the figures cover the orders that match it.
  // An order of 100 with a base_currency_total of 110 adds 110, and one without it adds its
  // total_amount. The outer COALESCE turns the null sum of no rows into 0. Received and cancelled
  // orders are in count and value, but in neither pending nor converted.
  const { rows } = await client.query<OrderSummary>(
    `SELECT count(*)::integer AS count, COALESCE(sum(COALESCE(base_currency_total, total_amount)), 0)::float AS value,
       (count(*) FILTER (WHERE status IN ('draft', 'sent', 'partial')))::integer AS pending,
       (count(*) FILTER (WHERE status = 'converted'))::integer AS converted
     FROM purchase_orders WHERE ${condition}`,
    [...values],
  );
  // An aggregate without GROUP BY answers exactly one row, even when no order matches.
  return rows[0]!;
}

import { listDocuments, type Matching } from '../../../documents/server/document-reads.ts';
import { kindRoutes } from '../../../documents/server/kind-routes.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { OrderSummary } from '../../common/purchase-orders.ts';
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
    handle: (call) => transaction((client) => receiveOrder(client, authorOf(call), orderId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/purchase-orders/:id/convert',
    failure: 'Failed to convert purchase order',
    handle: async (call) => {
      const { id, ...bill } = await journalTransaction((client) => convertOrder(client, authorOf(call), orderId(call)));
      return { bill_id: id, ...bill };
    },
  },
];

/** Orders in other currencies count as they were worth in US dollars. */
async function summarizeOrders(client: Runner, { condition, values }: Matching): Promise<OrderSummary> {
  const { rows } = await client.query<OrderSummary>(
    `SELECT count(*)::integer AS count, COALESCE(sum(COALESCE(base_currency_total, total_amount)), 0)::float AS value,
       (count(*) FILTER (WHERE status IN ('draft', 'sent', 'partial')))::integer AS pending,
       (count(*) FILTER (WHERE status = 'converted'))::integer AS converted
     FROM purchase_orders WHERE ${condition}`,
    [...values],
  );
  return rows[0]!;
}

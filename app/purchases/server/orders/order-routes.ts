import { callerOf } from '../../../documents/server/document-writer.ts';
import { query, readSnapshot, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { ListedOrder, OrderDetail, OrderLine } from '../../common/purchase-orders.ts';
import { changeOrder, convertOrder, createOrder, deleteOrder, receiveOrder } from './orders.ts';

const orderId = (call: CompanyCall) => pathId(call, 'Purchase order not found');

export const orderRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/purchase-orders',
    failure: 'Failed to fetch purchase orders',
    handle: ({ companyId, query }) => listOrders(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/purchase-orders/:id',
    failure: 'Failed to fetch purchase order',
    handle: (call) => readOrder(call.companyId, orderId(call)),
  },
  {
    method: 'POST',
    path: '/api/purchase-orders',
    failure: 'Failed to save purchase order',
    handle: async (call) => created(await createOrder(callerOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/purchase-orders/:id',
    failure: 'Failed to save purchase order',
    handle: (call) => changeOrder(callerOf(call), orderId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/purchase-orders/:id',
    failure: 'Failed to delete purchase order',
    handle: async (call) => {
      await transaction((client) => deleteOrder(client, callerOf(call), orderId(call)));
      return { message: 'Purchase order deleted successfully' };
    },
  },
  {
    method: 'PATCH',
    path: '/api/purchase-orders/:id/receive',
    failure: 'Failed to update received quantities',
    handle: (call) => transaction((client) => receiveOrder(client, callerOf(call), orderId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/purchase-orders/:id/convert',
    failure: 'Failed to convert purchase order',
    handle: async (call) => {
      const { id, ...bill } = await journalTransaction((client) => convertOrder(client, callerOf(call), orderId(call)));
      return { bill_id: id, ...bill };
    },
  },
];

async function listOrders(
  companyId: number,
  { status, vendor_id }: Record<string, string | undefined>,
): Promise<ListedOrder[]> {
  const { rows } = await query<ListedOrder>(
    `SELECT purchase_order.*, vendor_name, vendor.email AS vendor_email
     FROM purchase_orders purchase_order LEFT JOIN vendors vendor ON vendor.id = vendor_id
     WHERE purchase_order.company_id = $1 AND ($2::text IS NULL OR status = $2)
       AND ($3::integer IS NULL OR vendor_id = $3)
     ORDER BY po_date DESC, po_number DESC`,
    [companyId, status || null, vendor_id ? (readId(vendor_id) ?? 0) : null],
  );
  return rows;
}

function readOrder(companyId: number, id: number): Promise<OrderDetail> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<Omit<OrderDetail, 'items'>>(
      `SELECT purchase_order.*, vendor_name, vendor.company_name AS vendor_company, vendor.email AS vendor_email,
         vendor.address AS vendor_address, vendor.phone AS vendor_phone
       FROM purchase_orders purchase_order LEFT JOIN vendors vendor ON vendor.id = vendor_id
       WHERE purchase_order.id = $1 AND purchase_order.company_id = $2`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Purchase order not found');
    const { rows: items } = await client.query<OrderLine>(
      `SELECT item.*, account_name, account_number, product.name AS product_name
       FROM purchase_order_items item LEFT JOIN accounts account ON account.id = item.account_id
         LEFT JOIN products product ON product.id = item.product_id
       WHERE purchase_order_id = $1 ORDER BY sort_order, item.id`,
      [id],
    );
    return { ...rows[0], items };
  });
}

// Square: what is sold at the counter, and paid out.
import { readText } from '../../../frame/common/body-columns.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { findLinkedIds } from '../records/object-links.ts';
import { type Connector, type ConnectorEntry, customersOf, type Fields } from '../runtime/connector.ts';
import { squareMapping } from './square-mapping.ts';
import { buildPayoutEntry, normalizePayout, paymentOfPayout, type SquarePayout } from './square-payouts.ts';
import {
  buildOrderEntry,
  buildRefundEntry,
  normalizeOrder,
  normalizeRefund,
  type SquareOrder,
  type SquareRefund,
} from './square-sales.ts';

/**
 * Shared by order and payment events alike. A sale paid by two cards thus leads to one order from
 * each event, not to an entry for each card.
 */
const order = { type: 'order', normalize: normalizeOrder, build: buildOrderEntry };
const refund = { type: 'refund', normalize: normalizeRefund, build: buildRefundEntry };
const payout = {
  type: 'payout',
  normalize: normalizePayout,
  build: buildPayoutEntry,
  // Lets a payout ask for the sales and refunds in it, which normalizePayout has already
  // collected.
  needs: (record: SquarePayout) => record.needs,
};

/**
 * Ties each event to the way its record is read and built. The payout events share one handler,
 * because buildPayoutEntry decides by the status in the record and not by the name of the event.
 */
export const square: Connector = {
  slug: 'square',
  label: 'Square',
  emoji: '⬛',
  mapping: squareMapping,
  isHydrated: true,
  handlers: {
    'order.created': order,
    'order.updated': order,
    'payment.created': order,
    'payment.updated': order,
    'refund.created': refund,
    'refund.updated': refund,
    'payout.sent': payout,
    'payout.paid': payout,
    'payout.failed': payout,
    [paymentOfPayout]: {
      type: 'payment',
      // The record is nothing but the order's id. With build set to null a payment posts nothing
      // itself and only leads on to its order.
      normalize: (payment) => readText(payment.order_id),
      build: null,
      needs: (id: string) => [{ external_type: 'order', external_id: id, eventType: 'order.updated', id }],
    },
  },
  externalIdOf,
  resolveCustomers: findLinkedCustomers,
  // Stock of a refund is keyed by the order of the return, not by the refund. Two refunds that pay
  // for one return thus give the same key and the same goods. Payouts, payments and refunds
  // without an order move no stock.
  stockOf: (record: SquareOrder | SquareRefund, { type }) => {
    if (type === 'order') return { key: record.id, lines: (record as SquareOrder).items };
    const { order: returned } = record as SquareRefund;
    return type === 'refund' && returned ? { key: returned.id, lines: returned.return_items } : null;
  },
  stockPrefix: 'SQ-',
};

/** Events of orders and of payments alike lead to the order. */
export function externalIdOf(
  payload: Fields,
  { type, object = type }: { type: string; object?: string },
): string | null {
  // Takes a webhook's envelope as well as a bare object.
  const event = (payload.data?.object ?? payload) as Fields;
  if (object === 'order')
    return readText(
      event.order_updated?.order_id ??
        event.order_created?.order_id ??
        event.payment?.order_id ??
        event.order?.id ??
        event.order_id,
    );
  // Payments asked for by a payout have no id to be read here, so they end as null like unknown
  // types.
  if (object !== 'refund' && object !== 'payout') return null;
  return readText(event[object]?.id ?? event[`${object}_id`] ?? payload.data?.id);
}

async function findLinkedCustomers(
  client: Transaction,
  { id }: { id: number },
  entries: readonly ConnectorEntry[],
): Promise<Map<ConnectorEntry, number>> {
  // Sales without a customer add nothing to the list, as an empty array vanishes in flatMap.
  const ids = entries.flatMap((entry) => entry.customer_external_id ?? []);
  const customers = await findLinkedIds(client, id, 'customer', 'customer', ids);
  return customersOf(entries, customers);
}

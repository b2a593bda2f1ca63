// What an order's status means to whoever reads it.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { OrderStatus } from '../../common/purchase-orders.ts';

export const orderStatuses: Record<OrderStatus, string> = {
  draft: 'Draft',
  sent: 'Sent',
  partial: 'Partly received',
  received: 'Received',
  converted: 'Billed',
  cancelled: 'Cancelled',
};

const looks: Record<OrderStatus, string> = {
  draft: 'draft',
  sent: 'pending',
  partial: 'partial',
  received: 'soon',
  converted: 'paid',
  cancelled: 'void',
};

export function orderStatusBadge(status: OrderStatus): TemplateResult {
  return html`<span class="status status-${looks[status]}">${orderStatuses[status]}</span>`;
}

/** What was turned into a bill or given up is only read. */
export const isOpenOrder = ({ status }: { status: OrderStatus }): boolean =>
  !['converted', 'cancelled'].includes(status);

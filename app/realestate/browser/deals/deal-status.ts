import { html } from '../../../frame/browser/draw.ts';
import { type DealStatus, dealStatuses, type ListedDeal } from '../../common/deals.ts';

const classes: Record<DealStatus, string> = {
  pending: 'status-pending',
  closed: 'status-paid',
  fell_through: 'status-void',
};

/** A closed deal whose check was another amount waits for its difference to be settled. */
export function dealStatus({ status, commission_open }: ListedDeal) {
  if (commission_open !== 0)
    return html`<span class="status status-pending">${commission_open > 0 ? 'Paid short' : 'Paid over'}</span>`;
  return html`<span class="status ${classes[status]}">${dealStatuses[status]}</span>`;
}

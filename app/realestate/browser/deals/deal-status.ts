import { html } from '../../../frame/browser/draw.ts';
import { type DealStatus, dealStatuses } from '../../common/deals.ts';

const classes: Record<DealStatus, string> = {
  pending: 'status-pending',
  closed: 'status-paid',
  fell_through: 'status-void',
};

export const dealStatus = (status: DealStatus) =>
  html`<span class="status ${classes[status]}">${dealStatuses[status]}</span>`;

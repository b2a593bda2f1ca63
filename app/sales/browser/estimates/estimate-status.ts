// How an estimate stands, as a dot and a word.
import { html } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { EstimateStatus, ListedEstimate } from '../../common/estimates.ts';

const looks: Partial<Record<string, string>> = {
  draft: 'status-draft',
  sent: 'status-pending',
  accepted: 'status-paid',
  rejected: 'status-refused',
} satisfies Partial<Record<EstimateStatus, string>>;

/** One that was billed whole in parts stands as one that was converted at once. */
export function estimateStatusBadge(estimate: Pick<ListedEstimate, 'status' | 'total_amount' | 'total_invoiced'>) {
  const totalCents = toCents(estimate.total_amount) ?? 0;
  const isBilled = totalCents > 0 && (toCents(estimate.total_invoiced) ?? 0) >= totalCents;
  const status: EstimateStatus = isBilled ? 'converted' : estimate.status;
  return html`<span class="status ${looks[status] ?? ''}">${capitalize(status)}</span>`;
}

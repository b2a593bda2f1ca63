// How an estimate stands, as a dot and a word.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import type { EstimateStatus } from '../../common/estimates.ts';

const looks: Partial<Record<string, string>> = {
  draft: 'status-draft',
  sent: 'status-pending',
  accepted: 'status-paid',
  rejected: 'status-refused',
} satisfies Partial<Record<EstimateStatus, string>>;

export function estimateStatusBadge(status: string): TemplateResult {
  return html`<span class="status ${looks[status] ?? ''}">${capitalize(status)}</span>`;
}

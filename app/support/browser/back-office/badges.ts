// How far a report is and how urgent, at a glance.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { reportStatuses } from '../../common/reports.ts';

const statusLooks: Record<string, string> = {
  new: 'badge-warning',
  in_progress: 'badge-accent',
  awaiting_info: '',
  resolved: 'badge-success',
  closed: '',
};
const severityLooks: Record<string, string> = { critical: 'badge-danger', high: 'badge-warning', low: 'badge-accent' };

export function statusBadge(status: string): TemplateResult {
  const label = (reportStatuses as Record<string, string>)[status] ?? status;
  return html`<span class="badge ${statusLooks[status] ?? statusLooks.new}">${label}</span>`;
}

export function severityBadge(severity: string | null): TemplateResult {
  const name = severity || 'normal';
  return html`<span class="badge ${severityLooks[name] ?? ''}">${name.toUpperCase()}</span>`;
}

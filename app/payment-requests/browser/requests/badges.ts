// How a request stands, and how much it presses.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';

/**
 * Turns the stored words for status and priority into labelled, styled badges. Each table maps a
 * word to its label and CSS class, and the functions below look words up there, falling back to
 * the word itself.
 */
export const statuses: Record<string, { label: string; look: string }> = {
  pending: { label: 'Pending', look: 'status-soon' },
  awaiting_approval: { label: 'Awaiting Approval', look: 'status-pending' },
  approved: { label: 'Approved', look: 'status-partial' },
  rejected: { label: 'Rejected', look: 'status-refused' },
  needs_info: { label: 'Needs Info', look: 'status-soon' },
  paid: { label: 'Paid', look: 'status-paid' },
  cancelled: { label: 'Cancelled', look: 'status-void' },
};

const priorities: Record<string, { label: string; look: string }> = {
  low: { label: 'Low', look: 'text-muted' },
  normal: { label: 'Normal', look: '' },
  high: { label: 'High', look: 'text-warning' },
  urgent: { label: 'Urgent', look: 'text-danger' },
};

/** What no list names, such as a status of another program, shows as it is. */
export function getTamrixStatusBadge(status: string): TemplateResult {
  const { label, look } = statuses[status] ?? { label: status, look: '' };
  return html`<span class="status ${look}">${label}</span>`;
}

export function getTamrixPriorityBadge(priority: string): TemplateResult {
  // An unlisted priority is muted like "low", whereas an unlisted status gets no extra class.
  const { label, look } = priorities[priority] ?? { label: priority, look: 'text-muted' };
  return html`<span class=${look}>${label}</span>`;
}

/**
 * Gives plain text without markup: "urgent" becomes "Urgent", and an unlisted "asap" stays "asap".
 */
export const getTamrixPriorityLabel = (priority: string): string => priorities[priority]?.label ?? priority;

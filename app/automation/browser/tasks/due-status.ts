// How near a reminder is, as a word and its colour.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { DueStatus, DueTask } from '../../common/tasks.ts';

/**
 * Gives each due state its label and style class, for the badges, the filter and the status column
 * alike.
 */
export const dueStatuses: Record<DueStatus, { label: string; look: string }> = {
  overdue: { label: 'Overdue', look: 'status-overdue' },
  due_today: { label: 'Due Today', look: 'status-soon' },
  upcoming: { label: 'Upcoming', look: 'status-pending' },
  future: { label: 'Future', look: '' },
  no_due_date: { label: 'No Due Date', look: 'status-void' },
};

/**
 * Activity is asked first: an overdue task that was switched off reads 'Inactive', not 'Overdue'.
 */
export function statusTemplate({ is_active, due_status }: DueTask): TemplateResult {
  const { label, look } = is_active ? dueStatuses[due_status] : { label: 'Inactive', look: 'status-void' };
  return html`<span class="status ${look}">${label}</span>`;
}

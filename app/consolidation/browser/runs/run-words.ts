// How runs are called on their screens.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import type { ConsolidationRun, RunStatus } from '../../common/runs.ts';

/**
 * Gives the screens of the runs one wording for a status and a period. Posted and locked share a
 * look, so there just the word tells them apart.
 */
const looks: Record<RunStatus, string> = {
  draft: 'status-draft',
  scanned: 'status-partial',
  posted: 'status-paid',
  locked: 'status-paid',
};

/**
 * A status outside the table gets no extra class, and an empty one reads "Unknown".
 */
export function renderStatusBadge(status: RunStatus): TemplateResult {
  return html`<span class="status ${looks[status] ?? ''}">${status ? capitalizeFirst(status) : 'Unknown'}</span>`;
}

export function periodOf({ period_start, period_end }: Pick<ConsolidationRun, 'period_start' | 'period_end'>): string {
  return `${formatDateDisplay(period_start)} → ${formatDateDisplay(period_end)}`;
}

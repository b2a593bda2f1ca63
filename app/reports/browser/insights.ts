// What needs somebody: findings over the books, each with the screen that deals with it. One that was put away comes back
// after a day, if it still holds.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { findView } from '../../frame/browser/entries.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { request } from '../../frame/browser/request.ts';
import { booksKey } from '../../frame/browser/requests/remote-client.ts';
import { storage } from '../../frame/browser/storage.ts';
import { showContent } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { Insight } from '../common/dashboard.ts';

const keptMs = 30 * 60 * 1000;
const dismissedMs = 24 * 60 * 60 * 1000;

/**
 * Classes by the type of a finding. A type that is not listed is drawn like `info`.
 */
const looks: Record<string, string> = {
  alert: 'text-danger',
  warning: 'text-warning',
  success: 'text-success',
  info: 'text-accent',
};

/**
 * Set by any change to the journal and cleared only by a successful read. If the read fails, the
 * flag stays up, and the next call asks the server again instead of showing the kept findings.
 */
let isOutdated = false;
onJournalChanged(() => {
  isOutdated = true;
});

/**
 * Dismissals have a key of their own, apart from the findings, so storing fresh findings doesn't
 * bring back what was put away.
 */
export const getInsightsDismissedKey = (): string => `ai_insights_dismissed_${booksKey('default')}`;
export const getInsightsCacheKey = (): string => `ai_insights_cache_${booksKey('default')}`;

/**
 * Maps the id of a finding to the time in milliseconds when it was put away. Anything stored that
 * is not an object counts as no dismissals.
 */
export function getDismissedInsights(): Record<string, number> {
  const stored = storage.get(getInsightsDismissedKey(), {});
  return stored && typeof stored === 'object' ? stored : {};
}

/** Findings hold for half an hour, unless something is booked here meanwhile. */
export async function loadDashboardInsights(forceRefresh = false): Promise<void> {
  const container = document.getElementById('aiInsightsContainer');
  if (!container) return;
  const kept = storage.get(getInsightsCacheKey(), null) as { insights: Insight[]; timestamp: number } | null;
  // Findings read at 10:00 are shown from storage until just before 10:30. What was put away is
  // filtered when they are drawn, so the stored list stays complete.
  if (!forceRefresh && !isOutdated && Array.isArray(kept?.insights) && Date.now() - kept.timestamp < keptMs) {
    displayInsights(kept.insights, container);
    return;
  }
  // Taken before the wait, so that the answer is stored under the books it was asked for, even if
  // others are open when it arrives.
  const key = getInsightsCacheKey();
  try {
    const answer = await latest(container, request<{ insights?: Insight[] }>('GET', '/api/dashboard/ai-insights'));
    // Without an answer the store, the flag and the panel stay as they are.
    if (!answer) return;
    const { insights = [] } = answer;
    isOutdated = false;
    storage.set(key, { insights, timestamp: Date.now() });
    displayInsights(insights, container);
  } catch (error) {
    // The figures beside them say enough.
    console.warn('The findings could not be read:', error);
  }
}

export function displayInsights(insights: readonly Insight[], container: HTMLElement): void {
  const dismissed = getDismissedInsights();
  // An id never put away counts as dismissed at 0, which is far more than a day ago, so it shows.
  // One dismissed 23 hours ago stays hidden, and after 25 hours it is back.
  const shown = insights.filter(({ id }) => !(Date.now() - (dismissed[id] ?? 0) < dismissedMs));
  container.classList.toggle('hidden', shown.length === 0);
  draw(
    container,
    html`<header><h2>Needs attention</h2><button type="button" class="btn-link" @click=${dismissAllInsights}>Dismiss all</button></header>
      <ul class="attention" id="aiInsightsList">${shown.map(renderInsightCard)}</ul>`,
  );
}

export function renderInsightCard({ id, type, icon: name, title, message, action }: Insight): TemplateResult {
  return html`<li id="insight-${id}" data-insight-id=${id}>
    <span class="attention-sign ${looks[type] ?? looks.info!}">${icon(name as IconName)}</span>
    <div><strong>${title}</strong><p>${message}</p></div>
    ${
      action && findView(action.view)
        ? html`<button type="button" class="btn btn-small" @click=${() => showContent(action.view)}>${action.label}</button>`
        : nothing
    }
    <button type="button" class="row-button" title="Dismiss" aria-label="Dismiss: ${title}"
      @click=${() => dismissInsight(id)}>${icon('close')}</button></li>`;
}

export function dismissInsight(id: string): void {
  dismiss([id]);
}

/**
 * Puts away what stands on the page now, not what the store holds. Findings that arrive later
 * under other ids will show.
 */
export function dismissAllInsights(): void {
  dismiss(cards().map((card) => card.dataset.insightId!));
}

/** Other screens may show the same ones. */
const cards = () => [...document.querySelectorAll<HTMLElement>('[data-insight-id]')];

/**
 * The new times are spread last, so they replace older ones for the same ids. The cards are then
 * taken out of the page without drawing again, and the container is hidden once none are left.
 */
function dismiss(ids: readonly string[]): void {
  const now = Date.now();
  storage.set(getInsightsDismissedKey(), {
    ...getDismissedInsights(),
    ...Object.fromEntries(ids.map((id) => [id, now])),
  });
  for (const card of cards()) if (ids.includes(card.dataset.insightId!)) card.remove();
  if (cards().length === 0) document.getElementById('aiInsightsContainer')?.classList.add('hidden');
}

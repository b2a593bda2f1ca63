// Rules that the company's own habits suggest: each is made or dismissed with one click.

import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import type { SuggestedRule } from '../common/matching-rules.ts';
import { runMatchingAlgorithm } from './model-actions.ts';
import { tryTo } from './refused.ts';

/**
 * Every request here builds on this prefix: a plain GET reads the suggestions, while analyze,
 * approve and dismiss are POSTs below it.
 */
const path = '/api/suggested-rules';
const part = (id: string) => document.getElementById(id)!;

/** The list of lines is there without them: a failure says nothing. */
export async function loadSuggestedRules(): Promise<void> {
  try {
    const reading = request<{ suggestions: SuggestedRule[] }>('GET', path);
    const answer = await latest(part('suggestedRulesList'), reading);
    // Without an answer the count, the panel and the list stay as they are.
    if (!answer) return;
    const { suggestions } = answer;
    part('suggestedRulesCount').textContent = String(suggestions.length);
    // The panel is only ever revealed here. When a later load brings no suggestions it stays in
    // view, and the list shows the sentence about detecting patterns.
    if (suggestions.length > 0) part('suggestedRulesPanel').classList.remove('hidden');
    renderSuggestedRules(suggestions);
  } catch (error) {
    // The error ends here, so a caller such as approveSuggestedRule goes on to its next step even
    // when this reload fails.
    if (!isAborted(error)) console.warn('Rule suggestions could not be read:', error);
  }
}

export function renderSuggestedRules(suggestions: readonly SuggestedRule[]): void {
  const none = html`<p>No rule suggestions yet. Click "Detect Patterns" to analyze your transaction history.</p>`;
  draw(part('suggestedRulesList'), suggestions.length > 0 ? suggestions.map(suggestionTemplate) : none);
}

function suggestionTemplate(rule: SuggestedRule): TemplateResult {
  // Confidence is a fraction, turned into a number first: 0.876 is shown as 88%.
  const percent = Math.round(Number(rule.confidence) * 100);
  return html`<div class="rule-suggestion">
    <div><p>When description contains: <strong>"${rule.pattern_value}"</strong></p>
      <p class="text-muted">→ Assign to: <strong>${rule.account_name ?? 'Unknown'}</strong>${
        rule.vendor_name ? html` | Vendor: <strong>${rule.vendor_name}</strong>` : ''
      } (${percent}% confidence, ${rule.occurrence_count} matches)</p></div>
    <button type="button" class="btn btn-small writes" @click=${() => approveSuggestedRule(rule.id)}>${icon('done')}Approve</button>
    <button type="button" class="btn btn-small btn-quiet writes" @click=${() => dismissSuggestedRule(rule.id)}>${icon('close')}Dismiss</button>
  </div>`;
}

export async function analyzePatternsForRules(): Promise<void> {
  showNotice('Analyzing transaction patterns...', 'info');
  await tryTo('Failed to analyze patterns', async () => {
    const { suggestionsGenerated, message } = await request('POST', `${path}/analyze`);
    // Only a positive count is worth reading the list again. With 0 the drawn suggestions stay,
    // and the server's own message is preferred to the fixed one.
    if (suggestionsGenerated > 0) {
      showNotice(`Found ${suggestionsGenerated} new rule suggestions!`, 'success');
      await loadSuggestedRules();
    } else showNotice(message ?? 'No new patterns detected', 'info');
  });
}

/** The new rule takes part in a run at once. */
export async function approveSuggestedRule(id: number): Promise<void> {
  await tryTo('Failed to approve rule', async () => {
    // A rejected request skips everything after it, so neither the success notice nor the matching
    // run can follow an approval that failed.
    await request('POST', `${path}/${id}/approve`);
    showNotice('Rule created successfully!', 'success');
    // The suggestions are read again before matching starts, so the list needn't wait for the run.
    await loadSuggestedRules();
    await runMatchingAlgorithm();
  });
}

export async function dismissSuggestedRule(id: number): Promise<void> {
  await tryTo('Failed to dismiss suggestion', async () => {
    // The row isn't removed by hand: it goes when the list is read again, and stays if the server
    // refuses.
    await request('POST', `${path}/${id}/dismiss`);
    showNotice('Suggestion dismissed', 'info');
    await loadSuggestedRules();
  });
}

// How far a bank line is, as a word and a colour.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import type { BankLineInReview } from '../common/bank-review.ts';

interface Badge {
  text: string;
  /** A class of `.status`. What somebody has to decide has a ground of its own. */
  look: string;
}

/**
 * Stages and the two statuses 'imported' and 'ignored' share this table. Its keys are plain
 * strings, so the compiler doesn't notice a stage that is left out: it would show as 'Unknown'.
 */
const badges: Record<string, Badge> = {
  imported: { text: 'Accepted', look: 'status-paid' },
  ignored: { text: 'Ignored', look: 'status-void' },
  auto_matched: { text: 'Auto', look: 'status-paid' },
  rule_matched: { text: 'Rule', look: 'status-pending' },
  suggested: { text: 'Smart', look: 'status-partial' },
  duplicate: { text: 'Dup?', look: 'status-overdue' },
  needs_review: { text: 'Review', look: 'status-review' },
  ai_suggested: { text: 'AI', look: 'status-model' },
  matches_existing: { text: 'Existing?', look: 'status-soon' },
};
const unknown: Badge = { text: 'Unknown', look: '' };

function badgeOf(stage: string, status?: string): Badge {
  // Just these two statuses outrank the stage: 'suggested' with 'ignored' reads 'Ignored', but
  // with 'pending' it reads 'Smart'.
  const left = status === 'imported' || status === 'ignored' ? badges[status] : undefined;
  return left ?? badges[stage] ?? unknown;
}

export const getStageBadge = (stage: string, status?: string): string => badgeOf(stage, status).text;
export const getStageStyle = (stage: string, status?: string): string => badgeOf(stage, status).look;

const unbooked: Badge = { text: 'Not booked', look: 'status-overdue' };

export function chip(line: BankLineInReview): TemplateResult {
  const { match_stage: stage, status, match_confidence: confidence } = line;
  // The lost entry is asked about first, as a line with status 'imported' would otherwise read
  // 'Accepted' though the books lack it.
  const { text, look } = line.has_lost_entry ? unbooked : badgeOf(stage, status);
  // '0.854' becomes ' 85%'. Null is ruled out first because Number(null) is 0 and would show as '
  // 0%'.
  const share = status === 'pending' && confidence !== null ? ` ${Math.round(Number(confidence) * 100)}%` : '';
  return html`<span class="status ${look}">${text}${share}</span>`;
}

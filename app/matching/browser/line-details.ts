// What there is to know and to decide about the active line, always at the same place below the list.
import { drawInPlace, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import type { BankLineInReview } from '../common/bank-review.ts';
import { merchantKey } from '../common/merchants.ts';
import { activateLine, bankName, onRowsDrawn, redrawLines } from './review-list.ts';
import { findLine, isPending, review } from './review-state.ts';
import { confirmExistingMatch } from './settling.ts';
import { alwaysRule, applySimilar, describeChoice, similarTo } from './similar-lines.ts';
import { act } from './undo-notice.ts';

/**
 * Registers the drawing and draws nothing itself. The active id is read inside the callback, so
 * each drawing shows the line that is active at that moment.
 */
export function startLineDetails(): void {
  onRowsDrawn(() => drawInPlace(document.getElementById('matchingLineDetails')!, detailsOf(review.activeId)));
}

/**
 * Picks one of three contents, the most pressing first: the question about an existing entry, then
 * the offer for similar lines, then the plain facts. Without an active line, or with one that
 * isn't found, the place is emptied.
 */
function detailsOf(id: number | null): TemplateResult {
  const line = id === null ? undefined : findLine(id);
  if (!line) return html``;
  // existingQuestion relies on this check when it reads the matched entry without testing for
  // null.
  if (isPending(line) && line.matched_existing_transaction && line.match_stage === 'matches_existing')
    return existingQuestion(line);
  // Similar lines are looked for just where an offer stands. If none are left, the count is 0 and
  // the facts are shown instead of an offer for nobody.
  const similarCount = review.offeredId === line.id ? similarTo(line).length : 0;
  return similarCount > 0 ? similarOffer(line, similarCount) : facts(line);
}

function existingQuestion(line: BankLineInReview): TemplateResult {
  const entry = line.matched_existing_transaction!;
  // Type "Bill" with number 12 reads "Bill 12". Without a type it says "Entry", and a missing
  // number leaves no trailing space.
  const what = [entry.transaction_type ?? 'Entry', entry.reference_number].filter(Boolean).join(' ');
  // The description stands in when no party is known. With neither, the template leaves this part
  // out together with its comma.
  const whose = entry.party_name ?? entry.description;
  const reject = async () => {
    await confirmExistingMatch(line.id, 'reject');
    // Reads the active id after the wait, so it follows the line that is active by then, which
    // need not be the one rejected.
    activateLine(review.activeId);
  };
  return html`<span class="clip">In your books already? <strong>${what}</strong> of ${formatDateDisplay(entry.transaction_date)}${
    whose ? html`, <strong>${whose}</strong>` : ''
  }, ${formatCurrency(line.source_amount)}</span>
    <button type="button" class="btn btn-small writes" @click=${() => act(line.id, 'accept')}>Yes, the same</button>
    <button type="button" class="btn btn-small writes" @click=${reject}>No, another one</button>`;
}

function similarOffer(line: BankLineInReview, count: number): TemplateResult {
  const [lines, key] = [count === 1 ? 'line' : 'lines', merchantKey(line)];
  // The line is made active before the choice is applied, and applySimilar is waited for, so its
  // failure rejects this handler's promise.
  const apply = async () => {
    activateLine(line.id);
    await applySimilar(line.id);
  };
  const dismiss = () => {
    // Clearing the offer makes detailsOf fall through to the facts. It must happen before
    // redrawLines, or the same offer would be drawn again. The line's own assignment isn't
    // touched.
    review.offeredId = null;
    redrawLines();
    activateLine(line.id);
  };
  return html`<span class="clip bm-similar">Apply <strong>${describeChoice(line)}</strong> to ${count} other ${lines} like “${key}”?</span>
    <button type="button" class="btn btn-small writes" @click=${apply}>Apply to ${count}</button>
    <button type="button" class="btn btn-small btn-quiet writes" @click=${() => alwaysRule(line.id)}
      title="Create a matching rule so future transactions like this are categorized automatically">Always do this…</button>
    <button type="button" class="row-button" title="Dismiss" aria-label="Dismiss" @click=${dismiss}>${icon('close')}</button>`;
}

function facts(line: BankLineInReview): TemplateResult {
  const pays = line.linked_documents && `Pays ${line.linked_documents} (${formatCurrency(line.linked_amount)})`;
  const splits = line.assigned_split_allocations;
  // Missing values stay in the list as null, false or undefined and are sorted out below. The
  // order here is the order on screen.
  const parts = [
    bankName(line),
    line.has_lost_entry && 'Its entry was deleted or voided. Undo brings the line back into review',
    line.withdrawn_at && 'The bank has taken this line back',
    line.match_stage === 'duplicate' && 'Another source has brought this line before',
    pays,
    line.matched_rule_name && `Rule “${line.matched_rule_name}”`,
    splits && `Split over ${splits.length} accounts`,
    line.source_description,
    line.source_memo,
    line.source_reference && `No. ${line.source_reference}`,
    line.assigned_memo,
  ];
  // The set removes repeated texts and keeps the first place of each: a memo equal to the
  // description appears once.
  return html`<span class="clip">${[...new Set(parts.filter(Boolean))].join(' · ')}</span>`;
}

// The proof as the customer reads it: the differences first, since the rest is as it should be, and long.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { TieoutCheck, TieoutReport } from '../../common/migration/answers.ts';

/**
 * A line that differs is shown twice: under "Differences" with its reason, and again in the folded
 * group of its label. The verdict takes its numbers from the summary as it was sent and counts
 * nothing here.
 */
export function wgRenderTieout({ passed, summary, checks, missing }: TieoutReport): Content {
  // A line that matches but carries a note is listed as well. With 10 checks, 8 of them matched
  // and one of those 8 noted, 3 lines stand under "Differences".
  const open = checks.filter((check) => !check.matched || check.note);
  const verdict = passed ? 'Every figure matches' : `${summary.matched} of ${summary.total} figures match`;
  return html`<section class="stack" aria-label="Tie-out report"><h3>Your balances against QuickBooks</h3>
    <p><span class="status ${passed ? 'status-paid' : 'status-soon'}">${verdict}</span></p>
    ${missing.length > 0 ? html`<p class="text-muted">Without an old report to compare with: ${missing.join(', ')}.</p>` : nothing}
    ${open.length > 0 ? html`<h3>Differences</h3>${checksTable(open, whyDifferent)}` : nothing}
    ${[...Map.groupBy(checks, (check) => check.checkLabel)].map(
      ([label, lines]) =>
        html`<details><summary>${label}: ${countOf(lines.length, 'line')}</summary>${checksTable(lines)}</details>`,
    )}</section>`;
}

/**
 * The label is repeated here because this table mixes lines of different checks. The note stands
 * in only where the explanation is null or undefined.
 */
const whyDifferent = ({ checkLabel, explanation, note }: TieoutCheck): Content =>
  html`<small class="wg-why">${[checkLabel, explanation ?? note].filter(Boolean).join(' · ')}</small>`;

/**
 * The folded groups pass no second argument, since their heading already names the check.
 */
const checksTable = (checks: readonly TieoutCheck[], more?: (check: TieoutCheck) => Content): Content =>
  html`<div class="table-wrap"><table class="table"><thead><tr><th>Line</th><th class="col-amount amount">QuickBooks</th>
    <th class="col-amount amount">Here</th><th class="col-amount amount roomy">Difference</th></tr></thead>
    <tbody>${checks.map(
      (
        check,
      ) => html`<tr><td>${check.label}${more?.(check)}</td>${amountCell(check.quickbooks)}${amountCell(check.corvanta)}
        ${amountCell(check.difference, 'roomy')}</tr>`,
    )}</tbody></table></div>`;

// How large the open company's books are and how fast they answer.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import type { FileHealth } from '../../common/health.ts';
import { cacheResult, fmtInt, renderCard, STATUS } from './file-health-card.ts';

// The body starts out empty. loadFileHealth looks it up by its id, so the id here and the one
// there must stay the same.
mountView('file-health', {
  actions: html`<button type="button" class="btn" @click=${loadFileHealth}>Check again</button>`,
  body: html`<div id="fileHealthBody" class="card stack" aria-live="polite"></div>`,
});
registerView('file-health', { onShow: loadFileHealth });

/**
 * Runs when the view is shown and at each press of the button. The one panel holds in turn the
 * waiting text, the result or a failure message.
 */
export async function loadFileHealth(): Promise<void> {
  const panel = document.getElementById('fileHealthBody');
  if (!panel) return;
  draw(panel, 'Running health check…');
  try {
    const health = await latest(panel, request<FileHealth>('GET', '/api/file-health'));
    // Without a result nothing is kept or drawn, and the panel stays as it is.
    if (!health) return;
    cacheResult(health);
    draw(panel, panelTemplate(health));
    renderCard(health);
  } catch (error) {
    // Another company was opened meanwhile, whose check is under way.
    if (isAborted(error)) return;
    console.error('File health:', error);
    draw(panel, 'Couldn’t run the health check. Please try again.');
  }
}

function panelTemplate({ overall, counts, totals, probes }: FileHealth): TemplateResult {
  const { word, look } = STATUS[overall] ?? STATUS.green!;
  // Nothing is compared here: the probes must come with the longest first, and there must be at
  // least one. With an empty list the template throws, and loadFileHealth shows its failure
  // message instead.
  const [slowest] = probes;
  const size = (label: string, count: number) =>
    html`<tr><td>${label}</td><td class="amount">${fmtInt(count)}</td></tr>`;
  return html`<div class="toolbar"><span class="status ${look}">${word}</span>
      <strong>${slowest!.name}: ${fmtInt(slowest!.ms)} ms</strong><span class="text-muted">is what takes longest</span></div>
    <p>${fmtInt(counts.transactions)} transactions in these books, ${fmtInt(totals.transactions)} in all your companies.</p>
    <div><button type="button" class="btn btn-small" id="fileHealthDetailsToggle" aria-expanded="false"
      aria-controls="fileHealthDetails" @click=${toggleFileHealthDetails}>Details ▾</button></div>
    <div id="fileHealthDetails" style="display: none"><table class="table"><tbody>
      ${probes.map(
        ({ name, ms, level }) => html`<tr><td>${name}</td>
          <td class="amount"><span class="status ${STATUS[level]!.look}">${fmtInt(ms)} ms</span></td></tr>`,
      )}
      ${size('Transactions', counts.transactions)} ${size('Their lines', counts.lines)}
      ${size('Accounts', counts.accounts)} ${size('Invoices', counts.invoices)} ${size('Bills', counts.bills)}
    </tbody></table></div>`;
}

export function toggleFileHealthDetails(): void {
  const details = document.getElementById('fileHealthDetails');
  const toggle = document.getElementById('fileHealthDetailsToggle');
  if (!details || !toggle) return;
  // The inline style is the only record of whether the details are open. The template starts it at
  // 'none'; an empty value gives the element back its ordinary display. Text and ariaExpanded are
  // set from the same reading, so the three change together.
  const isShown = details.style.display !== 'none';
  details.style.display = isShown ? 'none' : '';
  toggle.textContent = isShown ? 'Details ▾' : 'Details ▴';
  toggle.ariaExpanded = String(!isShown);
}

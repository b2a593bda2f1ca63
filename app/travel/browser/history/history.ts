// Bookings out of an imported history, in two steps: who sold what, then the trips themselves.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { Coverage } from '../../common/history.ts';
import { drawRepMerge } from './rep-merge.ts';
import { drawSynthesis, loadBatches } from './synthesis.ts';

/**
 * The id under which the dialog is mounted and opened again; both calls have to use the same one.
 */
const modalId = 'travelSynthModal';
/**
 * The keys end up in element ids: `drawShell` looks for `tvSynthPane_1` and `tvSynthPane_2`, and
 * `travelSynthShowStep` turns its number into text to match them.
 */
const steps = [
  { key: '1', label: '1. Sales Rep Merge' },
  { key: '2', label: '2. Booking Synthesis' },
];

vxUi.injectStyles();
const modal = mountModal({
  id: modalId,
  title: 'Bookings from the imported history',
  size: 'large',
  body: html`<div class="stack" id="travelSynthBody"></div>`,
  footer: html`<span class="spacer"></span><button type="button" class="btn" data-close>Close</button>`,
  onOpen: drawShell,
});

export const openTravelHistoricalSynthesis = (): Promise<boolean> => openModal(modalId);

/**
 * Runs whenever the dialog opens. The tabs must be drawn first, since both steps draw into their
 * panes, and the reads come last: `refreshCoverage` needs the preview button and `loadBatches` the
 * place for batches, both drawn by `drawSynthesis`.
 */
async function drawShell(): Promise<void> {
  draw(
    document.getElementById('travelSynthBody')!,
    html`<div id="travelSynthCoverage" aria-live="polite"></div>${vxUi.tabs('tvSynth', steps, '1')}`,
  );
  for (const tab of modal.querySelectorAll<HTMLElement>('.vx-tab'))
    tab.addEventListener('click', () => travelSynthShowStep(Number(tab.dataset.tab)));
  drawRepMerge(document.getElementById('tvSynthPane_1')!, refreshCoverage);
  drawSynthesis(document.getElementById('tvSynthPane_2')!, refreshCoverage);
  await Promise.all([refreshCoverage(), loadBatches()]);
}

export function travelSynthShowStep(step: number): void {
  vxUi.activateTab('tvSynth', steps, String(step));
}

/** Without an answer what stood there stays: it only says how far one is. */
async function refreshCoverage(): Promise<void> {
  const place = document.getElementById('travelSynthCoverage')!;
  const reading = request<Coverage>('GET', '/api/qb-import/sales-rep-merge/status');
  // A failed reading is only logged and becomes undefined, so the dialog stays usable without the
  // coverage line.
  const coverage = await latest(place, reading).catch((error) => {
    console.warn('The coverage of sales reps could not be read:', error);
    return undefined;
  });
  if (!coverage) return;
  draw(place, coverageTemplate(coverage));
  // Bookings are formed from tagged commissions, so with none tagged there is nothing to preview.
  // `drawSynthesis` draws the button disabled, and this line is what unlocks it.
  (document.getElementById('synthPreviewBtn') as HTMLButtonElement).disabled = coverage.commission_tagged === 0;
}

function coverageTemplate(coverage: Coverage): TemplateResult {
  const {
    commission_total: total,
    commission_tagged: tagged,
    total_transactions: all,
    total_tagged: allTagged,
  } = coverage;
  // Without commissions the share is 0 instead of a division by zero. The colour follows the
  // rounded figure: 179 of 200 is 89.5, becomes 90 and is shown as a success.
  const percent = total > 0 ? Math.round((100 * tagged) / total) : 0;
  const look = percent >= 90 ? 'text-success' : percent >= 50 ? 'text-warning' : 'text-danger';
  const count = (value: number) => value.toLocaleString('en-US');
  return html`<p>Coverage: ${count(tagged)} of ${count(total)} commission-related transactions have a sales rep
    (<strong class=${look}>${percent}%</strong>) · ${count(allTagged)} of ${count(all)} total transactions are tagged</p>`;
}

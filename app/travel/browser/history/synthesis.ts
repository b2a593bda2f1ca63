// The second step: the trips that the tagged commissions tell of, and the batches in which they became bookings before.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, formatMoment } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { LongRows } from '../../../frame/browser/records/long-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { labelled } from '../../../nonprofit/browser/kit/fields.ts';
import type { BookingCluster, SynthesisBatch } from '../../common/history.ts';
import { bookingStatus, percentText } from '../travel-lists.ts';
import { readInto } from './history-kit.ts';

/**
 * In days: what the field starts with, and what counts when its content is no usable number.
 */
const usualWindow = 60;

/**
 * The list of the last preview, with its ticks, or null when there is nothing to commit. A
 * `cluster_id` is used as the index into it, so it must not be sorted or filtered in place.
 */
let clusters: BookingCluster[] | null = null;
/**
 * The table gets its rows with an `id`, which is filled from `cluster_id`. That way the row and
 * the entry in `clusters` can find each other.
 */
type ListedCluster = BookingCluster & { id: number };
let rows: LongRows<ListedCluster> | undefined;
let whenDone: () => unknown = () => {};

/**
 * Draws the controls and two empty places, one filled by `travelSynthPreview` and one by
 * `loadBatches`. The button starts out disabled until the coverage reports a tagged commission. A
 * list from an earlier opening is dropped, so it can't be committed unseen.
 */
export function drawSynthesis(pane: HTMLElement, onDone: () => unknown): void {
  whenDone = onDone;
  clusters = null;
  draw(
    pane,
    html`<p class="text-muted">Once Step 1 has tagged commission JEs with a sales rep, this step clusters them into bookings so the
        travel reports show historical activity. Default cluster window is 60 days (commission income that lands within 60 days of the
        earning entry, with the same rep, supplier and customer, is treated as one booking).</p>
      <div class="toolbar report-fields">
        ${labelled(
          'Cluster window (days)',
          html`<input class="form-input amount" type="number" id="travelSynthWindow" min="7" max="365" value=${usualWindow} data-unguarded>`,
        )}
        <button type="button" class="btn" id="synthPreviewBtn" disabled @click=${travelSynthPreview}>${icon('search')}Preview Bookings</button>
        <span class="text-muted">No writes — just shows what would be created.</span></div>
      <div id="travelSynthPreview"></div><div id="travelSynthBatches"></div>`,
  );
}

/**
 * Looked up at each use, since the element exists only after `drawSynthesis` has drawn the pane.
 */
const previewArea = () => document.getElementById('travelSynthPreview')!;

/**
 * Reads the clusters for the chosen window and shows them in two goes: `previewTemplate` draws the
 * table with an empty body, then `LongRows` fills that body.
 */
export async function travelSynthPreview(): Promise<void> {
  // "45" gives 45; an empty field gives NaN and "0" gives 0, and both fall back to 60. The name
  // hides the browser's global `window` within this function.
  const window = Number.parseInt(field('travelSynthWindow').value, 10) || usualWindow;
  const read = async () => {
    const answer = await request<{ clusters: BookingCluster[] }>(
      'GET',
      `/api/qb-import/booking-synthesis/preview?window_days=${window}`,
    );
    // Must be set before the rows are shown, because `clusterRow` looks up in `clusters` whether a
    // trip is skipped.
    clusters = answer.clusters;
    return answer.clusters;
  };
  const shown = await whileBusy(document.getElementById('synthPreviewBtn'), 'Clustering…', () =>
    readInto(previewArea(), 'Clustering tagged transactions…', read, previewTemplate),
  );
  const body = document.querySelector<HTMLTableSectionElement>('#travelSynthRows tbody');
  // Nothing is left to fill if the reading brought no answer, or if no bookings were found and a
  // sentence stands in place of the table.
  if (!shown || !body) return;
  // The head in `previewTemplate` and the cells in `clusterRow` have nine columns, the number
  // given here. A new column has to be added in all three places.
  rows = new LongRows<ListedCluster>(body, 9, clusterRow);
  rows.show(shown.map((cluster) => ({ ...cluster, id: cluster.cluster_id })));
}

const previewTemplate = (found: readonly BookingCluster[]): TemplateResult =>
  found.length === 0
    ? html`<p class="message">No further bookings are found in the tagged commissions.</p>`
    : html`<div class="stack"><div class="table-wrap travel-clusters" id="travelSynthRows"><table class="table"><thead><tr>
          <th class="col-tick">Skip</th><th class="col-date roomy">Travel start</th><th>Customer</th><th>Supplier</th><th class="spare">Rep</th>
          <th class="col-amount amount">Commission</th><th class="col-quantity amount roomy">Agent</th><th class="col-status roomy">Status</th>
          <th class="col-quantity amount spare">Entries</th></tr></thead><tbody></tbody></table></div>
        <div class="toolbar"><span>${countOf(found.length, 'booking')} found</span><span class="spacer"></span>
          <button type="button" class="btn btn-primary writes" id="travelSynthCommit" @click=${travelSynthCommit}>Create bookings</button></div></div>`;

/** The rows are copies: what is skipped stands in `clusters`. */
const isSkipped = (id: number): boolean => clusters![id]!.skip;

/**
 * Asks `isSkipped` at each drawing instead of reading its own copy, so a redraw shows the latest
 * tick. The tick is set as a property, since the attribute no longer moves a checkbox that someone
 * has clicked.
 */
const clusterRow = (
  cluster: BookingCluster,
): TemplateResult => html`<tr class=${isSkipped(cluster.cluster_id) ? 'vx-dimmed' : ''}>
  <td class="col-tick"><input type="checkbox" data-unguarded .checked=${isSkipped(cluster.cluster_id)} aria-label="Skip the trip of ${cluster.customer_name ?? 'nobody'}"
    @change=${({ target }: Event) => travelSynthToggleSkip(cluster.cluster_id, (target as HTMLInputElement).checked)}></td>
  <td class="date roomy">${cluster.travel_start ? formatDateDisplay(cluster.travel_start) : '—'}</td><td class="clip">${cluster.customer_name ?? '—'}</td>
  <td class="clip">${cluster.supplier_name ?? html`<em class="text-danger">none</em>`}</td>
  <td class="clip spare">${cluster.sales_rep_initials ?? cluster.sales_rep_name ?? '—'}</td>${amountCell(cluster.commission_amount)}
  <td class="amount roomy">${percentText(cluster.agent_commission_percent) || '—'}</td><td class="roomy">${bookingStatus(cluster.status)}</td>
  <td class="amount spare">${cluster.transaction_count}</td></tr>`;

export function travelSynthToggleSkip(id: number, isSkipped: boolean): void {
  // After a commit `clusters` is null, and a late change in the old table has no effect.
  if (!clusters?.[id]) return;
  // Comes before the redraw, which reads this value to dim the row.
  clusters[id].skip = isSkipped;
  rows?.redraw();
}

export async function travelSynthCommit(): Promise<void> {
  if (clusters) await whileBusy(document.getElementById('travelSynthCommit'), 'Creating…', commit);
}

/**
 * Checks the choice, asks, and then creates the bookings as one batch that can be reverted as a
 * whole. Until the request has succeeded `clusters` stays, so after a refusal one can try again
 * with the same ticks.
 */
async function commit(): Promise<void> {
  // Serves only the checks and the question. The request carries the full list with its `skip`
  // marks: of 10 clusters with 3 skipped, the question names 7 bookings and all 10 are sent.
  const chosen = clusters!.filter(({ skip }) => !skip);
  if (chosen.length === 0) return void showNotice('Nothing to commit — all clusters are skipped', 'error');
  // One chosen trip without a supplier stops the whole commit. Skipped ones may lack a supplier,
  // so ticking them is one way on.
  const nameless = chosen.filter(({ supplier_value_id: supplier }) => !supplier).length;
  if (nameless > 0) {
    const sentence = `${nameless} cluster(s) have no supplier assigned — either skip them or tag the underlying transactions with a supplier dimension first`;
    return void showNotice(sentence, 'error');
  }
  const message = `Create ${countOf(chosen.length, 'booking')} from the imported commissions? This is reversible below.`;
  if (!(await confirmDialog({ title: 'Create bookings', message, confirmText: 'Create' }))) return;
  const made = await request<{ created: number; skipped: number; batch_id: number }>(
    'POST',
    '/api/qb-import/booking-synthesis/commit',
    { clusters },
  );
  showNotice(`Created ${made.created} bookings (${made.skipped} skipped) — batch #${made.batch_id}`, 'success');
  // The list has been used up. Without this a second click would send the same clusters again.
  clusters = null;
  draw(
    previewArea(),
    html`<div class="message message-success"><div><strong>Done.</strong> Batch #${made.batch_id} — ${made.created} bookings synthesized.
      The travel reports and the Pay Commissions screen will now show historical activity. "Revert & Re-sync" below undoes the batch.</div></div>`,
  );
  // Neither reading is awaited: the bookings exist already, so the button needn't stay busy. The
  // first brings the new batch with its "Revert & Re-sync", the second the coverage.
  void loadBatches();
  void whenDone();
}

/**
 * Shows the batches that can still be reverted. It needs the place drawn by `drawSynthesis`, so it
 * can run only after that. A failed reading counts as an empty list and thus hides the section.
 */
export async function loadBatches(): Promise<void> {
  const area = document.getElementById('travelSynthBatches')!;
  const reading = request<SynthesisBatch[]>('GET', '/api/qb-import/booking-synthesis/batches').catch(() => []);
  const batches = await latest(area, reading);
  // Stops only where no answer came. An empty list passes this check, so that the drawing below
  // clears what stood there.
  if (!batches) return;
  // A batch whose bookings are all gone has nothing to revert and is left out, even if its status
  // doesn't say rolled back.
  const active = batches.filter((batch) => batch.status !== 'rolled_back' && batch.active_booking_count > 0);
  draw(area, active.length > 0 ? batchesTemplate(active) : null);
}

const batchesTemplate = (
  batches: readonly SynthesisBatch[],
) => html`<section class="stack"><h3>Previous synthesis batches</h3>
  <p class="text-muted">Reverting deletes the synthesized booking rows from your Travel Bookings list (but leaves the underlying journal
    entries and the sales-rep tags on transactions intact). Useful when you want to re-run synthesis after a fix or change.</p>
  <div class="table-wrap"><table class="table"><thead><tr><th>Batch</th><th class="col-date roomy">Created</th><th class="roomy">By</th>
      <th class="col-quantity amount">Bookings</th><th></th></tr></thead>
    <tbody>${batches.map(
      ({
        id,
        batch_name,
        created_at,
        created_by_name,
        active_booking_count: count,
      }) => html`<tr><td class="clip"><strong>#${id}</strong> ${batch_name}</td>
        <td class="date roomy">${formatMoment(created_at)}</td><td class="clip roomy">${created_by_name}</td><td class="amount">${count}</td>
        <td class="amount"><button type="button" class="btn btn-small writes" @click=${() => travelSynthRevertBatch(id, count)}>${icon('undo')}Revert &amp; Re-sync</button></td></tr>`,
    )}</tbody></table></div></section>`;

/**
 * Asks, reverts, and then brings both lists up to date. The count serves only the wording of the
 * question; what was really reverted comes with the answer.
 */
export async function travelSynthRevertBatch(id: number, count: number): Promise<void> {
  const isReverted = await askAndSend({
    title: 'Revert bookings',
    message: `Revert synthesis batch #${id}?

This will delete ${countOf(count, 'synthesized booking')} from your Travel Bookings list. The underlying journal entries and sales-rep tags will remain untouched, so you can re-run synthesis with the latest logic.

Continue?`,
    confirmText: 'Revert',
    danger: true,
    method: 'POST',
    path: `/api/qb-import/booking-synthesis/revert/${id}`,
    // Not all bookings need go: with 5 reverted and 2 kept, the notice names both figures, and
    // without kept ones the middle sentence is missing.
    done: ({ reverted, kept }) =>
      `Reverted ${countOf(reverted, 'booking')} from batch #${id}.${kept > 0 ? ` ${countOf(kept, 'booking')} with money recorded here stayed.` : ''} Running fresh preview…`,
  });
  // Declined or failed, so the batches and the preview on screen still hold.
  if (!isReverted) return;
  await loadBatches();
  // The freed commissions can be clustered again, with the window that now stands in the field.
  // The new list replaces the old one together with its ticks.
  await travelSynthPreview();
}

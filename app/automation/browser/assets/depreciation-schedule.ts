// An asset's depreciation month by month. What is due is ticked already, and the last posted month can be taken back.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import {
  type AssetRegister,
  type DepreciationPeriod,
  depreciationMethods,
  type ListedAsset,
  lastDayOf,
  monthOf,
} from '../../common/depreciation.ts';
import { assetsChanged } from '../changes.ts';

const modalId = 'depScheduleModal';

/**
 * The body and the two toolbars in the footer start out empty. read fetches the data at each
 * opening, and drawSchedule fills all three places.
 */
const modal = mountModal({
  id: modalId,
  title: 'Depreciation',
  size: 'large',
  body: html`<div id="depSchedule" class="stack"></div>`,
  footer: html`<span class="toolbar writes" id="depPlanning"></span><span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Close</button><span class="toolbar writes" id="depPosting"></span>`,
  onOpen: read,
});

/**
 * What the dialog shows, set by read as a whole so that asset and periods belong to the same
 * reading. drawSchedule and enterSale rely on it not being null, so they may run only after a
 * first successful read.
 */
let shown: { asset: ListedAsset; periods: DepreciationPeriod[] } | null = null;
/**
 * The ids of the months ticked for posting. The checkboxes, the highlighted rows and the posting
 * button are all drawn from this set, and each read starts it afresh.
 */
const chosenIds = new Set<number>();

export const viewDepreciationSchedule = (assetId: number): Promise<boolean> => openModal(modalId, assetId);

// Keeps the open dialog in step with the journal. takeBack redraws nothing itself, so without this
// the month it removed would go on showing as posted.
onJournalChanged(() => {
  if (shown && isModalOpen(modalId)) return read(shown.asset.id);
});

/**
 * Fetches the asset and its periods together, ticks what is due and draws. Ticks set by hand are
 * lost, since a new plan or posting may have changed the periods.
 */
async function read(assetId: number): Promise<void> {
  const answers = await latest(
    modal,
    Promise.all([
      request<AssetRegister>('GET', '/api/accountant/fixed-assets'),
      request<DepreciationPeriod[]>('GET', `/api/fixed-assets/${assetId}/schedule`),
    ]),
  );
  // No answers means that this reading no longer counts. What is shown and ticked then stays as it
  // is.
  if (!answers) return;
  const [{ assets }, periods] = answers;
  // The asset is picked from the whole register, because its row there carries the accumulated
  // depreciation shown above the table.
  const asset = assets.find(({ id }) => id === assetId);
  if (!asset) throw new Error('This asset does not exist in the open company');
  shown = { asset, periods };
  chosenIds.clear();
  // A month is due from its last day on: June 2024 is ticked on June 30, but not yet on June 29.
  // Later months stay unticked, though they can be ticked by hand.
  for (const period of periods)
    if (!period.posted && lastDayOf(period.period_date) <= todayLocal()) chosenIds.add(period.id);
  modal.querySelector('.modal-title')!.textContent = asset.asset_name;
  const life = countOf(asset.useful_life_years, 'year');
  // An asset without a category leaves an empty entry, which the filter below drops so that no
  // lone bullet precedes the method.
  const facts = [asset.category, `${depreciationMethods[asset.depreciation_method]} over ${life}`];
  modal.querySelector('.modal-subtitle')!.textContent = facts.filter(Boolean).join(' • ');
  drawSchedule();
}

/**
 * Draws the table and both toolbars from shown and chosenIds. Without periods the toolbars are
 * empty, as the empty state has its own button for the first plan.
 */
function drawSchedule(): void {
  const { asset, periods } = shown!;
  draw(document.getElementById('depSchedule')!, scheduleTemplate(asset, periods));
  draw(
    document.getElementById('depPlanning')!,
    periods.length > 0 ? planButton(asset, 'Plan anew', 'btn-quiet') : nothing,
  );
  draw(document.getElementById('depPosting')!, periods.length > 0 ? postingButtons(asset, periods) : nothing);
}

function scheduleTemplate(asset: ListedAsset, periods: readonly DepreciationPeriod[]): TemplateResult {
  return html`<dl class="figures">${figure('Cost', leadingAmount(asset.purchase_cost))}
      ${figure('Salvage value', leadingAmount(asset.salvage_value))}
      ${figure('Recorded so far', leadingAmount(asset.accumulated_depreciation))}</dl>
    ${asset.disposal_date ? saleTemplate(asset.disposal_date, periods) : nothing}
    ${asset.notes ? html`<p class="text-muted">${asset.notes}</p>` : nothing}
    ${
      periods.length > 0
        ? html`<div class="table-wrap"><table class="table">
            <thead><tr><th class="col-tick"><span class="visually-hidden">Post</span></th><th>Month</th>
              <th class="col-amount amount">Depreciation</th><th class="col-status">Status</th></tr></thead>
            <tbody>${periods.map(periodRow)}</tbody>
          </table></div>`
        : html`<div class="empty-state">${icon('trend')}<strong>No schedule yet</strong>
            <p>It shows what the asset loses in value each month, to be posted when the month is over.</p>
            ${planButton(asset, 'Generate schedule', 'btn-primary writes')}</div>`
    }`;
}

/** Depreciation that is posted after the entry of the sale would stay in its account for good. */
function saleTemplate(date: string, periods: readonly DepreciationPeriod[]): TemplateResult {
  // An asset without any schedule also gets the button, because every holds for an empty list:
  // there is nothing left to post before the sale.
  return html`<div class="toolbar"><span class="text-muted">Sold or given up on ${formatDateDisplay(date)}</span>${
    periods.every((period) => period.posted)
      ? html`<button type="button" class="btn btn-small writes" @click=${enterSale}>Enter the sale</button>`
      : html`<span class="text-muted">Post the months before that first, then enter the sale.</span>`
  }</div>`;
}

async function enterSale(): Promise<void> {
  // Taken before the dialog closes, so the sale is entered with the figures the user has just
  // seen.
  const { asset, periods } = shown!;
  const { openSaleEntry } = await import('./sale-entry.ts');
  // When the dialog doesn't close, the sale entry isn't opened either.
  if (await closeModal(modalId)) await openSaleEntry(asset, periods);
}

/**
 * Only a month that isn't posted gets a checkbox, so the id of a posted one can't be added to the
 * choice by hand.
 */
function periodRow({ id, period_date: date, depreciation_amount: amount, posted }: DepreciationPeriod): TemplateResult {
  const month = monthOf(date);
  // Changes the set first and then redraws everything, because the count on the posting button and
  // its disabled state depend on the choice as well as this row does.
  const choose = ({ currentTarget }: Event) => {
    if ((currentTarget as HTMLInputElement).checked) chosenIds.add(id);
    else chosenIds.delete(id);
    drawSchedule();
  };
  return html`<tr class=${chosenIds.has(id) ? 'selected' : ''}>
    <td class="col-tick">${
      posted
        ? nothing
        : html`<input type="checkbox" class="writes" aria-label="Post ${month}" .checked=${chosenIds.has(id)} @change=${choose}>`
    }</td>
    <td>${month}</td>${amountCell(amount)}
    <td>${posted ? html`<span class="status status-paid">Posted</span>` : nothing}</td></tr>`;
}

/**
 * Serves both for the first plan in the empty state and for planning anew in the footer; only text
 * and style differ.
 */
const planButton = ({ id }: ListedAsset, text: string, className: string) =>
  html`<button type="button" class="btn ${className}" @click=${() => generateDepSchedule(id)}>${text}</button>`;

function postingButtons({ id }: ListedAsset, periods: readonly DepreciationPeriod[]): TemplateResult {
  // Takes the last posted period in list order, so this relies on the periods being sorted by
  // month. With January to December posted except June, December is the one offered.
  const last = periods.findLast((period) => period.posted);
  // With 11 months ticked the button reads "Post 11 months". With none it is disabled and the
  // number is left out. The ids are copied from the set at the click, so later changes to the set
  // don't affect the request.
  return html`${
    last
      ? html`<button type="button" class="btn" @click=${() => takeBack(last)}>${icon('undo')}Take back ${monthOf(last.period_date)}</button>`
      : nothing
  }
  <button type="button" class="btn btn-primary" ?disabled=${chosenIds.size === 0}
    @click=${() => postDepreciation(id, [...chosenIds])}>Post ${chosenIds.size > 0 ? countOf(chosenIds.size, 'month') : ''}</button>`;
}

/**
 * Sends the plan without asking first. It is also published to the page, so the dialog may be
 * closed at that point; then it is opened, which reads the schedule as well.
 */
export async function generateDepSchedule(assetId: number): Promise<void> {
  const { periods } = await request<{ periods: number }>('POST', `/api/fixed-assets/${assetId}/generate-schedule`);
  showNotice(`Generated ${periods} period schedule`, 'success');
  if (isModalOpen(modalId)) await read(assetId);
  else await viewDepreciationSchedule(assetId);
}

/**
 * Asks, then posts exactly the periods given, whether or not their month is over. The choice of
 * what is due was made earlier, in read.
 */
export async function postDepreciation(assetId: number, scheduleIds: readonly number[]): Promise<void> {
  type Answer = { total_depreciation: number; periods_posted: number };
  const isPosted = await askAndSend({
    title: 'Post depreciation',
    message: `Post depreciation for ${scheduleIds.length} period(s)? Each period gets its own journal entry, dated on the last day of its month.`,
    confirmText: 'Post',
    method: 'POST',
    path: `/api/fixed-assets/${assetId}/post-depreciation`,
    body: { schedule_ids: scheduleIds },
    // The notice takes its total and count from the server's answer, not from the ticks, and so
    // reports what was really posted.
    done: ({ total_depreciation: total, periods_posted: count }: Answer) =>
      `Posted ${formatCurrency(total)} depreciation (${count} periods)`,
    send: toBooks('create'),
  });
  // If nothing was posted, the dialog stays open with its ticks, and the user can change the
  // choice or try again.
  if (!isPosted) return;
  await closeModal(modalId);
  await assetsChanged();
}

/**
 * Removes the posting of one month. The entry's id goes to toBooks, while the server is told only
 * the period. If the month is over, the next read ticks it again, ready for posting.
 */
async function takeBack({
  id,
  asset_id: assetId,
  period_date: date,
  journal_entry_id: entryId,
}: DepreciationPeriod): Promise<void> {
  await askAndSend({
    title: 'Take back depreciation',
    message: `The journal entry of ${monthOf(date)} is removed. You can post the month again then.`,
    confirmText: 'Take back',
    danger: true,
    method: 'POST',
    path: `/api/fixed-assets/${assetId}/take-back-depreciation`,
    body: { schedule_id: id },
    send: toBooks('delete', entryId),
  });
}

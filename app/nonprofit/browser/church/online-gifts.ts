// Gifts that came in through the giving page, and whose they are.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import type { OnlineGift } from '../../common/online-giving.ts';
import { givingChanged } from '../changes.ts';
import { memberPicker } from '../donors/member-list.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { loadCaches, selectField } from './church-lists.ts';

/**
 * Base address for the list and for the two review actions, which add the gift id and a verb.
 */
const path = '/api/church/giving/gifts';

/**
 * Runs when the pane is drawn and again when the review checkbox changes; the argument decides
 * whether the server is asked for all gifts or just those needing review.
 */
export async function loadGifts(onlyReview = false): Promise<void> {
  const box = document.getElementById('chGiftsBox');
  // The box is part of the online giving pane, so without it there is nowhere to draw and no
  // request is made.
  if (!box) return;
  try {
    // Ticking and unticking quickly can leave two requests under way for the same box. When latest
    // hands back nothing, the box stays as it is. An empty list is still a result and leads to the
    // message for no gifts.
    const gifts = await latest(box, vxUi.api<OnlineGift[]>('GET', `${path}${onlyReview ? '?needs_review=true' : ''}`));
    if (gifts) draw(box, gifts.length > 0 ? tableOf(gifts) : nothingThere(onlyReview));
  } catch (error) {
    // The failure is shown in the box and not passed on, so paneOnline can still finish loading
    // its other parts.
    draw(box, vxUi.err((error as Error).message));
  }
}

/**
 * An empty review list means the work is done, while an empty full list means no gift has come in
 * yet, so each has its own text.
 */
const nothingThere = (onlyReview: boolean): Content =>
  onlyReview
    ? vxUi.empty('complete', 'Nothing left to review')
    : vxUi.empty(
        'cash',
        'No online gifts yet',
        'Once someone gives through your page, the gift appears here — already in the ledger, already on their giving record.',
      );

/**
 * The giver falls back from the matched member to the donor name, then the email, then a dash. An
 * empty string falls through as well as null.
 */
function tableOf(gifts: readonly OnlineGift[]): Content {
  return html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>Giver</th><th class="roomy">Fund</th>
      <th class="col-type roomy">Type</th><th class="amount col-amount">Gift</th><th class="amount col-amount roomy">Fee</th>
      <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${gifts.map(
      (
        gift,
      ) => html`<tr class=${gift.status === 'refunded' ? 'vx-dimmed' : ''}><td class="date">${formatMoment(gift.occurred_at)}</td>
        <td>${gift.member_name || gift.donor_name || gift.donor_email || '—'} ${
          gift.needs_donor_review ? html`<span class="badge badge-warning">new member?</span>` : null
        }<div class="vx-hint">${gift.donor_email}</div></td>
        <td class="roomy">${gift.fund_name}</td>
        <td class="roomy">${gift.kind === 'recurring' ? 'Monthly' : 'One time'}${
          gift.fee_covered ? html`<div class="vx-hint">fee covered</div>` : null
        }</td>
        ${amountCell(gift.gross)}${amountCell(gift.fee, 'roomy')}<td class="row-actions">${actionsOf(gift)}</td></tr>`,
    )}</tbody></table></div>`;
}

/**
 * Refunded is tested first, so a refunded gift shows its badge and no buttons even if it is still
 * flagged for review. A gift that needs no review has no actions.
 */
function actionsOf(gift: OnlineGift): Content {
  if (gift.status === 'refunded') return html`<span class="badge">refunded</span>`;
  if (!gift.needs_donor_review) return null;
  return html`<button type="button" class="row-button writes" title="Match to member" aria-label="Match the gift of ${gift.member_name} to a member"
      @click=${() => chAssignGift(gift.id)}>${icon('link')}</button>
    <button type="button" class="row-button writes" title="It's new" aria-label="Keep ${gift.member_name} as a new member"
      @click=${() => chKeepGiftDonor(gift.id)}>${icon('done')}</button>`;
}

async function chAssignGift(id: number): Promise<void> {
  // Loaded before the dialog opens, so the lists are there when the picker is attached.
  await loadCaches();
  const body = html`<p class="vx-hint">The gift, its ledger entry and its place on the year-end statement all move to the member you pick.
      The placeholder record is removed if nothing else is on it.</p>
    <label class="field"><span>Member</span><select class="form-select" id="chAsgMember"></select></label>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Match</button>`;
  // As with the offering form, the promise is awaited only after the picker has been attached to
  // the select in the dialog.
  const opening = vxUi.openModal('Match this gift to a member', body, foot, false, () => chSubmitAssign(id));
  memberPicker(selectField('chAsgMember'));
  await opening;
}

/**
 * Returning false reports that nothing was matched; true follows once the server has accepted the
 * match and the giving data is refreshed.
 */
async function chSubmitAssign(id: number): Promise<boolean> {
  const donor_id = vxUi.val('chAsgMember');
  // An empty value means no member was picked, and the request is not sent without one.
  if (!donor_id) {
    showNotice('Pick a member', 'error');
    return false;
  }
  await vxUi.api('POST', `${path}/${id}/assign-donor`, { donor_id });
  showNotice('Gift matched', 'success');
  await givingChanged();
  return true;
}

/**
 * Acts at once, without a question. If the request fails, the error goes to the caller and neither
 * the notice nor the refresh happens.
 */
async function chKeepGiftDonor(id: number): Promise<void> {
  await vxUi.api('POST', `${path}/${id}/keep-donor`);
  showNotice('Kept as a new member', 'success');
  await givingChanged();
}

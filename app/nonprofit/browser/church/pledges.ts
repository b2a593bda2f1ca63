// What members have promised, and how far they are.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { centsToDecimal, formatMoney, sumCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { frequencies, type PledgeProgress } from '../../common/commitments.ts';
import { givingChanged } from '../changes.ts';
import { memberPicker } from '../donors/member-list.ts';
import { paneHead, readIntoPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { activeFunds, fundOptions, loadCaches, selectField } from './church-lists.ts';

/**
 * One request feeds both the campaign cards and the table. The cards appear only when some pledge
 * is active, while the table lists pledges of every status.
 */
export function panePledges(pane: HTMLElement): Promise<void> {
  const add = html`<button type="button" class="btn writes" @click=${chOpenPledge}>${icon('add')}Pledge</button>`;
  return readIntoPane(
    pane,
    vxUi.api<PledgeProgress[]>('GET', '/api/church/pledges'),
    (pledges) =>
      html`${campaignsOf(pledges)}${paneHead('Pledges', 'ch-pledges', add)}${
        pledges.length > 0
          ? tableOf(pledges)
          : vxUi.empty(
              'calendar',
              'No pledges yet',
              'Record a commitment, such as the Smith household pledging $1,200 to the Building Fund this year. Progress updates itself from their gifts to that fund.',
            )
      }`,
  );
}

/**
 * Adds up active pledges by campaign, one card for each. Cancelling a pledge takes its promise and
 * its gifts out of the card, though its row stays in the table, dimmed.
 */
function campaignsOf(pledges: readonly PledgeProgress[]): Content {
  const active = pledges.filter((pledge) => pledge.status === 'active');
  // A pledge without a campaign is grouped under its fund's name, so it shares a card with a
  // campaign that happens to be called the same. Groups keep the order in which their first pledge
  // arrives.
  const groups = [...Map.groupBy(active, (pledge) => pledge.campaign_name ?? pledge.fund_name)];
  if (groups.length === 0) return null;
  // The bar comes from the sums, not from an average of the single percentages. Pledges of 1,200
  // and 800 with 300 and 200 given make 500 of 2,000, a bar of 25.
  return html`<div class="vx-cards">${groups.map(([name, group]) => {
    const promised = sumCents(group.map((pledge) => pledge.pledge_amount));
    const given = sumCents(group.map((pledge) => pledge.given_to_date));
    return vxUi.stat(
      `${formatMoney(given)} of ${formatMoney(promised)}`,
      html`${name} — ${countOf(group.length, 'pledge')}${vxUi.bar((given / promised) * 100)}`,
    );
  })}</div>`;
}

/**
 * Lays out every pledge with one button, whose wording, icon and effect all follow from whether
 * the pledge is active. Any other status counts as closed here and offers to reopen.
 */
function tableOf(pledges: readonly PledgeProgress[]): Content {
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Member</th><th class="roomy">Campaign / Fund</th>
      <th class="roomy">Period</th><th class="amount col-amount">Pledged</th><th class="amount col-amount">Given</th>
      <th class="col-number roomy">Progress</th><th class="col-status roomy">Pace</th>
      <th class="col-action"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${pledges.map((pledge) => {
      const isActive = pledge.status === 'active';
      const text = isActive ? 'Cancel' : 'Reopen';
      return html`<tr class=${isActive ? '' : 'vx-dimmed'}><td>${pledge.donor_name}</td>
        <td class="roomy">${pledge.campaign_name ?? pledge.fund_name}${
          pledge.campaign_name ? html`<div class="vx-hint">${pledge.fund_name}</div>` : null
        }</td>
        <td class="roomy">${formatDateDisplay(pledge.start_date)} – ${formatDateDisplay(pledge.end_date)}</td>
        ${amountCell(pledge.pledge_amount)}${amountCell(pledge.given_to_date)}
        <td class="roomy">${vxUi.bar(pledge.percent, pledge.percent >= 100 ? 'var(--success)' : undefined)}<span class="vx-hint">${pledge.percent}%</span></td>
        <td class="roomy">${paceOf(pledge)}</td>
        <td class="row-actions"><button type="button" class="row-button writes" title=${text} aria-label="${text} the pledge of ${pledge.donor_name}"
          @click=${() => chPledgeStatus(pledge.id, isActive ? 'cancelled' : 'active')}>${icon(isActive ? 'void' : 'undo')}</button></td></tr>`;
    })}</tbody></table></div>`;
}

/**
 * The order of the tests matters. A cancelled pledge shows its status even at 100 percent, and a
 * full one reads Fulfilled even when on_track is false. Only active pledges below 100 are judged
 * by on_track.
 */
function paceOf({ status, percent, on_track }: PledgeProgress): Content {
  if (status !== 'active') return status;
  if (percent >= 100) return html`<span class="status status-paid">Fulfilled</span>`;
  return on_track ? 'On track' : html`<span class="status status-pending">Behind</span>`;
}

/**
 * Switches a pledge between active and cancelled without asking first, since the button in the
 * same row then offers the way back. If the request fails, neither the notice nor the refresh is
 * reached.
 */
export async function chPledgeStatus(id: number, status: 'active' | 'cancelled'): Promise<void> {
  await vxUi.api('PATCH', `/api/church/pledges/${id}`, { status });
  showNotice(status === 'active' ? 'Pledge reopened' : 'Pledge cancelled', 'success');
  await givingChanged();
}

/**
 * Labels only: the keys are what the server receives. Every entry of the frequencies list needs a
 * key here, because the form looks each one up.
 */
const frequencyNames = {
  monthly: 'Monthly',
  weekly: 'Weekly',
  quarterly: 'Quarterly',
  annually: 'Annually',
  one_time: 'One time',
};

/**
 * Opens the form for a new pledge, with the first active fund chosen and the whole current year as
 * its period. Saving goes through chSubmitPledge, which finds the fields by the ids given here.
 */
export async function chOpenPledge(): Promise<void> {
  // The fund options are worked out while the body is being built, so the lists have to be loaded
  // before that.
  await loadCaches();
  // Kept as text, since it is only pasted into the two dates and the placeholder: 2031-03-09 gives
  // 2031, and so 2031-01-01 to 2031-12-31.
  const year = vxUi.today().slice(0, 4);
  const body = html`<div class="form-grid">
      <label class="field"><span>Member</span><select class="form-select" id="chPlMember" required></select></label>
      <label class="field"><span>Fund</span>
        <select class="form-select" id="chPlFund" required>${fundOptions(activeFunds()[0]?.id)}</select></label>
      <label class="field"><span>Campaign name</span>
        <input class="form-input" id="chPlCampaign" placeholder="Building Our Future ${year}"></label>
      <label class="field"><span>Total pledged</span><input class="form-input amount-field" id="chPlAmount" required></label>
      <label class="field"><span>Start</span><input class="form-input" type="date" id="chPlStart" required value="${year}-01-01"></label>
      <label class="field"><span>End</span><input class="form-input" type="date" id="chPlEnd" required value="${year}-12-31"></label>
      <label class="field"><span>Giving frequency</span><select class="form-select" id="chPlFrequency">${frequencies.map(
        (frequency) => html`<option value=${frequency}>${frequencyNames[frequency]}</option>`,
      )}</select></label>
    </div>
    <p class="vx-hint">Progress counts this member's gifts to the chosen fund between the start and end dates.</p>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save Pledge</button>`;
  // The promise is held back so that the member picker can be attached to its select first. This
  // relies on the select being in the page as soon as openModal returns.
  const opening = vxUi.openModal('New Pledge', body, foot, false, chSubmitPledge);
  memberPicker(selectField('chPlMember'));
  await opening;
}

/**
 * Sends the form of chOpenPledge. The request key is handed in by the dialog and passed on
 * unchanged.
 */
async function chSubmitPledge(request_key: string): Promise<void> {
  // A blank campaign name is sent as null, not as empty text, because the cards and the table fall
  // back to the fund's name only on null. The amount is read in cents and sent as a decimal, so
  // 120000 cents go out as 1,200.
  await vxUi.api('POST', '/api/church/pledges', {
    request_key,
    donor_id: vxUi.val('chPlMember'),
    fund_id: vxUi.val('chPlFund'),
    campaign_name: vxUi.val('chPlCampaign') || null,
    pledge_amount: centsToDecimal(readAmountField(field('chPlAmount')) ?? 0),
    start_date: vxUi.val('chPlStart'),
    end_date: vxUi.val('chPlEnd'),
    frequency: vxUi.val('chPlFrequency'),
  });
  showNotice('Pledge recorded', 'success');
  // Tells the rest of the pages that giving has changed; the donors view, for one, listens for
  // this and reads itself anew. It comes last, so that they read once the pledge is stored.
  await givingChanged();
}

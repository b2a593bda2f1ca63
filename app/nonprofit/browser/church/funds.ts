// What gifts can be given for.
import { html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { ListedFund } from '../../common/church.ts';
import { givingChanged, restrictionsChanged } from '../changes.ts';
import { paneHead, readIntoPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { fundList } from './church-lists.ts';

/**
 * Reloads the shared list instead of reading one of its own, so the forms that offer funds get the
 * same fresh state as this table.
 */
export function paneFunds(pane: HTMLElement): Promise<void> {
  // The year only labels the column: 2027-03-05 gives 2027. The sum below it comes ready with each
  // fund as ytd_total.
  const year = vxUi.today().slice(0, 4);
  const add = html`<button type="button" class="btn writes" @click=${chOpenFund}>${icon('add')}Fund</button>`;
  return readIntoPane(
    pane,
    fundList.reload(),
    (funds) => html`${paneHead('Funds', 'ch-funds', add)}
      <div class="table-wrap"><table class="table"><thead><tr><th>Fund</th><th class="col-type">Type</th><th class="roomy">Posts to</th>
        <th class="amount col-amount">Given ${year}</th><th class="col-status roomy">Status</th>
        <th class="col-action"><span class="visually-hidden">Actions</span></th></tr></thead>
        <tbody>${funds.map(rowOf)}</tbody></table></div>
      <p class="vx-hint">Restricted funds are gifts a donor designated for a purpose. They post with a donor restriction, so your
        Statement of Activities shows them "with donor restrictions" until you spend them on that purpose and release them from
        <button type="button" class="btn-link" @click=${() => showContent('donor-restrictions')}>Donor-Restricted Funds</button>.</p>`,
  );
}

/**
 * Draws inactive funds too, dimmed, since this table is the place to bring them back.
 */
function rowOf(fund: ListedFund) {
  // Names what the button will do, which is the opposite of the present state. It serves as the
  // tooltip and, followed by the name of the fund, as the label for screen readers.
  const text = fund.is_active ? 'Deactivate' : 'Reactivate';
  return html`<tr class=${fund.is_active ? '' : 'vx-dimmed'}>
    <td><strong>${fund.name}</strong><div class="vx-hint">${fund.description}</div></td>
    <td>${fund.restricted ? 'Restricted' : 'Unrestricted'}</td><td class="roomy">${fund.income_account_name}</td>
    ${amountCell(fund.ytd_total)}<td class="roomy">${fund.is_active ? 'Active' : 'Inactive'}</td>
    <td class="row-actions"><button type="button" class="row-button writes" title=${text} aria-label="${text} ${fund.name}"
      @click=${() => chToggleFund(fund.id, !fund.is_active)}>${icon(fund.is_active ? 'void' : 'undo')}</button></td></tr>`;
}

/**
 * Sends the state that is wanted, not an order to switch, so two people who deactivate the same
 * fund do not undo each other. If the request fails, neither the notice nor the announcement
 * follows.
 */
export async function chToggleFund(id: number, is_active: boolean): Promise<void> {
  await vxUi.api('PATCH', `/api/church/funds/${id}`, { is_active });
  showNotice(is_active ? 'Fund reactivated' : 'Fund deactivated', 'success');
  // Marks the shared list of funds as outdated and has the open tab of the workspace read anew.
  await givingChanged();
}

/**
 * Asks for a new fund in a dialog. The box for donor-restricted is ticked at first, so a fund
 * without restriction takes a deliberate click.
 */
export async function chOpenFund(): Promise<void> {
  const body = html`<div class="stack">
    <label class="field"><span>Fund name</span>
      <input class="form-input" id="chFdName" required placeholder="Youth Camp Scholarships"></label>
    <label class="field"><span>Description</span><input class="form-input" id="chFdDesc"></label>
    <label class="checkbox"><input type="checkbox" id="chFdRestricted" checked> Donor-restricted — money given here may only be spent
      on this purpose ${vxUi.tip('ch-funds')}</label>
    <p class="vx-hint">An income account named "&lt;fund&gt; Contributions" is created for it automatically.</p></div>`;
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Create Fund</button>`;
  // The dialog hands a request_key to this function, which sends it along with the fund.
  // Everything after the POST runs only when the fund has been created.
  await vxUi.openModal('New Fund', body, foot, false, async (request_key) => {
    // A description left empty is sent as null, not as empty text.
    const fund = { name: vxUi.val('chFdName'), description: vxUi.val('chFdDesc') || null };
    await vxUi.api('POST', '/api/church/funds', { ...fund, restricted: vxUi.checked('chFdRestricted'), request_key });
    showNotice('Fund created', 'success');
    // Two announcements, because two kinds of caches depend on funds: the first clears the values
    // that forms offer as tags, the second outdates the list of funds and refreshes the open tab.
    await restrictionsChanged();
    await givingChanged();
  });
}

// What somebody has given in a year. Gifts that arrived by themselves can be taken off here; offerings are unposted instead.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, sumCents } from '../../../frame/common/money.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { MemberGift } from '../../common/church.ts';
import { givingChanged } from '../changes.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * Just the two fields used here, so that `openGift` can put one together without loading a whole
 * member.
 */
interface Giver {
  id: number;
  donor_name: string;
}

/**
 * Reads the gifts of one year and shows them. It is also its own way of moving and refreshing: the
 * button in the footer calls it with the year before, and `takeOff` calls it again after a
 * removal. Without a year it takes the first four characters of today, so 2025-03-09 gives 2025.
 */
export async function showGiving(giver: Giver, year = Number(vxUi.today().slice(0, 4))): Promise<void> {
  const gifts = await request<MemberGift[]>('GET', `/api/church/members/${giver.id}/giving?year=${year}`);
  const openStatement = () => vxUi.openPdf(`/api/contribution-statements/${giver.id}/statement.pdf?year=${year}`);
  const foot = html`<button type="button" class="btn btn-quiet" @click=${() => showGiving(giver, year - 1)}>${icon('left')}${year - 1}</button>
    <span class="spacer"></span>
    <button type="button" class="btn" @click=${openStatement}>Statement to date (PDF)</button>
    <button type="button" class="btn btn-primary" data-close>Close</button>`;
  await vxUi.openModal(`${giver.donor_name} — ${year} giving`, giftsTemplate(giver, year, gifts), foot, true);
}

/**
 * A row can be taken off only if its `church_batch_id` is null; the others get an empty cell,
 * which keeps the columns aligned.
 */
function giftsTemplate(giver: Giver, year: number, gifts: readonly MemberGift[]): Content {
  if (gifts.length === 0) return vxUi.empty('invoice', `No gifts in ${year}`);
  // Non-cash gifts are listed but don't count in the total: 50 and 25 in money beside a donated
  // desk make 75.
  const money = gifts.filter((gift) => !gift.is_noncash);
  return html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>Fund</th><th>Detail</th>
      <th class="amount col-amount">Amount</th><th class="col-action"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${gifts.map(
      (
        gift,
      ) => html`<tr><td class="date">${formatDateDisplay(gift.contribution_date)}</td><td>${gift.fund_name ?? '—'}</td>
        <td>${gift.is_noncash ? gift.noncash_description : gift.memo}</td>
        ${gift.is_noncash ? html`<td class="amount">non-cash</td>` : amountCell(gift.amount)}
        <td class="row-actions">${
          gift.church_batch_id === null
            ? html`<button type="button" class="row-button delete writes" title="Take off" @click=${() => takeOff(giver, year, gift)}
                aria-label="Take off the gift of ${formatDateDisplay(gift.contribution_date)}">${icon('delete')}</button>`
            : null
        }</td></tr>`,
    )}</tbody>
    <tfoot><tr><td colspan="3">Total</td><td class="amount">${formatMoney(sumCents(money.map((gift) => gift.amount)))}</td><td></td></tr></tfoot>
  </table></div>`;
}

/**
 * Two questions in a row: the first decides about the gift, the second about the journal entry
 * behind it.
 */
async function takeOff(giver: Giver, year: number, gift: MemberGift): Promise<void> {
  const isAgreed = await confirmDialog({
    title: 'Take this gift off the giving record?',
    message: `It then counts neither for ${giver.donor_name} nor on their statement.`,
    confirmText: 'Take off',
    danger: true,
  });
  if (!isAgreed) return;
  // The gift is gone from here on, before the second question is asked, so "Keep it" there saves
  // only the entry.
  const { transaction_id: entryId } = await request('DELETE', `/api/contributions/${gift.id}`);
  showNotice('The gift was taken off', 'success');
  // Without an entry there is nothing to ask: null ends the condition before the dialog opens.
  const isEntryToGo =
    entryId !== null &&
    (await confirmDialog({
      title: 'Delete its entry too?',
      message: 'The money is still in the books. Keep the entry if it did arrive, and belongs to somebody else.',
      confirmText: 'Delete the entry',
      cancelText: 'Keep it',
      danger: true,
    }));
  // Deleting the entry is a change to the ledger, so it goes through `toBooks` and not through a
  // plain request.
  if (isEntryToGo) await toBooks('delete', entryId)('DELETE', `/api/transactions/${entryId}`);
  // Runs whether or not the entry was kept, because the gift has changed in both cases. Afterwards
  // the same year is read anew.
  await givingChanged();
  await showGiving(giver, year);
}

/** From a journal entry to the gift that owns it. */
export async function openGift(id: number): Promise<void> {
  // Opens the year the gift belongs to, not the current one: a gift dated 2023-11-05 leads to
  // 2023.
  const { contribution, donor_name } = await request('GET', `/api/contributions/${id}`);
  await showGiving({ id: contribution.donor_id, donor_name }, Number(contribution.contribution_date.slice(0, 4)));
}

// Monthly gifts, which Stripe charges by itself.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { isManager } from '../../../frame/browser/state.ts';
import type { RecurringGift, RecurringGifts } from '../../common/online-giving.ts';
import { vxUi } from '../kit/vx-ui.ts';

const path = '/api/church/giving/recurring';

/**
 * Fills the box of recurring gifts, at first and again after a cancellation. Where the page has no
 * such box it does nothing, so it may be called from anywhere.
 */
export async function chLoadRecurring(): Promise<void> {
  const box = document.getElementById('chRecurringBox');
  if (!box) return;
  // Only an empty box gets the loading line. On a later read the old list stays in sight until the
  // new one replaces it.
  if (box.childElementCount === 0) draw(box, html`<p class="text-muted">Loading from Stripe…</p>`);
  try {
    // When latest yields nothing, the box is left as it is.
    const gifts = await latest(box, vxUi.api<RecurringGifts>('GET', path));
    if (gifts) draw(box, boxTemplate(gifts));
  } catch (error) {
    // A failed read ends here: its message takes the place of whatever the box held, and the
    // caller's await goes on.
    draw(box, vxUi.err((error as Error).message));
  }
}

/**
 * Puts failing gifts above active ones. The warning is built even when nothing fails but is placed
 * only when something does, so its wording for 0 is never seen. The monthly total is the server's
 * and isn't summed from the rows.
 */
function boxTemplate({ active, failing, monthly_total }: RecurringGifts): Content {
  // Both noun and verb change with the number: 1 recurring gift needs, 3 recurring gifts need.
  const need =
    failing.length === 1 ? '1 recurring gift needs attention' : `${failing.length} recurring gifts need attention`;
  const warning = html`<div class="message message-warning"><strong>${need}</strong> — the card was declined or has expired. Stripe retries
      automatically; a quick note from the office usually fixes it.</div>
    <div class="table-wrap"><table class="table"><tbody>${failing.map(
      (
        gift,
      ) => html`<tr><td>${nameOf(gift)}</td><td>${gift.fund_name}</td><td class="amount">${vxUi.money(gift.amount)}/mo</td>
        <td>${gift.status.replace('_', ' ')}</td><td class="row-actions">${cancelButton(gift)}</td></tr>`,
    )}</tbody></table></div>`;
  return html`<div class="stack">${failing.length > 0 ? warning : null}${
    active.length === 0
      ? html`<p class="text-muted">No active recurring gifts yet.</p>`
      : html`<p>${active.length} active · <strong>${vxUi.money(monthly_total)}</strong> expected each month</p>
          <div class="table-wrap"><table class="table"><thead><tr><th>Giver</th><th class="roomy">Fund</th><th class="amount">Amount</th>
            <th class="col-date roomy">Started</th><th class="col-date roomy">Next charge</th>
            <th class="col-action"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${active.map(
            (gift) => html`<tr><td>${nameOf(gift)}</td><td class="roomy">${gift.fund_name}</td>
              <td class="amount">${vxUi.money(gift.amount)}/mo${gift.fee_covered ? html`<div class="vx-hint">covers the fee</div>` : null}</td>
              <td class="date roomy">${dayOf(gift.started_at)}</td>
              <td class="date roomy">${dayOf(gift.next_charge_at)}</td>
              <td class="row-actions">${cancelButton(gift)}</td></tr>`,
          )}</tbody></table></div>`
  }</div>`;
}

/** Of the user: in the evening it is tomorrow already where moments are written. */
const dayOf = (moment: string | null) => (moment ? formatDateDisplay(localDateStr(new Date(moment))) : '—');

/**
 * Uses || so that an empty name, and not just a missing one, falls through to the e-mail address
 * and then to the dash.
 */
const nameOf = (gift: RecurringGift) => gift.donor_name || gift.donor_email || '—';

/**
 * Shared by both tables. Anyone but a manager gets an empty cell, which keeps the columns in line.
 */
const cancelButton = (gift: RecurringGift): Content =>
  isManager()
    ? html`<button type="button" class="row-button delete" title="Cancel" aria-label="Cancel the gift of ${nameOf(gift)}"
        @click=${() => chCancelRecurring(gift.id)}>${icon('void')}</button>`
    : null;

/**
 * Asks, sends the cancellation and reports it, all through askAndSend. The id is encoded because
 * it becomes part of the path, where a slash or question mark would change the address.
 */
async function chCancelRecurring(id: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Cancel this recurring gift?',
    message: 'The giver is not charged again. Stripe emails them a confirmation.',
    confirmText: 'Cancel the gift',
    cancelText: 'Keep it',
    danger: true,
    method: 'POST',
    path: `${path}/${encodeURIComponent(id)}/cancel`,
    done: 'Recurring gift cancelled',
  });
  // The list is read again instead of dropping the row here, so the count and the monthly total
  // follow too. When the user keeps the gift, nothing is reloaded.
  if (isDone) await chLoadRecurring();
}

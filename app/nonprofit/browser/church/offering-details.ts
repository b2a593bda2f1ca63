// A posted offering, which nobody changes without unposting it.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { methodNames, type OfferingBatch } from '../../common/church.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * Works from the batch the caller has already loaded and offers no way to save: the footer holds
 * just the count sheet and Close.
 */
export async function showPostedOffering(batch: OfferingBatch): Promise<void> {
  // Wrapped in a function so that the PDF is requested on a click, not when the dialog opens.
  const openSheet = () => vxUi.openPdf(`/api/church/batches/${batch.id}/count-sheet.pdf`);
  const title = `Offering — ${formatDateDisplay(batch.batch_date)}`;
  const foot = html`<button type="button" class="btn" @click=${openSheet}>Count sheet</button>
    <button type="button" class="btn btn-primary" data-close>Close</button>`;
  await vxUi.openModal(title, bodyOf(batch), foot, true);
}

/**
 * Takes the totals, gifts and loose cash out by name; the remaining fields stay together in batch.
 */
function bodyOf({ totals, gifts, loose_cash, ...batch }: OfferingBatch): Content {
  // Two names are joined as 'A & B', one stands alone, and none gives an empty string, which drops
  // the 'Counted by' part from the line below.
  const counters = [batch.counted_by_1, batch.counted_by_2].filter(Boolean).join(' & ');
  // The electronic figure appears only above zero. Loose plate cash belongs to no member and is
  // not among the gifts, so it gets a row of its own after them. Number() makes the test numeric:
  // '0.00' would count as true if tested as text, but becomes 0 here and adds no row.
  return html`<dl class="figures">
      ${figure('Total deposit', leadingAmount(totals.total))}${figure('Currency & coin', leadingAmount(totals.cash))}
      ${figure('Checks', leadingAmount(totals.check))}${totals.other > 0 ? figure('Electronic', leadingAmount(totals.other)) : null}
    </dl>
    <p>${[batch.description, `Deposited to ${batch.deposit_account_name}`, counters && `Counted by ${counters}`].filter(Boolean).join(' · ')}</p>
    <div class="table-wrap"><table class="table"><thead><tr><th>Member</th><th>Fund</th><th class="col-status">Method</th>
      <th class="col-number">Check #</th><th class="amount col-amount">Amount</th></tr></thead>
      <tbody>${gifts.map(
        (gift) => html`<tr><td>${gift.donor_name}</td><td>${gift.fund_name}</td><td>${methodNames[gift.method]}</td>
          <td>${gift.check_number}</td>${amountCell(gift.amount)}</tr>`,
      )}${
        Number(loose_cash) > 0
          ? html`<tr><td>Loose plate cash</td><td>${batch.loose_cash_fund_name}</td><td>Cash</td><td></td>${amountCell(loose_cash)}</tr>`
          : null
      }</tbody></table></div>`;
}

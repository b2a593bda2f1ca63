// What is under contract, and what has closed in a period.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { dateField } from '../../../frame/browser/form-fields.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedDeal, Pipeline } from '../../common/deals.ts';

/**
 * Reads and draws the whole pane. A changed date calls it again with the new period, so figures,
 * fields and both tables come from one answer and can't disagree.
 */
export async function show(pane: HTMLElement, place: Place): Promise<void> {
  // Without a period in the address, both dates are sent empty. The fields are filled with the
  // from and to of the answer, so they show the period that was really used.
  const query = new URLSearchParams({ from: place.from ?? '', to: place.to ?? '' });
  const pipeline = await latest(pane, request<Pipeline>('GET', `/api/realestate/reports/pipeline?${query}`));
  // Without an answer the pane stays as it is. Requests can overlap when the dates are changed
  // quickly, which is what latest is asked to sort out for this pane.
  if (!pipeline) return;
  const { totals, pending, closed, from, to } = pipeline;
  const choose = () => {
    // Found by their place: the first date field is the start, the second the end. Another date
    // field drawn ahead of them in the pane would shift both.
    const [first, last] = [...pane.querySelectorAll<HTMLInputElement>('input[type="date"]')];
    void show(pane, { from: first!.value, to: last!.value });
  };
  draw(
    pane,
    html`<dl class="figures">${figure('Pending commission', leadingAmount(totals.pending_gross_commission))}
        ${figure('Pending volume', leadingAmount(totals.pending_volume))}
        ${figure('Closed commission', leadingAmount(totals.closed_gross_commission))}
        ${figure('Brokerage net', leadingAmount(totals.closed_brokerage_net))}
        ${figure('Closed volume', leadingAmount(totals.closed_volume))}</dl>
      <div class="toolbar fields-in-line" @change=${choose}>${dateField('Closed from', { id: 'rePlFrom', value: from })}${dateField('to', { id: 'rePlTo', value: to })}</div>
      ${part('Pending deals', 'Expected', pending, 'No deal is under contract.')}
      ${part('Closed deals', 'Closed', closed, 'No deal closed in these days.')}`,
  );
}

/**
 * One table for both lists. A pending deal has no closing date, so its row falls back to the
 * expected one, and the heading given by the caller says which it is.
 */
const part = (title: string, dateTitle: string, deals: readonly ListedDeal[], empty: string) =>
  recordPart({
    title,
    heads: html`<th class="col-date">${dateTitle}</th><th>Property</th><th class="roomy">Client</th><th class="roomy">Agent</th>
      <th class="col-amount amount roomy">Price</th><th class="col-amount amount roomy">Gross</th><th class="col-amount amount">Net</th>`,
    rows: deals.map(
      (
        deal,
      ) => html`<tr><td class="date">${formatDateDisplay(deal.closed_date ?? deal.expected_closing_date)}</td><td>${deal.property_address}</td>
        <td class="roomy">${deal.customer_name ?? ''}</td><td class="roomy">${deal.agent_name ?? ''}</td>
        ${amountCell(deal.sale_price, 'roomy')}${amountCell(deal.split.gross, 'roomy')}${amountCell(deal.split.brokerageNet, 'col-amount leads')}</tr>`,
    ),
    empty,
  });

// How giving is going: beside the year before, by fund, and who has stopped.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { GivingByFund, GivingSummary, LapsedMember } from '../../common/giving-reports.ts';
import { readIntoPane } from '../kit/pane.ts';
import { vxUi } from '../kit/vx-ui.ts';

const reports = '/api/church/reports';
/** More of them are a list for the office, not for an overview. */
const mostLapsed = 15;

/**
 * Draws the overview pane from three reports. Each helper below turns one report into a part of
 * the template, and none of them asks the server for more.
 */
export function paneOverview(pane: HTMLElement): Promise<void> {
  // All three requests start together, and one failure rejects the whole promise, so the template
  // never runs with a report missing.
  const reading = Promise.all([
    vxUi.api<GivingSummary>('GET', `${reports}/summary`),
    vxUi.api<GivingByFund>('GET', `${reports}/by-fund`),
    vxUi.api<LapsedMember[]>('GET', `${reports}/lapsed`),
  ]);
  // The change is tested against null, not for truth, so a change of exactly 0 still gets its
  // figure, as +0.0%.
  return readIntoPane(
    pane,
    reading,
    ([summary, byFund, lapsed]) => html`<dl class="figures">
        ${figure(`Given ${summary.year} to date`, leadingAmount(summary.this_ytd))}
        ${figure(`${summary.year - 1} to the same day`, leadingAmount(summary.last_ytd))}
        ${summary.change_percent === null ? null : figure('Change', changeOf(summary.change_percent))}
        ${figure('Giving households', String(summary.giving_units))}
        ${figure('Average per household', leadingAmount(summary.average_per_unit))}
      </dl>
      <div class="vx-columns">${monthsOf(summary)}${fundsOf(byFund)}</div>
      ${lapsedOf(lapsed, summary.year)}`,
  );
}

/**
 * The sign is written by hand and the number made positive first, so a minus can't appear twice:
 * -4.26 becomes −4.3%, and 12 becomes +12.0%.
 */
const changeOf = (percent: number) => `${percent < 0 ? '−' : '+'}${Math.abs(percent).toFixed(1)}%`;

/**
 * The position in this list is the month's index in the arrays of the summary, so January has to
 * stay at 0.
 */
const monthNames = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/**
 * Compares the two years month by month. The bar shows the current year only, but its scale takes
 * in both.
 */
function monthsOf({ year, months }: GivingSummary): Content {
  // The summary has to carry an array for both years, even when nothing was given, or spreading it
  // below throws.
  const [last, current] = [months[year - 1]!, months[year]!];
  // The 0.01 keeps the divisor above zero when neither year has gifts, giving 0 rather than NaN.
  // With 4,000 as the highest month of either year, a month of 1,000 gets a bar of 25.
  const most = Math.max(...last, ...current, 0.01);
  return html`<section><div class="vx-head"><h2>By month</h2></div>
    <div class="table-wrap"><table class="table"><thead><tr><th class="col-number">Month</th><th></th>
      <th class="amount col-amount">${year}</th><th class="amount col-amount roomy">${year - 1}</th></tr></thead>
      <tbody>${monthNames.map(
        (name, month) => html`<tr><td>${name}</td><td>${vxUi.bar((current[month]! / most) * 100)}</td>
          ${amountCell(current[month])}${amountCell(last[month], 'roomy')}</tr>`,
      )}</tbody></table></div></section>`;
}

/**
 * The total in the foot is the server's own figure and isn't added up from the rows here.
 */
function fundsOf({ funds, total }: GivingByFund): Content {
  return html`<section><div class="vx-head"><h2>By fund this year</h2></div>
    <div class="table-wrap"><table class="table"><thead><tr><th>Fund</th><th class="amount col-quantity roomy">Gifts</th>
      <th class="amount col-amount">Given</th></tr></thead>
      <tbody>${funds.map(
        (fund) =>
          html`<tr><td>${fund.name}</td><td class="amount roomy">${fund.gifts}</td>${amountCell(fund.total)}</tr>`,
      )}</tbody>
      <tfoot><tr><td>Total</td><td class="roomy"></td>${amountCell(total)}</tr></tfoot></table></div></section>`;
}

/**
 * Without lapsed members the whole section goes, heading included.
 */
function lapsedOf(members: readonly LapsedMember[], year: number): Content {
  if (members.length === 0) return null;
  // With 18 members this is 3, told below the 15 rows. With 15 or fewer it is zero or negative,
  // and the hint is left out.
  const more = members.length - mostLapsed;
  return html`<section><div class="vx-head"><h2>Gave in ${year - 1}, not yet in ${year}</h2></div>
    <div class="table-wrap"><table class="table"><thead><tr><th>Member</th><th class="roomy">Contact</th>
      <th class="col-date roomy">Last gift</th><th class="amount col-amount">Given ${year - 1}</th></tr></thead>
      <tbody>${members.slice(0, mostLapsed).map(
        (member) => html`<tr><td>${member.donor_name}</td>
          <td class="roomy">${
            member.email
              ? html`<a class="btn-link with-icon" href="mailto:${member.email}">${icon('mail')}${member.email}</a>`
              : member.phone
          }</td>
          <td class="date roomy">${formatDateDisplay(member.last_gift_date)}</td>${amountCell(member.last_year_total)}</tr>`,
      )}</tbody></table></div>
    ${more > 0 ? html`<p class="vx-hint">And ${countOf(more, 'more household')}.</p>` : null}</section>`;
}

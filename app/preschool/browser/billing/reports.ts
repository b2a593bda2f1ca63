// Unpaid tuition by age, and the statements that families need for their tax return.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { openPdf } from '../../../frame/browser/pdf-window.ts';
import { recordPart } from '../../../frame/browser/record-parts.ts';
import { request } from '../../../frame/browser/request.ts';
import { type AgingReport, agingBuckets, type StatementRow, type TaxStatements } from '../../common/preschool.ts';

/**
 * Paired with `agingBuckets` by position alone: a bucket added or moved there needs the same
 * change here, or amounts end up under the wrong title.
 */
const bucketTitles = ['Current', '1–30', '31–60', '61–90', '90+', 'Total'];
/**
 * The last bucket is the total, which stays prominent; the others get the `roomy` class. Heads,
 * rows and foot all use this function, so a column has the same class from top to bottom.
 */
const bucketClass = (place: number) => (place === agingBuckets.length - 1 ? 'col-amount leads' : 'roomy');

/**
 * Runs when the tab is shown and again whenever another year is chosen.
 */
export async function show(pane: HTMLElement, place: Place): Promise<void> {
  // The default is the last full year, as that is the one a tax return covers. In 2030 it is 2029,
  // and the select offers 2030 back to 2026.
  const lastYear = Number(todayLocal().slice(0, 4)) - 1;
  // The year comes from the place first, then from the select of an earlier drawing, then from the
  // default. A missing value becomes NaN, which is falsy and falls through to the next. The select
  // must be read before `draw` replaces it, and is absent the first time.
  const year = Number(place.year) || Number(field('psTaxYear')?.value) || lastYear;
  // Both reports are fetched side by side and drawn together; if one request fails, neither is
  // drawn.
  const answers = await latest(
    pane,
    Promise.all([
      request<AgingReport>('GET', '/api/preschool/reports/aging'),
      request<TaxStatements>('GET', `/api/preschool/tax-statements?year=${year}`),
    ]),
  );
  if (!answers) return;
  const [aging, statements] = answers;
  // Passes the chosen year as text, which `show` turns into a number. It takes precedence over the
  // select, and both reports are read again.
  const choose = ({ target }: Event) => void show(pane, { year: (target as HTMLSelectElement).value });
  draw(
    pane,
    html`${recordPart({
      title: 'Unpaid tuition',
      heads: html`<th>Owed by</th>${bucketTitles.map((title, index) => html`<th class="col-amount amount ${bucketClass(index)}">${title}</th>`)}`,
      rows: aging.rows.map(
        (
          row,
        ) => html`<tr><td>${row.customer_name}${row.kind === 'subsidy' ? html` <small class="text-muted">Subsidy agency</small>` : nothing}</td>
          ${agingBuckets.map((bucket, index) => amountCell(row[bucket], bucketClass(index)))}</tr>`,
      ),
      foot: html`<tr><td>Total</td>${agingBuckets.map((bucket, index) => amountCell(aging.totals[bucket], bucketClass(index)))}</tr>`,
      empty: 'Nothing is owed for tuition.',
    })}
    ${recordPart({
      title: 'Year-end care statements',
      heads: html`<th>Family</th><th class="roomy">Children</th><th class="col-amount amount">Paid</th><th></th>`,
      rows: statements.rows.map((row) => statementRow(row, year)),
      foot: html`<tr><td>Total</td><td class="roomy"></td><td class="amount col-amount">${formatCurrency(statements.total)}</td><td></td></tr>`,
      empty: `No family paid tuition in ${year}.`,
      actions: html`<select class="form-select" id="psTaxYear" aria-label="Year" @change=${choose}>${[
        0, 1, 2, 3, 4,
      ].map((back) => {
        const each = lastYear + 1 - back;
        return html`<option value=${each} ?selected=${each === year}>${each}</option>`;
      })}</select>`,
    })}
    ${
      statements.provider_ein_missing
        ? html`<div class="message message-warning">Families need your taxpayer identification number (EIN) on these statements. Enter it in the company's settings.</div>`
        : nothing
    }`,
  );
}

/**
 * Takes the year as a parameter so that the PDF covers the same year as the amount in its row,
 * whatever the default is.
 */
const statementRow = (
  row: StatementRow,
  year: number,
) => html`<tr><td>${row.customer_name}</td><td class="roomy">${row.children ?? ''}</td>
  ${amountCell(row.paid, 'col-amount leads')}
  <td class="row-actions"><button type="button" class="btn btn-small btn-quiet" aria-label="Statement of ${row.customer_name}"
    @click=${() => openPdf(`/api/preschool/tax-statements/${row.customer_id}.pdf?year=${year}`)}>Statement</button></td></tr>`;

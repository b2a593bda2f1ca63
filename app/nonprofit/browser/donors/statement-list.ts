// Who gets a statement for a year, for churches and other non-profits alike.
import { messageDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { SentStatements, StatementPreview } from '../../common/contribution-statements.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * Shared by the preview, the sending and the PDF of a single donor.
 */
const path = '/api/contribution-statements';

export const readPreview = (year: number): Promise<StatementPreview> => request('GET', `${path}/preview?year=${year}`);

/** Until spring, people ask for those of the year that is over. */
export function usualYear(): number {
  // The day is split off too but not used; `Number` turns a month such as "04" into 4.
  const [year, month] = vxUi.today().split('-').map(Number) as [number, number];
  // April still counts as before the change: 2025-04-30 gives 2024, and 2025-05-01 gives 2025.
  return month <= 4 ? year - 1 : year;
}

/** This year and the three before. */
export function yearOptions(chosen: number): Content {
  // In 2025 this offers 2025, 2024, 2023 and 2022. What `usualYear` returns is at most one year
  // back, so it is always among them; an older `chosen` would leave no option marked.
  const current = Number(vxUi.today().slice(0, 4));
  return [0, 1, 2, 3].map((ago) => {
    const year = current - ago;
    return html`<option value=${year} ?selected=${year === chosen}>${year}</option>`;
  });
}

/**
 * The count of missing addresses is coloured as a warning only when it is above zero.
 */
export function previewFigures({ summary, year }: StatementPreview): Content {
  return html`<dl class="figures">
    ${figure('Statements', String(summary.donor_count))}${figure(`Total given ${year}`, leadingAmount(summary.total_cash))}
    ${figure('Set to email but no address', String(summary.missing_email), summary.missing_email > 0 ? 'text-warning' : '')}
    ${figure('Already sent', String(summary.already_sent))}</dl>`;
}

/**
 * `who` heads the first column, so each caller can name its givers in its own words. The year
 * comes from the preview itself, so the PDF buttons match the rows on show even if another year
 * has been picked since. The "no email" badge needs both: delivery by email, and no address.
 */
export function previewTable({ donors, year }: StatementPreview, who: string): Content {
  if (donors.length === 0)
    return vxUi.empty(
      'mail',
      `No gifts recorded for ${year}`,
      'Statements appear here once gifts are posted for that year.',
    );
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>${who}</th><th class="col-type roomy">Delivery</th>
      <th class="amount col-quantity roomy">Gifts</th><th class="amount col-amount">Total</th><th class="col-status roomy">Sent</th>
      <th class="col-action"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${donors.map(
      (donor) => html`<tr><td>${donor.donor_name}</td>
        <td class="roomy">${donor.statement_delivery} ${
          donor.statement_delivery === 'email' && !donor.email
            ? html`<span class="badge badge-warning">no email</span>`
            : null
        }</td>
        <td class="amount roomy">${donor.gift_count}</td>${amountCell(donor.total_cash)}
        <td class="roomy">${donor.already_sent > 0 ? html`<span class="status status-paid">Sent</span>` : null}</td>
        <td class="row-actions"><button type="button" class="row-button" title="View / print"
          aria-label="View or print the statement of ${donor.donor_name}"
          @click=${() => vxUi.openPdf(`${path}/${donor.donor_id}/statement.pdf?year=${year}`)}>${icon('print')}</button></td></tr>`,
    )}</tbody></table></div>`;
}

/** Sends what hasn't left yet, and names those who need paper. */
export async function sendAndTell(year: number): Promise<void> {
  // The request is already under way when `showProgress` receives its promise.
  const sending = request<SentStatements>('POST', `${path}/send`, { year });
  const { sent_count, print_count, failed_count, needs_printing, failed } = await showProgress(
    'Generating statements…',
    sending,
  );
  // The emailed count is named even at zero, the other two only when there are some: 12 sent, 3 on
  // paper and none failed read "12 emailed, 3 to print". A single failure turns the whole notice
  // into a warning.
  const parts = [`${sent_count} emailed`];
  if (print_count > 0) parts.push(`${print_count} to print`);
  if (failed_count > 0) parts.push(`${failed_count} failed`);
  showNotice(parts.join(', '), failed_count > 0 ? 'warning' : 'success');
  const list = (intro: string, lines: readonly string[]) =>
    html`<p>${intro}</p><ul class="bullets">${lines.map((line) => html`<li>${line}</li>`)}</ul>`;
  // Each dialog is awaited, so the list of failures doesn't open until the one for printing is
  // done with.
  if (needs_printing.length > 0) {
    const lines = needs_printing.map(({ donor_name, reason }) => `${donor_name} (${reason})`);
    await messageDialog('To print', list('These donors need a printed statement:', lines));
  }
  // Failures are named one by one with their error, since the notice gives only their number.
  if (failed.length > 0) {
    const lines = failed.map(({ donor_name, error }) => `${donor_name}: ${error}`);
    await messageDialog('Not sent', list('These statements failed to send:', lines));
  }
}

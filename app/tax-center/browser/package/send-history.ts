// The packages that were sent: whether the accountant has opened them, and the way to take them back.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import type { PackageSend } from '../../common/package/package-reports.ts';

/**
 * Shows the packages that were sent and lets the user withdraw those still open. The list is
 * fetched first and its place is looked up afterwards, so an answer that comes after the tab has
 * gone is dropped. Nothing is kept between calls: each load draws what the server says, and a
 * withdrawal shows up by loading again.
 */
export async function loadTaxPackageSendHistory(): Promise<void> {
  const { sends } = await request<{ sends: PackageSend[] }>('GET', '/api/tax/package/sends');
  const place = document.getElementById('taxPackageSends');
  if (place)
    draw(place, sends.length > 0 ? historyTable(sends) : html`<p class="text-muted">Nothing has been sent yet.</p>`);
}

const historyTable = (sends: readonly PackageSend[]) => html`<div class="table-wrap"><table class="table">
  <thead><tr><th class="col-date">Sent</th><th>Accountant</th><th>Year</th><th class="roomy">Opened</th><th class="roomy">Downloads</th><th class="col-status">Status</th><th></th></tr></thead>
  <tbody>${sends.map(sendRow)}</tbody></table></div>`;

function sendRow(send: PackageSend): TemplateResult {
  const { id, accountant_name: name, accountant_email: email, tax_year: year, status, expires_at: expiresAt } = send;
  // Judged by the clock of the browser at the moment of drawing; a row does not change by itself
  // when its time runs out.
  const isOver = new Date(expiresAt) < new Date();
  const isLive = status === 'sent' && !isOver;
  // A revoked package reads "Withdrawn" even if its time has run out too. One with the status
  // "sent" reads "Expired" once expires_at has passed, and shows the day it ends until then.
  const [className, word] = isLive
    ? ['status-paid', `Until ${taxPackageRelativeDate(expiresAt)}`]
    : ['status-void', status === 'revoked' ? 'Withdrawn' : 'Expired'];
  // Three openings give "3×, last" and the day of the latest one; none gives a dash.
  const opened = send.open_count > 0 ? `${send.open_count}×, last ${taxPackageRelativeDate(send.last_opened_at)}` : '–';
  return html`<tr><td class="col-date">${taxPackageRelativeDate(send.created_at)}</td>
    <td>${name ? html`${name}<br>` : nothing}<a href=${send.package_url} target="_blank" rel="noopener noreferrer">${email}</a></td>
    <td>${year}</td><td class="roomy">${opened}</td><td class="roomy">${send.download_count || '–'}</td>
    <td class="col-status"><span class="status ${className}">${word}</span></td>
    <td>${isLive ? html`<button type="button" class="btn btn-small writes" @click=${() => revokeTaxPackageSend(id)}>Withdraw</button>` : nothing}</td></tr>`;
}

export async function revokeTaxPackageSend(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Withdraw this link?',
    message:
      'Withdraw this link? The documents come down immediately and the link stops working. Your accountant keeps anything they already downloaded.',
    confirmText: 'Withdraw',
    danger: true,
    method: 'POST',
    path: `/api/tax/package/sends/${id}/revoke`,
    done: 'Link withdrawn — the documents are no longer reachable',
  });
  // Loaded again only if the request was made and succeeded, since a cancelled question leaves the
  // rows as they were.
  if (isDone) await loadTaxPackageSendHistory();
}

/**
 * Gives the calendar day in the browser's language and time zone, not a span such as "two days
 * ago". Null, undefined, an empty string and text that is no date all give an empty string.
 */
export function taxPackageRelativeDate(value: string | null | undefined): string {
  const date = value ? new Date(value) : null;
  if (!date || Number.isNaN(date.getTime())) return '';
  return date.toLocaleDateString(undefined, { day: 'numeric', month: 'short', year: 'numeric' });
}

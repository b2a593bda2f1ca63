// What an hour of each timekeeper costs, from which day on, and what the firm adds to costs of its own.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { mayNameUsers } from '../../../frame/browser/requests/remote-client.ts';
import { state } from '../../../frame/browser/state.ts';
import {
  amountField,
  amountOf,
  dateField,
  dayOf,
  idOf,
  labelled,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import type { BillingRate } from '../../common/billing.ts';

interface Member {
  id: number;
  username: string;
}

const roles = ['Attorney', 'Partner', 'Associate', 'Of Counsel', 'Paralegal', 'Legal Assistant'];

/**
 * Reads rates, firm settings and members side by side and draws the three blocks only once all
 * have come. If latest gives nothing back, the pane is left as it stands.
 */
export async function show(pane: HTMLElement, _place: Place): Promise<void> {
  // Only the member list may fail quietly: it then becomes an empty list, so the timekeeper select
  // offers nobody but rates and markup still show. A failed read of the rates or the settings
  // fails the whole call.
  const answers = await latest(
    pane,
    Promise.all([
      request<BillingRate[]>('GET', '/api/billing-rates'),
      request<{ soft_cost_markup_percent: number | null }>('GET', '/api/law-firm/settings'),
      // Who may not see all users adds no rates either.
      mayNameUsers() ? request<Member[]>('GET', `/api/companies/${state.companyId}/users`).catch(() => []) : [],
    ]),
  );
  if (!answers) return;
  const [rates, settings, members] = answers;
  draw(pane, [addingTemplate(members), ratesTemplate(rates), markupTemplate(settings.soft_cost_markup_percent)]);
}

/**
 * The first option has an empty value, so nobody is chosen by default and lfSubmitRate has to
 * check for that.
 */
const addingTemplate = (members: readonly Member[]) => html`<div class="toolbar fields-in-line writes">
    ${labelled(
      'Timekeeper',
      html`<select class="form-select" id="lfBrUser"><option value="">— Select —</option>${members.map(
        ({ id, username }) => html`<option value=${id}>${username}</option>`,
      )}</select>`,
    )}
    ${labelled('Role', html`<select class="form-select" id="lfBrRole">${roles.map((role) => html`<option>${role}</option>`)}</select>`)}
    ${amountField('Hourly rate', 'lfBrRate')}${dateField('From', 'lfBrFrom')}
    <button type="button" class="btn" @click=${lfSubmitRate}>${icon('add')}Add rate</button></div>`;

/**
 * A rate without an effective_to counts as the current one and gets a badge in place of a date.
 * Rows keep the order in which the server sends them.
 */
const ratesTemplate = (rates: readonly BillingRate[]) =>
  rates.length === 0
    ? html`<p class="text-muted">No rates yet. Hours on matters without a rate of their own take the rate of their timekeeper.</p>`
    : html`<div class="table-wrap"><table class="table"><thead><tr><th>Timekeeper</th><th>Role</th><th class="col-amount amount">Hourly rate</th>
        <th class="col-date">From</th><th class="col-date">To</th></tr></thead>
      <tbody>${rates.map(
        (rate) => html`<tr><td>${rate.username}</td><td>${rate.role}</td><td class="amount">${rate.hourly_rate}</td>
          <td class="date">${formatDateDisplay(rate.effective_from)}</td>
          <td class="date">${rate.effective_to ? formatDateDisplay(rate.effective_to) : html`<span class="status status-paid">current</span>`}</td></tr>`,
      )}</tbody></table></div>`;

/**
 * A markup of null leaves the input blank, while 0 is shown as 0, because ?? replaces null and
 * undefined only.
 */
const markupTemplate = (
  markup: number | null,
) => html`<section class="law-form"><div class="setting"><div><strong>Markup on soft costs</strong>
      <p>What clients pay on top of in-house costs such as copies, in percent. Blank for none. A bill's own markup goes before it.</p></div>
    <div class="toolbar"><input class="form-input amount" type="number" id="lfFsMarkup" min="0" max="999" step="any" aria-label="Markup on soft costs, %" value=${markup ?? ''}>
      <button type="button" class="btn writes" @click=${lfSaveFirmSettings}>Save</button></div></div></section>`;

/**
 * The notice comes after the awaited request, so a save that fails never reports success.
 */
export async function lfSaveFirmSettings(): Promise<void> {
  await request('PATCH', '/api/law-firm/settings', { soft_cost_markup_percent: textOf('lfFsMarkup') });
  showNotice('Firm settings saved', 'success');
}

/**
 * Checks the timekeeper first and the rate second, and sends nothing until both hold.
 */
export async function lfSubmitRate(): Promise<void> {
  if (!idOf('lfBrUser')) {
    showNotice('Select a timekeeper', 'error');
    return;
  }
  // A rate that reads as null counts as 0, and 0 > 0 is false, so a blank field gets the same
  // complaint as a zero or negative one. A rate of 0.01 is enough to pass.
  if (!((readAmountField(field('lfBrRate')) ?? 0) > 0)) {
    complainAbout(field('lfBrRate'), 'Enter an hourly rate');
    return;
  }
  // The role falls back to Attorney when the field gives none, and each submission carries a
  // request key of its own.
  await request('POST', '/api/billing-rates', {
    ...{ user_id: idOf('lfBrUser'), role: textOf('lfBrRole') ?? 'Attorney', hourly_rate: amountOf('lfBrRate') },
    ...{ effective_from: dayOf('lfBrFrom'), request_key: newRequestKey() },
  });
  showNotice('Rate saved', 'success');
  // Draws the whole pane anew so that the list includes the rate just saved. The empty place will
  // do because show doesn't read it, but the pane element must be on the page.
  await show(document.getElementById('lfPane_rates')!, {});
}

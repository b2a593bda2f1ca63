// What a customer subscribes to, as a tab of their view.

import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Subscription, SubscriptionStatus } from '../../common/subscriptions.ts';
import { intervalText } from './interval-text.ts';

/**
 * Shows the subscriptions of one customer as a table and offers in each row the actions that fit
 * its status. The customer last asked for is remembered here, so the list can be read again
 * without naming them. An action ends in change, which posts it, shows the server's message and
 * reads the list anew; no row is altered locally, so the table shows what the server answered
 * last.
 */
let shownCustomer: number | null = null;

/** Reads the tab again, or shows it for another customer. */
export async function loadCustomerSubscriptions(customerId: number | null = shownCustomer): Promise<void> {
  shownCustomer = customerId;
  if (customerId === null) return;
  const reading = request<Subscription[]>('GET', `/api/subscriptions?customer_id=${customerId}`);
  // There is no catch here: a failed reading rejects to the caller.
  const subscriptions = await latest(loadCustomerSubscriptions, reading);
  if (subscriptions) displayCustomerSubscriptions(subscriptions);
}

function displayCustomerSubscriptions(subscriptions: readonly Subscription[]): void {
  const place = document.getElementById('customerSubscriptionsTab');
  // The answer may arrive when the tab is not in the document; it is then dropped.
  if (!place) return;
  const button = html`<button type="button" class="btn writes" @click=${openNewSubscriptionModal}>${icon('add')}New subscription</button>`;
  draw(
    place,
    subscriptions.length === 0
      ? html`<div class="empty-state">${icon('repeat')}<strong>No subscriptions</strong>
          <p>This customer subscribes to nothing yet.</p>${button}</div>`
      : html`<div class="toolbar"><span class="spacer"></span>${button}</div>
          <div class="table-wrap"><table class="table"><thead><tr><th>Plan</th><th class="col-date roomy">Since</th>
            <th class="col-date roomy">Billed next</th><th class="col-amount amount">Price</th><th class="col-status">Status</th>
            <th></th></tr></thead><tbody>${subscriptions.map(subscriptionRow)}</tbody></table></div>`,
  );
}

/**
 * The first text completes a CSS class, the second is what the user reads: past_due gives the
 * class status-overdue and the words 'Past due'. Since the record is keyed by SubscriptionStatus,
 * a new status does not compile until it has an entry.
 */
const looks: Record<SubscriptionStatus, [look: string, word: string]> = {
  trialing: ['pending', 'Trial'],
  active: ['paid', 'Active'],
  past_due: ['overdue', 'Past due'],
  paused: ['soon', 'Paused'],
  canceled: ['void', 'Canceled'],
};

function subscriptionRow(subscription: Subscription): Content {
  const { status, amount, billing_interval: interval, current_period_end: end } = subscription;
  const [look, word] = looks[status];
  // Just these two statuses have a next billing date to show; the others get a dash even if a
  // period end is stored. With cancel_at_period_end set, the same date is preceded by 'Ends '.
  const isBilled = status === 'active' || status === 'trialing';
  const ends = subscription.cancel_at_period_end ? 'Ends ' : '';
  return html`<tr><td>${subscription.plan_name}</td><td class="date roomy">${formatDateDisplay(subscription.start_date)}</td>
    <td class="date roomy">${isBilled ? `${ends}${formatDateDisplay(end)}` : '–'}</td>
    <td class="amount leads" title=${intervalText(interval)}>${formatMoney(toCents(amount) ?? 0, '')}</td>
    <td><span class="status status-${look}">${word}</span></td><td class="amount">${actionsOf(subscription)}</td></tr>`;
}

/** Only what the server accepts for that status. */
function actionsOf(subscription: Subscription): Content {
  // Traced by status: trialing gets Cancel alone; active gets Pause, Cancel and, unless the end is
  // already set, 'Let it run out'; paused gets Resume and Cancel; past_due gets Resume, Cancel
  // and, with a Stripe id, 'Retry payment'; canceled gets nothing.
  const { id, status, gateway_subscription_id: atStripe } = subscription;
  const link = (text: string, run: () => unknown) =>
    html`<button type="button" class="btn-link writes" @click=${run}>${text}</button> `;
  return [
    status === 'active' ? link('Pause', () => pauseSubscription(id)) : nothing,
    status === 'paused' || status === 'past_due' ? link('Resume', () => resumeSubscription(id)) : nothing,
    status === 'past_due' && atStripe ? link('Retry payment', () => retrySubscriptionPayment(id)) : nothing,
    status === 'active' && !subscription.cancel_at_period_end
      ? link('Let it run out', () => endSubscription(subscription))
      : nothing,
    status === 'canceled' ? nothing : link('Cancel', () => cancelSubscription(id)),
  ] as Content;
}

async function openNewSubscriptionModal(): Promise<void> {
  // The form's module is loaded when it is first needed. The assertion leans on the button being
  // drawn only after a list was read for a customer.
  await (await import('./subscription-form.ts')).openNewSubscriptionModal(shownCustomer!);
}

async function pauseSubscription(id: number): Promise<void> {
  const message = 'Are you sure you want to pause this subscription?\n\nNo invoices will be generated until resumed.';
  if (await confirmDialog({ title: 'Pause subscription', message, confirmText: 'Pause' })) await change(id, 'pause');
}

/**
 * Resuming and retrying are sent at once, without the question that pausing and the two ways of
 * ending ask first.
 */
const resumeSubscription = (id: number) => change(id, 'resume');
const retrySubscriptionPayment = (id: number) => change(id, 'retry-payment');

async function cancelSubscription(id: number): Promise<void> {
  const message = 'Are you sure you want to cancel this subscription?\n\nThis action cannot be undone.';
  // Both buttons get their own words, because a button reading just 'Cancel' could mean either
  // answer when the question is about canceling.
  const options = {
    title: 'Cancel subscription',
    message,
    confirmText: 'Cancel it',
    cancelText: 'Keep it',
    danger: true,
  };
  if (await confirmDialog(options)) await change(id, 'cancel');
}

/** Periods are billed when they are over, except by Stripe: whoever wants the last one paid has to know that no bill follows. */
async function endSubscription({ id, current_period_end: end, gateway_subscription_id }: Subscription): Promise<void> {
  const last = gateway_subscription_id ? '' : ' If the period until then is still to be paid, write an invoice for it.';
  const message = `The subscription ends on ${formatDateDisplay(end)}, and is not billed again.${last}`;
  // This goes to the same address as an immediate cancellation. The flag in the body is the whole
  // difference, so losing it would turn running out into canceling without it.
  if (await confirmDialog({ title: 'Let the subscription run out', message, confirmText: 'Let it run out' }))
    await change(id, 'cancel', { cancel_at_period_end: true });
}

type Verb = 'pause' | 'resume' | 'cancel' | 'retry-payment';

/**
 * The verb is the last part of the path, and its type limits it to the four listed above.
 */
async function change(id: number, verb: Verb, body?: object): Promise<void> {
  try {
    const { message } = await request('POST', `/api/subscriptions/${id}/${verb}`, body);
    showNotice(message, 'success');
    // Stands inside the try, so when the action succeeded but the reading after it fails, the user
    // sees the success notice and then the failure.
    await loadCustomerSubscriptions();
  } catch (error) {
    showFailure(error);
  }
}

/*
 * Shows the signed-in customer's subscriptions as a table and lets them pause, resume or cancel
 * one. The buttons depend on the status of the row, and each passes its id to one of the exported
 * functions. Pausing and cancelling ask first; resuming does not. All three end in one shared step
 * that sends the request, reports the outcome and, after success, loads the list again, so the
 * rows come from the server and are not altered locally.
 */
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { html, nothing } from '../../../frame/browser/draw.ts';
import { sentenceOf } from '../../../frame/browser/small-page.ts';
import type { PortalSubscription } from '../../common/portal.ts';
import { ask, tell } from '../questions.ts';
import { fillList, label, localDate } from './invoices.ts';
import { portal } from './session.ts';

/**
 * Wording and colour for each status. A status added on the server needs an entry here to be shown
 * with its own text.
 */
const labels = {
  active: ['Active', 'success'],
  paused: ['Paused', 'warning'],
  canceled: ['Canceled', 'danger'],
  trialing: ['Trial', 'accent'],
} as const;

export function loadSubscriptions(): Promise<void> {
  return fillList('subscriptionList', 'Failed to load subscriptions', async () => {
    const { subscriptions } = await portal<{ subscriptions: PortalSubscription[] }>('GET', 'subscriptions');
    if (subscriptions.length === 0) return html`<p>No active subscriptions</p>`;
    return html`<table class="records"><thead><tr><th>Plan</th><th class="amount">Amount</th><th>Interval</th><th>Status</th><th>Next Billing</th><th>Actions</th></tr></thead>
      <tbody>${subscriptions.map(row)}</tbody></table>`;
  });
}

function row({ id, plan_name, amount, billing_interval, status, current_period_end: end }: PortalSubscription) {
  // The plan's name goes into the accessible label, since several rows can have buttons with the
  // same text.
  const action = (text: string, run: (id: number) => unknown) =>
    html`<button type="button" class="btn" aria-label="${text} ${plan_name}" @click=${() => run(id)}>${text}</button> `;
  return html`<tr><td>${plan_name}</td><td class="amount">${formatCurrencyWithSymbol(amount)}</td><td>${billing_interval}</td>
    <td>${label(status, labels)}</td><td data-label="Next">${localDate(end)}</td>
    <td>${status === 'active' ? html`${action('Pause', pauseSubscription)}${action('Cancel', cancelSubscription)}` : nothing}
      ${status === 'paused' ? action('Resume', resumeSubscription) : nothing}</td></tr>`;
}

export async function pauseSubscription(id: number): Promise<void> {
  if (await ask('Are you sure you want to pause this subscription?'))
    await change(id, 'pause', 'Subscription paused successfully');
}

export function resumeSubscription(id: number): Promise<void> {
  return change(id, 'resume', 'Subscription resumed successfully');
}

export async function cancelSubscription(id: number): Promise<void> {
  const question =
    'Are you sure you want to cancel this subscription? You will retain access until the end of your billing period.';
  // The question and the success text both promise access until the period ends, so they must stay
  // in step with cancelImmediately: false.
  if (await ask(question))
    await change(id, 'cancel', 'Subscription will be canceled at the end of your billing period', {
      cancelImmediately: false,
    });
}

/**
 * The action serves as the last part of the address and as the verb in the failure text: "pause"
 * posts to subscriptions/7/pause and may report "Failed to pause subscription".
 */
async function change(id: number, action: string, done: string, body: object = {}): Promise<void> {
  try {
    await portal('POST', `subscriptions/${id}/${action}`, body);
  } catch (error) {
    await tell(`Failed to ${action} subscription: ${sentenceOf(error)}`);
    // After a failure the list is not loaded again.
    return;
  }
  await tell(done);
  await loadSubscriptions();
}

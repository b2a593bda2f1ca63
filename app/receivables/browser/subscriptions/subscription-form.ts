// Subscribes a customer to a plan.

import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { SubscriptionPlan } from '../../common/subscriptions.ts';
import { subscriptionsChanged } from '../changes.ts';
import { intervalText } from './interval-text.ts';

/**
 * Subscribes one customer to a plan. The customer's id comes in at opening, is kept by fill and
 * sent by saveCustomerSubscription. The offered plans are kept as well, so the preview can
 * describe a choice without another request. Two small functions keep the preview and the Stripe
 * field in step with the selects, both on their change events and once at opening.
 */
const modalId = 'customerSubscriptionModal';

const modal = mountModal({
  id: modalId,
  title: 'New subscription',
  body: html`<label class="field"><span>Plan</span>
      <select class="form-select" id="subscriptionPlan" required @change=${updateSubscriptionPlanPreview}></select>
      <span class="field-hint" id="subscriptionPlanPreview"></span></label>
    <div class="form-grid">
      <label class="field"><span>Begins</span><input class="form-input" type="date" id="subscriptionStart" required></label>
      <label class="field"><span>Billed by</span><select class="form-select" id="subscriptionBilling" @change=${showStripeField}>
        <option value="invoice">Invoice by e-mail</option><option value="stripe">Stripe, where it exists already</option></select></label>
    </div>
    <label class="field hidden" id="subscriptionStripeRow"><span>Id of the subscription at Stripe</span>
      <input class="form-input" id="subscriptionStripeId" placeholder="sub_…" autocomplete="off" spellcheck="false"></label>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="subscriptionNotes" rows="2"></textarea></label>`,
  saveText: 'Subscribe',
  onOpen: fill,
  save: saveCustomerSubscription,
});

let customerId: number;
/**
 * Holds just the plans offered in the select, replaced at each successful reading; the preview
 * looks its plan up here.
 */
let plans: readonly SubscriptionPlan[] = [];

export function openNewSubscriptionModal(customer: number): Promise<boolean> {
  return openModal(modalId, customer);
}

async function fill(customer: number): Promise<void> {
  customerId = customer;
  modal.querySelector('form')!.reset();
  field('subscriptionStart').value = todayLocal();
  const all = await request<SubscriptionPlan[]>('GET', '/api/subscription-plans');
  // Others are plans of appointments, for which nobody is billed.
  plans = all.filter((plan) => plan.is_active && plan.billing_interval);
  // The first option has an empty value, so the required select counts as unfilled until a real
  // plan is chosen.
  draw(field('subscriptionPlan'), [
    html`<option value="">Choose a subscription plan...</option>`,
    ...plans.map((plan) => html`<option value=${plan.id}>${plan.plan_name} - ${priceOf(plan)}</option>`),
  ]);
  // Neither resetting the form nor drawing options fires a change event, so both dependent parts
  // are brought up to date by hand. Otherwise the preview and the Stripe field could still show
  // the state of the opening before.
  updateSubscriptionPlanPreview();
  showStripeField();
}

/**
 * Used in the options and in the preview, so that both state the same price, as in '… / Monthly'.
 */
const priceOf = ({ amount, billing_interval: interval }: SubscriptionPlan): string =>
  `${formatMoney(toCents(amount) ?? 0)} / ${intervalText(interval)}`;

function updateSubscriptionPlanPreview(): void {
  // The select's value is a string and the ids are numbers, hence the conversion. The empty option
  // converts to 0 and is expected to match no plan.
  const plan = plans.find(({ id }) => id === Number(field('subscriptionPlan').value));
  const trial = plan?.trial_period_days ? `, after ${plan.trial_period_days} days of trial` : '';
  const nothing = plans.length === 0 ? 'No plan is offered yet. Write one under Subscriptions.' : '';
  // A chosen plan with 14 trial days reads as its price followed by ', after 14 days of trial'.
  // With none chosen the hint stays empty, unless there is no plan to choose, when it says where
  // to write one.
  document.getElementById('subscriptionPlanPreview')!.textContent = plan ? `${priceOf(plan)}${trial}` : nothing;
}

function showStripeField(): void {
  const isStripe = field('subscriptionBilling').value === 'stripe';
  document.getElementById('subscriptionStripeRow')!.classList.toggle('hidden', !isStripe);
  // Required has to change together with visibility: a hidden field that is required and empty
  // fails the browser's validation where the user cannot see why.
  field('subscriptionStripeId').required = isStripe;
}

async function saveCustomerSubscription(request_key: string): Promise<boolean> {
  const method = field('subscriptionBilling').value;
  // The Stripe id goes along just for that method, so an id typed before switching back to
  // invoices is not sent. The request key is passed on as the modal gave it.
  const { message } = await request('POST', '/api/subscriptions', {
    customer_id: customerId,
    plan_id: Number(field('subscriptionPlan').value),
    start_date: field('subscriptionStart').value,
    payment_method: method,
    gateway_subscription_id: method === 'stripe' ? field('subscriptionStripeId').value.trim() : undefined,
    notes: field('subscriptionNotes').value.trim(),
    request_key,
  });
  showNotice(message, 'success');
  await subscriptionsChanged();
  return true;
}

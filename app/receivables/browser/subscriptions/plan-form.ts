// The form for a plan that customers can subscribe to.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { billingIntervals, type SubscriptionPlan } from '../../common/subscriptions.ts';
import { subscriptionPlansChanged } from '../changes.ts';
import { intervalText } from './interval-text.ts';

/**
 * Creates and edits subscription plans in one modal. The plan to edit, or null for a new one, is
 * passed at opening; fill remembers it and writes the fields, and saveSubscriptionPlan uses the
 * remembered plan to choose between changing and creating. After a successful save
 * subscriptionPlansChanged is awaited, so lists that follow the plans can catch up before the save
 * counts as done.
 */
const modalId = 'subscriptionPlanModal';

const modal = mountModal({
  id: modalId,
  title: 'New Subscription Plan',
  body: html`<label class="field"><span>Name</span>
      <input class="form-input" id="subscriptionPlanName" maxlength="200" autocomplete="off" required></label>
    <label class="field"><span>Description</span>
      <textarea class="form-textarea" id="subscriptionPlanDescription" rows="2"></textarea></label>
    <div class="form-grid">
      <label class="field"><span>Price of a period</span>
        <input class="form-input amount amount-field" id="subscriptionPlanAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Billed</span><select class="form-select" id="subscriptionPlanInterval">${billingIntervals.map(
        (interval) => html`<option value=${interval}>${intervalText(interval)}</option>`,
      )}</select></label>
      <label class="field"><span>Trial in days</span>
        <input class="form-input amount" type="number" id="subscriptionPlanTrial" min="0" max="3650" step="1"></label>
      <div class="field"><label class="field-label" for="subscriptionPlanIncome">Income account</label>
        <select id="subscriptionPlanIncome"></select></div>
    </div>
    <label class="checkbox"><input type="checkbox" id="subscriptionPlanActive"> Offered for new subscriptions</label>`,
  onOpen: fill,
  save: saveSubscriptionPlan,
});

/**
 * The select is part of the modal's body, so this lookup and the picker below have to come after
 * mountModal.
 */
const income = document.getElementById('subscriptionPlanIncome') as HTMLSelectElement;
/**
 * Null means that a new plan is being written. Set again at every opening, so that a plan edited
 * earlier is not overwritten by a new one.
 */
let edited: SubscriptionPlan | null = null;

accountPicker(income, {
  placeholder: 'Select income account...',
  // Other types of account are left out of the choice.
  where: ({ account_type: type }) => type === 'Income',
});

export function openSubscriptionPlanModal(plan?: SubscriptionPlan): Promise<boolean> {
  return openModal(modalId, plan ?? null);
}

async function fill(plan: SubscriptionPlan | null): Promise<void> {
  edited = plan;
  modal.querySelector('form')!.reset();
  modal.querySelector('.modal-title')!.textContent = plan ? 'Edit Subscription Plan' : 'New Subscription Plan';
  // A select given a value for which it has no option ends up with nothing selected. The accounts
  // are therefore loaded before the income account is set at the end.
  await accountList.load();
  field('subscriptionPlanName').value = plan?.plan_name ?? '';
  field('subscriptionPlanDescription').value = plan?.description ?? '';
  writeAmountField(field('subscriptionPlanAmount'), toCents(plan?.amount));
  field('subscriptionPlanInterval').value = plan?.billing_interval ?? 'monthly';
  field('subscriptionPlanTrial').value = String(plan?.trial_period_days ?? 0);
  // A new plan has no is_active at all and so starts ticked; just an explicit false clears the
  // box.
  field('subscriptionPlanActive').checked = plan?.is_active !== false;
  income.value = String(plan?.income_account_id ?? '');
}

async function saveSubscriptionPlan(): Promise<boolean> {
  const amount = field('subscriptionPlanAmount');
  // An empty price becomes 0 and is refused below, so the smallest price that passes is one cent.
  // The field is not marked required, which leaves this check to catch a missing price.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return complainAbout(amount, 'Enter the price of a period');
  // Empty inputs get definite values: a blank trial becomes 0 days, and an unselected income
  // account, whose value '' converts to 0, becomes null. The price is read in cents but sent as a
  // decimal.
  const body = {
    plan_name: field('subscriptionPlanName').value.trim(),
    description: field('subscriptionPlanDescription').value.trim(),
    amount: centsToDecimal(cents),
    billing_interval: field('subscriptionPlanInterval').value,
    trial_period_days: Number(field('subscriptionPlanTrial').value) || 0,
    income_account_id: Number(income.value) || null,
    is_active: field('subscriptionPlanActive').checked,
  };
  // A rejected request leaves the function here, so neither the success notice nor the change
  // signal follows, and the error goes to the caller of save.
  const { message } = edited
    ? await request('PUT', `/api/subscription-plans/${edited.id}`, body)
    : await request('POST', '/api/subscription-plans', body);
  showNotice(message, 'success');
  await subscriptionPlansChanged();
  return true;
}

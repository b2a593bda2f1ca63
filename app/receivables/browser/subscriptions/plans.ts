// The plans that customers can subscribe to.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { SubscriptionPlan } from '../../common/subscriptions.ts';
import { onSubscriptionPlansChanged } from '../changes.ts';
import { intervalText } from './interval-text.ts';

/**
 * Lists the subscription plans and lets the user open, create and delete them. The form is
 * imported when a plan is opened or created, not with the list. The list follows
 * onSubscriptionPlansChanged, which ties it to changes made elsewhere, such as a save in the form.
 */
const planForm = () => import('./plan-form.ts');

const planList = mountRecordList<SubscriptionPlan>('subscription-plans', {
  records: 'plans',
  follows: [onSubscriptionPlansChanged],
  columns: [
    { title: 'Plan', show: (plan) => plan.plan_name },
    { title: 'Description', className: 'roomy', show: (plan) => plan.description ?? '' },
    { title: 'Billed', className: 'col-type', show: (plan) => intervalText(plan.billing_interval) },
    {
      title: 'Trial',
      className: 'col-type roomy',
      // A trial of 0 days or none leaves the cell blank, while 14 gives '14 days'.
      show: (plan) => (plan.trial_period_days ? `${plan.trial_period_days} days` : ''),
    },
    { title: 'Income account', className: 'spare', show: (plan) => plan.income_account_name ?? '' },
    { title: 'Price', className: 'col-amount', leads: true, show: (plan) => plan.amount },
    { title: 'Status', className: 'col-status roomy', show: statusBadge },
  ],
  nameOf: (plan) => plan.plan_name,
  async read() {
    const plans = await request<SubscriptionPlan[]>('GET', '/api/subscription-plans');
    // Plans without a billing interval are dropped, by the same test as in the form that
    // subscribes a customer. Inactive plans stay, unlike there, so that they can be opened and
    // offered again.
    return { rows: plans.filter((plan) => plan.billing_interval) };
  },
  // Passing the plan makes the form edit it; the create action below passes none and gets an empty
  // form.
  open: async (plan) => (await planForm()).openSubscriptionPlanModal(plan),
  rowActions: [{ text: 'Delete', icon: 'delete', run: deleteSubscriptionPlan }],
  create: { text: 'New plan', icon: 'add', run: async () => (await planForm()).openSubscriptionPlanModal() },
  empty: {
    icon: 'repeat',
    title: 'No subscription plans yet',
    text: 'Say what customers get regularly and what it costs. Then subscribe them in their own view: they are billed by themselves.',
  },
});

export async function loadSubscriptionPlans(): Promise<void> {
  await planList.load();
}

/**
 * This and deleteSubscriptionPlan are handed to mountRecordList further up while the module loads.
 * That works because function declarations are hoisted; a const arrow function in this place would
 * not be initialized yet.
 */
function statusBadge({ is_active: isActive }: SubscriptionPlan) {
  return html`<span class="status status-${isActive ? 'paid' : 'void'}">${isActive ? 'Offered' : 'Not offered'}</span>`;
}

async function deleteSubscriptionPlan({ id, plan_name: name }: SubscriptionPlan): Promise<boolean> {
  const question = `Are you sure you want to delete the plan "${name}"?\n\nThis cannot be undone.`;
  // The server's own message is handed back as the text for a finished deletion.
  return deleteRecord(`/api/subscription-plans/${id}`, 'plan', question, { done: ({ message }) => message });
}

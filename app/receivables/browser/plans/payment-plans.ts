// What customers pay in installments, newest first.

import { html } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { PaymentPlan } from '../../common/payment-plans.ts';
import { onPaymentPlansChanged } from '../changes.ts';

// Mounts the list of payment plans as soon as the module loads and ties it to the event for
// changed plans. Its rows come from one request. The dialogs for a plan and for the payment terms
// sit in modules of their own, imported when first asked for. Whether a plan is late is not read
// from the server but worked out here against today's local date.
mountRecordList<PaymentPlan>('payment-plans', {
  records: 'payment plans',
  follows: [onPaymentPlansChanged],
  columns: [
    { title: 'Plan', show: (plan) => plan.plan_name || `Invoice ${plan.invoice_number}` },
    { title: 'Customer', show: (plan) => plan.customer_name ?? '' },
    { title: 'Invoice', className: 'col-number roomy', show: (plan) => plan.invoice_number ?? '' },
    { title: 'Every', className: 'col-type spare', show: (plan) => capitalize(plan.frequency ?? '') },
    { title: 'Next due', className: 'col-date roomy', show: (plan) => plan.next_due_date ?? '' },
    { title: 'Installment', className: 'col-amount roomy', show: (plan) => plan.installment_amount ?? '0' },
    { title: 'Total', className: 'col-amount', leads: true, show: (plan) => plan.total_amount },
    { title: 'Status', className: 'col-status roomy', show: statusBadge },
  ],
  nameOf: (plan) => plan.plan_name || `plan of invoice ${plan.invoice_number}`,
  read: async () => ({ rows: await request<PaymentPlan[]>('GET', '/api/payment-plans') }),
  open: async ({ id }) => (await import('./plan-detail.ts')).openPaymentPlanDetailModal(id),
  buttons: [
    {
      text: 'Payment terms',
      icon: 'calendar',
      reads: true,
      fillsList: true,
      run: async () => (await import('./payment-terms.ts')).openPaymentTermsModal(),
    },
  ],
  empty: {
    icon: 'split',
    title: 'No payment plans yet',
    text: 'Open an invoice that is still owed and let its customer pay it in installments.',
  },
});

/**
 * A completed plan is paid whatever its dates say, so that case comes first.
 */
function statusBadge({ status, next_due_date: due }: PaymentPlan) {
  if (status === 'completed') return html`<span class="status status-paid">Paid</span>`;
  // Both dates are text as YYYY-MM-DD, so comparing them as text puts them in order of time. With
  // today at 2024-05-10, a plan due 2024-05-09 is overdue and one due 2024-05-10 still active.
  // Days of grace do not count here.
  const isLate = due !== null && due < todayLocal();
  return html`<span class="status status-${isLate ? 'overdue' : 'pending'}">${isLate ? 'Overdue' : 'Active'}</span>`;
}

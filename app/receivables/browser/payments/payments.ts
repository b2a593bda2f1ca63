// All money that customers have paid, newest first, and how much of it pays no invoice yet.

import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { html } from '../../../frame/browser/draw.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { CustomerPayment, PaymentSummary } from '../../common/payments.ts';
import { deletePayment } from './payment-actions.ts';

const paymentForm = () => import('./payment-form.ts');
const statuses = { applied: 'Applied', partial: 'Partly applied', unapplied: 'Unapplied' };

mountRecordList<CustomerPayment, PaymentSummary>('payments', {
  records: 'payments',
  follows: [onJournalChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (payment) => payment.payment_number },
    { title: 'Customer', show: (payment) => payment.customer_name ?? '' },
    { title: 'Date', className: 'col-date roomy', show: (payment) => payment.payment_date },
    { title: 'Method', className: 'col-type roomy', show: (payment) => payment.payment_method ?? '' },
    { title: 'Reference', className: 'col-number spare', show: (payment) => payment.reference_number ?? '' },
    { title: 'Put into', className: 'spare', show: (payment) => payment.deposit_account_name ?? '' },
    { title: 'Unused', className: 'col-amount roomy', show: (payment) => payment.unapplied_amount },
    {
      title: 'Amount',
      className: 'col-amount',
      leads: true,
      show: (payment) => listedAmount(payment.payment_amount, payment.currency),
    },
    { title: 'Status', className: 'col-status', show: statusBadge },
  ],
  nameOf: (payment) => payment.payment_number,
  figures: [
    { title: 'Payments', count: (summary) => summary.count },
    { title: 'Received', amount: (summary) => summary.received },
    { title: 'Not applied yet', amount: (summary) => summary.unapplied },
  ],
  search: {},
  filters: html`<span><select id="paymentFilterCustomer" name="customer_id" aria-label="Customer"></select></span>
    <select class="form-select" name="status" aria-label="Status"><option value="">All statuses</option>
      ${Object.entries(statuses).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
    <span class="date-range"><input class="form-input" type="date" name="from_date" aria-label="From">
      to <input class="form-input" type="date" name="to_date" aria-label="To"></span>`,
  async read(query) {
    type Answer = { payments: CustomerPayment[]; pagination: Pagination; summary: PaymentSummary };
    const { payments, ...answer } = await request<Answer>('GET', `/api/payments?${query}`);
    return { rows: payments, ...answer };
  },
  open: async ({ id }) => (await paymentForm()).openCustomerPaymentModal(id),
  rowActions: [
    {
      text: 'Delete',
      icon: 'delete',
      isOffered: (payment) => !payment.gateway_provider && !payment.bank_deposit_id,
      run: async (payment) => void (await deletePayment(payment)),
    },
  ],
  create: { text: 'Receive payment', icon: 'add', run: async () => (await paymentForm()).openCustomerPaymentModal() },
  buttons: [
    { text: 'Charge a card', icon: 'card', run: () => showContent('virtual-terminal') },
    { text: 'Payment plans', icon: 'split', reads: true, run: () => showContent('payment-plans') },
    {
      text: 'Deposit at the bank',
      icon: 'bank',
      run: async () => (await import('../deposits/deposit-form.ts')).openBankDepositModal(),
    },
  ],
  empty: {
    icon: 'deposit',
    title: 'No payments yet',
    text: 'Record what customers pay, by check, cash or card, and say which invoices it is for.',
  },
});
customerPicker(document.getElementById('paymentFilterCustomer') as HTMLSelectElement, {
  placeholder: 'All Customers',
  waits: true,
});

function statusBadge({ status, gateway_status: refunded }: CustomerPayment) {
  if (refunded)
    return html`<span class="status status-void">${refunded === 'refunded' ? 'Refunded' : 'Partly refunded'}</span>`;
  const look = { applied: 'paid', partial: 'partial', unapplied: 'pending' }[status];
  return html`<span class="status status-${look}">${statuses[status]}</span>`;
}

// What getting paid offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

const paymentForm = () => import('./payments/payment-form.ts');
const depositForm = () => import('./deposits/deposit-form.ts');
const credits = () => import('./credits/customer-credits.ts');
const invoicePayments = () => import('./invoices/invoice-payments.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'payments',
      contentId: 'paymentsContent',
      title: 'Payments',
      icon: 'deposit',
      group: 'Sales',
      load: () => import('./payments/payments.ts'),
    },
    {
      view: 'bank-deposits',
      contentId: 'bankDepositsContent',
      title: 'Deposits',
      icon: 'bank',
      group: 'Banking',
      load: () => import('./deposits/deposits.ts'),
    },
  ],
  modals: [
    { id: 'customerPaymentModal', load: paymentForm },
    { id: 'bankDepositModal', load: depositForm },
    { id: 'refundModal', load: () => import('./refunds/gateway-refund.ts') },
    { id: 'issueRefundModal', load: () => import('./refunds/issue-refund.ts') },
    { id: 'customerCreditsModal', load: credits },
    { id: 'creditMemoModal', load: () => import('./credits/credit-memo.ts') },
  ],
  published: [
    {
      names: [
        'closeCustomerPaymentModal',
        'loadCustomerUnpaidInvoices',
        'openCustomerPaymentModal',
        'openRecordPaymentModal',
        'submitCustomerPayment',
        'updatePaymentSummary',
      ],
      load: paymentForm,
    },
    { names: ['openEditPaymentModal'], load: () => import('./payments/older-payment.ts') },
    {
      names: ['closeBankDepositModal', 'openBankDepositModal', 'submitBankDeposit'],
      load: depositForm,
    },
    { names: ['loadInvoicePayments', 'loadRefundHistory'], load: invoicePayments },
    { names: ['loadCustomerFunds'], load: () => import('./customers/customer-funds.ts') },
    { names: ['openRefundModal'], load: () => import('./refunds/gateway-refund.ts') },
    { names: ['openIssueRefundModal'], load: () => import('./refunds/issue-refund.ts') },
    { names: ['downloadReceiptPDF', 'openEmailReceiptModal'], load: () => import('./refunds/receipt-mail.ts') },
    { names: ['closeCustomerCreditsModal', 'loadCustomerCredits', 'openCustomerCreditsModal'], load: credits },
    { names: ['openCreditMemoModal'], load: () => import('./credits/credit-memo.ts') },
  ],
  quickActions: [
    { label: 'Payment', run: async () => (await paymentForm()).openCustomerPaymentModal() },
    { label: 'Credit memo', run: async () => (await import('./credits/credit-memo.ts')).openCreditMemoModal() },
    { label: 'Bank deposit', run: async () => (await depositForm()).openBankDepositModal() },
  ],
  owners: {
    payment: async (id) => (await paymentForm()).openCustomerPaymentModal(id),
    credit: async (id) => (await import('./credits/credit-view.ts')).viewCustomerCredit(id),
    refund: async (id) => (await import('./refunds/refund-view.ts')).openCustomerRefund(id),
    'gateway refund': async (id) => (await import('./refunds/refund-view.ts')).openGatewayRefund(id),
    'bank deposit': async (id) => (await depositForm()).openBankDepositModal(id),
  },
};

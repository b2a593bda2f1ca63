// What getting paid offers to the page.

import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill } from '../../frame/browser/places.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';
import { showContent } from '../../frame/browser/view.ts';
import { openOlderPayment } from '../../ledger/browser/places.ts';
import { receiveInvoicePayment, showInvoicePayments } from '../../sales/browser/places.ts';

/**
 * Loaders that are used in more than one place below have a name; those inside the lists are
 * written where they are needed. Calling one starts the import, and since the browser evaluates a
 * module once, every later call resolves to the same module with the same state.
 */
const customers = () => import('./customers/customers.ts');
const customer = () => import('./customers/customer.ts');
/**
 * Serves the modal, the published names, a quick action, an invoice's fill and the owner of a
 * payment. All of them therefore work on one instance of the form.
 */
const paymentForm = () => import('./payments/payment-form.ts');
const depositForm = () => import('./deposits/deposit-form.ts');
const credits = () => import('./credits/customer-credits.ts');
/**
 * Used by the published names and by the fill for `showInvoicePayments`, which both reach the same
 * two functions.
 */
const invoicePayments = () => import('./invoices/invoice-payments.ts');

/**
 * The function itself exists as soon as this entry is read, which `publishedAtOnce` needs, while
 * the module with the view is fetched on the first call. Callers get a promise even after that.
 * The owner of a 'sales receipt' is the same function.
 */
const viewSalesReceipt = async (id: number) => (await import('./receipts/receipt-view.ts')).viewSalesReceipt(id);

/**
 * Building this object loads none of the area's own modules: each reference to them sits inside a
 * function that runs later. A direct import of one of them at the top would pull it in together
 * with the entry. The names given to `offer` are plain strings, so renaming an export such as
 * `loadInvoicePayments` means changing its string here as well.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'customers',
      contentId: 'customersContent',
      title: 'Customers',
      icon: 'customer',
      group: 'Sales',
      leads: true,
      load: customers,
    },
    { view: 'customer', contentId: 'customerDetailView', title: 'Customer', icon: 'customer', load: customer },
    {
      view: 'payments',
      contentId: 'paymentsContent',
      title: 'Payments',
      icon: 'deposit',
      group: 'Sales',
      // The list of payments is a module apart from `paymentForm`, so opening the list does not by
      // itself ask for the form through this entry.
      load: () => import('./payments/payments.ts'),
    },
    {
      view: 'sales-receipts',
      contentId: 'salesReceiptsContent',
      title: 'Sales Receipts',
      icon: 'cash',
      group: 'Sales',
      load: () => import('./receipts/sales-receipts.ts'),
    },
    {
      view: 'customer-statements',
      contentId: 'customerStatementsContent',
      title: 'Statements',
      icon: 'report',
      group: 'Sales',
      // This is the view over statements; a single customer's statement is published from
      // `statement-view.ts`.
      load: () => import('./statements/customer-statements.ts'),
    },
    {
      view: 'retainers',
      contentId: 'retainersContent',
      title: 'Retainers',
      icon: 'clock',
      group: 'Sales',
      load: () => import('./retainers/retainers.ts'),
    },
    {
      view: 'subscription-plans',
      contentId: 'subscriptionPlansContent',
      title: 'Subscriptions',
      icon: 'repeat',
      group: 'Sales',
      // Plans for subscriptions, not the payment plans of invoices, which come from `./plans/`.
      // Both folders have a `plan-form.ts`, so check the path when changing either.
      load: () => import('./subscriptions/plans.ts'),
    },
    {
      view: 'checkout-links',
      contentId: 'checkoutLinksContent',
      title: 'Checkout Links',
      icon: 'link',
      // This view names no `group`, and neither do the customer's detail, the card terminal and
      // the payment plans.
      load: () => import('./terminal/checkout-links.ts'),
    },
    {
      view: 'virtual-terminal',
      contentId: 'virtualTerminalContent',
      title: 'Card Terminal',
      icon: 'card',
      // The quick action 'Card payment' opens this view by the string 'virtual-terminal', so the
      // two have to change together.
      load: () => import('./terminal/virtual-terminal.ts'),
    },
    {
      view: 'payment-plans',
      contentId: 'paymentPlansContent',
      title: 'Payment Plans',
      icon: 'split',
      load: () => import('./plans/payment-plans.ts'),
    },
    {
      view: 'bank-deposits',
      contentId: 'bankDepositsContent',
      title: 'Deposits',
      icon: 'bank',
      group: 'Banking',
      // The one view here in the group 'Banking'; the quick action 'Deposit payments' stands in
      // the same group.
      load: () => import('./deposits/deposits.ts'),
    },
  ],
  modals: [
    { id: 'customerPaymentModal', load: paymentForm },
    { id: 'bankDepositModal', load: depositForm },
    { id: 'refundModal', load: () => import('./refunds/gateway-refund.ts') },
    { id: 'issueRefundModal', load: () => import('./refunds/issue-refund.ts') },
    { id: 'customerCreditsModal', load: credits },
    { id: 'salesReceiptModal', load: () => import('./receipts/receipt-form.ts') },
    { id: 'createPaymentPlanModal', load: () => import('./plans/plan-form.ts') },
    { id: 'paymentPlanDetailModal', load: () => import('./plans/plan-detail.ts') },
    { id: 'paymentTermsModal', load: () => import('./plans/payment-terms.ts') },
    { id: 'creditMemoModal', load: () => import('./credits/credit-memo.ts') },
  ],
  published: [
    offer(
      customers,
      'clearCustomerListSearch',
      'displayCustomers',
      'ensureCustomerListLoaded',
      'filterCustomers',
      'loadCustomers',
      'toggleInactiveCustomers',
    ),
    offer(
      customer,
      'clearCustomerFilters',
      'closeCustomerDetail',
      'editCurrentCustomer',
      'loadCustomerHistory',
      'loadCustomerSummary',
      'switchCustomerTab',
      'viewCustomerDetail',
    ),
    offer(
      paymentForm,
      'closeCustomerPaymentModal',
      'loadCustomerUnpaidInvoices',
      'openBankPaymentModal',
      'openCustomerPaymentModal',
      'openRecordPaymentModal',
      'submitCustomerPayment',
      'updatePaymentSummary',
    ),
    offer(() => import('./payments/older-payment.ts'), 'openEditPaymentModal'),
    offer(depositForm, 'closeBankDepositModal', 'openBankDepositModal', 'submitBankDeposit'),
    offer(invoicePayments, 'loadInvoicePayments', 'loadRefundHistory'),
    offer(() => import('./customers/customer-funds.ts'), 'loadCustomerFunds'),
    offer(() => import('./refunds/gateway-refund.ts'), 'openRefundModal'),
    offer(() => import('./refunds/issue-refund.ts'), 'openIssueRefundModal'),
    offer(() => import('./refunds/receipt-mail.ts'), 'downloadReceiptPDF', 'openEmailReceiptModal'),
    offer(credits, 'closeCustomerCreditsModal', 'loadCustomerCredits', 'openCustomerCreditsModal'),
    offer(() => import('./statements/statement-view.ts'), 'viewCustomerStatement'),
    offer(() => import('./retainers/retainer-form.ts'), 'openRetainerModal'),
    offer(() => import('./receipts/receipt-form.ts'), 'openSalesReceiptModal'),
    offer(() => import('./plans/plan-form.ts'), 'openCreatePaymentPlanModal'),
    offer(() => import('./plans/plan-detail.ts'), 'openPaymentPlanDetailModal'),
    offer(() => import('./plans/payment-terms.ts'), 'openPaymentTermsModal'),
    offer(() => import('./subscriptions/customer-subscriptions.ts'), 'loadCustomerSubscriptions'),
    offer(() => import('./subscriptions/subscription-form.ts'), 'openNewSubscriptionModal'),
    offer(() => import('./subscriptions/plan-form.ts'), 'openSubscriptionPlanModal'),
    offer(() => import('./terminal/checkout-link-form.ts'), 'openCreateCheckoutLinkModal'),
    offer(() => import('./credits/credit-memo.ts'), 'openCreditMemoModal'),
  ],
  // Repairs open receipts by this name.
  publishedAtOnce: { SalesReceipts: { view: viewSalesReceipt } },
  quickActions: [
    { label: 'Payment', group: 'Sales', run: async () => (await paymentForm()).openCustomerPaymentModal() },
    {
      label: 'Sales receipt',
      group: 'Sales',
      // The path of this form occurs three times: for its modal, for its published name and here.
      // All three resolve to one module, so a moved file needs all three changed.
      run: async () => (await import('./receipts/receipt-form.ts')).openSalesReceiptModal(),
    },
    { label: 'Card payment', group: 'Sales', run: () => showContent('virtual-terminal') },
    {
      label: 'Credit memo',
      group: 'Sales',
      // As with the sales receipt, the import has to finish before the modal can be opened, so the
      // first click waits for the module and later ones find it loaded.
      run: async () => (await import('./credits/credit-memo.ts')).openCreditMemoModal(),
    },
    { label: 'Deposit payments', group: 'Banking', run: async () => (await depositForm()).openBankDepositModal() },
  ],
  fills: [
    fill(receiveInvoicePayment, async (customerId, invoiceId) =>
      (await paymentForm()).openRecordPaymentModal(customerId, invoiceId),
    ),
    fill(showInvoicePayments, async (invoice) => {
      // One import brings both functions, so it is awaited once before either of them runs.
      const { loadInvoicePayments, loadRefundHistory } = await invoicePayments();
      // The two readings run side by side, because each draws into a place of its own. The first
      // needs the whole invoice for its status, currency and balance, the second only the id. If
      // one fails, the fill fails too, but the other still finishes its drawing.
      await Promise.all([loadInvoicePayments(invoice), loadRefundHistory(invoice.id)]);
    }),
    fill(openOlderPayment, async (entry) => (await import('./payments/older-payment.ts')).openPaymentOfEntry(entry)),
  ],
  settings: [
    {
      section: 'payment-gateway',
      title: 'Payment gateways',
      isOffered: isAtHome,
      // The block draws itself into the container it is handed. `isAtHome` above is passed without
      // being called, so whether the section is offered is decided when somebody asks and not when
      // this entry is read.
      show: async (container) => (await import('./gateways/gateway-settings.ts')).showGatewaySettings(container),
    },
  ],
  owners: {
    'sales receipt': viewSalesReceipt,
    // With an id the form opens for that payment; the quick action calls the same function without
    // one. An invoice's list of payments passes its `payment_id` in the same way.
    payment: async (id) => (await paymentForm()).openCustomerPaymentModal(id),
    // A credit opens through a view of its own and not through the customer's credits modal.
    credit: async (id) => (await import('./credits/credit-view.ts')).viewCustomerCredit(id),
    // Both kinds of refund come from one module but have separate functions. The key under which
    // an owner is found decides how its id is read, so an id must not be passed to the other one.
    refund: async (id) => (await import('./refunds/refund-view.ts')).openCustomerRefund(id),
    'gateway refund': async (id) => (await import('./refunds/refund-view.ts')).openGatewayRefund(id),
    'bank deposit': async (id) => (await depositForm()).openBankDepositModal(id),
  },
};

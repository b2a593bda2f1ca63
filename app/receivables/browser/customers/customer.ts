// One customer: what they owe and why, what is sent to them by itself, and the business travel that they pay for.
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { PartyView } from '../../../parties/browser/party-view.ts';
import type { CustomerBalance } from '../../../parties/common/party-account.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { onEstimatesChanged } from '../../../sales/browser/changes.ts';
import { onSubscriptionsChanged } from '../changes.ts';
import { loadCustomerFunds } from './customer-funds.ts';
import { loadCustomerReminderSettings, reminderFields } from './customer-reminders.ts';
import { loadCustomerTravelSummary } from './customer-travel.ts';

/**
 * Sets up the view of a customer by handing a shared PartyView what is particular to customers:
 * figures, tabs, panels, actions and extra sections. PartyView calls back into these functions,
 * while the exports at the end pass calls from outside on to the one view that this module keeps.
 * Funds, reminders and travel are drawn as sections here and filled by their own modules, which
 * find them by id, so those ids must stay the same on both sides.
 */
const view = new PartyView<CustomerBalance>(customerKind, {
  figures: [
    { title: 'Outstanding', id: 'customerOutstanding', amount: (balance) => balance.outstanding },
    { title: 'Overdue', id: 'customerOverdue', amount: (balance) => balance.overdue, isBad: true },
    { title: 'Paid', id: 'customerPaid', amount: (balance) => balance.paid },
    { title: 'Open Invoices', id: 'customerOpenInvoices', count: (balance) => balance.open_invoices },
  ],
  tabs: { all: 'All activity', invoices: 'Invoices', payments: 'Payments', transactions: 'Transactions' },
  panels: [
    {
      id: 'subscriptions',
      title: 'Subscriptions',
      // Imported when the panel is filled, so the code for subscriptions isn't loaded with this
      // view.
      fill: async (_, id) => (await import('../subscriptions/customer-subscriptions.ts')).loadCustomerSubscriptions(id),
      follows: [onSubscriptionsChanged],
    },
    {
      id: 'estimates',
      title: 'Estimates',
      // Estimates follow the journal as well as their own changes, so an entry in the books also
      // refreshes this panel.
      fill: async (_, id) =>
        (await import('../../../sales/browser/estimates/customer-estimates.ts')).loadCustomerEstimates(id),
      follows: [onEstimatesChanged, onJournalChanged],
    },
  ],
  owedOnly: { id: 'customerHistoryArOnly', name: 'receivables_only', text: 'Receivables only' },
  emptyText: 'What you bill this customer and what they pay will stand here, with the balance after each entry.',
  due: {
    type: 'invoice',
    title: 'Open invoices',
    // Renames invoice_number to number and keeps the other fields as they are, which gives the
    // entries the name used for this list.
    of: ({ due }) => due.map(({ invoice_number: number, ...invoice }) => ({ ...invoice, number })),
  },
  actions: html`<button type="button" class="btn writes" @click=${receivePayment}>${icon('deposit')}Receive payment</button>
    <button type="button" class="btn btn-primary writes" @click=${writeInvoice}>${icon('add')}New invoice</button>`,
  funds: html`<section id="customerFunds"></section>`,
  aside: html`<section class="hidden" id="customerTravelActivity"></section>${reminderFields()}`,
  // The form is loaded only when somebody edits.
  edit: async ({ id }) => (await import('../../../parties/browser/customer-form.ts')).editCustomer(id),
  onSummary: loadCustomerFunds,
  // Neither load is awaited, so the two run side by side and don't hold up the view. Each catches
  // the failure of its own request and logs it.
  onShown(customer) {
    void loadCustomerReminderSettings(customer.id);
    void loadCustomerTravelSummary(customer);
  },
});

/**
 * Opens the one shared view for another customer; no second view is created.
 */
export const viewCustomerDetail = (id: number | string) => view.open(id);
/**
 * Closing means showing the customers' page again; nothing is called on the view itself.
 */
export const closeCustomerDetail = () => showContent('customers');
export const editCurrentCustomer = () => view.edit();
/**
 * The id is optional and is passed on as it is, even when undefined.
 */
export const loadCustomerSummary = (id?: number) => view.loadSummary(id);
export const loadCustomerHistory = () => view.loadHistory();
export const switchCustomerTab = (tab: string) => view.showTab(tab);
export const clearCustomerFilters = () => view.clearFilters();

function receivePayment(): Promise<void> {
  // The button was drawn without an id, so withParty supplies the customer at the time of the
  // click.
  return view.withParty(async ({ id }) => (await import('../payments/payment-form.ts')).openRecordPaymentModal(id));
}

function writeInvoice(): Promise<void> {
  // Takes the customer from the view in the same way, so the new invoice starts with the one on
  // screen.
  return view.withParty(async ({ id }) =>
    (await import('../../../sales/browser/invoices/invoice-form.ts')).openNewInvoiceModal(id),
  );
}

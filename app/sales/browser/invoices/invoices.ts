// All invoices of the open company, newest first, and how much of them is still owed.

import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { html } from '../../../frame/browser/draw.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { InvoiceSummary, ListedInvoice } from '../../common/invoices.ts';
import { deleteInvoice, finalizeInvoice, offerToSend } from './invoice-actions.ts';
import { getInvoiceStatusBadge } from './invoice-status.ts';

/**
 * The keys are the values that the status filter sends to the server, in the order in which the
 * choices are listed. The badge in the table has its texts from describeStatus instead.
 */
const statuses = {
  draft: 'Draft',
  sent: 'Sent',
  partial: 'Partly paid',
  paid: 'Paid',
  void: 'Void',
  cancelled: 'Cancelled',
};
const isDraft = ({ status }: ListedInvoice) => status === 'draft';
/**
 * Takes in both spellings of void as well as cancelled. Balance, row class and the offer to edit
 * all depend on it, so a new status of this kind has to be added here.
 */
const isVoid = ({ status }: ListedInvoice) => ['void', 'voided', 'cancelled'].includes(status);

// Whoever presses "New invoice" types the customer's name at once, so the form is here by then. The list itself comes first.
setTimeout(() => import('./invoice-form.ts').catch(() => {}), 1500);

/** It reads itself anew after every change of the journal, so its actions don't ask for that. */
export const invoiceList = mountRecordList<ListedInvoice, InvoiceSummary>('invoices', {
  records: 'invoices',
  follows: [onJournalChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (invoice) => invoice.invoice_number },
    { title: 'Customer', show: (invoice) => invoice.customer_name ?? '' },
    { title: 'Date', className: 'col-date roomy', show: (invoice) => invoice.invoice_date },
    { title: 'Due', className: 'col-date spare', show: (invoice) => invoice.due_date ?? '' },
    {
      title: 'Total',
      className: 'col-amount roomy',
      // An invoice keeps its own currency, so the amounts in a column may differ in currency from
      // row to row and each is shown with its own.
      show: (invoice) => listedAmount(invoice.total_amount, invoice.currency),
    },
    {
      title: 'Paid',
      className: 'col-amount spare',
      show: (invoice) => listedAmount(invoice.amount_paid, invoice.currency),
    },
    {
      title: 'Balance',
      className: 'col-amount',
      leads: true,
      // Nobody owes anything on a void or cancelled invoice, whatever balance the server still
      // reports for it.
      show: (invoice) => (isVoid(invoice) ? '0' : listedAmount(invoice.balance_due, invoice.currency)),
    },
    { title: 'Status', className: 'col-status', show: getInvoiceStatusBadge },
  ],
  nameOf: (invoice) => invoice.invoice_number,
  rowClass: (invoice) => (isVoid(invoice) ? 'voided' : ''),
  figures: [
    { title: 'Invoices', id: 'invoiceTotalCount', count: (summary) => summary.count },
    { title: 'Billed', id: 'invoiceTotalBilled', amount: (summary) => summary.billed },
    { title: 'Outstanding', id: 'invoiceTotalOutstanding', amount: (summary) => summary.outstanding },
    { title: 'Overdue', id: 'invoiceTotalOverdue', amount: (summary) => summary.overdue, isBad: true },
  ],
  search: {},
  filters: html`<span class="invoice-customer-filter"><select id="invoiceFilterCustomer" name="customer_id" aria-label="Customer"></select></span>
    <select class="form-select" id="invoiceFilterStatus" name="status" aria-label="Status"><option value="">All statuses</option>
      ${Object.entries(statuses).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
    <span class="date-range"><input class="form-input" type="date" id="invoiceFilterFromDate" name="from_date" aria-label="From">
      to <input class="form-input" type="date" id="invoiceFilterToDate" name="to_date" aria-label="To"></span>`,
  // Turns the answer of the server into the shape that the list expects. The summary comes with
  // the same answer as the rows and supplies the four figures, so they aren't added up from the
  // rows shown here.
  async read(query) {
    const answer = await request<{ invoices: ListedInvoice[]; pagination: Pagination; summary: InvoiceSummary }>(
      'GET',
      `/api/invoices?${query}`,
    );
    return { rows: answer.invoices, pagination: answer.pagination, summary: answer.summary };
  },
  // The view is loaded when an invoice is first opened, which keeps its code out of the start of
  // the page. The forms below are loaded in the same way.
  open: async ({ id }) => (await import('./invoice-detail.ts')).openInvoiceDetailModal(id),
  rowActions: [
    {
      text: 'Edit',
      icon: 'edit',
      // Finalized and paid invoices can be edited too; only void and cancelled ones can't.
      isOffered: (invoice) => !isVoid(invoice),
      // The void operator drops what editInvoice returns, so the action resolves to nothing.
      run: async ({ id }) => void (await (await import('./invoice-form.ts')).editInvoice(id)),
    },
    {
      text: 'Finalize',
      icon: 'complete',
      isOffered: isDraft,
      // Sending is offered only after finalizing has succeeded. If finalizeInvoice returns
      // something falsy, the action ends there without a further question.
      run: async (invoice) => {
        if (await finalizeInvoice(invoice)) await offerToSend(invoice);
      },
    },
    {
      text: 'Copy',
      icon: 'copy',
      // Has no condition, so even a void invoice can serve as the pattern for a new one.
      run: async ({ id }) => void (await (await import('./invoice-form.ts')).copyInvoice(id)),
    },
    { text: 'Delete', icon: 'delete', run: async ({ id }) => void (await deleteInvoice(id)) },
  ],
  create: {
    text: 'New invoice',
    icon: 'add',
    // Usually the import is answered at once, because the timer above has fetched the form by
    // then. An earlier click just waits for it.
    run: async () => (await import('./invoice-form.ts')).openNewInvoiceModal(),
  },
  buttons: [
    {
      text: 'Bill many customers',
      icon: 'people',
      run: async () => (await import('./batch-invoices.ts')).openBatchInvoiceModal(),
    },
  ],
  empty: {
    icon: 'invoice',
    title: 'No invoices yet',
    text: 'Write the first one: choose a customer, say what you did for them, and send it.',
  },
  ids: { body: 'invoicesTableBody' },
});
// The select is part of the filters given to mountRecordList, so this has to come after that call:
// before it, there is no such element to find.
customerPicker(document.getElementById('invoiceFilterCustomer') as HTMLSelectElement, {
  placeholder: 'All Customers',
  waits: true,
});
// Handed over as a function, so that whoever reads the value gets the rows of that moment and not
// those from the start, when nothing had been read.
publishValue('allInvoices', () => invoiceList.rows);

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadInvoices(): Promise<void> {
  // Without an open company there is nothing to ask the server for, so the list stays as it is.
  if (state.companyId === null) return;
  await invoiceList.load().catch(showFailure);
}

export const clearInvoiceFilters = () => invoiceList.filter();

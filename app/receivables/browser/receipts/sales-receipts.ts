// Sales that were paid at once, newest first, and what they brought.

import { html } from '../../../frame/browser/draw.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedReceipt, ReceiptList } from '../../common/sales-receipts.ts';
import { deleteSalesReceipt } from './receipt-actions.ts';

// Mounts the list of sales receipts with its figures, its search and its range of dates. What is
// searched and filtered goes to the server as a query, and one answer brings both the rows and the
// figures above them. The list follows the journal, so receipts that come or go through it are
// read again without the form or the deletion calling the list.
mountRecordList<ListedReceipt, ReceiptList['summary']>('sales-receipts', {
  records: 'receipts',
  follows: [onJournalChanged],
  columns: [
    { title: 'Receipt', className: 'col-number', show: (receipt) => receipt.receipt_number },
    { title: 'Customer', show: (receipt) => receipt.customer_name || receipt.linked_customer_name || 'Walk-in' },
    { title: 'Date', className: 'col-date', show: (receipt) => receipt.receipt_date },
    { title: 'Paid by', className: 'col-type roomy', show: (receipt) => receipt.payment_method || 'Cash' },
    { title: 'Deposited into', className: 'roomy', show: (receipt) => receipt.deposit_account_name || '—' },
    { title: 'Tax', className: 'col-amount roomy', show: (receipt) => receipt.tax_amount },
    { title: 'Total', className: 'col-amount', leads: true, show: (receipt) => receipt.total_amount },
  ],
  nameOf: (receipt) => receipt.receipt_number,
  figures: [
    { title: 'Receipts', count: (summary) => summary.count },
    { title: 'Collected', amount: (summary) => summary.collected },
    { title: 'Sales tax within that', amount: (summary) => summary.tax },
  ],
  search: {},
  filters: html`<span class="date-range"><input class="form-input" type="date" name="from_date" aria-label="From">
    to <input class="form-input" type="date" name="to_date" aria-label="To"></span>`,
  // The figures are taken as the server sends them and not added up from the rows, so the two
  // belong to the same query.
  async read(query) {
    const { receipts, summary } = await request<ReceiptList>('GET', `/api/sales-receipts?${query}`);
    return { rows: receipts, summary };
  },
  // The module with the view is imported on the first click. Later clicks get the same module
  // back, so its dialog is mounted just once.
  open: async ({ id }) => (await import('./receipt-view.ts')).viewSalesReceipt(id),
  rowActions: [{ text: 'Delete', icon: 'delete', run: async (receipt) => void (await deleteSalesReceipt(receipt)) }],
  create: {
    text: 'New sales receipt',
    icon: 'add',
    // Importing the module builds the whole form as a side effect, which is why it waits until
    // someone wants a new receipt.
    run: async () => (await import('./receipt-form.ts')).openSalesReceiptModal(),
  },
  empty: {
    icon: 'cash',
    title: 'No sales receipts yet',
    text: "Use a sales receipt when the customer pays at the moment of the sale: over the counter, at a market stall, on a card. The money goes straight into your bank and nobody is left owing you anything. Being paid later instead? That's an invoice.",
  },
});

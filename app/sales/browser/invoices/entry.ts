// What the screens of invoices offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { downloadInvoicePDF, printInvoice } from './invoice-print.ts';

const openInvoice = async (id: number) => (await import('./invoice-detail.ts')).openInvoiceDetailModal(id);

export const entry: AreaEntry = {
  views: [
    {
      view: 'invoices',
      contentId: 'invoicesContent',
      title: 'Invoices',
      icon: 'invoice',
      group: 'Sales',
      load: () => import('./invoices.ts'),
    },
  ],
  modals: [
    { id: 'newInvoiceModal', load: () => import('./invoice-form.ts') },
    { id: 'invoiceDetailModal', load: () => import('./invoice-detail.ts') },
    { id: 'batchInvoiceModal', load: () => import('./batch-invoices.ts') },
    { id: 'billingDetailModal', load: () => import('./billing-detail.ts') },
  ],
  published: [
    offer(() => import('./invoices.ts'), 'clearInvoiceFilters', 'loadInvoices'),
    offer(
      () => import('./invoice-form.ts'),
      'copyInvoice',
      'editInvoice',
      'openFinalInvoiceModal',
      'openNewInvoiceModal',
    ),
    offer(() => import('./invoice-detail.ts'), 'openInvoiceDetailModal', 'viewInvoice'),
    offer(() => import('./batch-invoices.ts'), 'openBatchInvoiceModal'),
    offer(() => import('./billing-detail.ts'), 'openBillingDetail'),
    offer(() => import('./invoice-actions.ts'), 'deleteInvoice', 'emailInvoice'),
    offer(() => import('./account-caches.ts'), 'loadIncomeAccountsForInvoice'),
  ],
  // Browsers open a window to print only at once after the click.
  publishedAtOnce: { downloadInvoicePDF, printInvoice },
  quickActions: [
    { label: 'Invoice', group: 'Sales', run: async () => (await import('./invoice-form.ts')).openNewInvoiceModal() },
  ],
  owners: { invoice: openInvoice },
};

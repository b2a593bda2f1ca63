// What the screens of invoices offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';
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
    { names: ['clearInvoiceFilters', 'loadInvoices'], load: () => import('./invoices.ts') },
    { names: ['copyInvoice', 'editInvoice', 'openNewInvoiceModal'], load: () => import('./invoice-form.ts') },
    { names: ['openInvoiceDetailModal', 'viewInvoice'], load: () => import('./invoice-detail.ts') },
    { names: ['openBatchInvoiceModal'], load: () => import('./batch-invoices.ts') },
    { names: ['openBillingDetail'], load: () => import('./billing-detail.ts') },
    { names: ['deleteInvoice', 'emailInvoice'], load: () => import('./invoice-actions.ts') },
    { names: ['loadIncomeAccountsForInvoice'], load: () => import('./account-caches.ts') },
  ],
  // Browsers open a window to print only at once after the click.
  publishedAtOnce: { downloadInvoicePDF, printInvoice },
  quickActions: [
    { label: 'Invoice', group: 'Sales', run: async () => (await import('./invoice-form.ts')).openNewInvoiceModal() },
  ],
  owners: { invoice: openInvoice },
};

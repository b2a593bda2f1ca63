/*
 * Connects the HTTP calls about invoices to the functions that carry them out. What invoices share
 * with other documents comes from `entryRoute` and `kindRoutes`, given the invoice's own list,
 * change and removal. The handlers written out here cover printing, batches, sending and the
 * account of a single line, and leave the work to the functions they call.
 */
import { generatePrintableInvoice } from '../../../documents/common/paper/paper-page.ts';
import { entryRoute, kindRoutes } from '../../../documents/server/kind-routes.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPaper } from '../../../frame/server/downloads.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { loadInvoiceForPdf } from '../papers.ts';
import { invoiceKind } from './invoice-kind.ts';
import { listInvoices } from './invoice-reads.ts';
import { changeInvoice, changeItemAccount, createInvoices, finalizeInvoice, removeInvoice } from './invoices.ts';

const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');

export const invoiceRoutes: Route[] = [
  entryRoute(invoiceKind, '/api/invoices'),
  ...kindRoutes(invoiceKind, '/api/invoices', { list: listInvoices, change: changeInvoice, remove: removeInvoice }),
  {
    method: 'GET',
    path: '/api/invoices/:id/print',
    failure: 'Failed to generate print view',
    handle: async (call) => {
      const invoice = await loadInvoiceForPdf(call.companyId, invoiceId(call));
      if (!invoice) throw notFound('Invoice not found');
      return answerPaper(call, generatePrintableInvoice(invoice));
    },
  },
  {
    method: 'POST',
    path: '/api/invoices/batch',
    // Customers that could not be billed do not fail the call; the body names them under `failed`.
    handle: async (call) => created(await createInvoices(authorOf(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/send',
    failure: 'Failed to send invoice',
    // Sending a draft puts it in the books; repeating the call is harmless.
    handle: (call) => finalizeInvoice(authorOf(call), invoiceId(call)),
  },
  {
    method: 'PATCH',
    path: '/api/invoice-items/:id/account',
    failure: 'Failed to update account',
    // The id is that of an invoice line, not of an invoice.
    handle: (call) => changeItemAccount(authorOf(call), pathId(call, 'Invoice line not found'), call.body?.account_id),
  },
];

import { generatePrintableInvoice } from '../../../documents/common/paper/paper-page.ts';
import { callerOf } from '../../../documents/server/document-writer.ts';
import { proposeNumber } from '../../../documents/server/numbers.ts';
import { database } from '../../../frame/server/database.ts';
import { answerPaper } from '../../../frame/server/downloads.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { loadInvoiceForPdf } from '../papers.ts';
import { invoiceKind } from './invoice-kind.ts';
import { findInvoiceOfEntry, listInvoices, readInvoice, readInvoicePage } from './invoice-reads.ts';
import {
  changeInvoice,
  changeItemAccount,
  createInvoice,
  createInvoices,
  finalizeInvoice,
  removeInvoice,
} from './invoices.ts';

const invoiceId = (call: CompanyCall) => pathId(call, 'Invoice not found');

export const invoiceRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoices',
    failure: 'Failed to fetch invoices',
    handle: ({ companyId, query }) =>
      query.page || query.limit
        ? readInvoicePage(companyId, query, readPaging(query, 100))
        : listInvoices(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/invoices/next-number',
    handle: async ({ companyId }) => ({ invoice_number: await proposeNumber(database, companyId, invoiceKind) }),
  },
  {
    method: 'GET',
    path: '/api/invoices/by-transaction/:transactionId',
    failure: 'Failed to fetch invoice',
    handle: async (call) => ({
      invoice_id: await findInvoiceOfEntry(call.companyId, readId(call.params.transactionId)),
    }),
  },
  {
    method: 'GET',
    path: '/api/invoices/:id',
    failure: 'Failed to fetch invoice',
    handle: (call) => readInvoice(call.companyId, invoiceId(call)),
  },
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
    path: '/api/invoices',
    handle: async (call) => created(await createInvoice(callerOf(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/invoices/batch',
    handle: async (call) => created(await createInvoices(callerOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/invoices/:id',
    handle: (call) => changeInvoice(callerOf(call), invoiceId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/invoices/:id/send',
    failure: 'Failed to send invoice',
    handle: (call) => finalizeInvoice(callerOf(call), invoiceId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/invoices/:id',
    failure: 'Failed to delete invoice',
    handle: async (call) => ({
      message: 'Invoice deleted successfully',
      reopenedYears: await removeInvoice(callerOf(call), invoiceId(call)),
    }),
  },
  {
    method: 'PATCH',
    path: '/api/invoice-items/:id/account',
    failure: 'Failed to update account',
    handle: (call) => changeItemAccount(callerOf(call), pathId(call, 'Invoice line not found'), call.body?.account_id),
  },
];

/*
 * Connects the HTTP paths for sales receipts to the code behind them. Reading one and deleting one
 * go through the shared document functions, steered by `receiptKind`, while listing and creating
 * have functions of their own. The company or author is taken from the call.
 */
import { readDocument } from '../../../documents/server/document-reads.ts';
import { removeDocument } from '../../../documents/server/document-saves.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { receiptKind } from './receipt-kind.ts';
import { createSalesReceipt, listSalesReceipts } from './sales-receipts.ts';

const receiptId = (call: CompanyCall) => pathId(call, 'Sales receipt not found');

export const receiptRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/sales-receipts',
    handle: ({ companyId, query }) => listSalesReceipts(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/sales-receipts/:id',
    handle: (call) => readDocument(receiptKind, call.companyId, receiptId(call)),
  },
  {
    method: 'POST',
    path: '/api/sales-receipts',
    handle: async (call) => created(await createSalesReceipt(authorOf(call), call.body)),
  },
  {
    method: 'DELETE',
    path: '/api/sales-receipts/:id',
    // The removal is awaited while the answer is built, so a refusal leaves before `success` can
    // be sent.
    handle: async (call) => ({
      success: true,
      reopenedYears: await removeDocument(receiptKind, authorOf(call), receiptId(call)),
    }),
  },
];

// Filing receipts and vendor invoices, reviewing them, and attaching them to bills.
import { actorOf } from '../../../frame/server/audit.ts';
import { answerStoredFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { receiptExtensions } from '../../common/receipts/receipts.ts';
import {
  correctReceipt,
  deleteReceipt,
  fileReceipt,
  linkReceipt,
  listReceipts,
  listUnlinkedReceipts,
  listVendorReceipts,
  readReceipt,
  readReceiptFile,
} from './receipts.ts';

/**
 * The same words as `missing` in receipts.ts, so both kinds of refusal read alike.
 */
const receiptId = (call: CompanyCall) => pathId(call, 'Receipt not found');

export const receiptRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/receipts/upload',
    access: 'upload',
    fileLimit: 20 * 1024 * 1024,
    accepts: {
      field: 'receiptFile',
      most: 1,
      extensions: {
        allowed: receiptExtensions,
        refusal: 'Invalid file type. Supported: JPG, PNG, GIF, WebP, HEIC, PDF',
      },
    },
    // The answer waits for the extraction, since it carries what was read. Without a file
    // `files[0]` is undefined, which `fileReceipt` refuses.
    handle: async (call) => created(await fileReceipt(call.companyId, actorOf(call), call.files[0], call.body)),
  },
  {
    method: 'GET',
    path: '/api/receipts',
    handle: async ({ companyId, query }) => ({ success: true, ...(await listReceipts(companyId, query)) }),
  },
  {
    method: 'GET',
    path: '/api/receipts/unlinked',
    // Answers the bare array, without the `success` wrapper of the list above.
    handle: ({ companyId }) => listUnlinkedReceipts(companyId),
  },
  {
    method: 'GET',
    path: '/api/receipts/:id',
    handle: (call) => readReceipt(call.companyId, receiptId(call)),
  },
  {
    method: 'GET',
    path: '/api/receipts/:id/file',
    // Reading is handed over as a function, so `answerStoredFile` decides when the id is parsed
    // and the bytes are fetched.
    handle: (call) => answerStoredFile(call, () => readReceiptFile(call.companyId, receiptId(call))),
  },
  {
    method: 'PATCH',
    path: '/api/receipts/:id',
    handle: (call) => correctReceipt(call.companyId, actorOf(call), receiptId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/receipts/:id',
    handle: async (call) => {
      // An unknown receipt throws here, so success is reported only after a row was deleted.
      await deleteReceipt(call.companyId, actorOf(call), receiptId(call));
      return { success: true };
    },
  },
  {
    method: 'PATCH',
    path: '/api/receipts/:id/link-bill',
    handle: async (call) => {
      // A missing, null, zero or empty value is a bad request. A value that is there but is no id
      // gets the same words as a bill that doesn't exist.
      if (!call.body?.bill_id) throw badRequest('bill_id is required');
      const billId = readId(call.body.bill_id);
      if (billId === null) throw notFound('Bill not found');
      await linkReceipt(call.companyId, actorOf(call), receiptId(call), billId);
      return { success: true };
    },
  },
  {
    method: 'PATCH',
    path: '/api/receipts/:id/unlink-bill',
    handle: async (call) => {
      // Null detaches the receipt. One that had no bill is updated and audited all the same.
      await linkReceipt(call.companyId, actorOf(call), receiptId(call), null);
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/vendors/:id/receipts',
    failure: 'Failed to load vendor receipts',
    // The id in this path is a vendor's. A vendor without receipts, or one that doesn't exist,
    // gives an empty list.
    handle: async (call) => ({
      success: true,
      receipts: await listVendorReceipts(call.companyId, pathId(call, 'Vendor not found')),
    }),
  },
];

// Paying vendors by transfer from a linked bank account.
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { created, pathId, type Route } from '../../../frame/server/routes.ts';
import { sendTransfer } from './send-transfer.ts';
import { checkTransfer, listTransfers } from './transfer-status.ts';
import { readVendorBankInfo } from './vendor-bank-info.ts';
import { vendorTransfers } from './vendor-transfers.ts';

/**
 * Sending is tied to vendors through vendorTransfers. Listing and checking go by the stored row,
 * whatever its owner.
 */
export const transferRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/vendors/:id/bank-info',
    failure: 'Failed to fetch vendor bank info',
    handle: (call) => readVendorBankInfo(call.companyId, pathId(call, 'Vendor not found')),
  },
  {
    method: 'GET',
    path: '/api/bank-transfers',
    failure: 'Failed to fetch bank transfers',
    // The filters go on as plain text; listTransfers turns them into ids and a limit.
    handle: ({ companyId, query }) => listTransfers(companyId, query),
  },
  {
    method: 'POST',
    path: '/api/bank-transfers',
    roles: ['manager', 'accountant'],
    failure: 'Failed to send the transfer',
    // The guard has to come first, because sendTransfer may already have moved money by the time
    // it returns.
    handle: async (call) => {
      requireLocalPerson(call);
      return created(await sendTransfer(authorOf(call), vendorTransfers, call.body));
    },
  },
  {
    method: 'POST',
    path: '/api/bank-transfers/:id/check-status',
    failure: 'Failed to check transfer status',
    // A POST although it asks for a status: the check may book a transfer, or take its entry back
    // when the money has returned.
    handle: (call) => checkTransfer(authorOf(call), pathId(call, 'Transfer not found')),
  },
];

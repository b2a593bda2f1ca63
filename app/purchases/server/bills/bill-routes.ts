import { callerOf } from '../../../documents/server/document-writer.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { suggestBillNumber } from './bill-numbers.ts';
import { findBillOfEntry, listBills, readBill, readBillPage } from './bill-reads.ts';
import { changeBill, createBill, removeBill } from './bills.ts';

const billId = (call: CompanyCall) => pathId(call, 'Bill not found');

export const billRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/bills',
    failure: 'Failed to fetch bills',
    handle: ({ companyId, query }) =>
      query.page || query.limit ? readBillPage(companyId, query, readPaging(query, 100)) : listBills(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/bills/next-number',
    failure: 'Failed to suggest next bill number',
    handle: ({ companyId }) => suggestBillNumber(companyId),
  },
  {
    method: 'GET',
    path: '/api/bills/by-transaction/:transactionId',
    failure: 'Failed to fetch bill',
    handle: async (call) => ({ bill_id: await findBillOfEntry(call.companyId, readId(call.params.transactionId)) }),
  },
  {
    method: 'GET',
    path: '/api/bills/:id',
    failure: 'Failed to fetch bill',
    handle: (call) => readBill(call.companyId, billId(call)),
  },
  {
    method: 'POST',
    path: '/api/bills',
    failure: 'Failed to save bill',
    handle: async (call) => created(await createBill(callerOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/bills/:id',
    failure: 'Failed to save bill',
    handle: (call) => changeBill(callerOf(call), billId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/bills/:id',
    failure: 'Failed to delete bill',
    handle: async (call) => ({
      message: 'Bill deleted successfully',
      reopenedYears: await removeBill(callerOf(call), billId(call)),
    }),
  },
];

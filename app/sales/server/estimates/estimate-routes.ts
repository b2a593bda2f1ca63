import { callerOf } from '../../../documents/server/document-writer.ts';
import { proposeNumber } from '../../../documents/server/numbers.ts';
import { database } from '../../../frame/server/database.ts';
import { readPaging } from '../../../frame/server/paging.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { billDraws, billPercentage, convertEstimate } from './billing.ts';
import { estimateKind } from './estimate-kind.ts';
import { listEstimates, readEstimate, readEstimatePage, readProgress } from './estimate-reads.ts';
import { changeEstimate, createEstimate, markEstimate, removeEstimate } from './estimates.ts';

const estimateId = (call: CompanyCall) => pathId(call, 'Estimate not found');

export const estimateRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/estimates',
    failure: 'Failed to fetch estimates',
    handle: ({ companyId, query }) =>
      query.page || query.limit
        ? readEstimatePage(companyId, query, readPaging(query, 100))
        : listEstimates(companyId, query),
  },
  {
    method: 'GET',
    path: '/api/estimates/next-number',
    handle: async ({ companyId }) => ({ estimate_number: await proposeNumber(database, companyId, estimateKind) }),
  },
  {
    method: 'GET',
    path: '/api/estimates/:id',
    failure: 'Failed to fetch estimate',
    handle: (call) => readEstimate(call.companyId, estimateId(call)),
  },
  {
    method: 'GET',
    path: '/api/estimates/:id/progress',
    handle: (call) => readProgress(call.companyId, readId(call.params.id)),
  },
  {
    method: 'POST',
    path: '/api/estimates',
    failure: 'Failed to create estimate',
    handle: async (call) => created(await createEstimate(callerOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/estimates/:id',
    failure: 'Failed to update estimate',
    handle: (call) => changeEstimate(callerOf(call), estimateId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/estimates/:id',
    failure: 'Failed to delete estimate',
    handle: async (call) => {
      await removeEstimate(callerOf(call), estimateId(call));
      return { message: 'Estimate deleted successfully' };
    },
  },
  {
    method: 'PUT',
    path: '/api/estimates/:id/status',
    failure: 'Failed to update estimate status',
    handle: async (call) => {
      const estimate = await markEstimate(call.companyId, estimateId(call), call.body?.status);
      return { message: `Estimate status updated to ${estimate.status}`, estimate };
    },
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/convert',
    failure: 'Failed to convert estimate',
    handle: async (call) => created(await convertEstimate(callerOf(call), estimateId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/progress-invoice',
    failure: 'Failed to create progress invoice',
    handle: async (call) => created(await billPercentage(callerOf(call), estimateId(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/estimates/:id/invoice-draws',
    failure: 'Failed to invoice draws',
    handle: async (call) => created(await billDraws(callerOf(call), estimateId(call), call.body)),
  },
];

import { pathId, type Route } from '../../frame/server/routes.ts';
import { readBillingDetail } from './billing-detail.ts';

export const routes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoices/:id/billing-detail',
    failure: 'Failed to fetch billing detail',
    handle: (call) => readBillingDetail(call.companyId, pathId(call, 'Invoice not found')),
  },
];

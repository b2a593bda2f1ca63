import { memberCompanyIds } from '../../../frame/server/access/guards.ts';
import type { Route } from '../../../frame/server/routes.ts';
import {
  getIntegrityCheckHistory,
  repairAccountBalances,
  repairInvoicePayments,
  runIntegrityChecks,
} from './data-integrity.ts';
import { checkFileHealth, readCounts } from './file-health.ts';

export const healthRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/file-health',
    failure: 'Health check failed',
    handle: async (call) => {
      const companyIds = await memberCompanyIds(call);
      return call.query.light === '1'
        ? readCounts(call.companyId, companyIds)
        : checkFileHealth(call.companyId, companyIds);
    },
  },
  {
    method: 'GET',
    path: '/api/data-integrity',
    access: 'installationAdmin',
    handle: () => ({ runs: getIntegrityCheckHistory() }),
  },
  { method: 'POST', path: '/api/data-integrity/run', access: 'installationAdmin', handle: runIntegrityChecks },
  {
    method: 'POST',
    path: '/api/data-integrity/repair-account-balances',
    access: 'installationAdmin',
    handle: repairAccountBalances,
  },
  {
    method: 'POST',
    path: '/api/data-integrity/repair-invoice-payments',
    access: 'installationAdmin',
    handle: repairInvoicePayments,
  },
];

import { actorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type Route, readId } from '../../../frame/server/routes.ts';
import { findTakenNumbers, numberChecks, suggestCheckNumber } from './check-numbers.ts';
import { readOtherPayees } from './other-payees.ts';
import { readPrintQueue } from './print-queue.ts';

export const checkRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/checks/next-number',
    failure: 'Failed to compute next check number',
    handle: ({ companyId, query }) => {
      const bankAccountId = readId(query.bankAccountId);
      if (bankAccountId === null) throw badRequest('bankAccountId is required');
      return suggestCheckNumber(companyId, bankAccountId);
    },
  },
  {
    method: 'GET',
    path: '/api/checks/taken-numbers',
    handle: async ({ companyId, query }) => ({
      taken: await findTakenNumbers(companyId, readId(query.bankAccountId) ?? 0, (query.numbers ?? '').split(',')),
    }),
  },
  {
    method: 'GET',
    path: '/api/checks/print-queue',
    failure: 'Failed to load queue',
    handle: async ({ companyId, userRole, query }) => ({
      checks: await readPrintQueue(companyId, userRole, readId(query.bankAccountId)),
    }),
  },
  {
    method: 'POST',
    path: '/api/checks/mark-printed',
    failure: 'Failed to mark checks printed',
    handle: async (call) => ({ success: true, updated: await numberChecks(call.companyId, actorOf(call), call.body) }),
  },
  {
    method: 'GET',
    path: '/api/other-payees',
    failure: 'Failed to load other payees',
    handle: async ({ companyId }) => ({ payees: await readOtherPayees(companyId) }),
  },
];

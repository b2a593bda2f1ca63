/*
 * Maps the HTTP calls for checks and payees onto functions of the modules beside it. The handlers
 * read ids and numbers out of the query or the body, and what they call does the work in the
 * database. Calls about one checkbook carry a company, a writer and an account id. The writer
 * decides whose claims on numbers count as somebody else's.
 */
import { readText } from '../../../frame/common/body-columns.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, type Route, readId } from '../../../frame/server/routes.ts';
import { type CheckWriter, claimNumbers, numberChecks, suggestCheckNumber } from './check-numbers.ts';
import { readOtherPayees } from './other-payees.ts';
import { readPrintQueue } from './print-queue.ts';

export const checkRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/checks/next-number',
    failure: 'Failed to compute next check number',
    handle: (call) => suggestCheckNumber(writerOf(call), readBankAccount(call.query.bankAccountId)),
  },
  {
    method: 'POST',
    path: '/api/checks/claim-numbers',
    handle: (call) => {
      const { bankAccountId, numbers, checkIds } = call.body;
      const ids = Array.isArray(checkIds) ? checkIds.map(readId) : [];
      // Ids are found by their position in the request, so unusable numbers are dropped only here:
      // if the second of 1001, x, 1003 reads as null and checkIds are 7, 8, 9, number 1003 still
      // goes with check 9.
      const given = (Array.isArray(numbers) ? numbers : []).flatMap((text, index) => {
        const number = readText(text);
        return number === null ? [] : [{ number, checkId: ids[index] ?? null }];
      });
      return claimNumbers(writerOf(call), readBankAccount(bankAccountId), given);
    },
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

function writerOf({ companyId, localUserId, user }: CompanyCall): CheckWriter {
  // User 5 without a local id writes as -5, so their claims can't pass for those of local user 5.
  return { companyId, writerId: localUserId ?? -user.id };
}

function readBankAccount(given: unknown): number {
  const id = readId(given);
  if (id === null) throw badRequest('bankAccountId is required');
  return id;
}

/*
 * Serves bills under /api/bills by plugging their kind, list, reader and number proposal into the
 * routes that documents share.
 */
import { entryRoute, kindRoutes } from '../../../documents/server/kind-routes.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { billKind } from './bill-kind.ts';
import { suggestBillNumber } from './bill-numbers.ts';
import { listBills, readBill } from './bill-reads.ts';

export const billRoutes: Route[] = [
  entryRoute(billKind, '/api/bills'),
  ...kindRoutes(billKind, '/api/bills', { list: listBills, proposeNumber: proposeBillNumber, read: readBill }),
];

/**
 * Nothing is locked or reserved here: a bill saved without a number takes the next one anew, so
 * two open forms may be offered the same.
 */
async function proposeBillNumber(companyId: number) {
  const proposal = await suggestBillNumber(companyId);
  return { ...proposal, bill_number: proposal.nextNumber };
}

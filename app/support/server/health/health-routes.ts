/*
 * Offers the size and speed of a company's books, and the results and repairs of the integrity
 * checks, as routes. The health route first settles which companies the caller may count, then
 * hands their ids to the counting or to the full timing. Integrity runs pass through a filter that
 * empties their record lists before they leave the server.
 */
import { findOpenBooks } from '../../../frame/server/access/guards.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import type { IntegrityRun } from '../../common/health.ts';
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
    // Only the exact value 1 asks for the short form; everything else runs the timed probes too,
    // which read the books.
    handle: async (call) => {
      const companyIds = await openCompanyIds(call);
      return call.query.light === '1'
        ? readCounts(call.companyId, companyIds)
        : checkFileHealth(call.companyId, companyIds);
    },
  },
  {
    method: 'GET',
    path: '/api/data-integrity',
    access: 'installationAdmin',
    handle: () => ({ runs: getIntegrityCheckHistory().map(withoutRecords) }),
  },
  {
    method: 'POST',
    path: '/api/data-integrity/run',
    access: 'installationAdmin',
    handle: async () => withoutRecords(await runIntegrityChecks()),
  },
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

/** Whoever only notes hours for a company doesn't learn how much is booked there. */
async function openCompanyIds(call: CompanyCall): Promise<number[]> {
  // A call bound to one company counts that company alone, without looking up which other books
  // are open.
  if (call.boundCompanyId !== null) return [call.companyId];
  return (await findOpenBooks(call, null, 'read')).map(({ id }) => id);
}

/** The primary administrator looks after the books of all companies without reading them. */
function withoutRecords(run: IntegrityRun): IntegrityRun {
  // The replacer sees every key at every depth, so all record lists become empty while their
  // counts stay. The result is a copy; the run itself keeps its records.
  return JSON.parse(JSON.stringify(run, (key, value) => (key === 'records' ? [] : value)));
}

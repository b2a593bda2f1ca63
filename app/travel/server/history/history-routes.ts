// What an agency makes of its imported history: agents for its entries, bookings, and what the trips cost.
import { authorOf } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { pathId, type Route } from '../../../frame/server/routes.ts';
import { oneFile } from '../../../imports/server/import-routes.ts';
import { fillGross, previewGross } from './gross.ts';
import { previewSynthesis } from './proposals.ts';
import { commitMerge, previewMerge, readCoverage } from './rep-merge.ts';
import { commitSynthesis, listBatches, revertSynthesis } from './synthesis.ts';

/** Years of a busy agency. */
const largeFile = 200 * 1024 * 1024;
/**
 * The commits take back the whole list that a preview has returned, as JSON, so their bodies grow
 * with the history.
 */
const longList = 100 * 1024 * 1024;

/**
 * The previews and lists need only the company, while commits and the revert also pass on the
 * author. Each pair of preview and commit is two separate calls, with the client carrying the list
 * between them.
 */
export const historyRoutes: Route[] = [
  { method: 'GET', path: '/api/qb-import/sales-rep-merge/status', handle: ({ companyId }) => readCoverage(companyId) },
  {
    method: 'POST',
    path: '/api/qb-import/sales-rep-merge/preview',
    access: 'upload',
    accepts: oneFile,
    fileLimit: largeFile,
    handle: previewMerge,
  },
  {
    method: 'POST',
    path: '/api/qb-import/sales-rep-merge/commit',
    bodyLimit: longList,
    handle: (call) => commitMerge(authorOf(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/qb-import/booking-synthesis/preview',
    // The window arrives as raw query text, so previewSynthesis has to parse it and deal with a
    // missing one.
    handle: ({ companyId, query }) => previewSynthesis(companyId, query.window_days),
  },
  {
    method: 'POST',
    path: '/api/qb-import/booking-synthesis/commit',
    bodyLimit: longList,
    handle: (call) => commitSynthesis(authorOf(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/qb-import/booking-synthesis/batches',
    handle: ({ companyId }) => listBatches(companyId),
  },
  {
    method: 'POST',
    path: '/api/qb-import/booking-synthesis/revert/:batchId',
    // The revert runs in one transaction, so a failure halfway leaves the batch as it was.
    handle: async (call) => {
      const batchId = pathId(call, 'This batch is no longer there', 'batchId');
      return { success: true, ...(await transaction((client) => revertSynthesis(client, authorOf(call), batchId))) };
    },
  },
  {
    method: 'POST',
    path: '/api/travel/backfill-gross-from-invoices',
    // Only a literal true previews. A missing body, a missing flag or the text "true" writes the
    // costs.
    handle: async ({ companyId, body }) =>
      body?.preview === true ? previewGross(companyId) : { updated: await fillGross(database, companyId) },
  },
];

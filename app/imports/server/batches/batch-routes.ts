// What was imported, what became of it, and taking it back.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { answering } from './answers.ts';
import { listBatches, listHistory, readOutcome } from './history.ts';
import { migrationDateOf, setMigrationDate } from './migration-date.ts';
import { missingBatch } from './runs.ts';
import { checkFiscalYears, removeBatch } from './undo.ts';

/**
 * Shared by the routes below that name a batch in their path, so that each refuses a bad id in the
 * same words.
 */
const batchId = (call: CompanyCall) => pathId(call, missingBatch, 'batchId');

/**
 * Most handlers are wrapped in `answering`, which gives failures the `success` and `message` that
 * the pages read. A text passed as its second argument is told only when something unexpected
 * fails; deliberate refusals keep their own words.
 */
export const batchRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/qb-import-batches',
    handle: answering(
      async ({ companyId }: CompanyCall) => ({ success: true, batches: await listBatches(companyId) }),
      'Server error fetching QuickBooks import batches',
    ),
  },
  {
    method: 'DELETE',
    path: '/api/qb-import-batches/:batchId',
    handle: answering(async (call: CompanyCall) => {
      // Awaited before success is told, so a refusal or a failure reaches `answering` instead.
      await removeBatch(authorOf(call), batchId(call));
      return { success: true };
    }, 'The import could not be taken back. Nothing was changed.'),
  },
  {
    method: 'GET',
    path: '/api/qb-import/history',
    handle: answering(async ({ companyId }: CompanyCall) => ({ success: true, history: await listHistory(companyId) })),
  },
  {
    method: 'GET',
    path: '/api/qb-import/batches/:batchId/outcome',
    // Not wrapped: a refusal leaves here as readOutcome throws it, and the outcome brings its own
    // `success`.
    handle: (call) => readOutcome(call, batchId(call)),
  },
  {
    method: 'GET',
    path: '/api/qb-import/rollback/:batchId/check-fiscal-years',
    handle: answering((call: CompanyCall) => checkFiscalYears(call.companyId, batchId(call))),
  },
  {
    method: 'GET',
    path: '/api/qb-import/migration-date',
    handle: answering(async ({ companyId }: CompanyCall) => {
      return { success: true, migrationDate: await migrationDateOf(companyId) };
    }),
  },
  {
    method: 'PUT',
    path: '/api/qb-import/migration-date',
    handle: answering(async (call: CompanyCall) => {
      // The answer repeats the date that setMigrationDate gives back, not the text of the request,
      // and `isNew` picks between "set" and "updated".
      const { date, isNew } = await setMigrationDate(authorOf(call), fieldsOf(call.body).migrationDate);
      return { success: true, message: `Migration date ${isNew ? 'set' : 'updated'}`, migrationDate: date };
    }),
  },
];

/*
 * Maps the covenant addresses of the CFO center to the functions that measure, save and test
 * covenants. The handlers hold no rules of their own: they take the company from the call, turn
 * path parts into ids and pass the raw body on, so checking happens in the functions they call.
 * Reads receive the company id, while changes receive the author as well, which the audit entry
 * needs.
 */
import { forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId } from '../../../frame/server/routes.ts';
import { accountOptions, getStatus } from './covenant-status.ts';
import { deleteTest, loadTests, recordTest } from './covenant-tests.ts';
import { createCovenant, deleteCovenant, getCovenant, missingCovenant, updateCovenant } from './covenants.ts';

const covenantId = (call: CompanyCall) => pathId(call, missingCovenant);

export const covenantRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/cfo/covenants/status',
    failure: 'Failed to measure the covenants',
    // Exactly "0" turns the trend off; a missing parameter or any other text leaves it on.
    handle: ({ companyId, query }) => getStatus(companyId, query.asOf, { trend: query.trend !== '0' }),
  },
  {
    method: 'GET',
    path: '/api/cfo/covenants/accounts',
    failure: 'Failed to load the accounts',
    handle: ({ companyId }) => accountOptions(companyId),
  },
  {
    method: 'POST',
    path: '/api/cfo/covenants',
    failure: 'Failed to save the covenant',
    handle: async (call) => created(await createCovenant(authorOf(call), call.body)),
  },
  {
    method: 'PUT',
    path: '/api/cfo/covenants/:id',
    failure: 'Failed to save the covenant',
    handle: (call) => updateCovenant(authorOf(call), covenantId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/cfo/covenants/:id',
    failure: 'Failed to delete the covenant',
    handle: async (call) => {
      await deleteCovenant(authorOf(call), covenantId(call));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/cfo/covenants/:id/tests',
    failure: 'Failed to load the tests',
    handle: async (call) => {
      // Looking the covenant up first answers 404 for one of another company, where the tests
      // alone would give an empty list. A covenant without tests has no entry in the map, hence
      // the fallback.
      const { id } = await getCovenant(database, call.companyId, covenantId(call));
      return { tests: (await loadTests(database, call.companyId, [id])).get(id) ?? [] };
    },
  },
  {
    method: 'POST',
    path: '/api/cfo/covenants/:id/tests',
    failure: 'Failed to record the test',
    handle: async (call) => created(await recordTest(authorOf(call), covenantId(call), call.body)),
  },
  {
    method: 'DELETE',
    path: '/api/cfo/covenants/:id/tests/:testId',
    failure: 'Failed to delete the test',
    handle: async (call) => {
      await deleteTest(authorOf(call), covenantId(call), pathId(call, 'Test not found', 'testId'));
      return { success: true };
    },
  },
]);

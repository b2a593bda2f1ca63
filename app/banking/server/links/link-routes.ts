/*
 * Maps the HTTP paths under /api/bank-sync to the functions that do the work, and shapes a few of
 * their answers. Most handlers pass the company of the call on, so that a lookup stays within that
 * company. Local links and their labels are kept by mappings.ts, the links at the cloud service by
 * remote-links.ts, and the reading of new lines by sync-runs.ts.
 */
import { readText } from '../../../frame/common/body-columns.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  clearLinks,
  createLabel,
  createMapping,
  deleteMapping,
  labelConnection,
  listMappings,
  listUnmappedAccounts,
  resetMapping,
} from './mappings.ts';
import {
  enrollConnection,
  fetchAccounts,
  listAvailableAccounts,
  listConnections,
  purgeConnections,
  readHealth,
  removeConnection,
} from './remote-links.ts';
import { syncAllCompanies, syncMapping, syncRemoteAccount } from './sync-runs.ts';

/**
 * The id of a row in bank_sync_accounts. It goes on together with the company, so the id of
 * another company's mapping ends as not found.
 */
const mappingId = (call: CompanyCall) => pathId(call, 'Mapping not found');
/** The cloud service's own. */
const connectionId = (call: CompanyCall) => pathId(call, 'Connection not found');

export const linkRoutes: Route[] = [
  { method: 'GET', path: '/api/bank-sync/mappings', handle: ({ companyId }) => listMappings(companyId) },
  {
    method: 'GET',
    path: '/api/bank-sync/unmapped-local-accounts',
    handle: ({ companyId }) => listUnmappedAccounts(companyId),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/mappings',
    handle: async ({ companyId, body }) => created(await createMapping(companyId, body)),
  },
  {
    method: 'DELETE',
    path: '/api/bank-sync/mappings/:id',
    handle: (call) => deleteMapping(call.companyId, mappingId(call)),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/mappings/:id/reset',
    handle: (call) => resetMapping(call.companyId, mappingId(call), call.body),
  },
  {
    method: 'PATCH',
    path: '/api/bank-sync/connections/:id/label',
    handle: (call) => labelConnection(call.companyId, connectionId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/connections/create-label',
    handle: ({ companyId, body }) => createLabel(companyId, body),
  },
  {
    method: 'GET',
    path: '/api/bank-sync/available-accounts',
    handle: ({ companyId }) => listAvailableAccounts(companyId),
  },
  { method: 'GET', path: '/api/bank-sync/connections', handle: ({ companyId }) => listConnections(companyId) },
  {
    method: 'GET',
    path: '/api/bank-sync/connections/:id/health',
    handle: (call) => readHealth(call.companyId, connectionId(call)),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/connections/:id/fetch-accounts',
    handle: (call) => fetchAccounts(call.companyId, connectionId(call)),
  },
  {
    method: 'DELETE',
    path: '/api/bank-sync/connections/:id',
    handle: async (call) => {
      await removeConnection(call.companyId, connectionId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-sync/enroll',
    // No company is passed: an enrolled link belongs to the whole installation, and readSight
    // later decides which companies see its accounts.
    handle: async ({ body }) => {
      await enrollConnection(body);
      return { success: true };
    },
  },
  {
    method: 'DELETE',
    path: '/api/bank-sync/reset-all',
    handle: async ({ companyId }) => {
      // The company's own rows go first; if that throws, the links at the cloud service are left
      // alone. purgeConnections may keep those links, for instance while another company uses one,
      // and the answer is a success all the same.
      const deleted = await clearLinks(companyId);
      await purgeConnections(companyId);
      return { success: true, message: 'All bank sync data cleared. You can now connect fresh.', ...deleted };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-sync/sync/:id',
    handle: (call) => syncMapping(call.companyId, mappingId(call)),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/accounts/:accountId/sync',
    handle: (call) => syncRemoteAccount(call.companyId, readText(call.params.accountId) ?? ''),
  },
  {
    method: 'POST',
    path: '/api/bank-sync/sync-all-companies',
    access: 'signedIn',
    // Works across the companies of the user, so it needs a signed-in user instead of one company.
    // Unlike the two syncs above, it also stages what it reads.
    handle: (call) => syncAllCompanies(call),
  },
];

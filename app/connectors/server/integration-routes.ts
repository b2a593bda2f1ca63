// Connections, and what could not be recorded.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { authorOf } from '../../frame/server/audit.ts';
import { database } from '../../frame/server/database.ts';
import { forbidden, notFound } from '../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route } from '../../frame/server/routes.ts';
import type { SyncLogEntry } from '../common/integrations.ts';
import { beginConnection, claimConnection, completePendingConnections } from './connections/connecting.ts';
import { disconnect } from './connections/disconnecting.ts';
import { getCatalogForCompany } from './connections/providers.ts';
import { connectors } from './connectors.ts';
import { addWaitingContact, linkWaitingContact, listWaitingContacts } from './contacts/review.ts';
import { findConflicts } from './dovari-conflicts.ts';
import { listSkippedItems, matchItems, putAwayItem, retryItem } from './records/skipped-items.ts';
import { syncCompany } from './runtime/passes.ts';
import { addSummary, emptySummary, hasAskedForAll } from './runtime/summary.ts';
import { areLinkSalesRecorded } from './shops/link-sales.ts';

/** Who opens the books to an outside account, or ends that. */
const connects = {
  roles: ['manager'],
  roleRefusal: 'Only an administrator or a manager can connect and disconnect integrations.',
};

/** What a person answers for, and no program with a key. */
export const byPeople =
  <Answer>(what: string, handle: (call: CompanyCall) => Answer) =>
  (call: CompanyCall): Answer => {
    // Refused before the handler runs, so nothing has been changed by then. The words given
    // complete the sentence, so they must begin with a verb: 'disconnect an integration' becomes
    // "API keys cannot disconnect an integration."
    if (call.isApiKeyRequest) throw forbidden(`API keys cannot ${what}.`);
    return handle(call);
  };

/**
 * Two separate limits apply. Connecting, claiming and disconnecting need a manager's role and a
 * person; retrying, putting away, matching, linking and creating need a person, but name no role
 * here. The reading routes and the refresh carry neither limit.
 */
export const integrationRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/integrations/catalog',
    handle: async (call) => ({ integrations: await getCatalogForCompany(call.companyId) }),
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/conflicts',
    // A slug without a known conflict, such as clio, gets an empty list without a query. A failed
    // query gives an empty list too, so an empty answer doesn't prove that there is no conflict.
    handle: (call) => findConflicts(call.companyId, call.params.slug!),
  },
  {
    method: 'POST',
    path: '/api/integrations/connect/:slug',
    ...connects,
    failure: 'Could not start the connection. Please try again in a moment.',
    handle: byPeople('start an integration connection', (call) => beginConnection(authorOf(call), call.params.slug!)),
  },
  {
    method: 'POST',
    path: '/api/integrations/claim/:slug',
    ...connects,
    failure: 'Could not complete the connection. Please try again in a moment.',
    handle: byPeople('complete an integration connection', async (call) => {
      const connection = await claimConnection(authorOf(call), call.params.slug!, fieldsOf(call.body).claim_code);
      return { ok: true, connection };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/connections/refresh',
    failure: 'Could not check connections',
    handle: async (call) => {
      // Pending connections are completed first, so that one which has just been approved is
      // already synced by the same call.
      const completed = await completePendingConnections(authorOf(call));
      const sync = emptySummary();
      const unfinished: string[] = [];
      for (const connector of connectors) {
        // Connectors run one after another, and an error thrown by one ends the request before the
        // later ones have had their turn.
        const done = await syncCompany(connector, call.companyId, 'manual');
        addSummary(sync, done);
        // Asked of each connector's own summary, since the running total no longer tells whose
        // work is incomplete. Labels are collected because people read them.
        if (!hasAskedForAll(done)) unfinished.push(connector.label);
      }
      // Just these three counts are answered, summed over the connectors; whatever else the
      // summary holds stays here.
      const { posted, skipped, failed } = sync;
      return { completed, sync: { posted, skipped, failed }, unfinished };
    },
  },
  {
    method: 'DELETE',
    path: '/api/integrations/connections/:id',
    ...connects,
    failure: 'Could not disconnect',
    handle: byPeople('disconnect an integration', async (call) => {
      // The second argument of pathId is the refusal for an id in the path that can't be read.
      return { success: await disconnect(authorOf(call), pathId(call, 'Connection not found')) };
    }),
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/issues',
    failure: 'Failed to load skipped items',
    handle: async (call) => {
      const issues = await listSkippedItems(call.companyId, call.params.slug!);
      // Counts the items in this answer, so it agrees with the list beside it.
      return { issues, count: issues.length };
    },
  },
  {
    method: 'POST',
    path: '/api/integrations/issues/:id/retry',
    failure: 'Failed to retry',
    handle: byPeople('retry integration items', async (call) => {
      await retryItem(database, call.companyId, pathId(call, 'Item not found'));
      return { success: true };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/issues/:id/put-away',
    failure: 'Failed to put this item away',
    handle: byPeople('put integration items away', async (call) => {
      await putAwayItem(authorOf(call), pathId(call, 'Item not found'));
      return { success: true };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/issues/:id/match-items',
    failure: 'Failed to save the matches',
    handle: byPeople('match integration items', async (call) => {
      // The matches are handed on as they came in the body; nothing about their shape is checked
      // in this handler.
      const matched = await matchItems(call.companyId, pathId(call, 'Item not found'), fieldsOf(call.body).matches);
      return { success: true, matched };
    }),
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/client-matches',
    failure: 'Failed to load contacts awaiting review',
    handle: async (call) => {
      const matches = await listWaitingContacts(call.companyId, call.params.slug!);
      // The count is that of the listed contacts, and the list ends at 200: with 250 waiting, this
      // answers 200. It is no total of what is pending.
      return { matches, count: matches.length };
    },
  },
  {
    method: 'POST',
    path: '/api/integrations/client-matches/:id/link',
    failure: 'Failed to link that contact',
    handle: byPeople('resolve contact matches', async (call) => {
      // Not checked here: linkWaitingContact reads the id itself and refuses a missing one with a
      // request to choose a customer.
      const { customer_id } = fieldsOf(call.body);
      // The same words as for a contact that is already settled or belongs to another company, so
      // these cases look alike from outside.
      const id = pathId(call, 'That contact is not awaiting review.');
      return { success: true, customer_id: await linkWaitingContact(authorOf(call), id, customer_id) };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/client-matches/:id/create',
    failure: 'Failed to create that customer',
    handle: byPeople('resolve contact matches', async (call) => {
      // The body is not read. The customer is made from the payload stored with the contact, and
      // the answer carries the id of the new customer.
      const id = pathId(call, 'That contact is not awaiting review.');
      return { success: true, customer_id: await addWaitingContact(authorOf(call), id) };
    }),
  },
  {
    method: 'GET',
    path: '/api/integrations/stripe/link-sales',
    handle: async ({ companyId }) => ({ recorded: await areLinkSalesRecorded(companyId) }),
  },
  {
    method: 'GET',
    path: '/api/integrations/connections/:id/sync-log',
    failure: 'Failed to load sync history',
    // An unreadable id gets the same message as a connection that readSyncLog doesn't find.
    handle: async (call) => ({ entries: await readSyncLog(call.companyId, pathId(call, 'Connection not found')) }),
  },
];

async function readSyncLog(companyId: number, connectionId: number): Promise<SyncLogEntry[]> {
  // The log is queried by connection alone, so this check is what keeps one company from reading
  // another's history. It has to stay ahead of that query.
  const { rowCount } = await database.query('SELECT FROM integration_connections WHERE id = $1 AND company_id = $2', [
    connectionId,
    companyId,
  ]);
  // Tells a connection that isn't the company's from one that has not run yet: the latter passes
  // and answers an empty list.
  if (rowCount === 0) throw notFound('Connection not found');
  // Gives the 50 latest runs. The id decides between runs that started at the same moment, so that
  // their order stays the same from call to call.
  const { rows } = await database.query<SyncLogEntry>(
    `SELECT sync_type, sync_direction, trigger_source, status, records_processed, records_created, records_skipped,
       records_failed, error_message, started_at, completed_at
     FROM integration_sync_log WHERE connection_id = $1 ORDER BY started_at DESC, id DESC LIMIT 50`,
    [connectionId],
  );
  return rows;
}

// Connections, their accounts, and what could not be recorded.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { authorOf } from '../../frame/server/audit.ts';
import { database } from '../../frame/server/database.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route } from '../../frame/server/routes.ts';
import { findOrCreateAccount } from '../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../ledger/server/journal/balances.ts';
import { CLEARING_ACCOUNT_NAMES, type MappingForm, type SyncLogEntry } from '../common/integrations.ts';
import { beginConnection, claimConnection, completePendingConnections } from './connections/connecting.ts';
import { disconnect } from './connections/disconnecting.ts';
import { getCatalogForCompany } from './connections/providers.ts';
import { connectors, mappingModuleFor } from './connectors.ts';
import { addWaitingContact, linkWaitingContact, listWaitingContacts } from './contacts/review.ts';
import { findConflicts } from './dovari-conflicts.ts';
import { loadChart, type MappingField, type MappingModule } from './mapping/mapping-module.ts';
import { listSkippedItems, matchItems, putAwayItem, retryItem } from './records/skipped-items.ts';
import { syncCompany } from './runtime/passes.ts';
import { addSummary, emptySummary, hasAskedForAll } from './runtime/summary.ts';
import { areLinkSalesRecorded } from './shops/link-sales.ts';

/** Who opens the books to an outside account, or ends that. */
const connects = {
  roles: ['manager'],
  roleRefusal: 'Only an administrator or a manager can connect and disconnect integrations.',
};
const maps = {
  roles: ['manager', 'accountant'],
  roleRefusal: 'Only an administrator, a manager or an accountant can change the account mapping.',
};

/** What a person answers for, and no program with a key. */
const byPeople =
  <Answer>(what: string, handle: (call: CompanyCall) => Answer) =>
  (call: CompanyCall): Answer => {
    if (call.isApiKeyRequest) throw forbidden(`API keys cannot ${what}.`);
    return handle(call);
  };

export const integrationRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/integrations/catalog',
    handle: async (call) => ({ integrations: await getCatalogForCompany(call.companyId) }),
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/conflicts',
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
      const completed = await completePendingConnections(authorOf(call));
      const sync = emptySummary();
      const unfinished: string[] = [];
      for (const connector of connectors) {
        const done = await syncCompany(connector, call.companyId, 'manual');
        addSummary(sync, done);
        if (!hasAskedForAll(done)) unfinished.push(connector.label);
      }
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
      return { success: await disconnect(authorOf(call), pathId(call, 'Connection not found')) };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/:slug/clearing-account',
    ...maps,
    failure: 'Could not create the clearing account. Please try again.',
    handle: createClearingAccount,
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/mapping',
    failure: 'Failed to load account mapping',
    handle: readMapping,
  },
  {
    method: 'PUT',
    path: '/api/integrations/:slug/mapping',
    ...maps,
    failure: 'Failed to save account mapping',
    handle: byPeople('change account mapping', saveMapping),
  },
  {
    method: 'GET',
    path: '/api/integrations/:slug/issues',
    failure: 'Failed to load skipped items',
    handle: async (call) => {
      const issues = await listSkippedItems(call.companyId, call.params.slug!);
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
      return { matches, count: matches.length };
    },
  },
  {
    method: 'POST',
    path: '/api/integrations/client-matches/:id/link',
    failure: 'Failed to link that contact',
    handle: byPeople('resolve contact matches', async (call) => {
      const { customer_id } = fieldsOf(call.body);
      const id = pathId(call, 'That contact is not awaiting review.');
      return { success: true, customer_id: await linkWaitingContact(authorOf(call), id, customer_id) };
    }),
  },
  {
    method: 'POST',
    path: '/api/integrations/client-matches/:id/create',
    failure: 'Failed to create that customer',
    handle: byPeople('resolve contact matches', async (call) => {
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
    handle: async (call) => ({ entries: await readSyncLog(call.companyId, pathId(call, 'Connection not found')) }),
  },
];

function requireMapping(slug: string): MappingModule {
  const module = mappingModuleFor(slug);
  if (!module) throw notFound('This integration has no account mapping.');
  return module;
}

async function createClearingAccount({ companyId, params }: CompanyCall) {
  const slug = params.slug!;
  const name = Object.hasOwn(CLEARING_ACCOUNT_NAMES, slug) ? CLEARING_ACCOUNT_NAMES[slug]! : null;
  if (!name) throw badRequest('This integration does not use a clearing account.');
  return journalTransaction(async (client) => {
    const known = await client.query('SELECT FROM accounts WHERE company_id = $1 AND account_name = $2 AND is_active', [
      companyId,
      name,
    ]);
    const id = await findOrCreateAccount(client, companyId, { name, type: 'Other Current Asset', number: 1150 });
    const { rows } = await client.query(
      'SELECT id, account_number, account_name, account_type FROM accounts WHERE id = $1',
      [id],
    );
    return { account: rows[0], created: known.rowCount === 0 };
  });
}

async function readMapping({ companyId, params }: CompanyCall): Promise<MappingForm> {
  const module = requireMapping(params.slug!);
  const saved = await module.getMapping(companyId);
  const options = saved?.options ?? {};
  const more = await module.dynamicFields?.(companyId).catch((error: Error) => {
    console.warn(`Fields of ${module.slug} could not be read: ${error.message}`);
    return [];
  });
  return {
    mapping: saved?.account_mapping ?? null,
    suggested: await module.suggestMapping(companyId, options),
    options,
    questions: module.QUESTIONS,
    updated_at: saved?.updated_at.toISOString() ?? null,
    fields: [...describeMappingFields(module, options), ...(more ?? [])],
    accounts: (await loadChart(companyId)).map(({ id, account_number, account_name, account_type }) => {
      return { id, account_number, account_name, account_type };
    }),
    hint: module.hint ?? null,
  };
}

function describeMappingFields(module: MappingModule, options: Record<string, unknown>): MappingField[] {
  const required = module.requiredFields(options);
  return Object.entries(module.fieldTypes).map(([field, allowed_types]) => {
    return { field, label: module.fieldLabels[field] ?? field, required: required.includes(field), allowed_types };
  });
}

async function saveMapping(call: CompanyCall) {
  const module = requireMapping(call.params.slug!);
  const body = fieldsOf(call.body);
  const [mapping, options] = [nestDottedKeys(fieldsOf(body.mapping)), fieldsOf(body.options)];
  const { valid, errors, warnings } = await module.validateMapping(call.companyId, mapping, options);
  if (!valid) throw new Refusal(400, errors[0]!, { errors, warnings });
  await module.saveMapping(call.companyId, mapping, options, call.localUserId);
  return { success: true, warnings };
}

/** Pages send the entries of a nested field side by side: 'method_accounts.cod'. What follows the first dot is one name. */
export function nestDottedKeys(flat: Record<string, unknown>): Record<string, unknown> {
  const nested: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(flat)) {
    const dot = key.indexOf('.');
    if (dot < 1) {
      nested[key] = value;
      continue;
    }
    const head = key.slice(0, dot);
    nested[head] = { ...fieldsOf(Object.hasOwn(nested, head) ? nested[head] : {}), [key.slice(dot + 1)]: value };
  }
  return nested;
}

async function readSyncLog(companyId: number, connectionId: number): Promise<SyncLogEntry[]> {
  const { rowCount } = await database.query('SELECT FROM integration_connections WHERE id = $1 AND company_id = $2', [
    connectionId,
    companyId,
  ]);
  if (rowCount === 0) throw notFound('Connection not found');
  const { rows } = await database.query<SyncLogEntry>(
    `SELECT sync_type, sync_direction, trigger_source, status, records_processed, records_created, records_skipped,
       records_failed, error_message, started_at, completed_at
     FROM integration_sync_log WHERE connection_id = $1 ORDER BY started_at DESC, id DESC LIMIT 50`,
    [connectionId],
  );
  return rows;
}

// The company's link to the Velmora Platform. Each route works on the company that it names, else on that of the request.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { companyToRead, findOpenBooks } from '../../../frame/server/access/guards.ts';
import { auditChange, authorOf } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { decrypt, encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { type CompanyCall, type Route, readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, requireOwn } from '../../../frame/server/rows.ts';
import type { PlatformStats } from '../../common/platform.ts';
import { accountColumns } from './platform-schema.ts';
import { testConnection } from './platform-service.ts';
import { syncPlatform } from './platform-sync.ts';

const managers = ['admin', 'manager'];

/** The company that a change is for. Whoever only looks at its books changes nothing, and its key is for those who manage it. */
async function companyToChange(call: CompanyCall, isKeyTouched = false): Promise<number> {
  // The company comes from the body here, while companyOf takes it from the query. An empty value
  // means the company of the request.
  const { company_id: named } = fieldsOf(call.body);
  const id = isEmptyField(named) ? call.companyId : readId(named);
  const isHere = id === call.companyId;
  // Only another company needs the lookup, as the role in the request's own is already on the
  // call. If no books are found, `open` is undefined, and so is the role.
  const [open] = isHere || id === null ? [] : await findOpenBooks(call, [id], 'write');
  const role = isHere ? call.userRole : open?.role;
  // An unreadable id, books that aren't open to the caller and a mere viewer get the same refusal,
  // so the answer doesn't tell which it was.
  if (id === null || role === undefined || role === 'viewer') throw forbidden('Access denied to this company');
  if (isKeyTouched && !managers.includes(role))
    throw forbidden('Only an administrator or a manager can connect and disconnect the Velmora Platform.');
  return id;
}

/**
 * For the reading routes. They go through companyToRead and not companyToChange, so the ban on
 * viewers above is not applied here.
 */
const companyOf = (call: CompanyCall) => companyToRead(call, call.query.company_id);

export const platformRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/platform/config',
    failure: 'Failed to get platform configuration',
    handle: async (call) => readConfig(await companyOf(call)),
  },
  {
    method: 'POST',
    path: '/api/platform/config',
    writes: 'ownRule',
    failure: 'Failed to save platform configuration',
    handle: saveConfig,
  },
  {
    method: 'POST',
    path: '/api/platform/test-connection',
    writes: 'ownRule',
    failure: 'Failed to connect to Platform API',
    handle: test,
  },
  {
    method: 'GET',
    path: '/api/platform/sync-status',
    failure: 'Failed to get sync status',
    handle: async (call) => readSyncStatus(await companyOf(call)),
  },
  {
    method: 'GET',
    path: '/api/platform/dashboard',
    failure: 'Failed to get platform dashboard',
    handle: async (call) => readDashboard(await companyOf(call)),
  },
  {
    method: 'POST',
    path: '/api/platform/sync',
    writes: 'ownRule',
    failure: 'Sync failed',
    handle: async (call) => {
      // Anything but the exact word 'full' counts as 'auto', a missing type too.
      const type = fieldsOf(call.body).sync_type === 'full' ? 'full' : 'auto';
      // The arguments are worked out first, so a refused caller starts no sync. The key isn't
      // touched, so the role of a manager isn't asked for.
      return { success: true, records_synced: await syncPlatform(await companyToChange(call), type) };
    },
  },
  {
    method: 'POST',
    path: '/api/platform/disconnect',
    writes: 'ownRule',
    failure: 'Failed to disconnect',
    handle: async (call) => {
      const companyId = await companyToChange(call, true);
      // The row stays, with its accounts and the switch for journal entries, so a later connection
      // finds them as they were. Pending events stay too: deliverPlatformEvents passes over them
      // until there is a key and a connection again.
      await transaction(async (client) => {
        const { rows } = await client.query<{ id: number }>(
          `UPDATE platform_config SET api_key = NULL, platform_org_id = NULL, platform_org_name = NULL, is_connected = FALSE,
             updated_at = now()
           WHERE company_id = $1 RETURNING id`,
          [companyId],
        );
        const { actor } = authorOf(call);
        // A company that has never saved a configuration has no row: nothing is changed or noted,
        // and the answer is still a success.
        if (rows[0])
          auditChange(
            client,
            companyId,
            actor,
            'integration',
            rows[0].id,
            'disconnect',
            'Velmora Platform disconnected',
          );
      });
      return { success: true, message: 'Disconnected from Platform' };
    },
  },
  {
    method: 'GET',
    path: '/api/platform/queue-status',
    failure: 'Failed to get queue status',
    handle: async (call) => {
      const { rows } = await database.query<{ status: string; count: number }>(
        'SELECT status, count(*) FROM platform_sync_queue WHERE company_id = $1 GROUP BY status',
        [await companyOf(call)],
      );
      // count(*) is a bigint and has no cast here, so Number makes it a number in whatever form
      // the driver hands it over.
      const found = Object.fromEntries(rows.map(({ status, count }) => [status, Number(count)]));
      // A status without rows is absent from the result, so the zeros come first and what was
      // found overrides them: two failed events alone give pending 0, completed 0, failed 2.
      return { success: true, counts: { pending: 0, completed: 0, failed: 0, ...found } };
    },
  },
  {
    method: 'POST',
    path: '/api/platform/queue/retry-failed',
    writes: 'ownRule',
    failure: 'Failed to retry failed queue items',
    handle: async (call) => {
      // The count must go back to 0 along with the status. Left at 6 of 6, the next failure would
      // end the event at once; from 0 it has all its attempts and waits again. The event_key
      // stays, so the platform can still recognise an event that it has had.
      const { rowCount } = await database.query(
        `UPDATE platform_sync_queue SET status = 'pending', attempts = 0, next_retry_at = now(), last_error = NULL
         WHERE company_id = $1 AND status = 'failed'`,
        [await companyToChange(call)],
      );
      return { success: true, retried: rowCount };
    },
  },
  {
    method: 'GET',
    path: '/api/platform/queue/recent',
    failure: 'Failed to get recent queue items',
    handle: async (call) => {
      // Columns are named one by one, which keeps the payload out of the answer. The id settles
      // the order of events created at the same moment.
      const { rows } = await database.query(
        `SELECT id, event_type, status, attempts, max_attempts, last_error, created_at, completed_at, next_retry_at
         FROM platform_sync_queue WHERE company_id = $1 ORDER BY created_at DESC, id DESC LIMIT 20`,
        [await companyOf(call)],
      );
      return { success: true, items: rows };
    },
  },
];

const shownLetters = 8;

/**
 * A short key shows fewer letters: one of ten shows its last five, one of forty its last eight.
 * The dots are eight for every key, so they don't give away its length.
 */
function mask(key: string): string {
  return `••••••••${key.slice(-Math.min(shownLetters, Math.floor(key.length / 2)))}`;
}

async function readConfig(companyId: number) {
  // LEFT JOIN keeps the configuration when an account isn't chosen yet; its name is then null.
  const { rows } = await database.query<{ api_key: string | null; is_connected: boolean }>(
    `SELECT config.*, sales.account_name AS sales_account_name, commission.account_name AS commission_account_name,
       payout.account_name AS payout_account_name, fees.account_name AS fees_account_name
     FROM platform_config config
     LEFT JOIN accounts sales ON sales.id = sales_income_account_id
     LEFT JOIN accounts commission ON commission.id = commission_expense_account_id
     LEFT JOIN accounts payout ON payout.id = payout_liability_account_id
     LEFT JOIN accounts fees ON fees.id = stripe_fees_account_id
     WHERE config.company_id = $1`,
    [companyId],
  );
  if (!rows[0]) return { config: null, connected: false };
  const key = decrypt(rows[0].api_key);
  // The order matters: the spread brings in the encrypted key from config.*, and the masked one
  // must come after it to replace it. has_api_key lets the panel tell a stored key from none.
  const config = { ...rows[0], api_key: key && mask(key), has_api_key: key !== null };
  return { config, connected: config.is_connected };
}

/** Each part of the panel saves its own fields, and leaves the others as they are. */
async function saveConfig(call: CompanyCall) {
  const fields = fieldsOf(call.body);
  // The mere presence of api_key counts, even with an empty value, since that changes the stored
  // key too. Saving only accounts needs no manager.
  const companyId = await companyToChange(call, 'api_key' in fields);
  const columns: Columns = {};
  if ('api_key' in fields) columns.api_key = encrypt(readText(fields.api_key));
  // The names end up in the text of the statement below, so they are taken from accountColumns and
  // not from the keys of the body. A field that was not sent gets no column.
  for (const column of accountColumns) if (column in fields) columns[column] = readReference(fields[column]);
  if ('auto_create_journal_entries' in fields) {
    const { auto_create_journal_entries: isOn } = fields;
    // Three states are kept: null stays null, true is on, and anything else, the text 'true'
    // included, is off. When sales are posted, null counts as on.
    columns.auto_create_journal_entries = isOn === null ? null : isOn === true;
  }
  const names = Object.keys(columns);
  await transaction(async (client) => {
    // Checked in the transaction that writes, and before it does: the foreign key alone would
    // accept an account of another company. Accounts that weren't sent are undefined in this list.
    await requireOwn(client, companyId, { accounts: accountColumns.map((column) => columns[column]) });
    // The company is $1, so the name at index 0 gets $2. With api_key and sales_income_account_id
    // sent, the columns are company_id, api_key, sales_income_account_id and the values $1, $2,
    // $3. Names and values come from the same object and so keep the same order. With no fields
    // sent the statement is still valid: it creates a bare row, or renews updated_at.
    await client.query(
      `INSERT INTO platform_config (${['company_id', ...names].join(', ')})
       VALUES ($1${names.map((_, index) => `, $${index + 2}`).join('')})
       ON CONFLICT (company_id) DO UPDATE SET ${['updated_at = now()', ...names.map((name) => `${name} = excluded.${name}`)].join(', ')}`,
      [companyId, ...Object.values(columns)],
    );
  });
  return { success: true, message: 'Platform configuration saved' };
}

async function test(call: CompanyCall) {
  // The key that is tried comes from the body, not from the table, and isn't stored here; that is
  // for saveConfig. Without an org_id the number of the company is sent in its place.
  const { api_key, org_id } = fieldsOf(call.body);
  const key = readText(api_key);
  if (!key) throw badRequest('API key required');
  const companyId = await companyToChange(call, true);
  // This catch is for a call that fails altogether. The connection is marked as lost first, which
  // also stops the delivery of events, and then the caller gets the reason. The update runs
  // outside a transaction, so the refusal thrown after it doesn't undo it.
  const result = await testConnection(key, readText(org_id) ?? String(companyId)).catch(async (error: Error) => {
    await database.query('UPDATE platform_config SET is_connected = FALSE, updated_at = now() WHERE company_id = $1', [
      companyId,
    ]);
    throw badRequest('Failed to connect to Platform API', { details: error.message });
  });
  if (!result.success) throw badRequest(result.error ?? 'Invalid response from Platform API');
  const { organization } = result;
  await transaction(async (client) => {
    // An update and no insert: a company without a saved configuration gets the answer of the
    // platform, but no row and no audit entry.
    const { rows } = await client.query<{ id: number }>(
      `UPDATE platform_config SET is_connected = TRUE, platform_org_id = $2, platform_org_name = $3, updated_at = now()
       WHERE company_id = $1 RETURNING id`,
      [companyId, organization.id, organization.name],
    );
    const summary = `Velmora Platform connected: ${organization.name}`;
    if (rows[0]) auditChange(client, companyId, authorOf(call).actor, 'integration', rows[0].id, 'connect', summary);
  });
  return { success: true, organization };
}

async function readSyncStatus(companyId: number) {
  const { rows: config } = await database.query(
    'SELECT is_connected, last_sync_at, sync_enabled FROM platform_config WHERE company_id = $1',
    [companyId],
  );
  const { rows: recentSyncs } = await database.query(
    'SELECT * FROM platform_sync_log WHERE company_id = $1 ORDER BY started_at DESC, id DESC LIMIT 10',
    [companyId],
  );
  // Each count is a subquery of its own, so the result is one row even when all three tables are
  // empty for the company.
  const { rows: counts } = await database.query(
    `SELECT (SELECT count(*)::integer FROM platform_subscriptions WHERE company_id = $1) AS subscriptions,
       (SELECT count(*)::integer FROM platform_commissions WHERE company_id = $1) AS commissions,
       (SELECT count(*)::integer FROM platform_payouts WHERE company_id = $1) AS payouts`,
    [companyId],
  );
  return { config: config[0] ?? null, recentSyncs, counts: counts[0] };
}

async function readDashboard(companyId: number) {
  const { rows } = await database.query<{
    is_connected: boolean;
    platform_org_id: string | null;
    platform_org_name: string | null;
    last_sync_at: Date | null;
  }>(
    'SELECT is_connected, platform_org_id, platform_org_name, last_sync_at FROM platform_config WHERE company_id = $1',
    [companyId],
  );
  const [config] = rows;
  // Never configured. A company that has disconnected still has its row and goes on: it gets the
  // figures copied so far, with connected false.
  if (!config) return { connected: false, data: null };
  // Each of the three parts is an aggregate without GROUP BY and so yields exactly one row; joined
  // they are one row, also for a company without records, where COALESCE turns the empty sums into
  // 0. The filters differ: of commissions 10 pending, 5 paid and 7 pending, pending_commissions is
  // 17 but total_commissions 3, while total_payouts counts the paid ones alone.
  const { rows: stats } = await database.query<PlatformStats>(
    `SELECT subscription.*, commission.*, payout.*
     FROM (
       SELECT COALESCE(sum(amount), 0)::float8 AS mrr, count(*)::integer AS active_subscriptions
       FROM platform_subscriptions WHERE company_id = $1 AND status = 'active'
     ) subscription, (
       SELECT COALESCE(sum(commission_amount) FILTER (WHERE status = 'pending'), 0)::float8 AS pending_commissions,
         count(*)::integer AS total_commissions
       FROM platform_commissions WHERE company_id = $1
     ) commission, (
       SELECT COALESCE(sum(amount) FILTER (WHERE status = 'pending'), 0)::float8 AS pending_payouts,
         count(*) FILTER (WHERE status = 'paid')::integer AS total_payouts
       FROM platform_payouts WHERE company_id = $1
     ) payout`,
    [companyId],
  );
  const { rows: recentSubscriptions } = await database.query(
    'SELECT * FROM platform_subscriptions WHERE company_id = $1 ORDER BY synced_at DESC, id DESC LIMIT 5',
    [companyId],
  );
  const { rows: recentCommissions } = await database.query(
    'SELECT * FROM platform_commissions WHERE company_id = $1 ORDER BY synced_at DESC, id DESC LIMIT 5',
    [companyId],
  );
  return {
    connected: config.is_connected,
    organization: { id: config.platform_org_id, name: config.platform_org_name },
    lastSync: config.last_sync_at,
    stats: stats[0],
    recentSubscriptions,
    recentCommissions,
  };
}

// Administrators and managers of a company create, list and revoke its API keys. A key itself never reaches these routes.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { type Author, auditChange, authorOf } from '../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { developerDocumentation, readScopes } from './api-allow-list.ts';
import { generateApiKey } from './api-keys.ts';
import { tellKeysChanged } from './bridge/bridge.ts';

/**
 * A longer name is cut to this length, not refused: 200 characters are stored as the first 120.
 */
const longestName = 120;

/**
 * No entry names a role, so each handler begins with requireKeyManagementRole; a route added here
 * needs that call too.
 */
export const apiKeyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/integrations/api-keys',
    failure: 'Failed to load API keys',
    handle: async (call) => {
      requireKeyManagementRole(call);
      // The columns are named one by one so that key_hash stays out of the answer. Revoked and
      // expired keys are listed as well, and id settles the order of keys made at the same moment.
      const { rows } = await query(
        `SELECT id, name, key_prefix, scopes, last_used_at, last_used_ip, request_count, expires_at, revoked_at, created_at
         FROM api_keys WHERE company_id = $1 ORDER BY created_at DESC, id DESC`,
        [call.companyId],
      );
      return { keys: rows, documentation_url: developerDocumentation };
    },
  },
  {
    method: 'POST',
    path: '/api/integrations/api-keys',
    writes: 'ownRule',
    failure: 'Failed to create API key',
    handle: createKey,
  },
  {
    method: 'DELETE',
    path: '/api/integrations/api-keys/:id',
    writes: 'ownRule',
    failure: 'Failed to revoke API key',
    handle: revokeKey,
  },
];

/** Guards everything that opens a company's books to outside programs. */
export function requireKeyManagementRole(call: CompanyCall): void {
  // Comes before the role, because a key works as its creator, who may well be an administrator.
  if (call.isApiKeyRequest) throw forbidden('API keys cannot manage API keys or webhooks.');
  if (call.userRole !== 'admin' && call.userRole !== 'manager') {
    throw forbidden('Only an admin or manager can manage API access.');
  }
}

async function createKey(call: CompanyCall) {
  requireKeyManagementRole(call);
  // The defaults stand in for absent fields only. A null for scopes becomes the text 'null', names
  // no scope and is refused.
  const { name, scopes = 'read', live = true, expires_at: expiresAt } = fieldsOf(call.body);
  const label = typeof name === 'string' ? name.trim().slice(0, longestName) : '';
  if (!label) throw badRequest('Give the key a name so you can recognize it later.');
  // Unknown names are dropped: ' READ ,admin' is kept as 'read'. String() also turns a list such
  // as ['read', 'write'] into comma text.
  const kept = readScopes(String(scopes));
  if (kept.length === 0) throw badRequest("Scopes must include at least one of 'read' or 'write'.");
  // The order must match $1 to $5 in insertKey, which adds prefix and hash as $6 and $7. An empty
  // expiry becomes null, a key that doesn't expire.
  const values = [call.companyId, label, kept.join(','), call.localUserId, expiresAt || null];
  const key = await transaction((client) => insertKey(client, authorOf(call), live !== false, values));
  tellKeysChanged();
  // The spread brings in both the stored row and the secret. Later answers can't repeat the
  // secret, since only its prefix and digest are stored.
  return created({
    ...key,
    warning: 'Copy this key now — it cannot be shown again.',
  });
}

/** Keys are found by their prefix alone, so a prefix that is taken means another draw. */
async function insertKey(
  client: Transaction,
  author: Author,
  live: boolean,
  values: unknown[],
): Promise<{ key: object; secret: string }> {
  const { key: secret, prefix, hash } = generateApiKey({ live });
  const { rows } = await client.query<{ id: number; name: string; scopes: string }>(
    `INSERT INTO api_keys (company_id, name, scopes, created_by_user_id, expires_at, key_prefix, key_hash)
     VALUES ($1, $2, $3, $4, $5, $6, $7)
     ON CONFLICT (key_prefix) DO NOTHING
     RETURNING id, name, key_prefix, scopes, expires_at, created_at`,
    [...values, prefix, hash],
  );
  // No row means that the prefix was taken. DO NOTHING raises no error, so the same transaction
  // can go on with a fresh key.
  if (!rows[0]) return insertKey(client, author, live, values);
  const { id, name, scopes } = rows[0];
  auditChange(client, author.companyId, author.actor, 'api_key', id, 'create', `API key "${name}" created (${scopes})`);
  return { key: rows[0], secret };
}

async function revokeKey(call: CompanyCall) {
  requireKeyManagementRole(call);
  const missing = 'Key not found, or it was already revoked.';
  const id = pathId(call, missing);
  const { companyId, actor } = authorOf(call);
  await transaction(async (client) => {
    // The condition on revoked_at keeps the first revocation date. An unknown id, another
    // company's key and a revoked key all match nothing and get the same answer.
    const { rows } = await client.query<{ name: string }>(
      'UPDATE api_keys SET revoked_at = now() WHERE id = $1 AND company_id = $2 AND revoked_at IS NULL RETURNING name',
      [id, companyId],
    );
    // Must come before the deletion, which goes by key id alone and doesn't look at the company.
    if (!rows[0]) throw notFound(missing);
    // Automation tools hear of the books through it.
    await client.query('DELETE FROM webhook_endpoints WHERE bridge_key_id = $1', [id]);
    auditChange(client, companyId, actor, 'api_key', id, 'revoke', `API key "${rows[0].name}" revoked`);
  });
  // Waits for nothing: a relay that can't be reached leaves the key revoked here all the same.
  tellKeysChanged();
  return { success: true, message: 'API key revoked. Any integration using it will stop working immediately.' };
}

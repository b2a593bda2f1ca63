// API keys: how outside programs prove themselves to a company's API. A key works as the user who created it, in one
// company, within its scopes and the allow-list.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { bearerToken } from '../../frame/server/access/access.ts';
import type { OutsideCaller } from '../../frame/server/access/callers.ts';
import { query, type Runner } from '../../frame/server/database.ts';
import { forbidden, Refusal } from '../../frame/server/refusal.ts';
import type { Call, CallerRules } from '../../frame/server/routes.ts';
import { checkAllowlist } from './api-allow-list.ts';
import { bridgeHeader, keyBehind } from './bridge/proofs.ts';

const liveMarker = 'cvk_live_';
const testMarker = 'cvk_test_';
/** Takes in ten random characters, so that lists and look-ups tell keys apart by their prefix. */
const PREFIX_DISPLAY_LENGTH = liveMarker.length + 10;

export interface ApiKeyRecord {
  id: number;
  company_id: number;
  name: string;
  key_prefix: string;
  key_hash: string;
  scopes: string;
  created_by_user_id: number;
  expires_at: Date | null;
  revoked_at: Date | null;
  username: string;
  email: string;
  user_active: boolean;
}

type Verification = { ok: true; record: ApiKeyRecord } | { ok: false; status: 401 | 403; error: string };

/** A new key with the two parts of it that are stored. */
export function generateApiKey({ live }: { live: boolean }): { key: string; prefix: string; hash: string } {
  const key = (live ? liveMarker : testMarker) + randomBytes(24).toString('hex');
  return { key, prefix: prefixOf(key), hash: hashApiKey(key) };
}

/** The integration relay knows keys by the same digest. */
export function hashApiKey(key: string): string {
  return createHash('sha256').update(key).digest('hex');
}

/** Tells a key from a session token. */
export function isApiKey(token: string): boolean {
  return token.startsWith(liveMarker) || token.startsWith(testMarker);
}

/** What became of a key is told only to those who present the whole of it. */
export async function verifyApiKey(queryFn: Runner['query'], token: string): Promise<Verification> {
  const record = await findKey(queryFn, { key_prefix: prefixOf(token) });
  if (!record || !isSameDigest(hashApiKey(token), record.key_hash)) return refused(401, 'Invalid API key');
  return verifyRecord(record);
}

function verifyRecord(record: ApiKeyRecord): Verification {
  if (record.revoked_at) return refused(401, 'This API key has been revoked');
  if (record.expires_at && record.expires_at < new Date()) return refused(401, 'This API key has expired');
  if (!record.user_active) return refused(403, 'The user who owns this API key is no longer active');
  return { ok: true, record };
}

export const apiKeyRules: CallerRules = {
  caller: (call) => {
    const keyId = keyBehind(call.headers[bridgeHeader]);
    if (keyId !== null) return apiKeyCaller(verifyKeyOfBridge(keyId), call);
    const token = bearerToken(call);
    return token && isApiKey(token) ? apiKeyCaller(verifyApiKey(query, token), call) : null;
  },
};

async function verifyKeyOfBridge(id: number): Promise<Verification> {
  const record = await findKey(query, { id });
  return record ? verifyRecord(record) : refused(401, 'Invalid API key');
}

/** The caller behind a key that may make this request, or the refusal. Every admitted request is counted. */
async function apiKeyCaller(verification: Promise<Verification>, call: Call): Promise<OutsideCaller> {
  const verified = await verification;
  if (!verified.ok) throw verified.status === 403 ? forbidden(verified.error) : new Refusal(401, verified.error);
  const { record } = verified;
  const decision = checkAllowlist(call.method, call.path, record.scopes);
  if (!decision.allowed) throw forbidden(decision.error);
  await query(
    'UPDATE api_keys SET last_used_at = now(), last_used_ip = $2, request_count = request_count + 1 WHERE id = $1',
    [record.id, call.ip],
  );
  const id = record.created_by_user_id;
  return {
    user: { id, userId: id, username: record.username, isPrimaryAdmin: false },
    companyId: record.company_id,
    isApiKeyRequest: true,
  };
}

/** An owner who left the company counts as inactive: the key was theirs to use, and they may still hold it. */
async function findKey(
  queryFn: Runner['query'],
  { id, key_prefix }: { id?: number; key_prefix?: string },
): Promise<ApiKeyRecord | undefined> {
  const { rows } = await queryFn<ApiKeyRecord>(
    `SELECT api_keys.*, owner.username, owner.email,
            COALESCE(owner.is_active, false) AND EXISTS (
              SELECT 1 FROM company_users membership
              WHERE membership.user_id = owner.id AND membership.company_id = api_keys.company_id
            ) AS user_active
     FROM api_keys LEFT JOIN users owner ON owner.id = api_keys.created_by_user_id
     WHERE api_keys.key_prefix = $1 OR api_keys.id = $2`,
    [key_prefix ?? null, id ?? null],
  );
  return rows[0];
}

function prefixOf(key: string): string {
  return key.slice(0, PREFIX_DISPLAY_LENGTH);
}

function isSameDigest(digest: string, stored: string): boolean {
  const [a, b] = [Buffer.from(digest), Buffer.from(stored)];
  return a.length === b.length && timingSafeEqual(a, b);
}

function refused(status: 401 | 403, error: string): Verification {
  return { ok: false, status, error };
}

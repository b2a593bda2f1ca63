// The older links as the cloud service holds them, for the whole installation. An account that a company has mapped is that
// company's: nobody else sees it, and no link goes that others still use. Accounts that nobody has mapped are offered only to
// companies that use the link already, and to those of the primary administrator: anybody may register here, and whoever maps
// an account reads its lines and can pay from it.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import {
  type CloudAnswer,
  type CloudCall,
  callCloud,
  isKnownToCloud,
  refusalOfCloud,
  unreachable,
} from '../../../frame/server/cloud.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { AvailableAccount, BankConnection, RemoteAccount } from '../../common/bank-links.ts';

/** The links that the company may see, with those of their accounts that no other company has mapped. */
export async function listConnections(companyId: number): Promise<BankConnection[]> {
  if (!(await isKnownToCloud())) return [];
  const answer = await callBank('/api/bank/connections');
  // So it answers installations that never had such links.
  if (answer.status === 401 || answer.status === 404) return [];
  if (!answer.ok || !Array.isArray(answer.body)) throw new Refusal(500, 'Failed to fetch bank connections');
  const sight = await readSight(companyId);
  return (answer.body as BankConnection[]).flatMap((connection) => {
    const accounts = connection.accounts?.filter((account) => sight.hasAccount(connection.id, account));
    return accounts?.length || (!connection.accounts?.length && sight.usesLink(connection.id))
      ? [{ ...connection, accounts }]
      : [];
  });
}

/** Refuses an account that the company doesn't see, whatever its ids. */
export async function requireAccount(companyId: number, connectionId: number, accountId: string): Promise<void> {
  const connection = (await listConnections(companyId)).find(({ id }) => id === connectionId);
  if (!connection?.accounts?.some(({ id }) => id === accountId)) throw notFound('Bank account not found');
}

export async function listAvailableAccounts(
  companyId: number,
): Promise<{ connections: BankConnection[]; accounts: AvailableAccount[] }> {
  const connections = await listConnections(companyId);
  const { rows: mapped } = await database.query<{ id: string }>(
    `SELECT teller_account_id AS id FROM bank_sync_accounts WHERE company_id = $1 AND linked_account_id IS NOT NULL`,
    [companyId],
  );
  const { rows: labels } = await database.query<{ id: number; label: string | null }>(
    'SELECT remote_connection_id AS id, connection_label AS label FROM bank_sync_connections WHERE company_id = $1',
    [companyId],
  );
  const mappedIds = new Set(mapped.map((account) => account.id));
  const labelOf = new Map(labels.map(({ id, label }) => [id, label]));
  const accounts = connections.flatMap(({ id: connectionId, institution_name: institutionName, accounts = [] }) => {
    const connectionLabel = labelOf.get(connectionId) ?? null;
    return accounts.map((account) => {
      return { ...account, connectionId, institutionName, connectionLabel, isMapped: mappedIds.has(account.id) };
    });
  });
  return { connections, accounts };
}

export async function readHealth(companyId: number, id: number): Promise<unknown> {
  await requireConnection(companyId, id);
  return (await ask(`/api/bank/connections/${id}/health`)).body;
}

export async function fetchAccounts(companyId: number, id: number): Promise<{ accounts: RemoteAccount[] }> {
  await requireConnection(companyId, id);
  const { body } = await ask(`/api/bank/connections/${id}/fetch-accounts`, { method: 'POST' });
  const { accounts } = fieldsOf(body);
  const sight = await readSight(companyId);
  return { accounts: Array.isArray(accounts) ? accounts.filter((account) => sight.hasAccount(id, account)) : [] };
}

export async function removeConnection(companyId: number, id: number): Promise<void> {
  await requireConnection(companyId, id);
  if (await isUsedByOthers(companyId, id))
    throw new Refusal(409, 'Another company still uses an account of this bank, so the connection stays.');
  await ask(`/api/bank/connections/${id}`, { method: 'DELETE' });
}

/** What the provider's own window hands over once the user has signed in at the bank. */
export async function enrollConnection(body: unknown): Promise<void> {
  const { accessToken, enrollmentId, institution, user } = fieldsOf(body);
  if (typeof accessToken !== 'string' || !accessToken) throw badRequest('accessToken is required');
  await ask('/api/bank/enroll', { method: 'POST', body: { accessToken, enrollmentId, institution, user } });
}

/**
 * Removes all links of the installation, if they are the company's to see and no other one uses them. A service that is away
 * keeps them.
 */
export async function purgeConnections(companyId: number): Promise<void> {
  if (!(await isKnownToCloud()) || !(await isOfPrimaryAdmin(companyId)) || (await isUsedByOthers(companyId))) return;
  await callCloud('/api/bank/purge-all', { method: 'DELETE' }).catch((error) => {
    console.warn('The bank links could not be purged:', error.message);
  });
}

export async function requireConnection(companyId: number, id: number): Promise<void> {
  const connections = await listConnections(companyId);
  if (!connections.some((connection) => connection.id === id)) throw notFound('Connection not found');
}

async function ask(path: string, call?: CloudCall): Promise<CloudAnswer> {
  if (!(await isKnownToCloud())) throw notKnown();
  const answer = await callBank(path, call);
  if (answer.ok) return answer;
  const { error } = fieldsOf(answer.body);
  throw refusalOfCloud(answer.status, typeof error === 'string' ? error : `Bank service returned ${answer.status}`);
}

/** People wait for these answers, and can ask again themselves. */
function callBank(path: string, call?: CloudCall): Promise<CloudAnswer> {
  return callCloud(path, { ...call, retries: 0 }).catch((failure) => {
    throw unreachable(failure);
  });
}

export const notKnown = () => badRequest('This installation is not registered with the bank service yet.');

interface Sight {
  hasAccount(connectionId: number, account: RemoteAccount): boolean;
  /** Whether the company sees what nobody has mapped of a link. */
  usesLink(connectionId: number): boolean;
}

async function readSight(companyId: number): Promise<Sight> {
  const { rows: mapped } = await database.query<{ id: string; is_own: boolean }>(
    `SELECT teller_account_id AS id, bool_or(company_id = $1) AS is_own FROM bank_sync_accounts
     WHERE linked_account_id IS NOT NULL GROUP BY teller_account_id`,
    [companyId],
  );
  const { rows: used } = await database.query<{ id: number }>(
    'SELECT remote_connection_id AS id FROM bank_sync_connections WHERE company_id = $1',
    [companyId],
  );
  const isOwn = new Map(mapped.map((account) => [account.id, account.is_own]));
  const usedIds = new Set(used.map((connection) => connection.id));
  const seesAll = await isOfPrimaryAdmin(companyId);
  const usesLink = (connectionId: number) => seesAll || usedIds.has(connectionId);
  return { usesLink, hasAccount: (connectionId, { id }) => isOwn.get(id) ?? usesLink(connectionId) };
}

/** By who created it: into a company of theirs, strangers may invite whom they like. */
async function isOfPrimaryAdmin(companyId: number): Promise<boolean> {
  const { rowCount } = await database.query(
    'SELECT FROM companies JOIN users ON users.id = created_by AND is_primary_admin WHERE companies.id = $1',
    [companyId],
  );
  return rowCount > 0;
}

/** Whether another company has mapped an account of this link, or of any. */
async function isUsedByOthers(companyId: number, connectionId: number | null = null): Promise<boolean> {
  const { rows } = await database.query(
    `SELECT FROM bank_sync_accounts account JOIN bank_sync_connections connection ON connection.id = connection_id
     WHERE account.company_id <> $1 AND linked_account_id IS NOT NULL
       AND ($2::integer IS NULL OR remote_connection_id = $2)
     LIMIT 1`,
    [companyId, connectionId],
  );
  return rows.length > 0;
}

// The older links as the cloud service holds them, for the whole installation. An account that a company has mapped is that
// company's: nobody else sees it, and no link goes that others still use.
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
  const mayShow = await ownAccountFilter(companyId);
  return (answer.body as BankConnection[]).flatMap((connection) => {
    const accounts = connection.accounts?.filter(mayShow);
    return connection.accounts?.length && !accounts?.length ? [] : [{ ...connection, accounts }];
  });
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
  const mayShow = await ownAccountFilter(companyId);
  return { accounts: Array.isArray(accounts) ? accounts.filter(mayShow) : [] };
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

/** Removes all links of the installation, unless another company still uses one. A service that is away keeps them. */
export async function purgeConnections(companyId: number): Promise<void> {
  if (!(await isKnownToCloud()) || (await isUsedByOthers(companyId))) return;
  await callCloud('/api/bank/purge-all', { method: 'DELETE' }).catch((error) => {
    console.warn('The bank links could not be purged:', error.message);
  });
}

async function requireConnection(companyId: number, id: number): Promise<void> {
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

async function ownAccountFilter(companyId: number): Promise<(account: RemoteAccount) => boolean> {
  const { rows } = await database.query<{ id: string }>(
    `SELECT teller_account_id AS id FROM bank_sync_accounts WHERE linked_account_id IS NOT NULL
     GROUP BY teller_account_id HAVING NOT bool_or(company_id = $1)`,
    [companyId],
  );
  const foreign = new Set(rows.map((row) => row.id));
  return (account) => !foreign.has(account.id);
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

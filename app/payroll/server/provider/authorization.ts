// Signing in at a payroll provider, which sends the user's browser back with a code. Only the state tells then whose company
// it is for, so it counts once and for ten minutes.
import { hash } from 'node:crypto';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { createConnection, PayrollProviderFactory } from './payroll-connector.ts';

const digestOf = (state: string) => hash('sha256', state, 'base64url');

export async function initiateOAuth(companyId: number, userId: number | null, provider: unknown) {
  const name = requireProvider(provider);
  const { authUrl, state } = PayrollProviderFactory.create(name, null).initiateOAuth();
  await database.query("DELETE FROM payroll_oauth_states WHERE created_at < now() - interval '10 minutes'");
  await database.query(
    'INSERT INTO payroll_oauth_states (state_digest, company_id, user_id, provider) VALUES ($1, $2, $3, $4)',
    [digestOf(state), companyId, userId, name.toLowerCase()],
  );
  return { authUrl, state, provider: name };
}

/** For whom somebody began with this state, or null when it no longer counts. */
export async function readPendingCompany(state: string): Promise<string | null> {
  const { rows } = await database.query<{ name: string }>(
    `SELECT name FROM payroll_oauth_states pending JOIN companies ON companies.id = company_id
     WHERE state_digest = $1 AND pending.created_at >= now() - interval '10 minutes'`,
    [digestOf(state)],
  );
  return rows[0]?.name ?? null;
}

/** Answers the provider that the company is connected with now. */
export async function completeOAuth(code: string, state: string): Promise<string> {
  const { rows } = await database.query<{ company_id: number; provider: string }>(
    `DELETE FROM payroll_oauth_states WHERE state_digest = $1 AND created_at >= now() - interval '10 minutes'
     RETURNING company_id, provider`,
    [digestOf(state)],
  );
  const [pending] = rows;
  if (!pending) throw badRequest('This sign-in has expired. Please connect the payroll provider again.');
  const { company_id: companyId, provider } = pending;
  const { external_company_id, ...tokens } = await PayrollProviderFactory.create(provider, null).completeOAuth(code);
  await transaction((client) => createConnection(client, companyId, provider, tokens, external_company_id));
  return provider;
}

export function requireProvider(provider: unknown): string {
  if (typeof provider === 'string' && ['gusto', 'adp'].includes(provider.toLowerCase())) return provider;
  throw badRequest('Invalid provider. Must be "gusto" or "adp"');
}

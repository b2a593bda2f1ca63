// Questions that handlers ask about a caller who is already signed in. Unknown means no.
import { query } from '../database.ts';
import { forbidden } from '../refusal.ts';
import { readId, type SignedInCall } from '../routes.ts';
import { isDemoMode } from '../settings.ts';

/** The request is the primary administrator's own, outside the hosted demo. */
export function isInstallationAdminRequest(call: SignedInCall): boolean {
  return call.user.isPrimaryAdmin && isLocalPerson(call) && !isDemoMode();
}

/** The primary administrator, or an administrator of that company. */
export async function isAdminOfCompany(call: SignedInCall, companyId: number): Promise<boolean> {
  if (isInstallationAdminRequest(call)) return true;
  if (!isLocalPerson(call)) return false;
  const { rows } = await query(
    `SELECT 1 FROM company_users m JOIN user_roles r ON r.id = m.role_id
     WHERE m.user_id = $1 AND m.company_id = $2 AND lower(r.role_name) = 'admin'`,
    [call.user.id, companyId],
  );
  return rows.length > 0;
}

/**
 * The company that a request may read when it names one besides the header's, or null. Without a name it is the
 * request's own company.
 */
export async function resolveAccessibleCompanyId(
  call: SignedInCall & { companyId?: number },
  requested: unknown,
): Promise<number | null> {
  const own = call.companyId ?? call.boundCompanyId;
  if (requested === undefined || requested === null || requested === '') return own;
  const companyId = readId(requested);
  if (companyId === null || companyId === own) return companyId;
  return (await memberCompanyIds(call)).includes(companyId) ? companyId : null;
}

/** The companies the caller belongs to, archived ones included. */
export async function memberCompanyIds(call: SignedInCall): Promise<number[]> {
  if (call.boundCompanyId !== null) return [call.boundCompanyId];
  if (!isLocalPerson(call)) return [];
  const { rows } = await query<{ company_id: number }>(
    'SELECT company_id FROM company_users WHERE user_id = $1 ORDER BY company_id',
    [call.user.id],
  );
  return rows.map((row) => row.company_id);
}

/** Somebody who signed in here, not a key and not a remote accountant. */
export function isLocalPerson(call: SignedInCall): boolean {
  return !call.isApiKeyRequest && !call.user.isRemoteAccountant && call.user.id > 0;
}

/** For whatever decides who may sign in and who works where: neither keys nor remote accountants do that. */
export function requireLocalPerson(call: SignedInCall): void {
  if (!isLocalPerson(call)) throw forbidden('Only a user who signed in on this installation can do this.');
}

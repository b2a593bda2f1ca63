// Questions that handlers ask about a caller who is already signed in. Unknown means no.
import { isEmptyField } from '../../common/field-rules.ts';
import { query } from '../database.ts';
import { badRequest, forbidden } from '../refusal.ts';
import { type CompanyCall, readId, type SignedInCall } from '../routes.ts';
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
 * request's own company. In another one the caller's role there decides: anybody may administer one of their own.
 */
export async function resolveAccessibleCompanyId(
  call: SignedInCall & { companyId?: number },
  requested: unknown,
): Promise<number | null> {
  const own = call.companyId ?? call.boundCompanyId;
  if (isEmptyField(requested)) return own;
  const companyId = readId(requested);
  if (companyId === null || companyId === own) return companyId;
  const [open] = await companiesOpenTo(call, [companyId], 'read');
  return open?.id ?? null;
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

/** The company that a record stands for or is with: another one that the caller belongs to, or none. */
export async function readPartnerCompany(call: CompanyCall, value: unknown): Promise<number | null> {
  if (value === undefined || value === null || value === '') return null;
  const partnerId = readId(value);
  if (partnerId === call.companyId) throw badRequest('Partner cannot be the same company');
  if (partnerId === null || !(await memberCompanyIds(call)).includes(partnerId))
    throw forbidden('You do not own the partner company');
  return partnerId;
}

/**
 * Of these companies, those whose books the caller's role opens, as if the request had named each of them: for routes that
 * concern several. Nobody writes in archived ones.
 */
export async function companiesOpenTo(
  call: SignedInCall,
  companyIds: readonly number[],
  purpose: 'read' | 'write',
): Promise<{ id: number; name: string }[]> {
  return (await findOpenBooks(call, companyIds, purpose)).map(({ id, name }) => ({ id, name }));
}

export interface OpenBooks {
  id: number;
  name: string;
  /** The caller's own there. */
  role: string;
}

/** The same with the caller's roles. Null asks for all companies that the caller belongs to, archived ones included. */
export async function findOpenBooks(
  call: SignedInCall,
  companyIds: readonly number[] | null,
  purpose: 'read' | 'write',
): Promise<OpenBooks[]> {
  if (!isLocalPerson(call)) return [];
  const { rows } = await query<OpenBooks & { is_active: boolean }>(
    `SELECT company.id, company.name, company.is_active, COALESCE(role_name, 'admin') AS role
     FROM company_users member
     JOIN companies company ON company.id = member.company_id
     LEFT JOIN user_roles role ON role.id = member.role_id
     WHERE member.user_id = $1 AND ($2::integer[] IS NULL OR company.id = ANY ($2)) ORDER BY company.name, company.id`,
    [call.user.id, companyIds],
  );
  const open = rows.filter(({ role }) => call.isReachedBy(role));
  return purpose === 'read' ? open : open.filter(({ role, is_active }) => is_active && role !== 'viewer');
}

/** For a screen that shows one of several companies: the one that it names, else the request's own. */
export async function companyToRead(call: CompanyCall, named: unknown): Promise<number> {
  const companyId = await resolveAccessibleCompanyId(call, named);
  if (companyId === null) throw forbidden('Access denied to this company');
  return companyId;
}

/** Somebody who signed in here, not a key and not a remote accountant. */
export function isLocalPerson(call: SignedInCall): boolean {
  return !call.isApiKeyRequest && !call.user.isRemoteAccountant && call.user.id > 0;
}

/** For whatever decides who may sign in and who works where: neither keys nor remote accountants do that. */
export function requireLocalPerson(call: SignedInCall): void {
  if (!isLocalPerson(call)) throw forbidden('Only a user who signed in on this installation can do this.');
}

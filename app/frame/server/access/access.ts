// A request's way to its handler: who calls, for which company, with which role, and may they write.
import { findCompany, findOwnCompany } from '../companies.ts';
import { query } from '../database.ts';
import { badRequest, forbidden, Refusal } from '../refusal.ts';
import type { CallerRules } from '../routes.ts';
import { type Call, type CompanyCall, type CompanyRules, type Route, readId, type SignedInCall } from '../routes.ts';
import { isDemoMode } from '../settings.ts';
import type { CallCompany, OutsideCaller } from './callers.ts';
import { isAdminOfCompany, isInstallationAdminRequest } from './guards.ts';
import { findSession } from './session-lookup.ts';
import { verifyToken } from './token-secret.ts';

/** What the token check learns in its one statement: the caller, and the header's company when they belong to it. */
interface Admission {
  call: SignedInCall;
  company: CallCompany | null;
}

/** Adds caller, company and role to the call as the route asks, or throws the refusal. `rules` are those of all areas. */
export async function admit(route: Route, call: Call, rules: readonly CallerRules[]): Promise<Call> {
  if (route.access === 'public') return call;
  if (typeof route.access === 'function') return route.access(call);
  const known = typeof route.access === 'object' && route.access.find(call);
  if (known) return known;
  const admission = await authenticate(call, rules);
  const { call: signedIn } = admission;
  signedIn.isReachedBy = (role) => isReached(role, route, rules);
  switch (route.access) {
    case 'signedIn':
      if (route.method !== 'GET' && readsOnly(signedIn)) throw forbidden(lacksPermission);
      return signedIn;
    case 'installationAdmin':
      if (!isInstallationAdminRequest(signedIn)) throw forbidden(installationAdminRefusal());
      return signedIn;
    case 'companyAdmin':
      if (!(await isAdminOfCompany(signedIn, readId(call.params.companyId) ?? 0)))
        throw forbidden('Only an administrator of this company (or the primary administrator) can do this.');
      return signedIn;
    case 'userAdmin': {
      const company = await companyForUserAdministration(signedIn);
      return guarded(route, company ?? (await companyContext(admission)));
    }
    default:
      return guarded(route, await companyContext(admission));
  }
}

async function authenticate(call: Call, rules: readonly CallerRules[]): Promise<Admission> {
  for (const { caller } of rules) {
    const found = caller?.(call);
    if (found) return outside(call, await found);
  }
  const token = bearerToken(call);
  if (!token) throw new Refusal(401, 'Please sign in.');
  if (!(await verifyToken(token))) throw new Refusal(401, 'Your session has ended. Please sign in again.');
  return session(call, token);
}

export function bearerToken(call: Call): string | undefined {
  return call.headers.authorization?.match(/^Bearer +(\S+)$/i)?.[1];
}

async function session(call: Call, token: string): Promise<Admission> {
  const found = await findSession(token, readId(call.headers['x-company-id']));
  if (!found) throw new Refusal(401, 'Your session has ended. Please sign in again.');
  const { id, user_id: userId, username, is_primary_admin: isPrimaryAdmin, company } = found;
  if (found.is_stale) noteActivity(id, company?.id ?? null);
  const user = { id: userId, userId, username, isPrimaryAdmin };
  return { call: signedIn(call, { user, companyId: null, isApiKeyRequest: false }), company };
}

/**
 * Written at most once a minute and behind the answer's back: nobody waits for it. A session remembers one company, a
 * membership when its own was last used.
 */
function noteActivity(sessionId: number, companyId: number | null): void {
  query(
    `WITH session AS (
       UPDATE active_sessions SET last_activity_at = now(), company_id = COALESCE($2, company_id)
       WHERE id = $1 RETURNING user_id, company_id
     )
     UPDATE company_users member SET last_activity_at = now() FROM session
     WHERE member.user_id = session.user_id AND member.company_id = session.company_id`,
    [sessionId, companyId],
  ).catch(() => {});
}

async function outside(call: Call, caller: OutsideCaller): Promise<Admission> {
  return { call: signedIn(call, caller), company: await boundCompany(caller) };
}

/** A key may do no more than its owner may by now. A remote accountant's rights are those of the grant. */
async function boundCompany({ user, companyId, isApiKeyRequest }: OutsideCaller): Promise<CallCompany | null> {
  if (isApiKeyRequest) return findOwnCompany(user.id, companyId);
  const company = await findCompany(companyId);
  return company?.is_active ? company : null;
}

function signedIn(call: Call, caller: Omit<OutsideCaller, 'companyId'> & { companyId: number | null }): SignedInCall {
  const { user, isApiKeyRequest, companyId } = caller;
  return Object.assign(call, {
    user,
    isApiKeyRequest,
    boundCompanyId: companyId,
    statedCompanyId: readId(call.headers['x-company-id']),
    localUserId: user.isRemoteAccountant || user.id <= 0 ? null : user.id,
    // Until `admit` has looked at what the areas say of roles.
    isReachedBy: () => false,
  });
}

async function companyContext({ call, company }: Admission): Promise<CompanyCall> {
  if (call.boundCompanyId === null && !call.headers['x-company-id'])
    throw badRequest('Please choose a company first.', { code: 'NO_COMPANY_SELECTED' });
  if (!company) throw forbidden('This company is no longer available to you.', { code: 'COMPANY_UNAVAILABLE' });
  const pathCompany = call.params.companyId;
  if (!pathCompany || Number(pathCompany) === company.id) return inCompany(call, company);
  const other = call.boundCompanyId === null && (await findOwnCompany(call.user.id, readId(pathCompany)));
  if (other) return inCompany(call, other);
  console.log(
    `🚫 Company in path (${pathCompany}) is not one user ${call.user.id} may use ` +
      `(verified company ${company.id}) — ${call.method} ${call.path}`,
  );
  throw forbidden('Access denied to this company', { code: 'ACCESS_DENIED' });
}

/** A membership without a role works in its company like an administrator's. */
function inCompany(call: SignedInCall, company: CallCompany): CompanyCall {
  return Object.assign(call, { companyId: company.id, company, userRole: company.role_name ?? 'admin' });
}

/** The primary administrator manages the users of every company, archived ones too, without reading its books. */
async function companyForUserAdministration(call: SignedInCall): Promise<CompanyCall | null> {
  if (!isInstallationAdminRequest(call)) return null;
  const company = await findCompany(readId(call.params.companyId) ?? call.statedCompanyId ?? 0);
  return company && inCompany(call, { ...company, role_name: 'admin' });
}

function guarded(
  { roles, roleRefusal = lacksPermission, writes = 'members', method }: CompanyRules & { method: string },
  call: CompanyCall,
): CompanyCall {
  if (!call.isReachedBy(call.userRole)) throw forbidden(lacksPermission);
  const isBarred = (writes === 'members' && call.userRole === 'viewer') || (writes !== 'viewersToo' && readsOnly(call));
  if (method !== 'GET' && isBarred) throw forbidden(lacksPermission);
  if (roles && call.userRole !== 'admin' && !roles.includes(call.userRole))
    throw forbidden(roleRefusal, { requiredRole: roles.join(' or ') });
  return call;
}

function isReached(role: string, { path, method }: Route, rules: readonly CallerRules[]): boolean {
  return rules.every(({ reach = {} }) => {
    const ofRole = Object.hasOwn(reach, role) ? reach[role] : undefined;
    return !ofRole || ofRole[method === 'GET' ? 'reads' : 'writes'].includes(path);
  });
}

const lacksPermission = 'Insufficient permissions for this action';

/** A remote accountant whom the client lets look only. */
export function readsOnly({ user }: SignedInCall): boolean {
  return user.isRemoteAccountant === true && user.accessLevel !== 'full';
}

function installationAdminRefusal(): string {
  return isDemoMode()
    ? 'This System Admin function is not available in the online demo.'
    : 'Only the primary administrator of this installation can do this.';
}

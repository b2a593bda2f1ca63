// Who may see a company's whole financial position: the CFO center, the month-end close and the board packs. Administrators
// and the owner may; anybody else needs a grant on their membership.
import { type Actor, auditChange } from '../../frame/server/audit.ts';
import { query, transaction } from '../../frame/server/database.ts';
import { forbidden, notFound, Refusal } from '../../frame/server/refusal.ts';
import type { CompanyCall, Route } from '../../frame/server/routes.ts';
import { isDemoMode } from '../../frame/server/settings.ts';

type CfoCaller = Pick<CompanyCall, 'user' | 'isApiKeyRequest' | 'company' | 'userRole'>;

/** The call of somebody whom the guard has admitted. Locking and reopening months pass the mark on. */
export type CfoCenterCall = CompanyCall & { cfoCenterAccess: true };

type CompanyRoute = Extract<Route, { access?: 'company' }>;
type CfoCenterRoute = Omit<CompanyRoute, 'handle'> & { handle(call: CfoCenterCall): unknown };

/** Read afresh for each request, so that a grant holds from the member's next one. */
export async function userHasCfoCenterAccess({
  user,
  isApiKeyRequest,
  company,
  userRole,
}: CfoCaller): Promise<boolean> {
  if (isApiKeyRequest) return false;
  if (isDemoMode() || user.isRemoteAccountant) return true;
  if (userRole.toLowerCase() === 'admin' || company.created_by === user.id) return true;
  const { rowCount } = await query(
    `SELECT FROM users person
     LEFT JOIN company_users member ON member.user_id = person.id AND member.company_id = $2
     WHERE person.id = $1 AND (person.is_primary_admin OR member.cfo_center_access)`,
    [user.id, company.id],
  );
  return rowCount > 0;
}

const cfoCenterRefusal =
  'You do not have access to the CFO / Boardroom Center. An administrator can grant it under Company Settings → Users.';

/** Admits a call that has passed all other rules, and marks it. */
export async function requireCfoCenterAccess(call: CompanyCall): Promise<CfoCenterCall> {
  const mayEnter = await userHasCfoCenterAccess(call).catch((error) => {
    console.error('The permission for the CFO center could not be read:', error);
    throw new Refusal(500, 'Could not verify your permissions');
  });
  if (!mayEnter) throw forbidden(cfoCenterRefusal, { permission: 'cfo_center' });
  return Object.assign(call, { cfoCenterAccess: true as const });
}

/** Puts the guard before each of these routes. Sign-in, company, role and the write gate stay as they are. */
export function forCfoCenter(routes: readonly CfoCenterRoute[]): Route[] {
  return routes.map((route): Route => {
    return { ...route, handle: async (call) => route.handle(await requireCfoCenterAccess(call)) };
  });
}

export async function setCfoCenterAccess(
  companyId: number,
  userId: number,
  enabled: boolean,
  actor: Actor,
): Promise<void> {
  await transaction(async (client) => {
    const { rowCount } = await client.query(
      'UPDATE company_users SET cfo_center_access = $3 WHERE company_id = $1 AND user_id = $2',
      [companyId, userId, enabled],
    );
    if (rowCount === 0) throw notFound('That user is not a member of this company');
    const action = enabled ? 'cfo_center_access_granted' : 'cfo_center_access_removed';
    auditChange(client, companyId, actor, 'user', userId, action, null, { cfo_center_access: enabled });
  });
}

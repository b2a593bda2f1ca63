// Who may see and manage a company's members and settings, beyond what a route can declare.
import { requireLocalPerson } from '../../frame/server/access/guards.ts';
import { query } from '../../frame/server/database.ts';
import { forbidden } from '../../frame/server/refusal.ts';
import { type CompanyCall, readId } from '../../frame/server/routes.ts';

/** Remote accountants have no membership here; a demo company is open to its visitors. */
export function requireMembership(call: CompanyCall): void {
  if (call.user.id <= 0 && !call.company.is_demo) throw forbidden('Access denied to this company');
}

/** A membership without a role works in the books, but manages nobody. */
export function requireMemberRole(call: CompanyCall, roles: string[], sentence: string): void {
  if (!roles.includes(call.company.role_name ?? '')) throw forbidden(sentence);
}

export function requireManagingPerson(call: CompanyCall, roles: string[], sentence: string): void {
  requireLocalPerson(call);
  requireMemberRole(call, roles, sentence);
}

/**
 * Only administrators make or change administrators, and members without a role, who count as such: otherwise a manager
 * could take the company from its owner.
 */
export async function requirePowerOverRole(call: CompanyCall, roleId: unknown, userId: number | null): Promise<void> {
  if (call.company.role_name === 'admin') return;
  const { rowCount } = await query(
    `SELECT FROM user_roles WHERE role_name = 'admin' AND (id = $1 OR EXISTS (
       SELECT FROM company_users
       WHERE company_id = $2 AND user_id = $3 AND COALESCE(role_id, user_roles.id) = user_roles.id))`,
    [readId(roleId), call.companyId, userId],
  );
  if (rowCount > 0) throw forbidden('Only administrators can make somebody an administrator, or change one.');
}

// Who may see and manage a company's members and settings, beyond what a route can declare.
import { requireLocalPerson } from '../../frame/server/access/guards.ts';
import { forbidden } from '../../frame/server/refusal.ts';
import type { CompanyCall } from '../../frame/server/routes.ts';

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

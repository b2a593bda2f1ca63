// Whose books an accountant works in: the companies of this installation that their role opens.
import { findOpenBooks, type OpenBooks } from '../../../frame/server/access/guards.ts';
import { forbidden } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';

/** By name, archived ones included. An accountant from another installation has the company of the grant. */
export async function clientsOf(call: CompanyCall): Promise<OpenBooks[]> {
  if (call.boundCompanyId === null) return findOpenBooks(call, null, 'read');
  return [{ id: call.companyId, name: call.company.name, role: call.userRole }];
}

/** Notes, tasks and the like are the user's own, so that who has no account here keeps theirs at home. */
export function requireUser(call: CompanyCall): number {
  if (call.localUserId !== null) return call.localUserId;
  throw forbidden("These records are kept in the accountant's own program.");
}

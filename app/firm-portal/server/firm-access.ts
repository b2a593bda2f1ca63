// Who of the firm may do what in the portal of a company. Requests name the company in their path or body, and the one that is
// open in the page counts for nothing.

import { fieldsOf, isEmptyField } from '../../frame/common/field-rules.ts';
import { findOpenBooks } from '../../frame/server/access/guards.ts';
import { type Author, actorOf } from '../../frame/server/audit.ts';
import { badRequest, forbidden, notFound } from '../../frame/server/refusal.ts';
import { type Route, readId, type SignedInCall } from '../../frame/server/routes.ts';

export interface FirmCall extends SignedInCall {
  companyId: number;
}

/** 'manage': whom the portal lets in, and what it shows. Accountants do that beside those who manage the company. */
type Need = 'read' | 'write' | 'manage';

const managers = ['admin', 'manager', 'accountant'];

interface FirmRoute {
  method: Route['method'];
  path: string;
  needs: Need;
  failure: string;
  bodyLimit?: number;
  handle(call: FirmCall): unknown;
}

/** Routes for the firm's people, in the company that a request names. */
export function firmRoutes(routes: readonly FirmRoute[]): Route[] {
  return routes.map(({ needs, handle, ...route }) => ({
    ...route,
    access: 'signedIn',
    handle: async (call) => handle(await requireFirmCompanyAccess(call, needs)),
  }));
}

async function requireFirmCompanyAccess(call: SignedInCall, need: Need): Promise<FirmCall> {
  const named = call.params.companyId ?? fieldsOf(call.body).companyId;
  if (isEmptyField(named)) throw badRequest('Company ID is required');
  const companyId = readId(named);
  if (companyId === null || !(await isOpen(call, companyId, need)))
    throw forbidden('Access denied to this company', { code: 'ACCESS_DENIED' });
  return Object.assign(call, { companyId });
}

/** For rows that a request names by their id alone: those of other companies look like missing ones. */
export async function requireFirmRow(
  call: SignedInCall,
  row: { company_id: number } | undefined,
  need: Need,
  missing: string,
): Promise<void> {
  if (!row || !(await isOpen(call, row.company_id, need))) throw notFound(missing);
}

/** False where the caller sees nothing of the company's books. Who sees them and may do less is told so. */
async function isOpen(call: SignedInCall, companyId: number, need: Need): Promise<boolean> {
  if ((await findOpenBooks(call, [companyId], 'read')).length === 0) return false;
  if (need === 'read') return true;
  const [books] = await findOpenBooks(call, [companyId], 'write');
  if (!books) throw forbidden('Insufficient permissions for this action');
  if (need === 'manage' && !managers.includes(books.role))
    throw forbidden('Only administrators, managers and accountants can do this.');
  return true;
}

export const firmAuthor = (call: SignedInCall, companyId: number): Author => ({
  companyId,
  userId: call.localUserId,
  actor: actorOf(call),
});

import { isAdminOfCompany } from '../../../frame/server/access/guards.ts';
import { forbidden } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';

/** Whoever moves the books has a grant for it. Administrators may look after them. */
export async function requireOperator(call: CompanyCall): Promise<void> {
  if (call.user.grantKind === 'white-glove' || (await isAdminOfCompany(call, call.companyId))) return;
  throw forbidden('This is for the people who move the books, and for administrators.');
}

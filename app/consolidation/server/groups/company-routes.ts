// What the user's companies are to each other: who may be a partner, whom customers and vendors stand for, and the accounts
// that transfers and eliminations choose from.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { isLocalPerson, readPartnerCompany } from '../../../frame/server/access/guards.ts';
import { actorOf, auditChange } from '../../../frame/server/audit.ts';
import { getCompaniesByUser } from '../../../frame/server/companies.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { forbidden, notFound } from '../../../frame/server/refusal.ts';
import { pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { customerKind, type PartyKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import type { PartyRow } from '../../../parties/server/parties.ts';
import type { CompanyAccount } from '../../common/groups.ts';
import { requireOwnCompanies } from './groups.ts';

export const companyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/consolidation/eligible-partners',
    access: 'signedIn',
    failure: 'Failed to list eligible partners',
    handle: async (call) => {
      // A remote accountant and a key know one company only.
      const companies = isLocalPerson(call) ? await getCompaniesByUser(call.user.id) : [];
      // With companies 3, 5 and 8 and a call that states company 5, the answer is 3 and 8. A
      // caller who is not local gets an empty list instead of a refusal.
      return companies.filter(({ id }) => id !== call.statedCompanyId).map(({ id, name }) => ({ id, name }));
    },
  },
  {
    method: 'GET',
    path: '/api/consolidation/companies/:companyId/accounts',
    access: 'signedIn',
    failure: 'Failed to list accounts',
    handle: async (call) => {
      const companyId = readId(call.params.companyId);
      // An id that cannot be read gets the same words as a company of somebody else, so both cases
      // look alike to the caller.
      if (companyId === null) throw forbidden('You do not own that company');
      // Has to come before the query, which filters by company id alone and knows nothing of the
      // user.
      await requireOwnCompanies(call, [companyId]);
      // IS NOT FALSE keeps accounts whose is_active is null as well as those where it is true. The
      // id at the end settles ties, so the order is the same at each call.
      const { rows } = await database.query<CompanyAccount>(
        `SELECT id, account_name, account_number, account_type, system_account_type FROM accounts
         WHERE company_id = $1 AND is_active IS NOT FALSE ORDER BY account_number NULLS LAST, account_name, id`,
        [companyId],
      );
      return rows;
    },
  },
  partnerRoute(customerKind),
  partnerRoute(vendorKind),
];

/**
 * Customers and vendors share this one handler and differ only in what their kind supplies. The
 * table name goes into the path and to updateRow, so it has to come from the kind and not from the
 * request.
 */
function partnerRoute(kind: PartyKind): Route {
  const { table, entityType, word, nameColumn } = kind;
  return {
    method: 'PATCH',
    path: `/api/${table}/:id/intercompany-partner`,
    failure: `Failed to update ${entityType}`,
    handle: async (call) => {
      const { companyId } = call;
      // Settled before the transaction opens, so a refusal here leaves nothing to roll back.
      const partnerId = await readPartnerCompany(call, fieldsOf(call.body).intercompany_partner_company_id);
      const id = pathId(call, `${word} not found`);
      return transaction(async (client) => {
        const columns = { intercompany_partner_company_id: partnerId };
        // Both the company of the call and the id are handed over, and no row back means not
        // found. Throwing inside the transaction also undoes what was done in it.
        const party = await updateRow<PartyRow>(client, table, companyId, id, columns);
        if (!party) throw notFound(`${word} not found`);
        auditChange(
          client,
          companyId,
          actorOf(call),
          entityType,
          id,
          'update',
          `${word} updated: ${party[nameColumn]}`,
        );
        return { id, ...columns };
      });
    },
  };
}

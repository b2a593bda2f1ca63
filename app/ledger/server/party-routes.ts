// The routes of customers and vendors: what both have in common, and what each has of its own.
import type { CheckedBody } from '../../frame/common/field-rules.ts';
import { actorOf, auditAfterCommit } from '../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../frame/server/database.ts';
import { readPaging } from '../../frame/server/paging.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { acceptedBody, type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import type { Columns } from '../../frame/server/rows.ts';
import { type PartyPayload, validateCustomerData, validateVendorData } from '../common/party-payload.ts';
import { invalidateReportCache } from './balances.ts';
import { contactRoutes } from './contact-routes.ts';
import { customerContacts, vendorContacts } from './contacts.ts';
import {
  customerColumns,
  readCustomers,
  readOverrideBody,
  readReminderOverride,
  saveReminderOverride,
  summarizeCustomers,
} from './customers.ts';
import {
  camelCased,
  customerKind,
  deleteParty,
  findParty,
  insertParty,
  type PartyFilter,
  type PartyKind,
  type PartyRow,
  readPartnerCompany,
  setPartiesActive,
  updateParty,
  vendorKind,
} from './parties.ts';
import { readStatusChange } from './status-change.ts';
import { readVendors, vendorColumns } from './vendors.ts';

const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');
/**
 * Only the exact text `true` counts; `1`, `TRUE` or a missing parameter leave inactive parties
 * out.
 */
const includeInactive = (call: CompanyCall) => call.query.includeInactive === 'true';
/**
 * A missing search and one of nothing but spaces both become the empty text.
 */
const filterOf = (call: CompanyCall): PartyFilter => ({
  includeInactive: includeInactive(call),
  search: call.query.search?.trim() ?? '',
});
/**
 * Null means that the caller asked for no pages. An empty `page=` is not undefined and therefore
 * goes to readPaging.
 */
const pagingOf = (call: CompanyCall) => (call.query.page === undefined ? null : readPaging(call.query));

/**
 * The path `/api/customers/summary` also fits `/api/customers/:id`, so it stands before the common
 * routes, where a router that takes the first match finds it. The functions called at the end of
 * the list are declared further down, which works because function declarations are hoisted.
 */
export const partyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/customers',
    handle: (call) => readCustomers(database, call.companyId, includeInactive(call)),
  },
  {
    method: 'GET',
    path: '/api/customers/summary',
    handle: async (call) => {
      const { customers, pagination } = await summarizeCustomers(
        database,
        call.companyId,
        filterOf(call),
        pagingOf(call),
      );
      // The shape depends on the request: without `page` the answer is the bare list, with it an
      // object that holds the list and its pagination. The vendors' list does the same, and
      // callers of either form rely on it.
      return pagination ? { customers, pagination } : customers;
    },
  },
  {
    method: 'GET',
    path: '/api/customers/:id/reminder-settings',
    failure: 'Failed to get reminder settings',
    handle: (call) => readReminderOverride(database, call.companyId, customerId(call)),
  },
  {
    method: 'PUT',
    path: '/api/customers/:id/reminder-settings',
    failure: 'Failed to update reminder settings',
    handle: async (call) => {
      // The body is read before the customer's id, so a body that is refused never reaches the
      // database.
      const override = readOverrideBody(call.body);
      const settings = await saveReminderOverride(call.companyId, customerId(call), override, actorOf(call));
      return { message: 'Reminder settings updated', settings };
    },
  },
  {
    method: 'GET',
    path: '/api/vendors',
    handle: async (call) => {
      const { vendors, pagination } = await readVendors(database, call.companyId, filterOf(call), pagingOf(call));
      return pagination ? { vendors, pagination } : vendors;
    },
  },
  {
    method: 'GET',
    path: '/api/entities',
    handle: async ({ companyId }) => {
      // Customers and vendors are numbered separately: customer 7 and vendor 7 can both be in the
      // list, so an id means something only together with its `type`. UNION ALL is enough, since
      // that type keeps any two rows apart.
      const { rows } = await database.query<{ id: number; name: string; type: string }>(
        `SELECT id, customer_name AS name, 'customer' AS type FROM customers WHERE company_id = $1 AND is_active
         UNION ALL
         SELECT id, vendor_name, 'vendor' FROM vendors WHERE company_id = $1 AND is_active`,
        [companyId],
      );
      // Sorted here and not in SQL, so the order doesn't depend on the database's collation. When
      // two names compare as equal, the 0 lets the type decide, which puts the customer before the
      // vendor.
      return rows.sort((a, b) => byName.compare(a.name, b.name) || a.type.localeCompare(b.type));
    },
  },
  ...savingRoutes(customerKind, validateCustomerData, async (_client, call, fields) => ({
    ...customerColumns(fields),
    ...('intercompanyPartnerCompanyId' in fields && {
      intercompany_partner_company_id: await readPartnerCompany(call, fields.intercompanyPartnerCompanyId),
    }),
  })),
  ...savingRoutes(vendorKind, validateVendorData, async (client, call, fields) => ({
    ...(await vendorColumns(client, call.companyId, fields)),
    intercompany_partner_company_id: await readPartnerCompany(call, fields.intercompanyPartnerCompanyId),
  })),
  ...commonRoutes(customerKind),
  ...commonRoutes(vendorKind),
  ...contactRoutes(customerContacts),
  ...contactRoutes(vendorContacts),
];

/**
 * Made once, since building a collator costs far more than comparing with it. It stands below the
 * routes that use it, which works because they read it only when a request comes in.
 */
const byName = new Intl.Collator('en');

/**
 * Creates the POST and PUT routes of one kind. `check` validates the body, and `columnsOf` turns
 * the accepted fields into columns, with the transaction at hand for what it must look up. For
 * customers the partner company becomes a column only if the field was sent, so an update without
 * it leaves the stored partner alone.
 */
function savingRoutes(
  kind: PartyKind,
  check: (body: unknown) => CheckedBody<PartyPayload>,
  columnsOf: (client: Transaction, call: CompanyCall, fields: Record<string, unknown>) => Promise<Columns>,
): Route[] {
  const { table, entityType, word, nameColumn } = kind;
  // What creating and updating share; only `write` differs. All of it runs in one transaction, so
  // an error at any step undoes the write.
  const save = (
    call: CompanyCall,
    action: string,
    write: (client: Transaction, columns: Columns) => Promise<PartyRow>,
  ) =>
    transaction(async (client) => {
      // Keys are converted first, because `check` and `columnsOf` know the fields by their camel
      // case names, such as `intercompanyPartnerCompanyId`.
      const fields = acceptedBody(check(camelCased(call.body)));
      const party = await write(client, await columnsOf(client, call, fields));
      // Runs with the transaction's client, so that it belongs to the same unit of work as the
      // write.
      await invalidateReportCache(call.companyId, client);
      // The past tense is made by adding a "d": "create" gives "created" and "update" gives
      // "updated". A new action has to end in "e" for these sentences to read right.
      const summary = `${word} ${action}d: ${party[nameColumn]}`;
      auditAfterCommit(client, call.companyId, actorOf(call), entityType, party.id, action, summary);
      // The id is given twice, under the name of its kind, built from `entityType`, and as plain
      // `id`.
      return { message: `${word} ${action}d successfully`, [`${entityType}Id`]: party.id, id: party.id };
    });
  return [
    {
      method: 'POST',
      path: `/api/${table}`,
      handle: async (call) =>
        created(await save(call, 'create', (client, columns) => insertParty(client, kind, call.companyId, columns))),
    },
    {
      method: 'PUT',
      path: `/api/${table}/:id`,
      handle: (call) =>
        save(call, 'update', async (client, columns) => {
          // One sentence serves both an id that can't be read from the path and one that fits no
          // party of this company. The throw happens inside the transaction, before the cache and
          // the audit log are touched.
          const missing = `${word} not found`;
          const party = await updateParty(client, kind, call.companyId, pathId(call, missing), columns);
          if (!party) throw notFound(missing);
          return party;
        }),
    },
  ];
}

/**
 * Creates the routes that need no knowledge of a kind's own fields: reading one party, deleting it
 * and switching it on or off. Table, words and name column all come from `kind`.
 */
function commonRoutes(kind: PartyKind): Route[] {
  const { table, entityType, word, nameColumn } = kind;
  const partyId = (call: CompanyCall) => pathId(call, `${word} not found`);
  return [
    {
      method: 'GET',
      path: `/api/${table}/:id`,
      failure: `Failed to fetch ${entityType}`,
      handle: (call) => findParty(database, kind, call.companyId, partyId(call)),
    },
    {
      method: 'DELETE',
      path: `/api/${table}/:id`,
      handle: async (call) => {
        // deleteParty answers the name, because the row can't be asked for it afterwards. It also
        // gets the actor, as this route writes no audit record itself.
        const name = await deleteParty(kind, call.companyId, partyId(call), actorOf(call));
        return { message: `${word} "${name}" deleted successfully` };
      },
    },
    {
      method: 'PATCH',
      path: `/api/${table}/bulk-status`,
      handle: async ({ companyId, body }) => {
        const { ids, isActive } = readStatusChange(body);
        // The count is taken from the rows that come back, not from the ids sent. If three ids are
        // sent and two rows return, the message and `updated` both say 2, and the request still
        // succeeds.
        const changed = await setPartiesActive(database, kind, companyId, ids, isActive);
        return {
          message: `${changed.length} ${entityType}(s) ${isActive ? 'activated' : 'deactivated'}`,
          updated: changed.length,
        };
      },
    },
    {
      method: 'PATCH',
      path: `/api/${table}/:id/status`,
      handle: async (call) => {
        const { isActive } = call.body;
        // Only a real boolean will do: the text "false" is truthy and would read as "activated" in
        // the message below.
        if (typeof isActive !== 'boolean') throw badRequest('isActive must be a boolean value');
        // Uses the same function as the bulk route with a list of one. Here an empty result is an
        // error, since the caller meant this very party.
        const [party] = await setPartiesActive(database, kind, call.companyId, [partyId(call)], isActive);
        if (!party) throw notFound(`${word} not found`);
        // The id goes back as the text from the path, whereas saving answers the id of the stored
        // row.
        return {
          message: `${word} "${party[nameColumn]}" ${isActive ? 'activated' : 'deactivated'} successfully`,
          [`${entityType}Id`]: call.params.id,
          isActive,
        };
      },
    },
  ];
}

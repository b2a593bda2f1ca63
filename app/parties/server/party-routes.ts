// The routes of customers and vendors: what both have in common, and what each has of its own.
import type { CheckedBody } from '../../frame/common/field-rules.ts';
import { readPartnerCompany } from '../../frame/server/access/guards.ts';
import { actorOf } from '../../frame/server/audit.ts';
import { database, readSnapshot } from '../../frame/server/database.ts';
import { readPaging } from '../../frame/server/paging.ts';
import { badRequest, notFound } from '../../frame/server/refusal.ts';
import { keyedRequest } from '../../frame/server/request-keys.ts';
import { acceptedBody, type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import type { Columns } from '../../frame/server/rows.ts';
import { readStatusChange } from '../../frame/server/switches.ts';
import { customerKind, type PartyKind, vendorKind } from '../common/party-kinds.ts';
import { type PartyPayload, validateCustomerData, validateVendorData } from '../common/party-payload.ts';
import { contactRoutes } from './contact-routes.ts';
import { customerContacts, vendorContacts } from './contacts.ts';
import {
  customerColumns,
  readCustomerNames,
  readCustomerPage,
  readCustomers,
  readOverrideBody,
  readReminderOverride,
  saveReminderOverride,
  summarizeCustomers,
} from './customers.ts';
import {
  camelCased,
  deleteParty,
  findParty,
  type PartyFilter,
  readEntities,
  saveParty,
  setPartiesActive,
  writeBriefParties,
} from './parties.ts';
import { readVendors, vendorColumns } from './vendors.ts';

const customerId = (call: CompanyCall) => pathId(call, 'Customer not found');
/**
 * Just the exact text `true` lets inactive parties in; a missing parameter, `1` or `TRUE` leaves
 * them out.
 */
const includeInactive = (call: CompanyCall) => call.query.includeInactive === 'true';
const filterOf = (call: CompanyCall): PartyFilter => ({
  includeInactive: includeInactive(call),
  search: call.query.search?.trim() ?? '',
});
/**
 * Null stands for "no page asked for", which the handlers below answer with the whole list. An
 * empty `page=` isn't undefined, so it still goes to readPaging.
 */
const pagingOf = (call: CompanyCall) => (call.query.page === undefined ? null : readPaging(call.query));

/**
 * The parties arrive as finished JSON text, not as an object, so the content type has to be set by
 * hand. It is set after the query, so a failed query leaves the reply's type alone.
 */
async function answerBrief(call: CompanyCall, kind: PartyKind): Promise<string> {
  const parties = await writeBriefParties(database, call.companyId, kind, includeInactive(call));
  call.reply.type('application/json; charset=utf-8');
  return parties;
}

export const partyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/customers',
    handle: (call) => readCustomers(database, call.companyId, filterOf(call)),
  },
  {
    method: 'GET',
    path: '/api/customers/summary',
    // The order of the checks matters. A contractor gets names only, so that test comes first;
    // otherwise `brief` or `page` in the query would lead past it to fuller answers. After that
    // `brief` wins over `page`, and neither of the first two answers looks at `search`.
    handle: (call) => {
      if (call.userRole === 'contractor') return readCustomerNames(database, call.companyId, includeInactive(call));
      if (call.query.brief === 'true') return answerBrief(call, customerKind);
      const paging = pagingOf(call);
      // A page is read in one snapshot, on the client handed in, so that whatever readCustomerPage
      // queries sees the same state. Without a page, the summary runs straight on the database.
      return paging
        ? readSnapshot((client) => readCustomerPage(client, call.companyId, filterOf(call), paging))
        : summarizeCustomers(database, call.companyId, filterOf(call), null);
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
    // The body is read before the id and before anything is saved, so a body that is refused
    // changes nothing.
    handle: async (call) => {
      const override = readOverrideBody(call.body);
      const settings = await saveReminderOverride(call.companyId, customerId(call), override, actorOf(call));
      return { message: 'Reminder settings updated', settings };
    },
  },
  {
    method: 'GET',
    path: '/api/vendors',
    // The shape of the answer depends on the query: finished JSON for `brief`, an object with
    // `vendors` and `pagination` when a page was asked for, and otherwise the bare array. Callers
    // rely on the difference, so the two list forms can't simply be merged.
    handle: async (call) => {
      if (call.query.brief === 'true') return answerBrief(call, vendorKind);
      const page = await readSnapshot((client) => readVendors(client, call.companyId, filterOf(call), pagingOf(call)));
      return page.pagination ? page : page.vendors;
    },
  },
  {
    method: 'GET',
    path: '/api/entities',
    handle: ({ companyId }) => readEntities(database, companyId),
  },
  ...savingRoutes(customerKind, validateCustomerData, async (call, fields) => ({
    ...customerColumns(fields),
    ...('intercompanyPartnerCompanyId' in fields && {
      intercompany_partner_company_id: await readPartnerCompany(call, fields.intercompanyPartnerCompanyId),
    }),
  })),
  ...savingRoutes(vendorKind, validateVendorData, async (call, fields) => ({
    ...(await vendorColumns(database, call.companyId, fields)),
    intercompany_partner_company_id: await readPartnerCompany(call, fields.intercompanyPartnerCompanyId),
  })),
  ...commonRoutes(customerKind),
  ...commonRoutes(vendorKind),
  ...contactRoutes(customerContacts),
  ...contactRoutes(vendorContacts),
];

/**
 * Builds creating and updating for one kind of party. `check` judges the body and `columnsOf`
 * turns the accepted fields into columns; both routes share `save`, where a null id means a new
 * party.
 */
function savingRoutes(
  kind: PartyKind,
  check: (body: unknown) => CheckedBody<PartyPayload>,
  columnsOf: (call: CompanyCall, fields: Record<string, unknown>) => Promise<Columns>,
): Route[] {
  const { table, entityType, word } = kind;
  const save = async (call: CompanyCall, id: number | null) => {
    // Keys are brought to camel case once, so that the check, the stored name and onlySent all
    // compare the same spelling.
    const sent = camelCased(call.body);
    // An update may leave the name out, so the stored one is put in for the check. What was sent
    // is spread last and wins: `{ phone }` is checked as the stored name plus `phone`, while a
    // sent name stays as it is.
    const named = id === null ? sent : { ...(await storedName(call, kind, id, sent)), ...sent };
    const all = await columnsOf(call, acceptedBody(check(named)));
    // Only an update with an API key is cut down to the fields it sent. A form's update keeps
    // every column, so that a field it left out is written as cleared; a new party keeps every
    // column too.
    const columns = id !== null && call.isApiKeyRequest ? onlySent(all, sent) : all;
    // The id is part of the keyed request, so the same body put to two different parties doesn't
    // pass for one request. For a new party it is null.
    const request = keyedRequest(call.companyId, { ...withoutTaxNumber(call.body), id });
    const party = await saveParty(kind, call.companyId, id, columns, actorOf(call), request);
    const message = `${word} ${id === null ? 'created' : 'updated'} successfully`;
    // The id goes out twice, under a name made from the entity type, such as `vendorId`, and as
    // plain `id`.
    return { message, [`${entityType}Id`]: party.id, id: party.id };
  };
  return [
    { method: 'POST', path: `/api/${table}`, handle: async (call) => created(await save(call, null)) },
    { method: 'PUT', path: `/api/${table}/:id`, handle: (call) => save(call, pathId(call, `${word} not found`)) },
  ];
}

/**
 * Gives the party's name under its camel-case key, or an empty object when the body has a name of
 * its own.
 */
async function storedName(call: CompanyCall, kind: PartyKind, id: number, sent: object): Promise<object> {
  // Running a one-key object through camelCased yields the field's name, so `vendor_name` becomes
  // `vendorName` by the same rule that the body went through.
  const [name] = Object.keys(camelCased({ [kind.nameColumn]: '' }));
  // Presence counts, not value: a name sent as null or empty text isn't replaced by the stored
  // one, but goes on to the check. It also saves the lookup.
  if (name! in sent) return {};
  return { [name!]: (await findParty(database, kind, call.companyId, id))[kind.nameColumn] };
}

/** Forms send the whole record, and leave out what was cleared; other programs send only what changes. */
function onlySent(columns: Columns, sent: object): Columns {
  // The column is turned into its field name, as `zelle_email` into `zelleEmail`, because `sent`
  // has camel-case keys.
  const isSent = (column: string) => Object.keys(camelCased({ [column]: '' }))[0]! in sent;
  // Columns that start with `tax_` pass even when no field of that name was sent, so whether they
  // are written is settled by what `columnsOf` returned.
  return Object.fromEntries(Object.entries(columns).filter(([column]) => isSent(column) || column.startsWith('tax_')));
}

/** Nobody may find the number out from the kept digest of the request. */
function withoutTaxNumber(body: Record<string, unknown>): Record<string, unknown> {
  // Both spellings are looked for, and only those present are rewritten, so a body without the
  // number gains no key.
  const names = ['tax_id', 'taxId'].filter((name) => name in body);
  // Keeps the last four characters: 123456789 becomes 6789, and null becomes empty text. The
  // result is a copy; the body that is saved still has the whole number.
  return { ...body, ...Object.fromEntries(names.map((name) => [name, String(body[name] ?? '').slice(-4)])) };
}

/**
 * Builds what customers and vendors share. Table, wording and name column come from `kind`, so a
 * change here reaches both.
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
        const name = await deleteParty(kind, call.companyId, partyId(call), actorOf(call));
        return { message: `${word} "${name}" deleted successfully` };
      },
    },
    {
      method: 'PATCH',
      path: `/api/${table}/bulk-status`,
      // The count is taken from the parties that setPartiesActive returns, not from the ids sent,
      // so the two may differ.
      handle: async ({ companyId, body }) => {
        const { ids, isActive } = readStatusChange(body);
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
        // Without this test the text `false` would count as true and activate the party.
        if (typeof isActive !== 'boolean') throw badRequest('isActive must be a boolean value');
        // Uses the bulk change with a list of one; an empty result is what tells that the party
        // wasn't found.
        const [party] = await setPartiesActive(database, kind, call.companyId, [partyId(call)], isActive);
        if (!party) throw notFound(`${word} not found`);
        // The id is given back as it stood in the path, while the saving routes answer with the id
        // of the saved row.
        return {
          message: `${word} "${party[nameColumn]}" ${isActive ? 'activated' : 'deactivated'} successfully`,
          [`${entityType}Id`]: call.params.id,
          isActive,
        };
      },
    },
  ];
}

/*
 * Maps the HTTP paths of deals, properties, units and leases to the functions that do the work.
 * Reads go straight to their query with the company's id. Writes pass through one of three
 * wrappers, which supply the database client and hand on the author and the body: new records go
 * through saveOnce, steps that post through postOnce, and changes through a plain transaction.
 * Refusals are thrown by the functions themselves, so the wrappers hold no business rules.
 */
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { type Author, authorOf } from '../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../frame/server/database.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { postOnce } from '../../ledger/server/journal/balances.ts';
import { listDeals, readPipeline } from './deals/deal-reads.ts';
import { closeDeal, letFallThrough, receiveCommission, reopenDeal, settleDifference } from './deals/deal-steps.ts';
import { changeDeal, createDeal } from './deals/deals.ts';
import { collectDeposit, settleLease } from './properties/deposits.ts';
import { billRent, changeLease, createLease, readRentRoll } from './properties/leases.ts';
import { createProperty, createUnit, listProperties, listUnits } from './properties/properties.ts';

/**
 * The function must return an id, as the result is a new record. It is answered through created,
 * with status 201, whereas a step answers 200.
 */
const creating = (
  path: string,
  create: (client: Transaction, author: Author, body: unknown) => Promise<{ id: number }>,
): Route => ({
  method: 'POST',
  path,
  handle: async (call: CompanyCall) =>
    created(await saveOnce(call.companyId, call.body, (client) => create(client, authorOf(call), call.body))),
});

type Step = (client: Transaction, author: Author, id: number, body: unknown) => Promise<object>;

/** A step of a deal or lease that posts. */
const step = (path: string, missing: string, take: Step): Route => ({
  method: 'POST',
  path,
  handle: (call: CompanyCall) => {
    const id = pathId(call, missing);
    // The path alone says which record is meant, so its id joins the body in what postOnce
    // compares; two leases sent the same body stay two requests. It is spread last, so an id in
    // the body cannot replace it.
    const asked = { ...fieldsOf(call.body), id };
    return postOnce(call.companyId, asked, (client) => take(client, authorOf(call), id, call.body));
  },
});

const changing = (path: string, missing: string, change: Step): Route => ({
  method: 'PATCH',
  path,
  // No guard against repeats is needed here: sending the same new values twice leaves the same
  // values.
  handle: (call: CompanyCall) =>
    transaction((client) => change(client, authorOf(call), pathId(call, missing), call.body)),
});

const [noDeal, noLease] = ['Deal not found', 'Lease not found'];

/**
 * The messages for a missing record are passed in per route, since deals and leases share the
 * wrappers. Moving out is the route refund-deposit, which runs settleLease and ends the lease even
 * if no deposit is held.
 */
export const realEstateRoutes: Route[] = [
  { method: 'GET', path: '/api/realestate/deals', handle: ({ companyId, query }) => listDeals(companyId, query) },
  creating('/api/realestate/deals', createDeal),
  changing('/api/realestate/deals/:id', noDeal, changeDeal),
  step('/api/realestate/deals/:id/close', noDeal, closeDeal),
  step('/api/realestate/deals/:id/receive-commission', noDeal, receiveCommission),
  step('/api/realestate/deals/:id/settle-difference', noDeal, settleDifference),
  step('/api/realestate/deals/:id/reopen', noDeal, reopenDeal),
  step('/api/realestate/deals/:id/fall-through', noDeal, letFallThrough),
  {
    method: 'GET',
    path: '/api/realestate/reports/pipeline',
    handle: ({ companyId, query }) => readPipeline(companyId, query),
  },
  { method: 'GET', path: '/api/pm/properties', handle: ({ companyId }) => listProperties(companyId) },
  creating('/api/pm/properties', createProperty),
  { method: 'GET', path: '/api/pm/units', handle: ({ companyId, query }) => listUnits(companyId, query.property_id) },
  creating('/api/pm/units', (client, { companyId }, body) => createUnit(client, companyId, body)),
  creating('/api/pm/leases', createLease),
  changing('/api/pm/leases/:id', noLease, changeLease),
  {
    method: 'GET',
    path: '/api/pm/rent-roll',
    handle: ({ companyId, query }) => readRentRoll(companyId, query.include_ended),
  },
  step('/api/pm/leases/:id/collect-deposit', noLease, collectDeposit),
  step('/api/pm/leases/:id/refund-deposit', noLease, settleLease),
  step('/api/pm/leases/:id/rent-invoice', noLease, billRent),
];

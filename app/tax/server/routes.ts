/*
 * Answers the page's requests about a company's tax codes. Each handler takes the company from the
 * call and passes it on with the id or body, leaving the work to the functions it calls. Ids in
 * the path are read in one of two ways, depending on how a malformed one is to be refused.
 */
import { actorOf } from '../../frame/server/audit.ts';
import { database, transaction } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../frame/server/routes.ts';
import { seedCanadianTaxCodes } from './canadian-codes.ts';
import { createTaxCode, deactivateTaxCode, readTaxCodes, setDefaultTaxCode, updateTaxCode } from './tax-codes.ts';
import { priceTaxOfPurchase } from './tax-split.ts';

const taxCodeId = (call: CompanyCall) => pathId(call, 'Tax code not found');

/** For routes that tell an id that is none from one that the company doesn't have. */
function wholeId({ params }: CompanyCall): number {
  const id = readId(params.id);
  if (id === null) throw badRequest('Invalid tax code id');
  return id;
}

export const routes: Route[] = [
  {
    method: 'GET',
    path: '/api/tax-codes',
    failure: 'Failed to load tax codes',
    handle: ({ companyId }) => readTaxCodes(database, companyId),
  },
  {
    method: 'POST',
    path: '/api/tax-codes',
    failure: 'Failed to create tax code',
    handle: async (call) => created(await createTaxCode(call.companyId, call.body, actorOf(call))),
  },
  {
    method: 'POST',
    path: '/api/tax-codes/seed-canadian',
    failure: 'Failed to add Canadian tax codes',
    // Each preset is committed by itself, so a failure midway keeps those already added. Asking
    // again adds the rest and counts the ones present as skipped.
    handle: async (call) => ({ success: true, ...(await seedCanadianTaxCodes(call.companyId, actorOf(call))) }),
  },
  {
    method: 'PUT',
    path: '/api/tax-codes/:id',
    failure: 'Failed to update tax code',
    handle: async (call) => {
      await updateTaxCode(call.companyId, taxCodeId(call), call.body, actorOf(call));
      return { success: true };
    },
  },
  {
    method: 'DELETE',
    path: '/api/tax-codes/:id',
    failure: 'Failed to deactivate tax code',
    handle: async (call) => {
      await deactivateTaxCode(call.companyId, taxCodeId(call), actorOf(call));
      return { success: true };
    },
  },
  {
    method: 'PUT',
    path: '/api/tax-codes/:id/default',
    failure: 'Failed to set default tax code',
    handle: async (call) => {
      // Only a literal false takes the default away: a body without the field, or with null or 0,
      // sets it.
      const isDefault = call.body.is_default !== false;
      await setDefaultTaxCode(call.companyId, wholeId(call), isDefault);
      return { ok: true, is_default: isDefault };
    },
  },
  {
    method: 'POST',
    path: '/api/tax-codes/:id/resolve-purchase-tax',
    failure: 'Failed to resolve purchase tax',
    // The pricing gets the transaction's client, so whatever it reads or writes through it stands
    // or falls together. The base is passed on just as the body has it.
    handle: (call) =>
      transaction((client) => priceTaxOfPurchase(client, call.companyId, wholeId(call), call.body.base)),
  },
];

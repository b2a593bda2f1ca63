// The smaller lists: custom fields, sales reps, currencies.
import { database } from '../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../frame/server/routes.ts';
import { todayLocal } from '../../frame/server/today.ts';
import {
  createDefinition,
  deleteDefinition,
  readDefinitions,
  readFieldValues,
  saveFieldValues,
  updateDefinition,
} from './custom-fields.ts';
import { convert, readCurrencies, readLatestRates, refreshRates } from './exchange-rates.ts';
import { createMatchingVendor, createSalesRep, deleteSalesRep, readSalesReps, updateSalesRep } from './sales-reps.ts';

const definitionId = (call: CompanyCall) => pathId(call, 'Custom field definition not found');
/**
 * The path of the values names the record `entityId`, since `entityType` stands beside it.
 */
const recordId = (call: CompanyCall) => pathId(call, 'There is no such record.', 'entityId');
const repId = (call: CompanyCall) => pathId(call, 'Sales rep not found');

const customFieldRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/custom-fields/definitions',
    // `entityType` is optional in the query: without it readDefinitions gets undefined.
    handle: ({ companyId, query }) => readDefinitions(database, companyId, query.entityType),
  },
  {
    method: 'POST',
    path: '/api/custom-fields/definitions',
    handle: ({ companyId, body }) => createDefinition(companyId, body),
  },
  {
    method: 'PUT',
    path: '/api/custom-fields/definitions/:id',
    handle: (call) => updateDefinition(call.companyId, definitionId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/custom-fields/definitions/:id',
    // The deletion is awaited inside the answer, so `success` is sent only if it didn't throw.
    handle: async (call) => ({ success: true, deleted: await deleteDefinition(call.companyId, definitionId(call)) }),
  },
  {
    method: 'GET',
    path: '/api/custom-fields/values/:entityType/:entityId',
    // The `!` holds because the path can't match without an `entityType`. Its text is passed on as
    // it came; this route doesn't compare it with a list of known types.
    handle: (call) => readFieldValues(database, call.companyId, call.params.entityType!, recordId(call)),
  },
  {
    method: 'POST',
    path: '/api/custom-fields/values/:entityType/:entityId',
    // Only `fields` of the body is passed on; the record comes from the path, so a body that names
    // another one has no effect.
    handle: (call) =>
      saveFieldValues(database, call.companyId, call.params.entityType!, recordId(call), call.body.fields),
  },
];

const salesRepRoutes: Route[] = [
  { method: 'GET', path: '/api/sales-reps', handle: ({ companyId }) => readSalesReps(database, companyId) },
  {
    method: 'POST',
    path: '/api/sales-reps',
    handle: async ({ companyId, body }) => created(await createSalesRep(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/sales-reps/:id',
    handle: (call) => updateSalesRep(call.companyId, repId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/sales-reps/:id/create-vendor',
    // The vendor is made from the stored sales rep, so the request's body isn't read. The answer
    // repeats the rep's id from the path so that the caller can match the two.
    handle: async (call) => {
      const vendor = await createMatchingVendor(call.companyId, repId(call));
      return created({ success: true, vendor, sales_rep_id: repId(call) });
    },
  },
  {
    method: 'DELETE',
    path: '/api/sales-reps/:id',
    // What deleteSalesRep answers isn't used; a refusal has to be thrown there to keep the message
    // from being sent.
    handle: async (call) => {
      await deleteSalesRep(call.companyId, repId(call));
      return { message: 'Sales rep deleted' };
    },
  },
];

/**
 * None of these handlers uses a company, so being signed in is enough. Each names its own
 * `failure` text.
 */
const currencyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/currencies',
    access: 'signedIn',
    failure: 'Failed to load currencies',
    handle: () => readCurrencies(database),
  },
  {
    method: 'GET',
    path: '/api/exchange-rates/latest/:baseCurrency',
    access: 'signedIn',
    failure: 'Failed to load exchange rates',
    handle: async ({ params }) => {
      // Codes are compared in capitals, so `usd` in the path asks for the rates of `USD`. The
      // answer gives the code in capitals too.
      const baseCurrency = params.baseCurrency!.toUpperCase();
      const latest = await readLatestRates(database, baseCurrency);
      // A null date means that no rates are stored for this currency. That isn't an error: the
      // answer keeps its usual shape and only gains a message.
      const message = latest.date === null ? { message: 'No rates found. Please refresh rates.' } : {};
      return { baseCurrency, ...latest, ...message };
    },
  },
  {
    method: 'POST',
    path: '/api/exchange-rates/refresh',
    access: 'signedIn',
    failure: 'Failed to refresh exchange rates',
    handle: async ({ body }) => {
      // With `||` an empty text counts as missing too, so both give `USD`. String() keeps
      // toUpperCase from failing on a value that isn't text, such as a number.
      const baseCurrency = String(body.baseCurrency || 'USD').toUpperCase();
      const ratesUpdated = await refreshRates(baseCurrency);
      const message = `Successfully updated ${ratesUpdated} exchange rates`;
      // The date is the server's own day at the time of the answer, not one that refreshRates
      // reports.
      return { success: true, baseCurrency, ratesUpdated, date: todayLocal(), message };
    },
  },
  {
    method: 'GET',
    path: '/api/exchange-rates/convert',
    access: 'signedIn',
    failure: 'Failed to convert currency',
    // The whole query goes to convert, which has to read and check the amount and the currencies
    // itself.
    handle: ({ query }) => convert(database, query),
  },
];

export const listRoutes: Route[] = [...customFieldRoutes, ...salesRepRoutes, ...currencyRoutes];

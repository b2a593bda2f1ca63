/*
 * Gathers the HTTP routes of revenue recognition into one list for the automation area. Selling
 * prices are handled here: a handler takes the company and the product id from the call, passes
 * them to a function in selling-prices.ts and lets its refusals through. Reads run straight on the
 * database, while writes hand over the author, since the price that is saved records who set it.
 * The disclosure reports only pair a path with a handler, and contracts and obligations bring
 * route lists of their own.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { contractRoutes } from './contract-routes.ts';
import {
  contractPositionHandler,
  deferredRevenueHandler,
  remainingObligationsHandler,
  revenueWaterfallHandler,
} from './disclosures.ts';
import { obligationRoutes } from './obligation-routes.ts';
import {
  listCurrentPrices,
  listSellingPrices,
  readSellingPrice,
  recomputeSellingPrice,
  setSellingPrice,
} from './selling-prices.ts';

/**
 * Gives the selling price routes with an id the same refusal text that _getOwnedItemOrFail throws
 * for a product the company does not have.
 */
const itemId = (call: CompanyCall) => pathId(call, 'Product not found');

const sellingPriceRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/items/ssp',
    failure: 'Failed to fetch SSP',
    handle: ({ companyId }) => listCurrentPrices(database, companyId),
  },
  {
    method: 'GET',
    path: '/api/items/:id/ssp',
    failure: 'Failed to fetch SSP',
    // There are two different outcomes without a price: an unknown product is refused inside
    // readSellingPrice, while a known product without a price answers null.
    handle: async (call) => {
      const price = await readSellingPrice(database, call.companyId, itemId(call));
      if (price) return price;
      // An empty answer would be an object.
      call.reply.type('application/json');
      // This is JSON text and not the value null, so a client that parses the body gets null. The
      // content type has to be set by hand because the answer is a plain string.
      return 'null';
    },
  },
  {
    method: 'POST',
    path: '/api/items/:id/ssp',
    failure: 'Failed to set SSP',
    // The save is awaited first, so created wraps the finished price and a refusal never reaches
    // it.
    handle: async (call) => created(await setSellingPrice(authorOf(call), itemId(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/items/:id/ssp/history',
    failure: 'Failed to fetch SSP history',
    handle: (call) => listSellingPrices(database, call.companyId, itemId(call)),
  },
  {
    method: 'POST',
    path: '/api/items/:id/ssp/recompute',
    failure: 'Failed to recompute SSP',
    handle: async (call) => created(await recomputeSellingPrice(authorOf(call), itemId(call), call.body)),
  },
];

const disclosureRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/reports/revenue-waterfall',
    failure: 'Failed to generate waterfall',
    handle: revenueWaterfallHandler,
  },
  { method: 'GET', path: '/api/reports/remaining-performance-obligations', handle: remainingObligationsHandler },
  {
    method: 'GET',
    path: '/api/reports/contract-asset-liability-rollforward',
    failure: 'Failed to generate rollforward',
    handle: contractPositionHandler,
  },
  { method: 'GET', path: '/api/reports/deferred-revenue-rollforward', handle: deferredRevenueHandler },
];

export const revenueRoutes: Route[] = [
  ...contractRoutes,
  ...obligationRoutes,
  ...sellingPriceRoutes,
  ...disclosureRoutes,
];

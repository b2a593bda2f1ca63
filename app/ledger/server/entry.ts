/*
 * Gathers the ledger's parts into one `Area` object: the schema, a single flat list of routes from
 * seven modules, and `openNewBooks` as its `connect`.
 */
import type { Area } from '../../frame/server/area.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { openNewBooks } from './accounts/company-start.ts';
import { currencyRoutes } from './currencies/currency-routes.ts';
import { customFieldRoutes } from './dimensions/custom-field-routes.ts';
import { dimensionRoutes } from './dimensions/dimension-routes.ts';
import { markRoutes } from './reconciliation/mark-routes.ts';
import { schema } from './schema.ts';
import { transactionRoutes } from './transactions/transaction-routes.ts';
import { periodRoutes } from './year-end/period-routes.ts';

/**
 * The routes keep the order in which they are spread here, and `openNewBooks` is handed over
 * uncalled.
 */
export const area: Area = {
  name: 'ledger',
  schema,
  routes: [
    ...transactionRoutes,
    ...markRoutes,
    ...periodRoutes,
    ...accountRoutes,
    ...dimensionRoutes,
    ...customFieldRoutes,
    ...currencyRoutes,
  ],
  connect: openNewBooks,
};

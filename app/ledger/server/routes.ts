/*
 * Joins the route lists of the ledger's areas into one flat array and defines no handler itself. A
 * new area takes part once its list is imported and spread here, as the marks and periods are.
 */
import type { Route } from '../../frame/server/routes.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { currencyRoutes } from './currencies/currency-routes.ts';
import { customFieldRoutes } from './dimensions/custom-field-routes.ts';
import { dimensionRoutes } from './dimensions/dimension-routes.ts';
import { markRoutes } from './reconciliation/mark-routes.ts';
import { transactionRoutes } from './transactions/transaction-routes.ts';
import { periodRoutes } from './year-end/period-routes.ts';

export const routes: Route[] = [
  ...transactionRoutes,
  ...markRoutes,
  ...periodRoutes,
  ...accountRoutes,
  ...dimensionRoutes,
  ...customFieldRoutes,
  ...currencyRoutes,
];

import type { Route } from '../../frame/server/routes.ts';
import { accountRoutes } from './account-routes.ts';
import { currencyRoutes } from './currency-routes.ts';
import { customFieldRoutes } from './custom-field-routes.ts';
import { dimensionRoutes } from './dimension-routes.ts';
import { partyRoutes } from './party-routes.ts';
import { periodRoutes } from './period-routes.ts';
import { salesRepRoutes } from './sales-rep-routes.ts';
import { transactionRoutes } from './transaction-routes.ts';

export const routes: Route[] = [
  ...transactionRoutes,
  ...periodRoutes,
  ...accountRoutes,
  ...partyRoutes,
  ...dimensionRoutes,
  ...customFieldRoutes,
  ...salesRepRoutes,
  ...currencyRoutes,
];

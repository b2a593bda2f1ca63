import type { Route } from '../../frame/server/routes.ts';
import { dimensionRoutes } from './dimension-routes.ts';
import { periodRoutes } from './period-routes.ts';
import { transactionRoutes } from './transaction-routes.ts';

export const routes: Route[] = [...transactionRoutes, ...periodRoutes, ...dimensionRoutes];

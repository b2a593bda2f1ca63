import type { Route } from '../../frame/server/routes.ts';
import { dimensionRoutes } from './dimension-routes.ts';

export const routes: Route[] = [...dimensionRoutes];

/*
 * Joins the routes for checks, printing and mileage into one list, in that order.
 */
import type { Route } from '../../frame/server/routes.ts';
import { checkRoutes } from './checks/check-routes.ts';
import { mileageRoutes } from './mileage/mileage-routes.ts';
import { printingRoutes } from './printing/printing-routes.ts';

export const routes: Route[] = [...checkRoutes, ...printingRoutes, ...mileageRoutes];

/*
 * Joins the area's routes into one list, parties before sales reps.
 */
import type { Route } from '../../frame/server/routes.ts';
import { partyRoutes } from './party-routes.ts';
import { salesRepRoutes } from './sales-rep-routes.ts';

export const routes: Route[] = [...partyRoutes, ...salesRepRoutes];

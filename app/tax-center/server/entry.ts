/*
 * Joins the routes for returns, packages and contractors with the schema into the one area object
 * that this module exports.
 */
import type { Area } from '../../frame/server/area.ts';
import { contractorRoutes } from './contractors/contractor-routes.ts';
import { packageRoutes } from './package/package-routes.ts';
import { returnRoutes } from './returns/return-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'tax-center',
  schema,
  routes: [...returnRoutes, ...packageRoutes, ...contractorRoutes],
};

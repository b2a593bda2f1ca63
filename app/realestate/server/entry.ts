/*
 * Bundles the routes, tables and edition of real estate into one value for the server.
 */
import type { Area } from '../../frame/server/area.ts';
import { realEstateRoutes } from './realestate-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'realestate',
  schema,
  routes: realEstateRoutes,
  edition: { key: 'real_estate', tables: ['re_deals', 'pm_properties'] },
};

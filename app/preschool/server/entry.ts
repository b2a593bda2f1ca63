/*
 * Joins the preschool's tables, routes and edition into one area for the server.
 */
import type { Area } from '../../frame/server/area.ts';
import { preschoolRoutes } from './preschool-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'preschool',
  schema,
  routes: preschoolRoutes,
  edition: { key: 'preschool', tables: ['ps_children'] },
};

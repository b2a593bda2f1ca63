/*
 * Joins the routes for strangers, clients and members with the schema into one area.
 */
import type { Area } from '../../frame/server/area.ts';
import { clientRoutes, memberRoutes, strangerRoutes } from './routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'firm portal',
  schema,
  routes: [...strangerRoutes, ...clientRoutes, ...memberRoutes],
};

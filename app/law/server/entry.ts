/*
 * Bundles the schema and the routes for matters, billing, settlements and trust into one area
 * value, bound to the `law_firm` edition and its `matters` table.
 */
import type { Area } from '../../frame/server/area.ts';
import { billingRoutes } from './billing/billing-routes.ts';
import { matterRoutes } from './matters/matter-routes.ts';
import { schema } from './schema.ts';
import { settlementRoutes } from './settlements/settlement-routes.ts';
import { trustRoutes } from './trust/trust-routes.ts';

export const area: Area = {
  name: 'law',
  schema,
  routes: [...matterRoutes, ...billingRoutes, ...settlementRoutes, ...trustRoutes],
  edition: { key: 'law_firm', tables: ['matters'] },
};

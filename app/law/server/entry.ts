import type { Area } from '../../frame/server/area.ts';
import { matterRoutes } from './matters/matter-routes.ts';
import { schema } from './schema.ts';
import { trustRoutes } from './trust/trust-routes.ts';

export const area: Area = {
  name: 'law',
  schema,
  routes: [...matterRoutes, ...trustRoutes],
  edition: { key: 'law_firm', tables: ['matters'] },
};

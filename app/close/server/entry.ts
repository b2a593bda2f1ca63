import type { Area } from '../../frame/server/area.ts';
import { closeRoutes } from './month-end/close-routes.ts';
import { monthEndSchema } from './schema.ts';

export const area: Area = {
  name: 'close',
  schema: [monthEndSchema],
  routes: closeRoutes,
};

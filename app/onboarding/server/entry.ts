import type { Area } from '../../frame/server/area.ts';
import { homeRoutes } from './home-routes.ts';
import { schema } from './schema.ts';
import { setupRoutes } from './setup/setup-routes.ts';
import { templateRoutes } from './setup/templates.ts';

export const area: Area = {
  name: 'onboarding',
  schema,
  routes: [...homeRoutes, ...setupRoutes, ...templateRoutes],
};

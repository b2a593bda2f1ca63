import type { Area } from '../../frame/server/area.ts';
import { remoteCallerRules } from './remote-callers.ts';
import { schema } from './schema.ts';
import { workspaceRoutes } from './workspace/workspace-routes.ts';
import { workspaceSchema } from './workspace/workspace-schema.ts';

export const area: Area = {
  name: 'practice',
  schema: [...schema, ...workspaceSchema],
  routes: workspaceRoutes,
  callers: remoteCallerRules,
};

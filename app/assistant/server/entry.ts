/*
 * Joins the assistant's tables and routes into one area for the frame to mount.
 */
import type { Area } from '../../frame/server/area.ts';
import { beforeKeysAreForgotten } from '../../frame/server/request-keys.ts';
import { schema } from './schema.ts';
import { speechRoutes } from './speech/speech-route.ts';
import { settleSavedItems } from './staged/staged.ts';
import { stagedRoutes } from './staged/staged-routes.ts';
import { toolRoutes } from './tools/data-tools.ts';
import { turnRoutes } from './turns/agent-turn.ts';
import { cloudRoutes } from './turns/cloud-routes.ts';

export const area: Area = {
  name: 'assistant',
  schema,
  routes: [...turnRoutes, ...cloudRoutes, ...toolRoutes, ...stagedRoutes, ...speechRoutes],
  // Saved items are settled before old request keys go, since afterwards nothing would link an
  // item to what was saved under its key.
  connect: () => beforeKeysAreForgotten(() => settleSavedItems()),
};

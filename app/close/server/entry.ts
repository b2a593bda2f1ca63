/*
 * Joins the schemas, routes and jobs of month-end close, packs and sharing into one object, which
 * the server takes as the area named close.
 */
import type { Area } from '../../frame/server/area.ts';
import { closeRoutes } from './month-end/close-routes.ts';
import { packRoutes } from './packs/pack-routes.ts';
import { noticeSchema, packSchema, shareSchema } from './packs/pack-schema.ts';
import { packJob } from './packs/scheduler.ts';
import { monthEndSchema } from './schema.ts';
import { sharingJob } from './sharing/publishing.ts';

export const area: Area = {
  name: 'close',
  schema: [monthEndSchema, packSchema, noticeSchema, shareSchema],
  routes: [...closeRoutes, ...packRoutes],
  jobs: [sharingJob, packJob],
};

/*
 * Gathers what the matching area consists of into one value: its schema, six route lists joined
 * into a single flat one, and matchFeeds, which is handed over under connect without being called
 * here.
 */
import type { Area } from '../../frame/server/area.ts';
import { acceptRoutes } from './accepting/accept-routes.ts';
import { categorizingRoutes } from './categorizing/categorizing-routes.ts';
import { documentRoutes } from './documents/document-routes.ts';
import { lineRoutes } from './lines/line-routes.ts';
import { ruleRoutes } from './rules/rule-routes.ts';
import { matchFeeds } from './runs/matching-run.ts';
import { runRoutes } from './runs/run-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'matching',
  schema,
  routes: [...lineRoutes, ...acceptRoutes, ...documentRoutes, ...ruleRoutes, ...runRoutes, ...categorizingRoutes],
  connect: matchFeeds,
};

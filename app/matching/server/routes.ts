/*
 * Joins the six route lists of the matching area into one flat array, with the line routes first;
 * within it each list keeps its own order.
 */
import type { Route } from '../../frame/server/routes.ts';
import { acceptRoutes } from './accepting/accept-routes.ts';
import { categorizingRoutes } from './categorizing/categorizing-routes.ts';
import { documentRoutes } from './documents/document-routes.ts';
import { lineRoutes } from './lines/line-routes.ts';
import { ruleRoutes } from './rules/rule-routes.ts';
import { runRoutes } from './runs/run-routes.ts';

export const routes: Route[] = [
  ...lineRoutes,
  ...acceptRoutes,
  ...documentRoutes,
  ...ruleRoutes,
  ...runRoutes,
  ...categorizingRoutes,
];

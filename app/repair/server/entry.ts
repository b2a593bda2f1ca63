/*
 * Gathers the schema, routes and jobs for repairing books into one object, through which the
 * server can take them up.
 */
import type { Area } from '../../frame/server/area.ts';
import { balanceRebuild } from './balance-rebuild.ts';
import { ledgerRoutes } from './ledger/ledger-routes.ts';
import { reviewRoutes } from './review/review-routes.ts';
import { reviewJob } from './review-job.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'repair',
  schema,
  routes: [...ledgerRoutes, ...reviewRoutes],
  jobs: [balanceRebuild, reviewJob],
};

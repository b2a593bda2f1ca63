/*
 * Joins the route lists of the reports' parts into one flat array and offers it, together with the
 * schema, as the area named 'reports'; a further list of routes has to be spread in here to belong
 * to it.
 */
import type { Area } from '../../frame/server/area.ts';
import { boardRoutes } from './board/board-routes.ts';
import { exportRoutes } from './exports/export-routes.ts';
import { ledgerFileRoutes } from './exports/ledger-files.ts';
import { memorizedReportRoutes } from './memorized/memorized-report-routes.ts';
import { paperRoutes } from './paper/paper-routes.ts';
import { datePresetRoutes } from './report-dates.ts';
import { reportRoutes } from './routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'reports',
  schema,
  routes: [
    ...datePresetRoutes,
    ...exportRoutes,
    ...ledgerFileRoutes,
    ...memorizedReportRoutes,
    ...boardRoutes,
    ...paperRoutes,
    ...reportRoutes,
  ],
};

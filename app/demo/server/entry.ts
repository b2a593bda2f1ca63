/*
 * Registers the demo with the server: schema, routes, two jobs and a first round of keeping.
 */
import type { Area } from '../../frame/server/area.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { demoJob, keepDemo } from './keeping.ts';
import { routes } from './routes.ts';
import { schema } from './schema.ts';
import { statisticsJob } from './statistics.ts';

export const area: Area = {
  name: 'demo',
  schema,
  routes,
  jobs: [demoJob, statisticsJob],
  accompany() {
    // Nothing awaits this round, so its failure has to be caught here.
    if (isDemoMode()) keepDemo().catch((error) => console.error('The demo could not be prepared:', error));
    return () => {};
  },
};

import { auditRoutes } from './audit-routes.ts';
import { brandingRoutes } from './branding.ts';
import { installationSchema } from './cloud.ts';
import { editionRoutes } from './editions.ts';
import { healthRoutes } from './health/health-routes.ts';
import { memoryRoutes } from './health/memory-monitor.ts';
import { languageModelRoutes, languageModelSchema } from './language-model.ts';
import { requestKeyJob, requestKeySchema } from './request-keys.ts';
import { secureAddressRoutes } from './secure/own-address.ts';
import type { Area } from './server.ts';
import { tenancySchema } from './tenancy-schema.ts';

export const area: Area = {
  name: 'frame',
  schema: [...tenancySchema, installationSchema, requestKeySchema, languageModelSchema],
  routes: [
    ...healthRoutes,
    ...memoryRoutes,
    ...brandingRoutes,
    ...auditRoutes,
    ...editionRoutes,
    ...secureAddressRoutes,
    ...languageModelRoutes,
  ],
  jobs: [requestKeyJob],
};

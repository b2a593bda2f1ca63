/*
 * Gathers the schemas, routes and the job of the frame's modules into one `area` value, and runs
 * none of them itself. What a module offers as a list is spread, a single schema or job stands as
 * it is, so each property is one flat list.
 */
import type { Area } from './area.ts';
import { brandingRoutes } from './branding.ts';
import { installationSchema } from './cloud.ts';
import { healthRoutes } from './health/health-routes.ts';
import { memoryRoutes } from './health/memory-monitor.ts';
import { auditRoutes } from './internal/audit-routes.ts';
import { editionRoutes } from './internal/editions.ts';
import { tenancySchema } from './internal/tenancy-schema.ts';
import { languageModelRoutes, languageModelSchema } from './language-model.ts';
import { requestKeyJob, requestKeySchema } from './request-keys.ts';
import { secureAddressRoutes } from './secure/own-address.ts';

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

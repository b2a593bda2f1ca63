// What the frame itself answers: probes, brand and version, the audit log, and the key of the language model.
import { auditRoutes } from './audit-routes.ts';
import { brandingRoutes } from './branding.ts';
import { healthRoutes } from './health/health-routes.ts';
import { memoryRoutes } from './health/memory-monitor.ts';
import { languageModelRoutes } from './language-model.ts';
import type { Route } from './routes.ts';
import { secureAddressRoutes } from './secure/own-address.ts';

export const frameRoutes: Route[] = [
  ...healthRoutes,
  ...memoryRoutes,
  ...brandingRoutes,
  ...auditRoutes,
  ...secureAddressRoutes,
  ...languageModelRoutes,
];

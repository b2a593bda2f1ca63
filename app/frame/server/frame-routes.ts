// What the frame itself answers: probes, brand and version, and the audit log.
import { auditRoutes } from './audit-routes.ts';
import { brandingRoutes } from './branding.ts';
import { healthRoutes } from './health/health-routes.ts';
import { memoryRoutes } from './health/memory-monitor.ts';
import type { Route } from './routes.ts';

export const frameRoutes: Route[] = [...healthRoutes, ...memoryRoutes, ...brandingRoutes, ...auditRoutes];

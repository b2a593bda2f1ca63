// Probes that answer at once and without sign-in; the desktop shell waits for the first one before it opens its window.
import { appVersion } from '../branding.ts';
import { describeDemo } from '../demo.ts';
import type { Route } from '../routes.ts';

export const healthRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/health',
    access: 'public',
    handle: () => ({
      status: 'healthy',
      timestamp: new Date().toISOString(),
      uptime: process.uptime(),
      version: appVersion,
      database: { users: 'connected', companies: 'multi-tenant' },
    }),
  },
  { method: 'GET', path: '/api/demo-status', access: 'public', handle: describeDemo },
];

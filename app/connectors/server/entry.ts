/*
 * Gathers what the connectors contribute to the server into one area: their schema, routes,
 * background jobs, rules for callers with API keys, and the intake of webhooks. Routes and jobs
 * are joined from lists that their own modules keep, and the passes are derived from the list of
 * connectors. Nothing is decided here.
 */
import type { Area } from '../../frame/server/area.ts';
import { apiKeyRoutes } from './api-key-routes.ts';
import { apiKeyRules } from './api-keys.ts';
import { bridgeJob, noteOwnPort } from './bridge/bridge.ts';
import { connectors } from './connectors.ts';
import { integrationRoutes } from './integration-routes.ts';
import { mappingRoutes } from './mapping-routes.ts';
import { platformQueueJob } from './platform/platform-queue.ts';
import { platformRoutes } from './platform/platform-routes.ts';
import { platformSyncJob } from './platform/platform-sync.ts';
import { emptyingJob } from './runtime/events.ts';
import { passesOf } from './runtime/passes.ts';
import { schema } from './schema.ts';
import { deliveryJob, historyJob } from './webhooks/deliveries.ts';
import { queueEvents, takeEvents } from './webhooks/event-queue.ts';
import { webhookRoutes } from './webhooks/webhook-routes.ts';

export const area: Area = {
  name: 'connectors',
  schema,
  routes: [...apiKeyRoutes, ...webhookRoutes, ...integrationRoutes, ...mappingRoutes, ...platformRoutes],
  jobs: [deliveryJob, historyJob, emptyingJob, bridgeJob, platformQueueJob, platformSyncJob, ...passesOf(connectors)],
  callers: apiKeyRules,
  webhooks: queueEvents,
  // The port is noted before events are taken, and what takeEvents returns is handed on to the
  // caller.
  accompany: (port) => {
    noteOwnPort(port);
    return takeEvents();
  },
};

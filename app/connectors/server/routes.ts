// What the connections to outside programs and services answer.
import type { Route } from '../../frame/server/routes.ts';
import { apiKeyRoutes } from './api-key-routes.ts';
import { webhookRoutes } from './webhooks/webhook-routes.ts';

export const routes: Route[] = [...apiKeyRoutes, ...webhookRoutes];

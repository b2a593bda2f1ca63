/*
 * Gathers the branding, template and e-mail template routes into one list and hands them over with
 * the schema as one area.
 */
import type { Area } from '../../frame/server/area.ts';
import { emailTemplateRoutes } from './mail/email-template-routes.ts';
import { brandingRoutes } from './paper/branding-routes.ts';
import { schema } from './schema.ts';
import { templateRoutes } from './templates/template-routes.ts';

export const area: Area = {
  name: 'documents',
  schema,
  routes: [...brandingRoutes, ...templateRoutes, ...emailTemplateRoutes],
};

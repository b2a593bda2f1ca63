/*
 * Joins the route lists for branding, templates and e-mail texts into one list, in that order.
 */
import type { Route } from '../../frame/server/routes.ts';
import { emailTemplateRoutes } from './mail/email-template-routes.ts';
import { brandingRoutes } from './paper/branding-routes.ts';
import { templateRoutes } from './templates/template-routes.ts';

export const routes: Route[] = [...brandingRoutes, ...templateRoutes, ...emailTemplateRoutes];

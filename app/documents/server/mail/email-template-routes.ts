/*
 * Declares the HTTP endpoints through which a company reads and changes its e-mail texts and
 * signature. Each handler passes on the companyId of the call, so the path names a template type
 * but no company. The routes that write name the manager role; the read names none.
 */
import type { Route } from '../../../frame/server/routes.ts';
import { readEmailTemplates, resetEmailTemplate, saveEmailSignature, saveEmailTemplate } from './email-templates.ts';

export const emailTemplateRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/email-templates',
    failure: 'Failed to fetch email templates',
    handle: ({ companyId }) => readEmailTemplates(companyId),
  },
  {
    method: 'PUT',
    path: '/api/email-templates/:type',
    roles: ['manager'],
    failure: 'Failed to save email template',
    handle: async ({ companyId, params, body }) => {
      // The save returns nothing, so the answer is built here. Without the await, success would be
      // reported before a refused type could reject.
      await saveEmailTemplate(companyId, params.type!, body);
      return { success: true, message: 'Email template saved' };
    },
  },
  {
    method: 'DELETE',
    path: '/api/email-templates/:type',
    roles: ['manager'],
    failure: 'Failed to reset email template',
    handle: async ({ companyId, params }) => {
      await resetEmailTemplate(companyId, params.type!);
      return { success: true, message: 'Template reset to default' };
    },
  },
  {
    method: 'PUT',
    path: '/api/email-signature',
    roles: ['manager'],
    failure: 'Failed to save email signature',
    handle: async ({ companyId, body }) => {
      await saveEmailSignature(companyId, body);
      return { success: true, message: 'Email signature saved' };
    },
  },
];

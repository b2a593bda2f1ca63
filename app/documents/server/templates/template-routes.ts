/*
 * Maps the HTTP calls for document templates and for a company's own fields to the functions that
 * do the work. Handlers pass on the company of the call, so an id in a path is looked up within
 * that company alone. Bodies go on unchecked, because the called functions check them and throw
 * the refusals. Creations are wrapped by created, and deletions answer with a short message.
 */
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  changeTemplateField,
  createTemplateField,
  deleteTemplateField,
  listTemplateFields,
} from './template-fields.ts';
import { changeTemplate, createTemplate, deleteTemplate, listTemplates, readTemplate } from './templates.ts';

/**
 * The text answers an id that can't be read as well: 'plain' in the path gets the same words as a
 * template that isn't there.
 */
const templateId = (call: CompanyCall) => pathId(call, 'Template not found');
const fieldId = (call: CompanyCall) => pathId(call, 'Custom field not found');

export const templateRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/invoice-templates',
    // A missing or empty kind becomes null, which lists all kinds. Logos are left out only for the
    // exact text 'false'.
    handle: ({ companyId, query }) => listTemplates(companyId, query.kind || null, query.logos !== 'false'),
  },
  {
    method: 'GET',
    path: '/api/invoice-templates/:id',
    handle: (call) => readTemplate(call.companyId, templateId(call)),
  },
  {
    method: 'POST',
    path: '/api/invoice-templates',
    handle: async ({ companyId, body }) => created(await createTemplate(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/invoice-templates/:id',
    handle: (call) => changeTemplate(call.companyId, templateId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/invoice-templates/:id',
    handle: async (call) => {
      // Awaited, so that a refusal for a missing template replaces the message.
      await deleteTemplate(call.companyId, templateId(call));
      return { message: 'Template deleted' };
    },
  },
  {
    method: 'GET',
    path: '/api/invoice-template-fields',
    // A single read needs no transaction, so it gets the database itself.
    handle: ({ companyId }) => listTemplateFields(database, companyId),
  },
  {
    method: 'POST',
    path: '/api/invoice-template-fields',
    handle: async ({ companyId, body }) => created(await createTemplateField(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/invoice-template-fields/:id',
    handle: (call) => changeTemplateField(call.companyId, fieldId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/invoice-template-fields/:id',
    handle: async (call) => {
      await deleteTemplateField(call.companyId, fieldId(call));
      return { message: 'Custom field deleted' };
    },
  },
];

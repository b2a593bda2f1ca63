/*
 * Connects the calls about custom fields, and about the values that records hold in them, to
 * custom-fields.ts. Each handler passes on the company of the call, which limits the queries there
 * to that company's rows. Ids in the path go through the two helpers below.
 */
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  createDefinition,
  deleteDefinition,
  readDefinitions,
  readFieldValues,
  saveFieldValues,
  updateDefinition,
} from './custom-fields.ts';

const definitionId = (call: CompanyCall) => pathId(call, 'Custom field definition not found');
/**
 * The parameter is named because these paths call it entityId, not id.
 */
const recordId = (call: CompanyCall) => pathId(call, 'There is no such record.', 'entityId');

export const customFieldRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/custom-fields/definitions',
    handle: ({ companyId, query }) => readDefinitions(database, companyId, query.entityType),
  },
  {
    method: 'POST',
    path: '/api/custom-fields/definitions',
    handle: ({ companyId, body }) => createDefinition(companyId, body),
  },
  {
    method: 'PUT',
    path: '/api/custom-fields/definitions/:id',
    handle: (call) => updateDefinition(call.companyId, definitionId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/custom-fields/definitions/:id',
    // The await matters: a promise inside the object would reach the client as an empty object.
    handle: async (call) => ({ success: true, deleted: await deleteDefinition(call.companyId, definitionId(call)) }),
  },
  {
    method: 'GET',
    path: '/api/custom-fields/values/:entityType/:entityId',
    handle: (call) => readFieldValues(database, call.companyId, call.params.entityType!, recordId(call)),
  },
  {
    method: 'POST',
    path: '/api/custom-fields/values/:entityType/:entityId',
    // The body's fields go on unchecked, since saveFieldValues refuses whatever isn't an array.
    handle: (call) =>
      saveFieldValues(database, call.companyId, call.params.entityType!, recordId(call), call.body.fields),
  },
];

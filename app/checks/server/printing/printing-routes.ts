/*
 * Serves a company's settings for printing checks, its signature image, and the choice of printer
 * for its documents. The check settings and the signature are passed on to print-settings.ts,
 * while the printer choices are read and written here. The company comes from the request's
 * context, not from its body. Writes answer with plain success, except that saving printer choices
 * also returns what was kept.
 */
import { database, query } from '../../../frame/server/database.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { type PrintRoutes, sanitizePrintRoutes } from '../../common/print-routes.ts';
import { deleteSignature, readCheckPrintSettings, saveCheckPrintSettings, saveSignature } from './print-settings.ts';

const success = { success: true };

export const printingRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/check-print-settings',
    failure: 'Failed to fetch check print settings',
    handle: ({ companyId }) => readCheckPrintSettings(companyId),
  },
  {
    method: 'PUT',
    path: '/api/check-print-settings',
    failure: 'Failed to save check print settings',
    handle: async ({ companyId, body }) => {
      await saveCheckPrintSettings(companyId, body);
      return success;
    },
  },
  {
    method: 'POST',
    path: '/api/check-print-settings/signature',
    failure: 'Failed to upload signature image',
    handle: async ({ companyId, body }) => {
      await saveSignature(companyId, body);
      return success;
    },
  },
  {
    method: 'DELETE',
    path: '/api/check-print-settings/signature',
    failure: 'Failed to remove signature image',
    handle: async ({ companyId }) => {
      await deleteSignature(companyId);
      return success;
    },
  },
  {
    method: 'GET',
    path: '/api/print-routing-settings',
    failure: 'Failed to fetch print routing settings',
    handle: async ({ companyId }) => {
      const { rows } = await database.query<{ routes: PrintRoutes | null }>(
        'SELECT routes FROM print_routing_settings WHERE company_id = $1',
        [companyId],
      );
      // No row and a null column both read as an empty object, so the browser gets an object in
      // either case.
      return { routes: rows[0]?.routes ?? {} };
    },
  },
  {
    method: 'PUT',
    path: '/api/print-routing-settings',
    failure: 'Failed to save print routing settings',
    handle: async ({ companyId, body }) => {
      // Entries that don't fit are dropped or trimmed here, not refused.
      const routes = sanitizePrintRoutes(body.routes);
      // The stored object is replaced whole, not merged: a document kind that the request leaves
      // out loses its printer.
      await query(
        `INSERT INTO print_routing_settings (company_id, routes) VALUES ($1, $2)
         ON CONFLICT (company_id) DO UPDATE SET routes = excluded.routes, updated_at = now()`,
        [companyId, routes],
      );
      // Sends back the cleaned routes, which can differ from those sent.
      return { success: true, routes };
    },
  },
];

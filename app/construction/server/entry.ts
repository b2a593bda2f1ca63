/*
 * Presents construction to the app as an area with its schema and routes, and on connect ties the
 * two retainage checks to invoices that are deleted or changed elsewhere.
 */
import { beforeDocumentGoes, whenDocumentChanges } from '../../documents/server/documents-that-go.ts';
import type { Area } from '../../frame/server/area.ts';
import { refuseIfBuiltOn, refuseOtherAmount } from './billing/retainage.ts';
import { constructionRoutes } from './construction-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'construction',
  schema,
  routes: constructionRoutes,
  edition: { key: 'construction', tables: ['cn_jobs'] },
  connect() {
    beforeDocumentGoes('invoice', refuseIfBuiltOn);
    whenDocumentChanges('invoice', refuseOtherAmount);
  },
};

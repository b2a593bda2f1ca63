/*
 * Gathers the routes, the schema and the job of banking into one area, which is all that this
 * module exports.
 */
import type { Area } from '../../frame/server/area.ts';
import { feedRoutes } from './feeds/feed-routes.ts';
import { revocationJob } from './feeds/revocations.ts';
import { fileRoutes } from './files/file-routes.ts';
import { linkRoutes } from './links/link-routes.ts';
import { receiptRoutes } from './receipts/receipt-routes.ts';
import { schema } from './schema.ts';
import { stagingRoutes } from './staging/staging-routes.ts';
import { addTransferOwner } from './transfers/transfer-owners.ts';
import { transferRoutes } from './transfers/transfer-routes.ts';
import { vendorTransfers } from './transfers/vendor-transfers.ts';

export const area: Area = {
  name: 'banking',
  schema,
  routes: [...linkRoutes, ...feedRoutes, ...stagingRoutes, ...fileRoutes, ...receiptRoutes, ...transferRoutes],
  jobs: [revocationJob],
  // Registers the owner only when connect is called, so importing this module alone doesn't add
  // it.
  connect: () => addTransferOwner(vendorTransfers),
};

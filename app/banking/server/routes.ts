/*
 * Gathers the routes of links, feeds, staging, files, receipts and transfers into one flat list,
 * which is built once, when the module loads, in the order written.
 */
import type { Route } from '../../frame/server/routes.ts';
import { feedRoutes } from './feeds/feed-routes.ts';
import { fileRoutes } from './files/file-routes.ts';
import { linkRoutes } from './links/link-routes.ts';
import { receiptRoutes } from './receipts/receipt-routes.ts';
import { stagingRoutes } from './staging/staging-routes.ts';
import { transferRoutes } from './transfers/transfer-routes.ts';

export const routes: Route[] = [
  ...linkRoutes,
  ...feedRoutes,
  ...stagingRoutes,
  ...fileRoutes,
  ...receiptRoutes,
  ...transferRoutes,
];

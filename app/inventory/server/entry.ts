/*
 * Joins the schema and the routes of products, assemblies and stock into one area. The ledger gets
 * returnGoodsOfEntries through beforeEntriesGo only once connect is called, not on import.
 */
import type { Area } from '../../frame/server/area.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { assemblyRoutes } from './assemblies/assembly-routes.ts';
import { returnGoodsOfEntries } from './costing/document-goods.ts';
import { productRoutes } from './products/product-routes.ts';
import { schema } from './schema.ts';
import { inventoryRoutes } from './stock/inventory-routes.ts';

export const area: Area = {
  name: 'inventory',
  schema,
  routes: [...productRoutes, ...assemblyRoutes, ...inventoryRoutes],
  connect: () => beforeEntriesGo(returnGoodsOfEntries),
};

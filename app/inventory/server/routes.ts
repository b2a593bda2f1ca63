/*
 * Joins the routes of products, assemblies and stock into one list for the server.
 */
import type { Route } from '../../frame/server/routes.ts';
import { assemblyRoutes } from './assemblies/assembly-routes.ts';
import { productRoutes } from './products/product-routes.ts';
import { inventoryRoutes } from './stock/inventory-routes.ts';

export const routes: Route[] = [...productRoutes, ...assemblyRoutes, ...inventoryRoutes];

/*
 * Connects the HTTP paths for recipes, builds and their import to the functions that do the work.
 * A handler takes the company from the call, reads the id from the path where there is one, and
 * returns what the function answers. Reads are handed the shared database, while the changing
 * functions receive no client here.
 */
import { actorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import { previewBuild } from './build-lines.ts';
import { buildAssembly, readBuild, readBuildHistory } from './builds.ts';
import { importRecipes } from './recipe-import.ts';
import { readAssemblyComponents, replaceAssemblyComponents } from './recipes.ts';

/**
 * The recipe and build routes word a missing product differently, and the tests expect each
 * wording.
 */
const assemblyProductId = (call: CompanyCall) => pathId(call, 'Assembly product not found');
const assemblyId = (call: CompanyCall) => pathId(call, 'Assembly not found');

export const assemblyRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/products/:id/assembly-components',
    handle: (call) => readAssemblyComponents(database, call.companyId, assemblyProductId(call)),
  },
  {
    method: 'PUT',
    path: '/api/products/:id/assembly-components',
    handle: (call) => replaceAssemblyComponents(call.companyId, assemblyProductId(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/assembly-components/import',
    bodyLimit: 20 * 1024 * 1024,
    handle: (call) => importRecipes(call.companyId, call.body, actorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/products/:id/build-preview',
    // A missing quantity is passed on as undefined, which previewBuild reads as one.
    handle: (call) => previewBuild(database, call.companyId, assemblyId(call), call.query.quantity),
  },
  {
    method: 'POST',
    path: '/api/products/:id/build',
    handle: (call) => buildAssembly(call.companyId, assemblyId(call), call.body, actorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/products/:id/build-history',
    handle: async (call) => {
      const id = assemblyId(call);
      const history = await readBuildHistory(database, call.companyId, id, call.query.limit);
      return { assembly_id: id, history };
    },
  },
  {
    method: 'GET',
    path: '/api/inventory/builds/:id',
    // This id is that of a build, not of a product.
    handle: (call) => readBuild(database, call.companyId, pathId(call, 'Build not found')),
  },
];

/*
 * Gathers the schema and the two route lists into one exported value named parties.
 */
import type { Area } from '../../frame/server/area.ts';
import { partyRoutes } from './party-routes.ts';
import { salesRepRoutes } from './sales-rep-routes.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'parties', schema, routes: [...partyRoutes, ...salesRepRoutes] };

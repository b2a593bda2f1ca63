// Every area, in the order in which its tables are created: a table stands before those that refer to it.
import { routes as adminRoutes } from './admin/server/routes.ts';
import { schema as adminSchema } from './admin/server/schema.ts';
import type { Area } from './frame/server/server.ts';
import { tenancySchema } from './frame/server/tenancy-schema.ts';
import { routes as ledgerRoutes } from './ledger/server/routes.ts';
import { schema as ledgerSchema } from './ledger/server/schema.ts';

export const areas: Area[] = [
  { name: 'frame', schema: tenancySchema, routes: [] },
  { name: 'admin', schema: adminSchema, routes: adminRoutes },
  { name: 'ledger', schema: ledgerSchema, routes: ledgerRoutes },
];

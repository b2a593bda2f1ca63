import type { Area } from '../../frame/server/area.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { paymentRoutes } from './payments/payment-routes.ts';
import { recordRoutes } from './records/record-routes.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'portal', schema, routes: [...paymentRoutes, ...accountRoutes, ...recordRoutes] };

import type { Area } from '../../frame/server/area.ts';
import { checkRoutes } from './checks/check-routes.ts';
import { mileageRoutes } from './mileage/mileage-routes.ts';
import { printingRoutes } from './printing/printing-routes.ts';
import { schema } from './schema.ts';

export const area: Area = { name: 'checks', schema, routes: [...checkRoutes, ...printingRoutes, ...mileageRoutes] };

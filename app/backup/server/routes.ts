import type { Route } from '../../frame/server/routes.ts';
import { companyFileRoutes } from './company/company-file-routes.ts';

export const routes: Route[] = [...companyFileRoutes];

/*
 * Joins the routes of employees, payroll and providers into one list, in that order.
 */
import type { Route } from '../../frame/server/routes.ts';
import { employeeRoutes } from './employees/employee-routes.ts';
import { payrollRoutes } from './payroll-routes.ts';
import { providerRoutes } from './provider/provider-routes.ts';

export const routes: Route[] = [...employeeRoutes, ...payrollRoutes, ...providerRoutes];

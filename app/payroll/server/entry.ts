import type { Area } from '../../frame/server/area.ts';
import { employeeRoutes } from './employees/employee-routes.ts';
import { queuePaychecks } from './paychecks/paystubs.ts';
import { payrollRoutes } from './payroll-routes.ts';
import { providerRoutes } from './provider/provider-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'payroll',
  schema,
  routes: [...employeeRoutes, ...payrollRoutes, ...providerRoutes],
  connect: queuePaychecks,
};

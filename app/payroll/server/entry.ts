/*
 * Describes the payroll area to the program: its schema, its routes joined from three lists, and a
 * `connect` step that gives the print queue its reader of paystubs and ties audit entries of
 * 'payroll_run' to `seesPay`.
 */
import { queuePaystubs } from '../../checks/server/checks/print-queue.ts';
import type { Area } from '../../frame/server/area.ts';
import { limitAuditReaders } from '../../frame/server/audit.ts';
import { seesPay } from '../../ledger/common/pay-readers.ts';
import { employeeRoutes } from './employees/employee-routes.ts';
import { readPaystubs } from './paychecks/paystubs.ts';
import { payrollRoutes } from './payroll-routes.ts';
import { providerRoutes } from './provider/provider-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'payroll',
  schema,
  routes: [...employeeRoutes, ...payrollRoutes, ...providerRoutes],
  connect: () => {
    queuePaystubs(readPaystubs);
    limitAuditReaders('payroll_run', seesPay);
  },
};

// Whatever shows or moves wages. All of it is for those who run the payroll.
import { callerOf } from '../../documents/server/document-writer.ts';
import { created, pathId, type Route } from '../../frame/server/routes.ts';
import { payrollRoles as roles } from '../common/employees.ts';
import { readPaycheckSetup } from './paychecks/paycheck-setup.ts';
import { writePaycheck } from './paychecks/paychecks.ts';
import { voidPayrollRun } from './runs/payroll-run.ts';

export const payrollRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/payroll/paycheck/setup',
    roles,
    failure: 'Failed to load the paycheck form',
    handle: ({ companyId }) => readPaycheckSetup(companyId),
  },
  {
    method: 'POST',
    path: '/api/payroll/paycheck',
    roles,
    failure: 'Failed to post the paycheck',
    handle: async (call) => created(await writePaycheck(callerOf(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/payroll/import/:id/void',
    roles,
    failure: 'Failed to void the payroll run',
    handle: async (call) => ({
      success: true,
      message: 'Payroll run voided',
      ...(await voidPayrollRun(callerOf(call), pathId(call, 'Payroll run not found'))),
    }),
  },
];

// Finds a payroll that was posted before: posted again, it doubles the wages.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { RegisterPreview } from '../../common/payroll-import.ts';
import { type EmployeePay, totalsOf } from './run-entry.ts';

type SameRun = RegisterPreview['sameRun'];

/** It has the same date, gross and net; and the same employee, where only one is paid. */
export async function findSameRun(
  runner: Runner,
  companyId: number,
  employees: readonly EmployeePay[],
  paymentDate: string | null,
): Promise<SameRun> {
  const { gross, net } = totalsOf(employees);
  const onlyEmployeeId = employees.length === 1 ? employees[0]!.employeeId : null;
  const { rows } = await runner.query<NonNullable<SameRun>>(
    `SELECT id, import_date, payment_date FROM payroll_imports run
     WHERE company_id = $1 AND run_date = $2 AND status = 'completed' AND total_gross_wages = $3 AND total_net_pay = $4
       AND ($5::integer IS NULL OR EXISTS (
         SELECT FROM payroll_import_employees WHERE payroll_import_id = run.id AND COALESCE(employee_id, $5) = $5
       ))
     ORDER BY id DESC LIMIT 1`,
    [companyId, paymentDate ?? todayLocal(), centsToDecimal(gross), centsToDecimal(net), onlyEmployeeId],
  );
  return rows[0] ?? null;
}

/** Until the user has agreed to post it again. */
export async function refuseSameRun(
  client: Transaction,
  companyId: number,
  employees: readonly EmployeePay[],
  paymentDate: string | null,
  isAllowed: boolean,
): Promise<void> {
  // Two windows with the same payroll would each find no run of it yet.
  await client.query("SELECT pg_advisory_xact_lock(hashtext('payroll import'), $1)", [companyId]);
  const sameRun = await findSameRun(client, companyId, employees, paymentDate);
  if (sameRun && !isAllowed)
    throw new Refusal(409, 'A payroll with the same date and amounts is in the books already.', { sameRun });
}

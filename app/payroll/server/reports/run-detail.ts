// One payroll run with what each employee got. A paycheck can be printed again from it, with its stub.
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { PayrollRun } from '../../common/payroll-import.ts';
import type { PayrollRunDetail, RegisterLine } from '../../common/payroll-reports.ts';
import { buildPaystubLines } from '../paychecks/paystubs.ts';

/**
 * The run's own columns, joined with what its journal entry knows of the check.
 */
interface RunRow extends PayrollRun {
  run_date: string;
  check_number: string | null;
  /**
   * False also for a run that has no entry.
   */
  prints_later: boolean;
  memo: string | null;
}

/**
 * Both queries filter by company, so they can run at once: for a run of another company neither
 * finds a row, and the answer is the same as for an id that does not exist.
 */
export async function readRunDetail(companyId: number, id: number): Promise<PayrollRunDetail> {
  const [{ rows: runs }, { rows: employees }] = await Promise.all([
    database.query<RunRow>(
      `SELECT run.*, username AS imported_by_name, entry.reference_number AS check_number, entry.description AS memo,
         COALESCE(entry.print_later, FALSE) AS prints_later
       FROM payroll_imports run LEFT JOIN users ON users.id = imported_by
         LEFT JOIN transactions entry ON entry.id = run.transaction_id
       WHERE run.id = $1 AND run.company_id = $2`,
      [id, companyId],
    ),
    database.query<RegisterLine & { id: number; is_paycheck: boolean }>(
      `SELECT id, payroll_import_id, employee_name, gross_wages, federal_tax, state_tax, social_security, medicare,
         health_insurance, retirement, other_deductions, net_pay, paycheck_detail IS NOT NULL AS is_paycheck
       FROM payroll_import_employees WHERE payroll_import_id = $1 AND company_id = $2 ORDER BY employee_name, id`,
      [id, companyId],
    ),
  ]);
  const [row] = runs;
  if (!row) throw notFound('Payroll run not found');
  // The entry's columns are taken off here, as they belong to the check and not to the run.
  const { check_number: checkNumber, prints_later: printsLater, memo, ...run } = row;
  // Lines of imported registers keep no paycheck detail and give no check, nor does a paycheck
  // whose net pay is zero.
  const paycheck = employees.find((line) => line.is_paycheck && Number(line.net_pay) > 0);
  // What waits for the print queue gets its number there.
  if (!paycheck || printsLater || run.status === 'voided') return { run, employees, check: null };
  // Takes a list of line ids; here it holds one, so the first result is this paycheck's stub.
  const [splitLines] = await buildPaystubLines(database, companyId, [paycheck.id]);
  const { employee_name: payee, net_pay: amount } = paycheck;
  // Dated by run_date, which is filled even when the run has no payment date.
  return { run, employees, check: { date: run.run_date, payee, amount, memo, checkNumber, splitLines } };
}

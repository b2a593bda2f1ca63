// Where the payroll stands this year, and the runs that were posted last.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import type { PayrollRun } from '../../common/payroll-import.ts';
import type { PayrollOverview } from '../../common/payroll-reports.ts';
import { readLiabilities } from './liabilities.ts';
import { readYear } from './payroll-reports.ts';

/**
 * The limit for `readRecentRuns` only; `readHistory` goes back further, to 50 runs.
 */
const recentRuns = 5;

/** Paychecks are told apart by whom they paid. */
const onlyEmployeeSql = `CASE WHEN employee_count = 1 THEN (
    SELECT min(employee_name) FROM payroll_import_employees WHERE payroll_import_id = run.id
  ) END AS employee_name`;

/**
 * The year is settled before any query starts. It limits the totals alone: what is owed and the
 * recent runs are shown as they stand now, whichever year was asked for.
 */
export async function readOverview(companyId: number, askedYear: string | undefined): Promise<PayrollOverview> {
  const year = readYear(askedYear);
  const [totals, { liabilities, total_owed }, recent_runs] = await Promise.all([
    sumYear(companyId, year),
    readLiabilities(companyId),
    readRecentRuns(companyId),
  ]);
  return { year, totals, liabilities, total_owed, recent_runs };
}

/**
 * Only completed runs count, by their `run_date`, with the first and last day of the year
 * included. Employees are counted once over all runs: by id where there is one, otherwise by name.
 * Anna with an id in ten runs and Zoe known by name alone make 2.
 */
async function sumYear(companyId: number, year: number): Promise<PayrollOverview['totals']> {
  const { rows } = await database.query<{ [column in keyof PayrollOverview['totals']]: string | number }>(
    `SELECT count(*)::integer AS run_count, COALESCE(sum(total_gross_wages), 0) AS gross_wages,
       COALESCE(sum(total_employee_taxes), 0) AS employee_taxes, COALESCE(sum(total_deductions), 0) AS deductions,
       COALESCE(sum(total_net_pay), 0) AS net_pay, COALESCE(sum(total_employer_taxes), 0) AS employer_taxes, (
         SELECT (count(DISTINCT employee_id) + count(DISTINCT employee_name) FILTER (WHERE employee_id IS NULL))::integer
         FROM payroll_imports paid JOIN payroll_import_employees ON payroll_import_id = paid.id
         WHERE paid.company_id = $1 AND status = 'completed' AND run_date BETWEEN $2 AND $3
       ) AS employee_count
     FROM payroll_imports WHERE company_id = $1 AND status = 'completed' AND run_date BETWEEN $2 AND $3`,
    [companyId, `${year}-01-01`, `${year}-12-31`],
  );
  // An aggregate without GROUP BY gives exactly one row, even in a year without runs, and COALESCE
  // then turns the empty sums into 0.
  const { run_count, employee_count, ...sums } = rows[0]!;
  // Sums may arrive from the database as text, hence the way through cents to a number.
  const amount = (name: keyof typeof sums) => centsToNumber(toCents(sums[name])!);
  return {
    run_count: Number(run_count),
    employee_count: Number(employee_count),
    gross_wages: amount('gross_wages'),
    employee_taxes: amount('employee_taxes'),
    deductions: amount('deductions'),
    net_pay: amount('net_pay'),
    employer_taxes: amount('employer_taxes'),
  };
}

/** The latest, those that were taken back included. */
export async function readHistory(companyId: number): Promise<PayrollRun[]> {
  // The left joins keep a run in the list when its user or template cannot be found. Runs imported
  // at the same moment are ordered by id, so the order stays stable. The table must be called
  // `run` here, because the shared piece of SQL refers to `run.id`.
  const { rows } = await database.query<PayrollRun>(
    `SELECT run.*, username AS imported_by_name, template_name, ${onlyEmployeeSql} FROM payroll_imports run
       LEFT JOIN users ON users.id = imported_by
       LEFT JOIN payroll_import_templates template ON template.id = template_id
     WHERE run.company_id = $1 ORDER BY import_date DESC, run.id DESC LIMIT 50`,
    [companyId],
  );
  return rows;
}

export async function readRecentRuns(companyId: number): Promise<PayrollRun[]> {
  // Ordered as in `readHistory` and with no condition on the status, so a run that was taken back
  // shows up here although `sumYear` leaves it out.
  const { rows } = await database.query<PayrollRun>(
    `SELECT run.*, username AS imported_by_name, ${onlyEmployeeSql} FROM payroll_imports run LEFT JOIN users ON users.id = imported_by
     WHERE run.company_id = $1 ORDER BY import_date DESC, run.id DESC LIMIT $2`,
    [companyId, recentRuns],
  );
  return rows;
}

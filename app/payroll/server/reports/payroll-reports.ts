// What employees have earned: by person, by run, and this year. Only completed runs count.

import { isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type {
  EmployeeFigures,
  PayFigures,
  PayrollRegister,
  PayrollSummary,
  RegisterLine,
  RegisterRun,
  YearToDate,
} from '../../common/payroll-reports.ts';

type Query = Record<string, string | undefined>;

/**
 * Days written as yyyy-mm-dd; both ends belong to the window.
 */
interface Window {
  dateFrom: string;
  dateTo: string;
}

/**
 * Employees and totals are summed from the employee lines, so a run without lines adds nothing to
 * them. The coverage says how many completed runs the window has and how many of those are missing
 * from the figures for that reason.
 */
export async function summarizePayroll(companyId: number, query: Query): Promise<PayrollSummary> {
  const window = readWindow(query);
  const [employees, { rows }] = await Promise.all([
    sumEmployees(companyId, window),
    database.query<PayrollSummary['coverage']>(
      `SELECT count(*)::integer AS total, count(*) FILTER (
         WHERE NOT EXISTS (SELECT FROM payroll_import_employees WHERE payroll_import_id = run.id)
       )::integer AS without_detail
       FROM payroll_imports run
       WHERE company_id = $1 AND status = 'completed' AND run_date BETWEEN $2 AND $3`,
      [companyId, window.dateFrom, window.dateTo],
    ),
  ]);
  const report = 'Payroll Wage & Tax Summary';
  // A count without grouping gives one row even when no run matches, so the first row is there.
  return { report, ...window, employees, totals: addUp(employees, columns), coverage: rows[0]! };
}

/**
 * Goes by the year alone; dates in the query have no effect here.
 */
export async function readYearToDate(companyId: number, query: Query): Promise<YearToDate> {
  const year = readYear(query.year);
  const employees = await sumEmployees(companyId, yearWindow(year));
  // Limits the totals; the rows of the employees still carry all columns.
  const summed = ['gross_wages', 'federal_tax', 'state_tax', 'social_security', 'medicare', 'net_pay'] as const;
  return { year, employees, totals: addUp(employees, summed) };
}

/**
 * The lines of a run arrive as one text: read as rows, the 26,000 of a year would take the database's driver longer than
 * everything else together. Its separators are characters that no stored text has.
 */
export async function readRegister(companyId: number, query: Query): Promise<PayrollRegister> {
  const window = readWindow(query);
  // Each run's lines are joined in the order of the columns below, and readLine takes them apart
  // by position. As concat_ws leaves out nulls, a null among the values would shift the cells
  // after it. A run without lines gets null instead of a text.
  const { rows } = await database.query<Omit<RegisterRun, 'employees'> & { lines: string | null }>(
    `SELECT id, pay_period_start, pay_period_end, payment_date, source_provider, total_gross_wages, total_employee_taxes,
       total_deductions, total_net_pay, employee_count, transaction_id, (
         SELECT string_agg(concat_ws(E'\\x1f', employee_name, ${columns.join(', ')}), E'\\x1e' ORDER BY employee_name, line.id)
         FROM payroll_import_employees line WHERE payroll_import_id = run.id
       ) AS lines
     FROM payroll_imports run WHERE company_id = $1 AND status = 'completed' AND run_date BETWEEN $2 AND $3
     ORDER BY run_date DESC, id DESC`,
    [companyId, window.dateFrom, window.dateTo],
  );
  // The null of a run without lines becomes an empty list.
  const runs = rows.map(({ lines, ...run }) => ({
    ...run,
    employees: lines?.split('\x1e').map((line) => readLine(run.id, line)) ?? [],
  }));
  return { report: 'Payroll Register', ...window, runs };
}

/** Written out, since objects that are put together at run time are slower to write as JSON. */
function readLine(payroll_import_id: number, line: string): RegisterLine {
  // Cell 0 is the name and cells 1 to 9 follow the list of columns, so a column added or moved
  // there has to be changed here as well. Amounts stay text, such as '850.00'.
  const cells = line.split('\x1f');
  return {
    payroll_import_id,
    employee_name: cells[0]!,
    gross_wages: cells[1]!,
    federal_tax: cells[2]!,
    state_tax: cells[3]!,
    social_security: cells[4]!,
    medicare: cells[5]!,
    health_insurance: cells[6]!,
    retirement: cells[7]!,
    other_deductions: cells[8]!,
    net_pay: cells[9]!,
  };
}

/** In the order in which the lines of the register hold them. */
const columns = [
  'gross_wages',
  'federal_tax',
  'state_tax',
  'social_security',
  'medicare',
  'health_insurance',
  'retirement',
  'other_deductions',
  'net_pay',
] as const satisfies readonly (keyof PayFigures)[];

/** Registers of providers may name people who have no record here: they are told apart by their names. */
async function sumEmployees(companyId: number, { dateFrom, dateTo }: Window): Promise<EmployeeFigures[]> {
  // Lines with an employee id are grouped by it, whatever name each run gave, and show the name on
  // the employee's record. The inner name is filled just where the id is null, so that such people
  // form a group for each name. Two lines of 400 and 200 for one id give one row with 600 and a
  // run_count of 2.
  const { rows } = await database.query<EmployeeFigures & { name: string | null }>(
    `SELECT COALESCE(name, concat_ws(' ', first_name, last_name)) AS employee_name, paid.* FROM (
       SELECT employee_id, CASE WHEN employee_id IS NULL THEN employee_name END AS name, count(*)::integer AS run_count,
         ${columns.map((column) => `sum(${column}) AS ${column}`).join(', ')}
       FROM payroll_imports run JOIN payroll_import_employees line ON payroll_import_id = run.id
       WHERE run.company_id = $1 AND status = 'completed' AND run_date BETWEEN $2 AND $3 GROUP BY employee_id, name
     ) paid LEFT JOIN employees employee ON employee.id = employee_id
     ORDER BY gross_wages DESC, employee_name, employee_id`,
    [companyId, dateFrom, dateTo],
  );
  // The inner name has done its work in employee_name and is not part of the figures.
  return rows.map(({ name: _, ...figures }) => figures);
}

/**
 * Adds whole cents, so that no fractions creep in: '900.00' and '600.00' are 90000 + 60000 =
 * 150000 cents, which gives 1500. Without employees each total is 0.
 */
function addUp<Column extends keyof PayFigures>(
  employees: readonly EmployeeFigures[],
  summed: readonly Column[],
): Record<Column, number> {
  const totals = summed.map((column) => [
    column,
    centsToNumber(employees.reduce((sum, employee) => sum + toCents(employee[column])!, 0)),
  ]);
  return Object.fromEntries(totals);
}

/**
 * Either end may be given alone, and a missing or empty one is taken from the year:
 * dateFrom=2025-06-30 with year=2025 runs to 2025-12-31. Text that is no date, such as "soon", is
 * refused before it reaches the database. A start after the end passes and finds no runs.
 */
function readWindow({ year, dateFrom, dateTo }: Query): Window {
  const whole = yearWindow(readYear(year));
  const window = { dateFrom: dateFrom || whole.dateFrom, dateTo: dateTo || whole.dateTo };
  if (isCalendarDate(window.dateFrom) && isCalendarDate(window.dateTo)) return window;
  throw badRequest('The dates of the report must be days of the calendar');
}

function yearWindow(year: number): Window {
  return { dateFrom: `${year}-01-01`, dateTo: `${year}-12-31` };
}

/** The current year when the query names none. */
export function readYear(value: string | undefined): number {
  // Anything but four digits without a leading zero, such as "26" or "0999", also falls back to
  // the current year instead of being refused.
  return /^[1-9]\d{3}$/.test(value ?? '') ? Number(value) : Number(todayLocal().slice(0, 4));
}

// The payroll reports as tables for every way in which they leave the system.

import { centsToNumber, toCents } from '../../frame/common/money.ts';
import {
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from '../../reports/common/report-table.ts';
import type { PayFigures, PayrollRegister, PayrollSummary, RegisterRun } from './payroll-reports.ts';

/** What each column adds up. */
const columns = {
  Gross: ['gross_wages'],
  Federal: ['federal_tax'],
  State: ['state_tax'],
  'Soc. Sec.': ['social_security'],
  Medicare: ['medicare'],
  Deductions: ['health_insurance', 'retirement', 'other_deductions'],
  Net: ['net_pay'],
} satisfies Record<string, (keyof PayFigures)[]>;

/**
 * Rows of employees bring texts and the server's totals bring numbers; one row builder takes both.
 */
type Figures = PayFigures<string | number>;

/**
 * The last row shows the totals as the server sent them and adds up nothing of its own, unlike the
 * register's.
 */
export function payrollSummaryTable(summary: PayrollSummary, context: TableContext): ReportTable {
  return {
    ...headOf(summary, context),
    rows: [
      ...summary.employees.map((employee) => rowOf('line', employee.employee_name, employee)),
      rowOf('grand', 'Total', summary.totals),
    ],
  };
}

/** Runs that were stored without their employees are not left out unnoticed. */
export function describeCoverage({ coverage: { total, without_detail: missing } }: PayrollSummary): string | undefined {
  if (missing === 0) return undefined;
  return `${missing} of ${total} payroll runs in this period have no per-employee detail stored, so they are not reflected below. Runs imported from now on will be.`;
}

/** Each run with its employees; a click on its name opens it. */
export function payrollRegisterTable(register: PayrollRegister, context: TableContext): ReportTable {
  // The grand total is added up from the employees' lines, not from the runs' own totals. A run
  // without detail therefore adds nothing to it.
  return {
    ...headOf(register, context),
    rows: [
      ...register.runs.flatMap(runRows),
      rowOf('grand', 'Total', ...register.runs.flatMap((run) => run.employees)),
    ],
  };
}

function runRows(run: RegisterRun): ReportRow[] {
  const { id, payment_date: paid, source_provider: provider, transaction_id: entryId } = run;
  // A period is shown only with both its ends. If one is null, a single day is left, and the label
  // leaves the period out.
  const days = [run.pay_period_start, run.pay_period_end].filter((day) => day !== null);
  // Parts that don't apply become `false` and are filtered out before joining. A run paid on
  // 2024-03-15 with no period, no provider and a journal entry reads "Pay date 03/15/2024 •
  // manual".
  const label = [
    `Pay date ${dayOf(paid)}`,
    days.length === 2 && `Period ${days.map(dayOf).join(' – ')}`,
    provider || 'manual',
    entryId === null && 'No journal entry attached',
  ];
  // The values stay empty instead of zero, so that missing detail isn't taken for a pay of
  // nothing.
  const none: ReportRow = {
    kind: 'line',
    label: 'No per-employee detail stored for this run.',
    depth: 1,
    values: [],
    record: { type: 'payroll run', id },
  };
  // Heading first, then either the note or the employees. The total comes only from two employees
  // on, since with one it would repeat the row above it.
  return [
    {
      kind: 'section',
      label: label.filter(Boolean).join(' • '),
      depth: 0,
      values: [],
      record: { type: 'payroll run', id },
    },
    ...(run.employees.length === 0 ? [none] : []),
    ...run.employees.map((line) => ({
      ...rowOf('line', line.employee_name, line),
      record: { type: 'payroll run', id },
    })),
    ...(run.employees.length > 1 ? [rowOf('total', 'Total of this payroll', ...run.employees)] : []),
  ];
}

/**
 * Takes one set of figures for a plain row and several for a total. With none, as in a register
 * without runs, each column comes to 0.
 */
function rowOf(kind: ReportRow['kind'], label: string, ...figures: readonly Figures[]): ReportRow {
  // The values follow the key order of `columns`, from which `headOf` also takes the titles, so
  // the two stay aligned. Deductions join three fields: 50.00 + 25.50 + 4.50 gives 80.
  const values = Object.values(columns).map((names) =>
    sumOf(figures.flatMap((each) => names.map((name) => each[name]))),
  );
  return { kind, label, depth: 0, values };
}

/**
 * Adds in whole cents, because decimal fractions drift as floating-point numbers: '0.10' and
 * '0.20' become 10 + 20 = 30 cents, then 0.3. An amount that `toCents` can't read counts as 0.
 */
function sumOf(amounts: readonly (string | number)[]): number {
  return centsToNumber(amounts.reduce<number>((cents, amount) => cents + (toCents(amount) ?? 0), 0));
}

function headOf(report: PayrollSummary | PayrollRegister, { company, filters = [] }: TableContext) {
  return {
    title: report.report,
    company,
    period: describePeriod(report.dateFrom, report.dateTo),
    basis: null,
    filters,
    labelTitle: 'Employee',
    columns: Object.keys(columns).map((title): ReportColumn => ({ title, type: 'amount' })),
  };
}

/**
 * Cuts the text apart without making a `Date`, so no time zone can shift the day:
 * '2024-03-05T00:00:00Z' gives 03/05/2024. Null leaves no day part and gives '--'.
 */
function dayOf(date: string | null): string {
  const [year, month, day] = (date ?? '').slice(0, 10).split('-');
  return day ? `${month}/${day}/${year}` : '--';
}

// What the payroll screens read, as the server answers it. Sums arrive as decimal texts, totals as numbers.
import type { PrintedCheck } from '../../checks/common/printed-check.ts';
import type { PayrollRun } from './payroll-import.ts';

/**
 * The amount is a text unless told otherwise, so `PayFigures` fits an employee's sums and
 * `PayFigures<number>` the totals. The tables choose their columns by these keys: a renamed field
 * has to be renamed there too.
 */
export interface PayFigures<Amount = string> {
  gross_wages: Amount;
  federal_tax: Amount;
  state_tax: Amount;
  social_security: Amount;
  medicare: Amount;
  health_insurance: Amount;
  retirement: Amount;
  other_deductions: Amount;
  net_pay: Amount;
}

export interface EmployeeFigures extends PayFigures {
  employee_name: string;
  /**
   * Null when the figures have only a name and no employee on record to go with it.
   */
  employee_id: number | null;
  run_count: number;
}

/** `GET /api/payroll/employee-ytd?year=` */
export interface YearToDate {
  year: number;
  employees: EmployeeFigures[];
  /**
   * Three deductions are left out, so the totals don't add up by themselves: with gross 1000,
   * taxes 200 and retirement 50, net is 750 and nothing here shows the missing 50.
   */
  totals: Omit<PayFigures<number>, 'health_insurance' | 'retirement' | 'other_deductions'>;
}

/** `GET /api/reports/payroll-summary?year=&dateFrom=&dateTo=` */
export interface PayrollSummary {
  /**
   * The literal is also what the table prints as its title.
   */
  report: 'Payroll Wage & Tax Summary';
  dateFrom: string;
  dateTo: string;
  employees: EmployeeFigures[];
  totals: PayFigures<number>;
  /**
   * Runs in the period, and how many of them have no rows per employee. Above zero,
   * `describeCoverage` makes a sentence of it.
   */
  coverage: { total: number; without_detail: number };
}

export interface RegisterLine extends PayFigures {
  payroll_import_id: number;
  employee_name: string;
}

/**
 * Picked from `PayrollRun`, so that a changed type there carries over. `employees` can be empty;
 * the register then shows a note in place of the rows.
 */
export type RegisterRun = Pick<
  PayrollRun,
  | 'id'
  | 'pay_period_start'
  | 'pay_period_end'
  | 'payment_date'
  | 'source_provider'
  | 'total_gross_wages'
  | 'total_employee_taxes'
  | 'total_deductions'
  | 'total_net_pay'
  | 'employee_count'
  | 'transaction_id'
> & { employees: RegisterLine[] };

/** `GET /api/reports/payroll-register?year=&dateFrom=&dateTo=` */
export interface PayrollRegister {
  report: 'Payroll Register';
  dateFrom: string;
  dateTo: string;
  runs: RegisterRun[];
}

export interface PayFromAccount {
  id: number;
  account_number: string | null;
  account_name: string;
  /**
   * A decimal text that has to be converted before it is added up, whereas `total_owed` is already
   * a number.
   */
  balance: string;
}

export interface PayrollLiability extends PayFromAccount {
  account_type: string;
}

/** `GET /api/payroll/liabilities` */
export interface PayrollLiabilities {
  liabilities: PayrollLiability[];
  total_owed: number;
  pay_from_accounts: PayFromAccount[];
}

/** `GET /api/payroll/overview?year=` */
export interface PayrollOverview {
  year: number;
  totals: {
    run_count: number;
    employee_count: number;
    gross_wages: number;
    employee_taxes: number;
    deductions: number;
    net_pay: number;
    employer_taxes: number;
  };
  liabilities: PayrollLiability[];
  total_owed: number;
  /** The last five, voided ones too. */
  recent_runs: PayrollRun[];
}

/** `GET /api/repair/payroll-tax-misposting` */
export interface Misposting {
  affected: number;
  total_misposted: number;
  reconciled_count: number;
  lock_date: string | null;
  entries: MispostedLine[];
  target_account: { id: number; account_number: string | null; account_name: string } | null;
  needs_target_account: boolean;
  message: string;
  instructions: string;
}

export interface MispostedLine {
  id: number;
  transaction_id: number;
  transaction_date: string;
  account_id: number;
  account_name: string;
  credit: string;
  memo: string | null;
  /**
   * A number and not a boolean, so a comparison with `true` would never hold.
   */
  is_reconciled: number;
}

/** `GET /api/payroll/import/:id` */
export interface PayrollRunDetail {
  run: PayrollRun & { run_date: string };
  employees: RegisterLine[];
  /** Of a paycheck that can be printed again. */
  check: PrintedCheck | null;
}

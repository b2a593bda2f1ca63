// Paychecks that are written here, as form and server exchange them. No tax is worked out anywhere: people type what they
// have from elsewhere.
import type { PrintedCheck } from '../../checks/common/printed-check.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export type PayLineKind = 'earning' | 'withholding' | 'employer';

/** One amount of a paycheck, as the form sends it and as it is kept for the next paycheck and the paystub. */
export interface PaycheckLine {
  kind: PayLineKind;
  /** That of a standard line, or 'other' for a deduction that the user has named. */
  key: string;
  label: string;
  /** Dollars. */
  amount: number;
  /** Null for the standard account of the line. */
  account_id: number | null;
}

export interface PaycheckDetail {
  lines: PaycheckLine[];
  tax_expense_account_id: number | null;
  bank_account_id: number | null;
}

export interface AccountChoice {
  id: number;
  account_number: string | null;
  account_name: string;
}

export interface LineDefaults {
  default_account_name: string;
  /** Null as long as the company has no such account. It is created with the first paycheck. */
  default_account_id: number | null;
}

export interface StandardLine extends LineDefaults {
  kind: Exclude<PayLineKind, 'earning'>;
  key: string;
  label: string;
}

/** `GET /api/payroll/paycheck/setup` */
export interface PaycheckSetup {
  employees: { id: number; employee_name: string; employee_number: string | null }[];
  bank_accounts: AccountChoice[];
  liability_accounts: AccountChoice[];
  expense_accounts: AccountChoice[];
  lines: StandardLine[];
  other_deduction: LineDefaults;
  wage_expense: LineDefaults;
  tax_expense: LineDefaults;
  /** By the employee's id. */
  last_paychecks: Record<number, { pay_date: string; detail: PaycheckDetail }>;
}

/** The body of `POST /api/payroll/paycheck`. Withholdings and employer taxes are in `lines`, gross pay is not. */
export interface NewPaycheck {
  employee_id: number;
  pay_date: string;
  gross: number | string;
  wage_account_id: number | null;
  tax_expense_account_id: number | null;
  bank_account_id: number | null;
  check_number: string | null;
  print_later: boolean;
  lines: PaycheckLine[];
  /** After the user has agreed to pay the same again. Without it that is a 409 with `sameRun`, as for imports. */
  allow_same_run?: boolean;
  request_key: string;
}

export interface SavedPaycheck {
  /** The run's. */
  id: number;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
  /** What the check page prints: its stubs show the paystub, never the journal's lines. Null when nothing is paid out. */
  check: PrintedCheck | null;
}

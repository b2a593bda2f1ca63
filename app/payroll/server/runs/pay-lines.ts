// What a pay consists of: the amounts that registers and paychecks know, where each is kept, and to which account it goes.
import type { PayLineKind } from '../../common/paychecks.ts';

/**
 * What is withheld goes to one account for each office that is paid. Payroll liabilities are found by words of these names
 * ('payroll'), and sales taxes keep away from them.
 */
export const payableAccounts = {
  federal: { name: 'Federal Payroll Taxes Payable', number: 2310 },
  state: { name: 'State Payroll Taxes Payable', number: 2320 },
  unemployment: { name: 'Payroll Unemployment Taxes Payable', number: 2330 },
  deductions: { name: 'Payroll Deductions Payable', number: 2340 },
  /** What providers collect and pay out on a day of their own. */
  net: { name: 'Net Payroll Payable', number: 2350 },
} as const;

export type PayableAccount = keyof typeof payableAccounts;

/** The columns of `payroll_import_employees` that add up to the gross pay. */
export type PayColumn =
  | 'gross_wages'
  | 'federal_tax'
  | 'state_tax'
  | 'social_security'
  | 'medicare'
  | 'health_insurance'
  | 'retirement'
  | 'other_deductions'
  | 'employer_taxes';

export interface PayLine {
  kind: PayLineKind;
  label: string;
  column: PayColumn;
  /** Whom the amount is owed to; the gross pay has the wage expense account instead. */
  payable: PayableAccount | null;
}

/** In the order in which entries and paystubs show them. */
export const payLines = {
  gross: { kind: 'earning', label: 'Gross pay', column: 'gross_wages', payable: null },
  federal: { kind: 'withholding', label: 'Federal income tax', column: 'federal_tax', payable: 'federal' },
  social_security: { kind: 'withholding', label: 'Social Security', column: 'social_security', payable: 'federal' },
  medicare: { kind: 'withholding', label: 'Medicare', column: 'medicare', payable: 'federal' },
  state: { kind: 'withholding', label: 'State income tax', column: 'state_tax', payable: 'state' },
  health_insurance: {
    kind: 'withholding',
    label: 'Health insurance',
    column: 'health_insurance',
    payable: 'deductions',
  },
  retirement: { kind: 'withholding', label: 'Retirement', column: 'retirement', payable: 'deductions' },
  other: { kind: 'withholding', label: 'Other deductions', column: 'other_deductions', payable: 'deductions' },
  social_security_company: {
    kind: 'employer',
    label: 'Employer Social Security',
    column: 'employer_taxes',
    payable: 'federal',
  },
  medicare_company: { kind: 'employer', label: 'Employer Medicare', column: 'employer_taxes', payable: 'federal' },
  federal_unemployment: {
    kind: 'employer',
    label: 'Federal unemployment tax',
    column: 'employer_taxes',
    payable: 'unemployment',
  },
  state_unemployment: {
    kind: 'employer',
    label: 'State unemployment tax',
    column: 'employer_taxes',
    payable: 'unemployment',
  },
  /** Of registers that have one sum for all of them. */
  employer_taxes: { kind: 'employer', label: 'Employer payroll taxes', column: 'employer_taxes', payable: 'federal' },
} as const satisfies Record<string, PayLine>;

export type PayKey = keyof typeof payLines;

/** Those of the paycheck form. Other deductions are named by the user. */
export const paycheckKeys = [
  'federal',
  'social_security',
  'medicare',
  'state',
  'social_security_company',
  'medicare_company',
  'federal_unemployment',
  'state_unemployment',
] as const satisfies readonly PayKey[];

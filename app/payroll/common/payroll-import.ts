// The register of an outside payroll provider on its way into the books, as page and server exchange it.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export interface PayrollField {
  key: string;
  label: string;
  required: boolean;
  /** The usual headings of such a column, in lower case. Each heading serves the first field that wants it. */
  headings: RegExp;
}

/** What the columns of a register can be, in the order of the mapping grid. */
export const PAYROLL_FIELDS = [
  {
    key: 'employee_name',
    label: 'Employee name',
    required: true,
    headings:
      /^(?!.*\b(last|middle|company|department|business|bank|job|plan|file|user)\b).*\bname\b|^(employee|worker|payee|team member|first)$|\blast\b.*\bfirst\b|\bfirst\b.*\blast\b/,
  },
  {
    key: 'last_name',
    label: 'Last name, if in a column of its own',
    required: false,
    headings: /^(employee )?(last( name)?|surname)$/,
  },
  {
    key: 'gross_wages',
    label: 'Gross Wages',
    required: true,
    headings:
      /^(total )?gross( (pay|wages?|earnings|amount))?$|^total (earnings|wages|pay)$|^gross (pay|wages|earnings)\b/,
  },
  {
    key: 'social_security',
    label: 'Social Security',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b|number|\bno\b|#)).*(social security|\bss\b|oasdi|fica[- ]ss|\bcpp\b)/,
  },
  {
    key: 'medicare',
    label: 'Medicare',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b)).*(medicare|\bmed\b ?(tax|ee)?$|fica[- ]med)/,
  },
  {
    key: 'federal_tax',
    label: 'Federal tax',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b|unemploy|futa)).*(federal|\bfed\b|\bfit\b|\bfwt\b)/,
  },
  {
    key: 'state_tax',
    label: 'State tax',
    required: false,
    headings:
      /^(?!.*(employer|company|\ber\b|unemploy|suta|\bsui\b)).*(state .*(tax|withh|w\/h)|state$|\bsit\b|\bswt\b|provincial tax)/,
  },
  {
    key: 'health_insurance',
    label: 'Health insurance',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b)).*(health|medical)/,
  },
  {
    key: 'retirement',
    label: 'Retirement',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b|match)).*(retirement|401|403|pension|\bira\b|rrsp)/,
  },
  {
    key: 'other_deductions',
    label: 'Other deductions',
    required: false,
    headings: /^(?!.*(employer|company|\ber\b)).*(other|misc).*deduct/,
  },
  {
    key: 'net_pay',
    label: 'Net pay',
    required: false,
    headings: /^(total )?net( (pay|wages?|amount|check))?$|^take[- ]home( pay)?$|^(net pay)\b/,
  },
  {
    key: 'employer_taxes',
    label: 'Employer taxes',
    required: false,
    headings: /^(total )?(employer|company) (payroll )?tax(es)?( (total|amount))?$|^total (employer|company) taxes$/,
  },
] as const satisfies readonly PayrollField[];

export type PayrollFieldKey = (typeof PAYROLL_FIELDS)[number]['key'];

/** From a field to the heading of its column. An absent or empty one is skipped. */
export type ColumnMapping = Partial<Record<PayrollFieldKey, string>>;

/** By heading. A row also knows under `rowNumberKey` where it stands in the file. */
export type PayrollRow = Record<string, string>;

/** No column is called like that. */
export const rowNumberKey = '#row';

/** `POST /api/payroll/import/parse` */
export interface ParsedRegister {
  success: true;
  fileName: string;
  headers: string[];
  rowCount: number;
  /** The first ten. */
  previewRows: PayrollRow[];
  allRows: PayrollRow[];
  autoMapping: ColumnMapping;
}

export interface EmployeeSummary {
  name: string;
  grossWages: number;
  federalTax: number;
  stateTax: number;
  socialSecurity: number;
  medicare: number;
  healthInsurance: number;
  retirement: number;
  otherDeductions: number;
  netPay: number;
  employerTaxes: number;
}

export interface PreviewLine {
  account: string;
  debit: number;
  credit: number;
  description: string;
}

/** `POST /api/payroll/import/preview` */
export interface RegisterPreview {
  success: true;
  summary: {
    employeeCount: number;
    totalGrossWages: number;
    totalEmployeeTaxes: number;
    totalBenefitDeductions: number;
    totalNetPay: number;
    totalEmployerTaxes: number;
    totalDebits: number;
    totalCredits: number;
    isBalanced: boolean;
  };
  journalEntries: PreviewLine[];
  employeeSummaries: EmployeeSummary[];
  /** Sentences on what keeps the run from being posted: whose pay doesn't add up. */
  problems: string[];
  /** Sentences on what the user should know, such as deductions that were worked out. */
  notes: string[];
  /** A completed run with the same date, gross and net. The page asks before it posts a second one. */
  sameRun: { id: number; import_date: string; payment_date: string | null } | null;
}

/** The body of `POST /api/payroll/import/confirm`. The server adds up the employees itself and reads no summary. */
export interface ImportToConfirm {
  employeeSummaries: EmployeeSummary[];
  sourceProvider: string | null;
  sourceFileName: string | null;
  payPeriodStart: string | null;
  payPeriodEnd: string | null;
  paymentDate: string | null;
  notes: string | null;
  templateId?: number | null;
  /** After the user has agreed to post a run that is there already. Without it a second one is a 409 with `sameRun`. */
  allow_same_run?: boolean;
  /** Made with each preview. */
  request_key: string;
}

/** `POST /api/payroll/import/confirm` */
export interface ConfirmedImport {
  success: true;
  message: string;
  /** The run's. */
  id: number;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

/** `GET /api/payroll/import/templates` */
export interface ColumnTemplate {
  id: number;
  company_id: number | null;
  template_name: string;
  provider_name: string;
  column_mapping: ColumnMapping;
  is_default: boolean;
}

/** `GET /api/payroll/import/history` and `recent` */
export interface PayrollRun {
  id: number;
  import_date: string;
  imported_by: number | null;
  imported_by_name: string | null;
  /** Only in the history. */
  template_name?: string | null;
  template_id: number | null;
  source_provider: string | null;
  source_file_name: string | null;
  notes: string | null;
  pay_period_start: string | null;
  pay_period_end: string | null;
  payment_date: string | null;
  total_gross_wages: string;
  total_employee_taxes: string;
  total_deductions: string;
  total_net_pay: string;
  total_employer_taxes: string;
  employee_count: number;
  /** In the lists of runs: whom a run with one employee paid. */
  employee_name?: string | null;
  transaction_id: number | null;
  /** A run that was taken back counts in no figure. */
  status: 'completed' | 'voided';
}

// Contractors who get a 1099-NEC: from which amount on, and what server and page tell each other about them.
import type { Pagination } from '../../frame/common/pagination.ts';

/**
 * Payments of a calendar year from which a form is due, in dollars, by the first year for which they hold. Internal Revenue
 * Code § 6041(a), for payments after 2025 as amended by Public Law 119-21, § 70433. From 2027 on the IRS adjusts the amount
 * for inflation: add it here when it is published.
 */
const thresholds: readonly (readonly [firstYear: number, dollars: number])[] = [
  [2026, 2000],
  [0, 600],
];
const lastKnownYear = 2026;

export interface Threshold {
  threshold: number;
  /** The year whose amount this is: an earlier one where that of the asked year isn't known here yet. */
  threshold_year: number;
}

export function thresholdOf(taxYear: number): Threshold {
  const [, threshold] = thresholds.find(([firstYear]) => taxYear >= firstYear) ?? thresholds.at(-1)!;
  return { threshold, threshold_year: Math.min(taxYear, lastKnownYear) };
}

/** As the IRS and the e-file service call them. */
export const tinTypes = ['SSN', 'EIN', 'ITIN', 'ATIN'] as const;
export type TinType = (typeof tinTypes)[number];

/** Where a form stands. While one is 'submitting' or 'transmitting', the e-file service's answer is awaited or was lost. */
export type FormStatus = 'draft' | 'generated' | 'submitting' | 'submitted' | 'transmitting' | 'filed';

/** One vendor of the 1099 list: whoever carries a contractor's 1099, or with `all` any vendor. */
export interface ContractorRow {
  id: number;
  vendor_name: string;
  is_active: boolean;
  /** The other names under which the contractor stands in the books. */
  linked_names: string[];
  same_person_as_id: number | null;
  same_person_as_name: string | null;
  is_1099_eligible: boolean;
  /** Masked. */
  tin: string | null;
  tin_type: TinType | null;
  w9_received: boolean;
  w9_received_date: string | null;
  /** What the contractor got under all names, in dollars. */
  total_paid: number;
  /** Of the year's form, if there is one. */
  form_status: FormStatus | null;
  tin_shared_with?: string[];
  name_matches?: { id: number; vendor_name: string }[];
}

/** Over all that match, not only over a page. */
export interface ContractorSummary {
  total_paid: number;
  /** Contractors who were paid as much as makes a form due. */
  due_count: number;
  /** Those of them whose taxpayer number is missing. */
  unnumbered_count: number;
}

export interface ContractorList extends Threshold {
  summary: ContractorSummary;
  /** Contractors for whom a form is due, and who are missing in the list because they were put aside. */
  inactive_due: string[];
  vendors: ContractorRow[];
  pagination?: Pagination;
}

export interface ContractorPayment {
  transaction_id: number;
  transaction_date: string;
  transaction_type: string;
  reference_number: string | null;
  description: string | null;
  /** In dollars; below 0 where money came back. */
  amount: number;
}

export interface ContractorPayments {
  vendor_id: number;
  /** All names under which the contractor was paid. */
  names: string[];
  payments: ContractorPayment[];
  total_paid: number;
}

export interface GenerateAnswer {
  generated: { formId: number; vendorId: number; vendorName: string; amount: number }[];
  errors: { vendorId: unknown; error: string }[];
}

export interface Form1099 {
  id: number;
  vendor_id: number;
  tax_year: number;
  status: FormStatus;
  /** Box 1, in dollars as text. */
  nonemployee_compensation: string;
  tb_submission_id: string | null;
  tb_record_id: string | null;
  irs_status: string | null;
  irs_status_detail: string | null;
  transmitted_at: string | null;
  filed_at: string | null;
  updated_at: string;
  vendor_name: string;
  /** Masked. */
  tin: string | null;
  tin_type: TinType | null;
  address: string | null;
  city: string | null;
  state: string | null;
  zip: string | null;
}

/** What the company has told of itself as the payer. Keys are masked. */
export interface PayerSettings {
  payer_name?: string | null;
  payer_name_line2?: string | null;
  payer_tin?: string | null;
  payer_address1?: string | null;
  payer_address2?: string | null;
  payer_city?: string | null;
  payer_state?: string | null;
  payer_zip?: string | null;
  payer_phone?: string | null;
  efile_provider?: string | null;
  efile_api_key?: string | null;
  tb_client_id?: string | null;
  tb_client_secret?: string | null;
  tb_user_token?: string | null;
  tb_environment?: string | null;
  tb_business_id?: string | null;
}

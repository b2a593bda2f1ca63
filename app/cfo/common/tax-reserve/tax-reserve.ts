// The estimate of income tax as the server answers it. It is for planning, and no advice.

/** Who owes the tax: the company, its owners, or nobody. */
export const ENTITY_LABELS = {
  c_corp: 'C corporation',
  s_corp: 'S corporation',
  partnership: 'Partnership',
  sole_prop: 'Sole proprietorship',
  llc: 'LLC taxed with its owners',
  nonprofit: 'Tax-exempt organisation',
} as const;

export type EntityType = keyof typeof ENTITY_LABELS;
export const ENTITY_TYPES = Object.keys(ENTITY_LABELS) as EntityType[];

/** Percent, for whoever has entered none. Check them with each tax year. */
export const usualFederalRates: Record<EntityType, { rate: number; year: number; source: string }> = {
  c_corp: { rate: 21, year: 2026, source: '26 U.S.C. § 11(b)' },
  s_corp: { rate: 24, year: 2026, source: '26 U.S.C. § 1(j), middle bracket' },
  partnership: { rate: 24, year: 2026, source: '26 U.S.C. § 1(j), middle bracket' },
  sole_prop: { rate: 24, year: 2026, source: '26 U.S.C. § 1(j), middle bracket' },
  llc: { rate: 24, year: 2026, source: '26 U.S.C. § 1(j), middle bracket' },
  nonprofit: { rate: 0, year: 2026, source: '26 U.S.C. § 501(a)' },
};

export interface TaxReserveSettings {
  /** False while the type is a guess and the rates are the usual ones. */
  saved: boolean;
  entity_type: EntityType;
  federal_rate: number | null;
  state_rate: number | null;
  effective_rate_override: number | null;
  reserve_account_id: number | null;
  estimated_payments_account_id: number | null;
  safe_harbor_prior_year_tax: number | null;
  updated_by_name: string | null;
  updated_at: string | null;
}

export interface AccountOption {
  id: number;
  name: string;
  type: string;
}

export interface EffectiveRate {
  rate: number;
  source: 'override' | 'combined';
  how: string;
}

export interface Installment {
  quarter: number;
  label: string;
  due_date: string;
  nominal_due_date: string;
  moved_for_weekend_or_holiday: boolean;
  suggested: number;
  suggested_cumulative: number;
  paid: number;
  paid_cumulative: number;
  /** Above 0 the payments are ahead. */
  gap_cumulative: number;
  status: 'met' | 'short' | 'due_soon' | 'upcoming';
  days_until_due: number;
}

interface ReserveAnswer {
  settings: TaxReserveSettings;
  entity_type: EntityType;
  entity_label: string;
  as_of: string;
  disclaimer: string;
}

export interface NoTaxReserve extends ReserveAnswer {
  applicable: false;
  explanation: string;
}

export interface TaxEstimate extends ReserveAnswer {
  applicable: true;
  owed_by: 'company' | 'owners';
  fiscal_year: { start: string; end: string; days_elapsed: number; days_in_year: number };
  basis: 'cash' | 'accrual';
  rate: EffectiveRate;
  net_income: number;
  income_tax_added_back: number;
  pre_tax_profit: number;
  tax_to_date: number;
  tax_full_year: number;
  reserve_account: AccountOption | null;
  reserve_balance: number;
  payments_account: AccountOption | null;
  payments: { date: string; amount: number }[];
  payments_total: number;
  /** Paid since the fiscal year began, for instalments of the year before. */
  paid_for_year_before: number;
  covered: number;
  /** Covered less the estimate to date; below 0 money is missing. */
  gap: number;
  full_year_gap: number;
  required_annual_payment: number;
  required_how: string;
  installments: Installment[];
}

export type TaxReserve = (TaxEstimate | NoTaxReserve) & {
  account_options: { reserve: AccountOption[]; payments: AccountOption[] };
  entity_types: { key: EntityType; label: string }[];
};

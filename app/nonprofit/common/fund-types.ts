// The kinds of funds in which governments keep their money. Each has books of its own.

export type FundCategory = 'governmental' | 'proprietary' | 'fiduciary';

export interface FundType {
  /** As it is stored in `fund_type`. */
  value: string;
  label: string;
  category: FundCategory;
}

/** In the order in which screens offer them. */
export const GOV_FUND_TYPES: readonly FundType[] = [
  { value: 'general', label: 'General Fund', category: 'governmental' },
  { value: 'special_revenue', label: 'Special Revenue', category: 'governmental' },
  { value: 'capital_projects', label: 'Capital Projects', category: 'governmental' },
  { value: 'debt_service', label: 'Debt Service', category: 'governmental' },
  { value: 'permanent', label: 'Permanent', category: 'governmental' },
  { value: 'enterprise', label: 'Enterprise', category: 'proprietary' },
  { value: 'internal_service', label: 'Internal Service', category: 'proprietary' },
  { value: 'pension_trust', label: 'Pension Trust', category: 'fiduciary' },
  { value: 'investment_trust', label: 'Investment Trust', category: 'fiduciary' },
  { value: 'private_purpose_trust', label: 'Private-Purpose Trust', category: 'fiduciary' },
  { value: 'custodial', label: 'Custodial', category: 'fiduciary' },
];

export const GASB_ALL_FUND_TYPES: readonly string[] = GOV_FUND_TYPES.map((type) => type.value);

/** A type that isn't known is its own label. */
export function govFundTypeInfo(type: string | null | undefined): FundType {
  const value = type ?? '';
  return GOV_FUND_TYPES.find((known) => known.value === value) ?? { value, label: value, category: 'governmental' };
}

/** In which column the government as a whole shows a fund. What is held for others stands in none. */
export type WideColumn = 'governmental' | 'business_type';

export function wideColumnOf(type: string | null): WideColumn | null {
  const { category } = govFundTypeInfo(type);
  if (category === 'fiduciary') return null;
  return category === 'proprietary' && type !== 'internal_service' ? 'business_type' : 'governmental';
}

// The funds of a government, as the API answers them.

export interface FundGroup {
  id: number;
  name: string;
  parent_company_id: number;
  fund_accounting_enabled: boolean;
}

export interface ListedFund {
  member_id: number;
  /** Names the fund everywhere. */
  company_id: number;
  name: string;
  fund_type: string | null;
  is_active: boolean;
  accrual_basis: string | null;
  measurable_available_window_days: number | null;
  is_parent: boolean;
}

export interface FundList {
  group: FundGroup;
  funds: ListedFund[];
}

// Groups of companies that are read as one, as server and page share them.

export interface GroupMember {
  id: number;
  group_id: number;
  company_id: number;
  /** Null for a company that the owner of the group doesn't belong to any more. */
  company_name: string | null;
  /** Percent. */
  ownership_pct: string;
  acquired_date: string | null;
}

export interface ConsolidationGroup {
  id: number;
  name: string;
  owner_user_id: number;
  parent_company_id: number;
  parent_company_name: string | null;
  group_type: string;
  reporting_currency: string;
  match_amount_tolerance: string;
  match_date_window_days: number;
  fund_accounting_enabled: boolean;
  created_at: string;
  updated_at: string;
  members: GroupMember[];
}

/** An account of any of the user's companies, as eliminations and transfers choose from. */
export interface CompanyAccount {
  id: number;
  account_name: string;
  account_number: string | null;
  account_type: string;
  system_account_type: string | null;
}

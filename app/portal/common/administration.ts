export interface PortalAccounts {
  /** Where customers sign in. */
  portal_url: string;
  /** False while that opens in the company's own network only. */
  opens_outside: boolean;
  statistics: { total: number; active_this_month: number; pending: number };
  accounts: { customer_id: number; email: string; email_verified: boolean; last_login: string | null }[];
  activity: {
    id: number;
    customer_id: number;
    customer_name: string;
    action_type: string;
    action_description: string;
    ip_address: string | null;
    created_at: string;
  }[];
}

// Rented flats and their tenants, as server and page tell each other of them. Amounts in rows are decimals as text.

export interface Property {
  id: number;
  name: string;
  address: string | null;
  property_dimension_value_id: number | null;
  owner_customer_id: number | null;
  is_active: boolean;
}

export interface ListedProperty extends Property {
  unit_count: number;
  active_leases: number;
  monthly_rent: number;
}

export interface ListedUnit {
  id: number;
  property_id: number;
  unit_label: string;
  property_name: string;
  /** These are empty while the unit is vacant. */
  active_lease_id: number | null;
  tenant_customer_id: number | null;
  tenant_name: string | null;
  rent_amount: string | null;
}

/** A row of `pm_leases`. */
export interface Lease {
  id: number;
  unit_id: number;
  tenant_customer_id: number;
  rent_amount: string;
  rent_due_day: number;
  lease_start: string;
  lease_end: string | null;
  security_deposit_amount: string;
  notes: string | null;
  status: 'active' | 'ended';
  moved_out_date: string | null;
  updated_at: string;
}

export interface ListedLease extends Lease {
  unit_label: string;
  property_name: string;
  property_id: number;
  tenant_name: string;
  /** All that the tenant has in trust. */
  deposit_held: number;
  /** What was paid in for this lease and is still there. */
  lease_deposit: number;
  /** Where that lies. */
  deposit_account_id: number | null;
}

export interface BilledRent {
  id: number;
  invoice: { id: number; invoice_number: string };
}

export interface SettledLease {
  id: number;
  deductions_kept: number;
  refunded: number;
}

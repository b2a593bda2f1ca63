// Rows of the travel reports, as the server answers them.

export interface SupplierSales {
  /** The category of the supplier. */
  parent_name: string;
  supplier_name: string | null;
  bookings: number;
  /** How many of them are void. */
  void_bookings: number;
  gross_sales: string;
  commission: string;
}

export interface AgentSales {
  agent_name: string | null;
  agent_initials: string | null;
  bookings: number;
  void_bookings: number;
  total_commission: string;
  agent_owed: string;
  gross_sales: string;
}

export interface StatementRow {
  id: number;
  booking_reference: string | null;
  commission_period: string | null;
  travel_end: string | null;
  report_date: string | null;
  guest_name: string | null;
  supplier_name: string | null;
  agent_name: string | null;
  agent_initials: string | null;
  is_void: boolean;
  commission_amount: string | null;
  agent_commission_percent: string | null;
  base_payable: string | null;
  bonus_payable: string | null;
  total_payable: string | null;
}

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

/** What an agent earns, trip by trip, in the order of the trips. */
export interface AgentStatement {
  agent: string;
  owed: string;
  void_trips: number;
  trips: StatementTrip[];
}

export type StatementTrip = [
  day: string | null,
  guest: string | null,
  supplier: string | null,
  /** Up to 80 % of the commission. */
  base: string | null,
  bonus: string | null,
  payout: string | null,
];

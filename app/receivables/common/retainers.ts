// Retainers as the server answers them. Amounts are decimal texts, in US dollars.

export interface Retainer {
  id: number;
  customer_id: number;
  customer_name: string;
  customer_email: string | null;
  retainer_name: string;
  retainer_amount: string;
  billing_frequency: string;
  /** All that was paid in, less what was drawn. */
  balance: string;
  total_collected: string;
  total_drawn: string;
  auto_replenish: boolean;
  replenish_threshold: string | null;
  start_date: string;
  next_billing_date: string | null;
  status: string;
  notes: string | null;
  created_at: string;
}

export interface RetainerMove {
  id: number;
  transaction_type: 'deposit' | 'draw';
  amount: string;
  description: string;
  invoice_id: number | null;
  created_at: string;
  username: string | null;
}

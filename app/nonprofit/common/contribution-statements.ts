// Yearly statements of what donors gave, as the API answers them.

export interface PreviewedDonor {
  donor_id: number;
  donor_name: string;
  email: string | null;
  statement_delivery: string;
  donor_type: string;
  /** Gifts of money. */
  total_cash: string;
  gift_count: number;
  noncash_count: number;
  quid_pro_quo_count: number;
  /** How often the year's statement was sent. */
  already_sent: number;
}

export interface StatementPreview {
  year: number;
  donors: PreviewedDonor[];
  summary: { donor_count: number; total_cash: number; missing_email: number; already_sent: number };
}

export interface StatementRun {
  id: number;
  donor_id: number;
  donor_name: string;
  tax_year: number;
  status: 'sent' | 'failed';
  sent_to: string | null;
  total_amount: string;
  error: string | null;
  created_at: string;
}

export interface SentStatements {
  sent_count: number;
  print_count: number;
  failed_count: number;
  needs_printing: { donor_name: string; reason: string }[];
  failed: { donor_name: string; error: string }[];
}

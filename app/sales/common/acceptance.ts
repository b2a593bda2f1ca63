// What customers see and send when they sign an estimate through its link.
import type { EstimateLine } from './estimates.ts';
import type { ScheduledDraw } from './payment-schedule.ts';

export const signatureTypes = ['typed', 'drawn', 'checkbox_only'] as const;

export type SignatureType = (typeof signatureTypes)[number];

/** Stands in for terms of the company's own. */
export const DEFAULT_ACCEPTANCE_TERMS = `By signing, you accept this estimate and agree to pay for the goods and services that it describes, at the prices and by the dates that it states.

Work or goods beyond this estimate are agreed and charged separately. Prices hold until the expiration date; where none is given, for 30 days from the estimate's date.

You confirm that you are authorized to accept this estimate, and that your electronic signature is as binding as one on paper.`;

/** The estimate as its customer may see it, on this server's page and on the one behind the link. */
export interface PublicEstimate {
  estimate_number: string;
  estimate_date: string;
  expiration_date: string | null;
  status: string;
  currency: string | null;
  subtotal: string;
  tax_amount: string;
  discount_amount: string;
  total_amount: string;
  notes: string | null;
  accepted_at: Date | null;
  accepted_by_name: string | null;
  declined_at: Date | null;
  customer_name: string;
  customer_email: string | null;
  billing_address: string | null;
  billing_city: string | null;
  billing_state: string | null;
  billing_zip: string | null;
  company_name: string;
  company_email: string | null;
  company_phone: string | null;
  company_website: string | null;
  company_address: string | null;
  company_city: string | null;
  company_state: string | null;
  company_zip: string | null;
  items: Pick<EstimateLine, 'line_type' | 'description' | 'quantity' | 'unit_price' | 'amount' | 'from_group_id'>[];
  scheduleItems: Pick<ScheduledDraw, 'label' | 'amount' | 'due_date' | 'due_condition' | 'status'>[];
  acceptance_terms: string;
}

export interface AcceptanceSettings {
  /** Empty while the company has no terms of its own. */
  acceptance_terms_text: string;
  acceptance_default_expiry_days: number;
  default_terms_text: string;
}

/** What a check for signatures has found on one estimate. */
export interface AcceptanceNews {
  estimate_id: number;
  estimate_number: string;
  status: 'accepted' | 'declined';
  signer: string | null;
}

export interface AcceptanceEvent {
  id: number;
  /** 'accepted', 'declined' and whatever else is written down of a link. */
  event_type: string;
  actor_name: string | null;
  actor_email: string | null;
  ip_address: string | null;
  user_agent: string | null;
  details: { signature_type?: SignatureType; hash?: string; reason?: string | null } | null;
  created_at: string;
}

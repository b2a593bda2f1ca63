// Estimates as the server answers them.
import type {
  ListedDocument,
  NamedCustomer,
  SavedDocument,
  StoredCustomer,
  StoredDocument,
  StoredTags,
} from '../../documents/common/documents.ts';
import type { InvoiceLine, SavedInvoice } from './invoices.ts';
import type { ScheduledDraw } from './payment-schedule.ts';

export const estimateStatuses = ['draft', 'sent', 'accepted', 'rejected', 'converted'] as const;

export type EstimateStatus = (typeof estimateStatuses)[number];

export interface SavedEstimate extends SavedDocument {
  estimate_number: string;
}

/** A row of the list of estimates. */
export interface ListedEstimate extends ListedDocument, NamedCustomer {
  estimate_number: string;
  estimate_date: string;
  expiration_date: string | null;
  status: EstimateStatus;
  total_invoiced: string;
  /** The customer was sent a link to sign. */
  has_link: boolean;
}

/** Figures over all pages of a list; the total is in US dollars. */
export interface EstimateSummary {
  count: number;
  total: number;
  /** Drafts and estimates that were sent. */
  pending: number;
  converted: number;
}

export type EstimateLine = Omit<InvoiceLine, 'time_entry_id' | 'cost_bill_id'>;

/** An estimate's draws also say which invoice billed them. */
export interface EstimateDraw extends ScheduledDraw {
  invoice_id: number | null;
  invoice_number: string | null;
}

export interface EstimateProgress {
  invoices: {
    invoice_id: number;
    invoice_number: string;
    invoice_status: string;
    invoice_total: string;
    amount_paid: string;
    created_at: string;
  }[];
  total_amount: number;
  total_invoiced: number;
  remaining: number;
  retainage_percent: number;
}

/** One estimate with all that its form and its view show. */
export interface StoredEstimate extends ListedEstimate, StoredDocument, StoredCustomer, StoredTags {
  status: EstimateStatus;
  tax_code_id: number | null;
  retainage_percent: string | null;
  sales_rep_id: number | null;
  template_id: number | null;
  custom_fields: Record<string, unknown> | null;
  items: EstimateLine[];
  scheduleItems: EstimateDraw[];
  acceptance_token_expires_at: string | null;
  accepted_at: string | null;
  accepted_by_name: string | null;
  accepted_by_email: string | null;
  accepted_by_title: string | null;
  signature_type: string | null;
  /** A picture as a data URL. */
  signature_data: string | null;
  signature_ip: string | null;
  signature_hash: string | null;
  acceptance_terms_text: string | null;
  declined_at: string | null;
  decline_reason: string | null;
}

/** What billing an estimate answers, beside what a form learns of a saved invoice. */
export interface EstimateInvoice extends SavedInvoice {
  invoice_id: number;
  message: string;
}

// Everything that the paper of an invoice or estimate needs to know, as the server reads it in one go: the document's own
// columns, whose it is and for whom, and how the company wants it to look.
import type { TaxCode } from '../../../tax/common/tax-codes.ts';
import type { InvoiceBranding } from './branding.ts';
import type { PaymentBlock } from './payment-block.ts';
import type { TemplateChoice, TemplateField } from './templates.ts';

type Decimal = number | string | null;

export interface RecordLine {
  line_type?: string | null;
  description?: string | null;
  product_name?: string | null;
  quantity: Decimal;
  unit_price: Decimal;
  amount: Decimal;
  tax_rate?: Decimal;
  tax_code_id?: number | null;
  from_group_id?: number | null;
  /** The line of the estimate that this one bills, whole or in part. */
  quoted?: { quantity: Decimal; unit_price: Decimal };
}

export interface ScheduleItem {
  label: string;
  amount: Decimal;
  due_date?: string | null;
  due_condition?: string | null;
  status?: string | null;
}

export interface DocumentRecord {
  customer_id?: number | null;
  status?: string | null;
  currency?: string | null;
  subtotal: Decimal;
  tax_rate?: Decimal;
  tax_code_id?: number | null;
  tax_amount?: Decimal;
  discount_amount?: Decimal;
  total_amount: Decimal;
  notes?: string | null;
  /** By the keys of the company's template fields. */
  custom_fields?: Record<string, unknown> | null;
  sales_rep_name?: string | null;

  customer_name: string | null;
  customer_company?: string | null;
  customer_email?: string | null;
  customer_phone?: string | null;
  billing_address?: string | null;
  billing_city?: string | null;
  billing_state?: string | null;
  billing_zip?: string | null;
  billing_country?: string | null;

  company_name: string;
  company_address?: string | null;
  company_city?: string | null;
  company_state?: string | null;
  company_zip?: string | null;
  company_country?: string | null;
  company_phone?: string | null;
  company_email?: string | null;
  company_website?: string | null;
  company_tax_id?: string | null;

  items: readonly RecordLine[];
  scheduleItems?: readonly ScheduleItem[];
  /** The codes that the lines name. */
  tax_codes?: readonly Pick<TaxCode, 'id' | 'components'>[];
  branding?: InvoiceBranding | null;
  template?: TemplateChoice;
  template_fields?: readonly TemplateField[];
}

export interface InvoiceRecord extends DocumentRecord {
  invoice_number: string;
  invoice_date: string;
  due_date?: string | null;
  payment_terms?: string | null;
  amount_paid?: Decimal;
  /** What was asked for in advance and has not come in yet. */
  deposit_due?: Decimal;
  payments?: readonly { payment_date: string; payment_method?: string | null; amount: Decimal }[];
  payment_block?: PaymentBlock | null;
}

export interface EstimateRecord extends DocumentRecord {
  estimate_number: string | null;
  estimate_date: string;
  expiration_date?: string | null;
  accepted_at?: Date | string | null;
  accepted_by_name?: string | null;
  accepted_by_title?: string | null;
  signature_type?: string | null;
  signature_data?: string | null;
  acceptance_terms_text?: string | null;
}

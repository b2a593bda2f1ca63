// An invoice as its customer may see it: on the page of a payment link, in portals, and wherever else somebody outside reads one.

export interface PublicInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  due_date: string | null;
  status: string;
  currency: string;
  subtotal: string;
  tax_amount: string;
  discount_amount: string;
  total_amount: string;
  amount_paid: string;
  /** Without what was taken and waits to be booked. */
  balance_due: string;
  payment_status: 'paid' | 'partial' | 'unpaid';
  payment_terms: string | null;
  /** The company's message to the customer. */
  notes: string | null;
  customer_name: string | null;
  customer_email: string | null;
  customer_address: string | null;
  customer_city: string | null;
  customer_state: string | null;
  customer_zip: string | null;
  company_name: string;
  company_address: string | null;
  company_phone: string | null;
  company_email: string | null;
  company_website: string | null;
}

export interface PublicInvoiceLine {
  id: number;
  line_type: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  tax_rate: string | null;
  amount: string;
}

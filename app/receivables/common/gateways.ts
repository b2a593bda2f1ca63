// The company's accounts at card companies and what goes through them, as the server answers it.

export type GatewayProvider = 'stripe' | 'paypal';

export interface PaymentGateway {
  id: number;
  gateway_provider: GatewayProvider;
  /** Stripe's publishable key or PayPal's client id. */
  api_key_public: string | null;
  is_live_mode: boolean;
  is_active: boolean;
  default_fee_percentage: string | null;
  default_fee_flat: string | null;
  who_pays_fees: string | null;
  deposit_to_account_id: number | null;
  fee_expense_account_id: number | null;
  created_at: string;
  updated_at: string;
  /** What a page loads to show the provider's own fields. PayPal's takes `client-id` and `currency` behind a `?`. */
  script_url: string;
}

export type ConnectionTest =
  | { success: true; connected: true; account_id: string; account_name: string | null; test_mode: boolean }
  | { success: false; connected: false; error: string };

/** A payment page at Stripe that many people can use. */
export interface CheckoutLink {
  id: number;
  customer_id: number | null;
  customer_name: string | null;
  title: string;
  description: string | null;
  amount_type: 'fixed' | 'custom';
  amount: string | null;
  restrict_payment_methods: 'all' | 'card_only' | 'ach_only';
  custom_field_label: string | null;
  stripe_link_id: string | null;
  stripe_link_url: string | null;
  is_active: boolean;
  created_at: string;
  updated_at: string;
}

export interface GatewayRefund {
  id: number;
  invoice_id: number;
  invoice_number: string;
  /** Of the invoice and of the refund. */
  currency: string | null;
  payment_id: number | null;
  /** Empty while the refund isn't in the books. */
  transaction_id: number | null;
  gateway_provider: GatewayProvider;
  gateway_payment_id: string;
  gateway_refund_id: string | null;
  refund_amount: string;
  merchant_fee_refunded: string;
  refund_reason: string | null;
  refund_notes: string | null;
  gateway_status: string | null;
  refunded_at: string;
  refunded_by_username: string | null;
}

// What the page behind a payment link gets from the server.
import type { PaymentBlock } from '../../documents/common/paper/payment-block.ts';
import type { PublicInvoice, PublicInvoiceLine } from '../../receivables/common/public-invoice.ts';

export interface PaymentPage {
  success: true;
  invoice: PublicInvoice & {
    items: PublicInvoiceLine[];
    /** How it may be paid online; null for every way. */
    restrict_payment_methods: 'all' | 'ach_only' | 'card_only' | null;
  };
  paymentGateways: {
    stripe?: { publicKey: string | null; scriptUrl: string };
    paypal?: { clientId: string; scriptUrl: string };
  };
  /** Null when it can't be read. */
  orgBranding: { company_name: string | null; brand_color: string; accent_color: string; logo: string | null } | null;
  alternativePaymentBlock: PaymentBlock | null;
}

export interface PaymentTaken {
  success: true;
  payment: Pick<PublicInvoice, 'payment_status'> & { new_balance: string };
}

import type { PaymentGateway } from '../../common/gateways.ts';

/** A company's account at a service that takes payments, as it is stored. */
export interface GatewayRow extends Omit<PaymentGateway, 'script_url' | 'created_at' | 'updated_at'> {
  company_id: number;
  /** Encrypted. */
  api_key_secret: string | null;
}

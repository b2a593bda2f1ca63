// The account at a card company through which the open company takes money.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { sumPercentages, toCents } from '../../../frame/common/money.ts';
import type { GatewayProvider, PaymentGateway } from '../../common/gateways.ts';

/** Stripe where there is a choice: it takes cards in the page itself. */
export async function findActiveGateway(
  providers: readonly GatewayProvider[] = ['stripe', 'paypal'],
): Promise<PaymentGateway | null> {
  const gateways = await request<PaymentGateway[]>('GET', '/api/payment-gateways');
  const active = gateways.filter((gateway) => gateway.is_active && gateway.api_key_public);
  const found = providers.map((provider) => active.find(({ gateway_provider: each }) => each === provider));
  return found.find((gateway) => gateway !== undefined) ?? null;
}

/** What the gateway will keep of an amount, as far as its settings tell. */
export function estimateFee(
  gateway: Pick<PaymentGateway, 'default_fee_percentage' | 'default_fee_flat'>,
  cents: number,
): number {
  const percentage = sumPercentages([{ cents, percent: gateway.default_fee_percentage ?? 0 }]);
  return percentage + (toCents(gateway.default_fee_flat) ?? 0);
}

/** Nobody should take a test for money. */
export function modeBadge({ is_live_mode: isLive }: PaymentGateway): TemplateResult {
  return html`<span class="badge ${isLive ? 'badge-danger' : 'badge-warning'}">${isLive ? 'LIVE' : 'TEST'}</span>`;
}

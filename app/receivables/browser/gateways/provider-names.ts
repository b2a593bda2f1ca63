/*
 * Maps each payment provider's key to its name for display.
 */
import type { GatewayProvider } from '../../common/gateways.ts';

export const providerNames: Record<GatewayProvider, string> = { stripe: 'Stripe', paypal: 'PayPal' };

// All connectors, in the order of their passes: shops before the services that took their money, since orders know more of a sale.
import { clio } from './clio/clio.ts';
import { jobber } from './jobber/jobber.ts';
import type { MappingModule } from './mapping/mapping-module.ts';
import type { Connector } from './runtime/connector.ts';
import { shopify } from './shops/shopify.ts';
import { square } from './shops/square.ts';
import { stripe } from './shops/stripe.ts';
import { woocommerce } from './shops/woocommerce.ts';

export const connectors: readonly Connector[] = [woocommerce, shopify, square, stripe, jobber, clio];

export function mappingModuleFor(slug: string): MappingModule | null {
  return connectors.find((connector) => connector.slug === slug)?.mapping ?? null;
}

// All connectors, in the order of their passes: shops before the services that took their money, since orders know more of a sale.
import type { MappingModule } from './mapping/mapping-module.ts';
import type { Connector } from './runtime/connector.ts';

export const connectors: readonly Connector[] = [];

export function mappingModuleFor(slug: string): MappingModule | null {
  return connectors.find((connector) => connector.slug === slug)?.mapping ?? null;
}

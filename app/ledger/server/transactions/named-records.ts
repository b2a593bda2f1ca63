// The parties, classes and locations that a form names.
import type { EntryBody } from './entry-body.ts';

/** By their tables, as `requireOwn` takes them. */
export function recordsNamedBy({ header, lines }: Pick<EntryBody, 'header' | 'lines'>): Record<string, unknown[]> {
  const places = [header, ...lines];
  const partiesOf = (type: string) => places.map((place) => (place.entity_type === type ? place.entity_id : null));
  return {
    customers: partiesOf('customer'),
    vendors: partiesOf('vendor'),
    classes: places.map((place) => place.class_id),
    tracking_locations: places.map((place) => place.location_id),
  };
}

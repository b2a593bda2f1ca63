// The parties, classes and locations that a form names.
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { EntryBody } from './entry-body.ts';

/** Records of one kind. */
interface NamedRecords {
  word: string;
  table: string;
  ids: Set<number>;
}

export function recordsNamedBy({ header, lines }: Pick<EntryBody, 'header' | 'lines'>): NamedRecords[] {
  const places = [header, ...lines];
  const partiesOf = (type: string) => places.map((place) => (place.entity_type === type ? place.entity_id : null));
  return namedRecords([
    { word: 'customer', table: 'customers', ids: partiesOf('customer') },
    { word: 'vendor', table: 'vendors', ids: partiesOf('vendor') },
    { word: 'class', table: 'classes', ids: places.map((place) => place.class_id) },
    { word: 'location', table: 'tracking_locations', ids: places.map((place) => place.location_id) },
  ]);
}

/** Leaves out the kinds of which no record is named. */
export function namedRecords(
  kinds: readonly { word: string; table: string; ids: readonly (number | null | undefined)[] }[],
): NamedRecords[] {
  return kinds
    .map(({ ids, ...kind }) => ({ ...kind, ids: new Set(ids.filter((id) => typeof id === 'number')) }))
    .filter(({ ids }) => ids.size > 0);
}

/**
 * Keeps these records from being deleted until the transaction ends. An id from outside counts only together with the
 * company: another company's record is as good as none.
 */
export async function holdRecords(client: Runner, companyId: number, named: readonly NamedRecords[]): Promise<void> {
  for (const { word, table, ids } of named) {
    const { rowCount } = await client.query(
      `SELECT FROM ${table} WHERE company_id = $1 AND id = ANY ($2) FOR KEY SHARE`,
      [companyId, [...ids]],
    );
    if (rowCount < ids.size) throw badRequest(`This company has no such ${word}`);
  }
}

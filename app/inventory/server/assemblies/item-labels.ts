// Finds the items that a file from another program means: it writes them as a path, as a number or as a bare name.
import type { Runner } from '../../../frame/server/database.ts';

export interface LabelledItem {
  id: number;
  name: string;
  sku: string | null;
  parent_id: number | null;
  product_type: string;
  is_active: boolean;
}

/**
 * Exactly one of the two is null, so testing either one tells the type checker about the other.
 */
export type Resolved = { item: LabelledItem; problem: null } | { item: null; problem: string };

/**
 * Loads the company's items once, inactive ones included; the function it returns answers from
 * memory and does not see later changes.
 */
export async function readItemLabels(client: Runner, companyId: number): Promise<(label: string) => Resolved> {
  const { rows: items } = await client.query<LabelledItem>(
    'SELECT id, name, sku, parent_id, product_type, is_active FROM products WHERE company_id = $1 ORDER BY id',
    [companyId],
  );
  return labelResolver(items);
}

/** By full name, then by SKU, then by the name without its parents. */
export function labelResolver(items: readonly LabelledItem[]): (label: string) => Resolved {
  const byId = new Map(items.map((item) => [item.id, item]));
  const fullNames = new Map(items.map((item) => [item, fullNameOf(item, byId)]));
  // The order of this list is the order of precedence. Items without a SKU end up under the empty
  // key, which a blank label never reaches because it is turned away first.
  const lookups = [
    (item: LabelledItem) => fullNames.get(item)!,
    (item: LabelledItem) => item.sku ?? '',
    (item: LabelledItem) => fullNames.get(item)!.split(':').at(-1)!,
  ].map((nameOf) => Map.groupBy(items, (item) => keyOf(nameOf(item))));
  return (label) => {
    const key = keyOf(label);
    if (key === '') return { item: null, problem: 'blank name' };
    for (const lookup of lookups) {
      // The first lookup with a match decides, even when the match is ambiguous; later ones are
      // not tried. Inactive items count only where no active one fits.
      const found = lookup.get(key) ?? [];
      const active = found.filter((item) => item.is_active);
      const left = active.length > 0 ? active : found;
      if (left.length === 1) return { item: left[0]!, problem: null };
      if (left.length > 1)
        return { item: null, problem: `"${label}" matches ${left.length} items — use the full name` };
    }
    return { item: null, problem: `no item named "${label}"` };
  };
}

/** Letter case and blanks say nothing. */
const keyOf = (text: string) => text.normalize('NFKC').toLowerCase().replace(/\s+/g, ' ').replace(/ ?: ?/g, ':').trim();

/**
 * Walks up to the topmost parent and puts it first, as in "Crate:Coffee". A parent already on the
 * path ends the walk, so items that are each other's parents cause no endless loop.
 */
function fullNameOf(item: LabelledItem, byId: ReadonlyMap<number, LabelledItem>): string {
  const path = [item];
  for (
    let above = byId.get(item.parent_id ?? 0);
    above && !path.includes(above);
    above = byId.get(above.parent_id ?? 0)
  )
    path.unshift(above);
  return path.map((each) => each.name).join(':');
}

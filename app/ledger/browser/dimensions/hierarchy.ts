// Lists whose entries may stand below others: classes, locations and the values of dimensions.
export interface Nested {
  id: number;
  name: string;
  parent_id: number | null;
}

/**
 * The entry behind those above it, the topmost first. A parent that isn't in the list ends the way, and so does one that
 * comes round again.
 */
export function pathTo<Entry extends Nested>(entry: Entry, entriesById: ReadonlyMap<number, Entry>): Entry[] {
  const path = new Set<Entry>();
  for (let next: Entry | undefined = entry; next && !path.has(next); next = entriesById.get(next.parent_id ?? 0))
    path.add(next);
  return [...path].reverse();
}

/** The entries under which this one may be put: neither itself nor what stands below it. A new entry has no id. */
export function possibleParents<Entry extends Nested>(entries: readonly Entry[], id: number | null): Entry[] {
  const entriesById = new Map(entries.map((entry) => [entry.id, entry]));
  return entries.filter((entry) => !pathTo(entry, entriesById).some((above) => above.id === id));
}

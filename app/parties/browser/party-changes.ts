// Tells whoever shows customers or vendors that one of them has changed.
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import type { PartyKind } from '../common/party-kinds.ts';

/** The shared lists, from which forms choose. */
export const partyLists = { customer: customerList, vendor: vendorList };

const listeners = new Set<(kind: PartyKind) => void>();

export function partiesChanged(kind: PartyKind): void {
  partyLists[kind.entityType].invalidate();
  for (const listener of [...listeners]) listener(kind);
}

/** Lists and views follow here to read their records again. Answers a function that ends the listening. */
export function onPartiesChanged(listener: (kind: PartyKind) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

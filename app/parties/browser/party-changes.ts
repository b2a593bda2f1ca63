// Tells whoever shows customers or vendors that one of them has changed.
import { announcement } from '../../frame/browser/announcement.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import type { PartyKind } from '../common/party-kinds.ts';

/** The shared lists, from which forms choose. */
export const partyLists = { customer: customerList, vendor: vendorList };

const [tellFollowers, follow] = announcement<[kind: PartyKind]>();

/** Lists and views follow here to read their records again. Answers a function that ends the listening. */
export const onPartiesChanged = follow;

export function partiesChanged(kind: PartyKind): void {
  partyLists[kind.entityType].invalidate();
  void tellFollowers(kind);
}

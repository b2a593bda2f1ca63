// What changes users, memberships and companies from a screen: every list that shows them follows.
import { announcement } from '../../../frame/browser/announcement.ts';
import { type AskedChange, askAndSend } from '../../../frame/browser/asked-changes.ts';

/** Lists follow every such change while they are on screen. */
export const [refreshUserListsAfterUserMutation, onPeopleChanged] = announcement();

/** Asks, sends and tells, lists included. */
export async function askAndChangePeople(change: AskedChange): Promise<void> {
  if (await askAndSend(change)) await refreshUserListsAfterUserMutation();
}

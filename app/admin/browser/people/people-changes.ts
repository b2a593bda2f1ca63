// What changes users, memberships and companies from a screen: it is sent, told, and every list that shows them follows.
import { announcement } from '../../../frame/browser/announcement.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

/** Lists follow every such change while they are on screen. */
export const [refreshUserListsAfterUserMutation, onPeopleChanged] = announcement();

interface Change extends Wording {
  method: string;
  path: string;
  body?: unknown;
}

export interface Wording {
  /** What the user is told afterwards; absent: the server's own sentence. */
  done?: string;
  /** Stands before the reason when it is refused. */
  failed?: string;
}

/** True when it is done. */
export async function sendChange({ method, path, body, done, failed }: Change): Promise<boolean> {
  let answer: { message: string };
  try {
    answer = await request(method, path, body);
  } catch (error) {
    showFailure(error, failed);
    return false;
  }
  showNotice(done ?? answer.message, 'success');
  await refreshUserListsAfterUserMutation();
  return true;
}

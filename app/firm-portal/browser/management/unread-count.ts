import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';

/** What clients have written since somebody of the firm has looked. The sidebar asks for it whenever a company opens. */
export const countUnread = async (): Promise<number> =>
  (await request<{ unreadCount: number }>('GET', `/api/firm-portal/messages/${state.companyId}/unread-count`))
    .unreadCount;

import { request } from '../../../frame/browser/request.ts';

/** What scheduled packs have to tell. Never rejects. */
export async function getNoticeCount(): Promise<number> {
  const { unread } = await request<{ unread: number }>('GET', '/api/boardroom/notices').catch(() => ({ unread: 0 }));
  return unread;
}

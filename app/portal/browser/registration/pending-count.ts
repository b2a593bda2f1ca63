import { request } from '../../../frame/browser/request.ts';

/** The sidebar asks for it whenever a company opens, so it stands apart from the screens. */
export const countPending = async (): Promise<number> =>
  (await request<{ pending_count: number }>('GET', '/api/registration-submissions/pending-count')).pending_count;

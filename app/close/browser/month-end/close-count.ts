// How many tasks of open months are overdue.
import { keptCount } from '../../../cfo/browser/center/kept-count.ts';
import { request } from '../../../frame/browser/request.ts';
import type { CloseHistory } from '../../common/month-end.ts';

export const closeCount = keptCount(
  async () => (await request<CloseHistory>('GET', '/api/cfo/close/history')).alert_count,
);

export const getAlertCount = (): Promise<number> => closeCount.get();

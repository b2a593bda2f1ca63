// How many key figures miss their target today.
import { request } from '../../../frame/browser/request.ts';
import type { JudgedOverview } from '../../common/kpis/kpis.ts';
import { keptCount } from '../center/kept-count.ts';

export const alertCount = keptCount(async () => (await request<JudgedOverview>('GET', '/api/cfo/overview')).alertCount);

export const getAlertCount = (): Promise<number> => alertCount.get();

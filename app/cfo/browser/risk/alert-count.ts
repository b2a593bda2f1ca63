// How many things a risk review of today finds urgent.
import { request } from '../../../frame/browser/request.ts';
import type { RiskView } from '../../common/risk/risk.ts';
import { keptCount } from '../center/kept-count.ts';

export const riskAlerts = keptCount(async () => (await request<RiskView>('GET', '/api/cfo/risk')).alertCount);

export const getAlertCount = (): Promise<number> => riskAlerts.get();

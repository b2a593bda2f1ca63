// What all parts of the calendar read: the company's services, its people and its settings.
import { type Item, itemList } from '../../../frame/browser/lists.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayNameUsers } from '../../../frame/browser/requests/remote-client.ts';
import { state } from '../../../frame/browser/state.ts';
import type { BookableService, DovariSettings } from '../../common/appointments.ts';

export interface TeamMember {
  id: number;
  username: string;
}

export type Service = Item & BookableService & { product_type: string; is_active: boolean };

export const readServices = async (): Promise<Service[]> =>
  ((await itemList.load()) as Service[]).filter((item) => item.product_type === 'service');

export const readSettings = (): Promise<DovariSettings> => request<DovariSettings>('GET', '/api/dovari/settings');

/** A remote accountant learns of nobody: the calendar works without names. */
export const readTeam = (): Promise<TeamMember[]> =>
  mayNameUsers()
    ? request<TeamMember[]>('GET', `/api/companies/${state.companyId}/users`).catch(() => [])
    : Promise.resolve([]);

import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { SettingsAnswer } from '../../common/firm-portal.ts';

/** Where the client opens the invitation, which may be another address than that of this page. */
export async function inviteLink(code: string): Promise<string> {
  const { portalUrl } = await request<SettingsAnswer>('GET', `/api/firm-portal/settings/${state.companyId}`);
  return `${portalUrl}?invite=${code}`;
}

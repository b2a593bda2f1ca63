// The bank accounts that the company can send money from by Zelle.
import type { BankMapping } from '../../../banking/common/bank-links.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { DeskSettings } from '../../common/requests.ts';

/** Linked accounts, except those of banks that have refused. None where the company or the user doesn't pay by Zelle. */
export async function findZelleAccounts(): Promise<BankMapping[]> {
  if (!['admin', 'manager', 'accountant'].includes(state.role ?? 'admin')) return [];
  try {
    const { settings } = await request<{ settings: DeskSettings }>('GET', '/api/tamrix/settings');
    if (!settings.zelle_send_enabled) return [];
    const mappings = await request<BankMapping[]>('GET', '/api/bank-sync/mappings');
    return mappings.filter((mapping) => !settings.zelle_unsupported_institutions.includes(mapping.institution_name));
  } catch (error) {
    console.warn('Zelle is not offered:', error);
    return [];
  }
}

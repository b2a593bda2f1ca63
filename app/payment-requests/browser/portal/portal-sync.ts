// Fetches what payees have submitted to the portal, by hand and by itself while somebody works here.
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite, onSignedOut, openBooks, state } from '../../../frame/browser/state.ts';
import { currentView } from '../../../frame/browser/view.ts';
import { requestsChanged } from '../changes.ts';

/** Everybody hears of a new request within a minute, and who looks at the desk sooner. */
export const TAMRIX_SYNC_ACTIVE_MS = 30_000;
export const TAMRIX_SYNC_PASSIVE_MS = 60_000;
const tickMs = 30_000;
/** Timers are early now and then. */
const leewayMs = 5000;

let lastSyncAt = 0;
let timer: ReturnType<typeof setInterval> | undefined;

export const isTamrixViewActive = (): boolean => currentView() === 'tamrix';
export const updateTamrixBadge = (): Promise<void> => updateCount('tamrix');

export async function syncTamrixFromCloud(): Promise<void> {
  showNotice('Syncing with Tamrix Portal...', 'info');
  try {
    const { imported } = await request<{ imported: number }>('POST', '/api/tamrix/sync/pull');
    if (imported === 0) {
      showNotice('No new portal submissions', 'info');
      return;
    }
    showNotice(`Synced ${imported} new request(s) from portal`, 'success');
    await Promise.all([requestsChanged(), updateTamrixBadge()]);
  } catch (error) {
    showFailure(error, 'Sync error: ');
  }
}

/** Ends with the session. */
export function startTamrixAutoSync(): void {
  if (timer) return;
  timer = setInterval(() => void tamrixAutoSyncCheck(), tickMs);
  const endListening = onSignedOut(() => {
    clearInterval(timer);
    timer = undefined;
    endListening();
  });
}

/** What fails is tried again at the next tick: nobody has asked for it. */
export async function tamrixAutoSyncCheck(): Promise<void> {
  if (!state.user || state.companyId === null || !mayWrite()) return;
  const intervalMs = isTamrixViewActive() ? TAMRIX_SYNC_ACTIVE_MS : TAMRIX_SYNC_PASSIVE_MS;
  if (Date.now() - lastSyncAt < intervalMs - leewayMs) return;
  const books = openBooks();
  try {
    const { pending_count: count } = await request<{ pending_count: number }>('GET', '/api/tamrix/sync/check');
    if (!count || books !== openBooks()) return;
    const { imported } = await request<{ imported: number }>('POST', '/api/tamrix/sync/pull');
    lastSyncAt = Date.now();
    if (!imported || books !== openBooks()) return;
    showNotice(`Auto-synced ${imported} new Tamrix request(s) from portal`, 'success');
    await Promise.all([requestsChanged(), updateTamrixBadge()]);
  } catch (error) {
    console.warn('The payee portal could not be asked:', error);
  }
}

/** The invitation is stored, and goes out with the next exchange if not now. */
export async function pushPortalInviteToCloud(portalUserId: number): Promise<void> {
  try {
    const body = { portal_user_id: portalUserId };
    const { success, error } = await request('POST', '/api/tamrix/sync/push-invite', body);
    if (success) showNotice('Invite synced to cloud portal', 'success');
    else console.warn('The payee portal refused an invitation:', error);
  } catch (error) {
    console.warn('An invitation waits for the payee portal:', error);
  }
}

// Sign-up forms that people fill in without an account, and what has come in through them.

import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mountTabbedView } from '../../../frame/browser/tabbed-view.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { regOpenBuilder } from './builder.ts';
import { onRegistrationsChanged, registrationsChanged } from './changes.ts';
import { countPending } from './pending-count.ts';

/**
 * Each tab's module is imported only when its load runs, so the page starts without the list or
 * the review code. The badge in the second title starts out empty, and regRefreshPendingBadge
 * finds it by its id.
 */
export const regSwitchTab = mountTabbedView('registrationPortals', {
  prefix: 'reg',
  purpose: 'People sign up from a link or QR code, and become customers after a look at what they wrote',
  actions: html`<button type="button" class="btn writes" id="regCheckNowBtn" @click=${() => regCheckNow()}>Check now</button>
    <button type="button" class="btn btn-primary writes" @click=${() => regOpenBuilder()}>${icon('add')}New portal</button>`,
  tabs: [
    { key: 'portals', title: 'Portals', load: () => import('./portal-list.ts') },
    {
      key: 'registrations',
      title: html`Registrations <span class="count" id="regPendingTabBadge"></span>`,
      load: () => import('./review.ts'),
    },
  ],
  follows: [onRegistrationsChanged],
  // The count is not awaited here, so a slow answer doesn't hold up the tab.
  onTab: () => void regRefreshPendingBadge(),
});

export const loadRegistrationPortals = (): Promise<void> => showContent('registrationPortals');

/**
 * Brings two counts up to date: the sidebar's, which runs on its own, and the one in the tab
 * title, which this promise waits for.
 */
export async function regRefreshPendingBadge(): Promise<void> {
  void updateCount('registrationPortals');
  // A failed count becomes null, which is kept apart from 0: null leaves the badge as it was, 0
  // empties it.
  const count = await countPending().catch(() => null);
  if (count !== null) draw(document.getElementById('regPendingTabBadge')!, count > 0 ? html`${count}` : nothing);
}

/**
 * Asks the server to fetch registrations now and keeps the button busy until the followers have
 * been told. If the request fails, neither a notice nor a change is announced.
 */
export function regCheckNow(): Promise<void> {
  return whileBusy(document.getElementById('regCheckNowBtn'), 'Checking…', async () => {
    const { imported } = await request<{ imported: number }>('POST', '/api/registration-portals/sync');
    if (imported > 0) showNotice(`${imported} new registration(s) received.`, 'success');
    else showNotice('No new registrations.', 'info');
    // Announced even when nothing was imported, after the notice.
    await registrationsChanged();
  });
}

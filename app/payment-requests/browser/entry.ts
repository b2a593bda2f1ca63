// What payment requests offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { request } from '../../frame/browser/request.ts';
import type { RequestStats } from '../common/requests.ts';

/**
 * Each of these is a function, so a module is fetched when something first needs it and not when
 * the page starts. Calling one again gives the same module instance, so state such as an open
 * form's id is shared by everyone who goes through the loader.
 */
const desk = () => import('./desk/desk.ts');
/**
 * Serves both the modal and the published functions, so a button that calls
 * openCreateQuickLinkModal and the modal's own loader end up in the same module.
 */
const links = () => import('./desk/quick-links.ts');
const settings = () => import('./desk/settings.ts');
const spending = () => import('./desk/spending.ts');
/**
 * Used twice below: for the published function and for filling the dashboard tile.
 */
const tile = () => import('./desk/dashboard-tile.ts');
const badges = () => import('./requests/badges.ts');
/**
 * Besides its modal and published functions, this also opens the record when something belongs to
 * a payment request, through owners.
 */
const detail = () => import('./requests/request-detail.ts');
/**
 * The quick action loads this module first and then calls its opener, so the action works even if
 * the form has never been used on this page.
 */
const form = () => import('./requests/request-form.ts');
const files = () => import('./requests/request-files.ts');
const payTo = () => import('./requests/pay-to.ts');
const zelle = () => import('./requests/zelle-payment.ts');
const record = () => import('./requests/record-payment.ts');
const chains = () => import('./portal/approval-chains.ts');
/**
 * Loading this also brings in the invitation and profile forms, which it imports directly for its
 * buttons.
 */
const access = () => import('./portal/portal-access.ts');
const invitation = () => import('./portal/invitation-form.ts');
const profile = () => import('./portal/profile-form.ts');
/**
 * The invitation form imports this module directly, so it may already be loaded before a company
 * is opened. The instance is the same either way.
 */
const sync = () => import('./portal/portal-sync.ts');

/** Requests that wait for somebody here. */
async function countWaiting(): Promise<number> {
  // A failure isn't caught here, so whoever asks for the count has to deal with it.
  const { stats } = await request<{ stats: RequestStats }>('GET', '/api/tamrix/stats');
  // Three states are added up: with 2 pending, 3 awaiting approval and 1 needing information the
  // count is 6.
  return stats.pending_count + stats.awaiting_approval_count + stats.needs_info_count;
}

/**
 * Ties names to loaders, so the strings carry weight. Each name in an offer has to match an export
 * of the module beside it, and each modal id has to match the one that module mounts. Renaming an
 * export or an id therefore means changing it here as well. A modal must be listed with the module
 * that mounts it.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'tamrix',
      contentId: 'tamrixContent',
      title: 'Payment Requests',
      icon: 'payment',
      group: 'Purchases',
      count: countWaiting,
      load: desk,
    },
  ],
  modals: [
    { id: 'tamrixDetailModal', load: detail },
    { id: 'tamrixRequestModal', load: form },
    { id: 'tamrixZelleConfirmModal', load: zelle },
    { id: 'tamrixConvertModal', load: record },
    { id: 'tamrixSettingsModal', load: settings },
    { id: 'tamrixQuickLinkModal', load: links },
    { id: 'tamrixApprovalChainModal', load: chains },
    { id: 'tamrixPortalUserModal', load: invitation },
    { id: 'tamrixPortalProfileModal', load: profile },
  ],
  published: [
    offer(
      desk,
      'batchUpdateTamrix',
      'loadTamrixDashboard',
      'loadTamrixRequests',
      'loadTamrixStats',
      'updateTamrixBatchCount',
    ),
    offer(spending, 'loadTamrixCategoryChart'),
    offer(
      links,
      'closeQuickLinkModal',
      'deleteQuickLink',
      'editQuickLink',
      'loadTamrixQuickLinks',
      'loadTamrixQuickLinksBar',
      'openCreateQuickLinkModal',
      'submitQuickLink',
    ),
    offer(settings, 'closeTamrixSettingsModal', 'openTamrixSettingsModal', 'saveTamrixSettings'),
    offer(tile, 'loadTamrixDashboardWidget'),
    offer(badges, 'getTamrixPriorityBadge', 'getTamrixStatusBadge'),
    offer(detail, 'closeTamrixDetailModal', 'confirmMarkPaidWithoutJournal', 'openTamrixDetail', 'sendTamrixMessage'),
    offer(() => import('./requests/request-actions.ts'), 'updateRequestStatus'),
    offer(
      form,
      'closeTamrixRequestModal',
      'editTamrixRequest',
      'onTamrixPayToTypeChange',
      'onTamrixVendorChange',
      'openCreateTamrixRequestModal',
    ),
    offer(files, 'handleTamrixFileSelect', 'removeTamrixFile'),
    offer(payTo, 'openSaveAsVendorFromRequest', 'renderTamrixPayToBlock'),
    offer(zelle, 'closeTamrixZelleConfirm', 'openTamrixZelleConfirm', 'submitTamrixZellePayment'),
    offer(record, 'closeTamrixConvertModal', 'convertTamrixToTransaction', 'openConvertModal'),
    offer(
      chains,
      'closeApprovalChainModal',
      'deleteApprovalChain',
      'editApprovalChain',
      'loadTamrixApprovalChains',
      'openCreateApprovalChainModal',
      'populateChainStepUsers',
      'removeChainStep',
      'renderChainSteps',
      'submitApprovalChain',
    ),
    offer(
      access,
      'deletePortalProfile',
      'deletePortalUser',
      'downloadPortalProfileQR',
      'loadTamrixPortalProfiles',
      'loadTamrixPortalUsers',
      'rotatePortalProfileToken',
      'togglePortalUser',
    ),
    offer(
      invitation,
      'closePortalUserModal',
      'openInvitePortalUserModal',
      'populateInviteProfileOptions',
      'submitPortalUserInvite',
    ),
    offer(
      profile,
      'closePortalProfileModal',
      'onPortalProfileAccessModeChange',
      'onPortalProfilePayMethodToggle',
      'openPortalProfileModal',
      'savePortalProfile',
    ),
    offer(
      sync,
      'pushPortalInviteToCloud',
      'startTamrixAutoSync',
      'syncTamrixFromCloud',
      'tamrixAutoSyncCheck',
      'updateTamrixBadge',
    ),
  ],
  quickActions: [
    { label: 'Payment request', group: 'Purchases', run: async () => (await form()).openCreateTamrixRequestModal() },
  ],
  tiles: [{ id: 'dashboardTamrixWidget', fill: async () => (await tile()).loadTamrixDashboardWidget() }],
  owners: { 'payment request': async (id) => (await detail()).openTamrixDetail(id) },
  // Runs for each opened company and not at page start; the sync module is fetched here if nothing
  // has loaded it yet.
  onCompanyOpened: async () => (await sync()).startTamrixAutoSync(),
};

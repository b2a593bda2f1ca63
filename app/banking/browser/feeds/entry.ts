// What links to banks offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { isAtHome } from '../../../frame/browser/requests/remote-client.ts';

/**
 * Functions instead of plain imports: the code of a view or dialog is fetched when something first
 * needs it. Later calls get the same module, so what it mounts is mounted once.
 */
const view = () => import('./bank-feeds.ts');
const feeds = () => import('./feeds.ts');
const invitations = () => import('./invitations.ts');

/**
 * Ties names to the modules that provide them. The names are plain strings, so whoever renames or
 * moves an export, a dialog's id or a view has to change them here too. `connectBankModal` loads
 * the whole view, because that module mounts the dialog as it runs.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'bank-feeds',
      contentId: 'bankFeedsSection',
      title: 'Bank Feeds',
      icon: 'link',
      group: 'Banking',
      // Links to banks are for the people of the installation that has them.
      isOffered: isAtHome,
      load: view,
    },
  ],
  modals: [
    { id: 'connectBankModal', load: view },
    { id: 'bankLinkInviteModal', load: invitations },
  ],
  published: [
    offer(
      feeds,
      'disconnectStripeFCAccount',
      'loadStripeFCData',
      'openStripeFCLink',
      'refreshStripeFCBalance',
      'refreshStripeFCTransactions',
    ),
    offer(view, 'showBankFeedsSection'),
    offer(invitations, 'cancelBankLinkInvitation', 'claimBankLinkInvitations', 'loadBankLinkInvitations'),
    offer(
      () => import('./older/links-data.ts'),
      'loadBankSyncData',
      'loadConnectedBanks',
      'loadMappedAccounts',
      'loadUnmappedAccounts',
    ),
    offer(
      () => import('./older/links-sync.ts'),
      'syncAllAccounts',
      'syncAllCompaniesBankFeeds',
      'syncBankAccount',
      'syncMappedAccount',
    ),
    offer(() => import('./older/connected-banks.ts'), 'disconnectBank', 'fetchBankAccounts', 'resetAllBankSync'),
  ],
};

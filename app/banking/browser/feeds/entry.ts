// What links to banks offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

const view = () => import('./bank-feeds.ts');
const feeds = () => import('./feeds.ts');
const invitations = () => import('./invitations.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'bank-feeds',
      contentId: 'bankFeedsSection',
      title: 'Bank Feeds',
      icon: 'link',
      group: 'Banking',
      load: view,
    },
  ],
  modals: [
    { id: 'connectBankModal', load: view },
    { id: 'bankLinkInviteModal', load: invitations },
  ],
  published: [
    {
      names: [
        'disconnectStripeFCAccount',
        'loadStripeFCData',
        'openStripeFCLink',
        'refreshStripeFCBalance',
        'refreshStripeFCTransactions',
      ],
      load: feeds,
    },
    { names: ['showBankFeedsSection'], load: view },
    {
      names: ['cancelBankLinkInvitation', 'claimBankLinkInvitations', 'loadBankLinkInvitations'],
      load: invitations,
    },
    {
      names: ['loadBankSyncData', 'loadConnectedBanks', 'loadMappedAccounts', 'loadUnmappedAccounts'],
      load: () => import('./older/links-data.ts'),
    },
    {
      names: ['syncAllAccounts', 'syncAllCompaniesBankFeeds', 'syncBankAccount', 'syncMappedAccount'],
      load: () => import('./older/links-sync.ts'),
    },
    {
      names: ['disconnectBank', 'fetchBankAccounts', 'resetAllBankSync'],
      load: () => import('./older/connected-banks.ts'),
    },
  ],
};

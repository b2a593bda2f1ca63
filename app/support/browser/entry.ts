// What the page offers on the way to support.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { fill, helpDesk } from '../../frame/browser/places.ts';

const forms = () => import('./report-forms.ts');
const bell = () => import('./bell.ts');
const panel = () => import('./bell-panel.ts');
const community = () => import('./community.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'file-health',
      contentId: 'fileHealthContent',
      title: 'File Health',
      icon: 'trend',
      load: () => import('./health/file-health.ts'),
    },
  ],
  modals: [
    { id: 'bugReportModal', load: forms },
    { id: 'featureRequestModal', load: forms },
    { id: 'askQuestionModal', load: forms },
    { id: 'generalFeedbackModal', load: forms },
    { id: 'supportTicketsModal', load: panel },
    { id: 'ticketDetailModal', load: panel },
  ],
  published: [
    offer(forms, 'openAskQuestionModal', 'openBugReportModal', 'openFeatureRequestModal', 'openGeneralFeedbackModal'),
    offer(bell, 'checkSupportNotifications', 'refreshBellBadge', 'startSupport', 'updateNotificationBadge'),
    offer(panel, 'openChangelogPreferences', 'openSupportTickets', 'openTicketDetail', 'refreshSupportTickets'),
    offer(
      community,
      'checkDiscordCallback',
      'checkDiscordStatus',
      'connectDiscord',
      'disconnectDiscord',
      'openDiscordConnect',
      'openHelpDesk',
    ),
    offer(() => import('./health/file-health.ts'), 'loadFileHealth'),
    offer(() => import('./health/file-health-card.ts'), 'loadFileHealthCard'),
    offer(
      () => import('./logs/floating-logs.ts'),
      'hideFloatingLogSidebar',
      'initFloatingLogViewer',
      'showFloatingLogSidebar',
    ),
    offer(() => import('./logs/log-viewer.ts'), 'copyAllLogsToClipboard', 'downloadAllLogs', 'toggleGlobalLogViewer'),
  ],
  tiles: [
    {
      id: 'fileHealthCard',
      fill: async () => (await import('./health/file-health-card.ts')).loadFileHealthCard(),
    },
  ],
  fills: [
    fill(helpDesk, {
      reportProblem: async () => (await forms()).openBugReportModal(),
      requestFeature: async () => (await forms()).openFeatureRequestModal(),
      askQuestion: async () => (await forms()).openAskQuestionModal(),
      giveFeedback: async () => (await forms()).openGeneralFeedbackModal(),
      showTickets: async () => (await panel()).openSupportTickets(),
      joinCommunity: async () => (await community()).openDiscordConnect(),
      askCommunity: async () => (await community()).openHelpDesk(),
    }),
  ],
  onLoad: async (search) => {
    if (search.includes('discord_')) await (await community()).checkDiscordCallback(search);
  },
  onCompanyOpened: async () => (await bell()).startSupport(),
  settings: [
    {
      section: 'my-preferences',
      title: 'Community',
      show: async (container) => (await community()).showCommunitySettings(container),
    },
    {
      section: 'diagnostics',
      title: 'Speed',
      show: async (container) => (await import('./health/file-health-card.ts')).showSpeedSettings(container),
    },
    {
      section: 'diagnostics',
      title: 'Data',
      show: async (container) => (await import('./health/integrity-settings.ts')).showIntegrity(container),
    },
    {
      section: 'diagnostics',
      title: 'Logs',
      show: async (container) => (await import('./logs/log-settings.ts')).showLogViewer(container),
    },
    {
      section: 'bug-reporting',
      title: 'Support center',
      show: async (container) => (await import('./support-settings.ts')).showSupportCenter(container),
    },
  ],
};

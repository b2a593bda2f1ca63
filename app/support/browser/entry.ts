// What the page offers on the way to support.
import type { AreaEntry } from '../../frame/browser/entries.ts';

const forms = () => import('./report-forms.ts');
const bell = () => import('./bell.ts');
const panel = () => import('./bell-panel.ts');

export const entry: AreaEntry = {
  modals: [
    { id: 'bugReportModal', load: forms },
    { id: 'featureRequestModal', load: forms },
    { id: 'askQuestionModal', load: forms },
    { id: 'generalFeedbackModal', load: forms },
    { id: 'supportTicketsModal', load: panel },
    { id: 'ticketDetailModal', load: panel },
  ],
  published: [
    {
      names: ['openAskQuestionModal', 'openBugReportModal', 'openFeatureRequestModal', 'openGeneralFeedbackModal'],
      load: forms,
    },
    {
      names: ['checkSupportNotifications', 'refreshBellBadge', 'startSupport', 'updateNotificationBadge'],
      load: bell,
    },
    {
      names: ['openChangelogPreferences', 'openSupportTickets', 'openTicketDetail', 'refreshSupportTickets'],
      load: panel,
    },
  ],
  settings: [
    {
      section: 'bug-reporting',
      title: 'Support center',
      show: async (container) => (await import('./support-settings.ts')).showSupportCenter(container),
    },
  ],
};

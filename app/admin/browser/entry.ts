// What the administration of users and companies offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  published: [
    { names: ['clearAuditLogFilters', 'loadAuditLog'], load: () => import('./audit-log.ts') },
    { names: ['loadReminderSettings', 'saveReminderSettings'], load: () => import('./reminder-settings.ts') },
  ],
  settings: [
    {
      section: 'reminders',
      title: 'Reminders to customers',
      show: async (container) => (await import('./reminder-settings.ts')).showReminderSettings(container),
    },
    {
      section: 'audit-log',
      title: 'Who changed what',
      show: async (container) => (await import('./audit-log.ts')).showAuditLog(container),
    },
  ],
};

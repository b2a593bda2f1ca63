// What the administration of users and companies offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  modals: [
    { id: 'inviteUserModal', load: () => import('./people/invite-form.ts') },
    { id: 'addExistingUserModal', load: () => import('./people/invite-form.ts') },
  ],
  published: [
    { names: ['showAddExistingUserModal', 'showInviteUserModal'], load: () => import('./people/invite-form.ts') },
    { names: ['showCompanyUsersModal'], load: () => import('./people/company-users.ts') },
    { names: ['showAssignUserModal', 'showEditUserModal'], load: () => import('./people/user-forms.ts') },
    {
      names: ['bootstrapPrimaryAdmin', 'showTransferPrimaryAdminModal'],
      load: () => import('./people/primary-admin.ts'),
    },
    { names: ['clearAuditLogFilters', 'loadAuditLog'], load: () => import('./audit-log.ts') },
    { names: ['loadReminderSettings', 'saveReminderSettings'], load: () => import('./reminder-settings.ts') },
  ],
  settings: [
    {
      section: 'users',
      title: 'Who works in this company',
      show: async (container) => (await import('./people/company-members.ts')).showCompanyMembers(container),
    },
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

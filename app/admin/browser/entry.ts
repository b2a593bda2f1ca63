// What the administration of users and companies offers to the page.
import { hasDesktopOperation } from '../../frame/browser/desktop-bridge.ts';
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';

/** In a client's books the routes of companies are still those of the own installation, which may have the same ids. */
const isOffered = isAtHome;

/**
 * Each area module stands inside a function with a dynamic import(), so evaluating this table
 * loads none of them; a static import here would pull them in with the table. The names given to
 * offer are strings that have to match exports, as 'showCompanyUsersModal' does in
 * company-users.ts. Both modal ids lead to invite-form.ts, which mounts the two together when it
 * is evaluated.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'inviteUserModal', load: () => import('./people/invite-form.ts') },
    { id: 'addExistingUserModal', load: () => import('./people/invite-form.ts') },
  ],
  published: [
    offer(() => import('./people/invite-form.ts'), 'showAddExistingUserModal', 'showInviteUserModal'),
    offer(
      () => import('./company/company-record.ts'),
      'cancelCompanyEdit',
      'cancelCompanyPreferencesEdit',
      'toggleCompanyEdit',
      'toggleCompanyPreferencesEdit',
      'toggleEmailMethod',
    ),
    offer(() => import('./people/company-users.ts'), 'showCompanyUsersModal'),
    offer(() => import('./people/user-forms.ts'), 'showAssignUserModal', 'showEditUserModal'),
    offer(() => import('./people/primary-admin.ts'), 'bootstrapPrimaryAdmin', 'showTransferPrimaryAdminModal'),
    offer(() => import('./audit-log.ts'), 'clearAuditLogFilters', 'loadAuditLog'),
    offer(() => import('./reminder-settings.ts'), 'loadReminderSettings', 'saveReminderSettings'),
  ],
  settings: [
    {
      section: 'users',
      title: 'Who works in this company',
      isOffered,
      // The module keeps this container and redraws it by itself whenever people change.
      show: async (container) => (await import('./people/company-members.ts')).showCompanyMembers(container),
    },
    {
      section: 'company-information',
      title: 'Your company',
      isOffered,
      // This block and the two for preferences share one module, which import() evaluates once, so
      // they also share its state.
      show: async (container) => (await import('./company/company-record.ts')).showCompanyInformation(container),
    },
    {
      section: 'preferences',
      title: 'Books and invoices',
      isOffered,
      show: async (container) => (await import('./company/company-record.ts')).showCompanyPreferences(container),
    },
    {
      section: 'preferences',
      title: 'E-mail to customers',
      isOffered,
      show: async (container) => (await import('./company/company-record.ts')).showCompanyEmail(container),
    },
    {
      section: 'display-mode',
      title: 'Where the program shows itself',
      // The cheap test comes first: where the desktop lacks the operation, the answer is false and
      // display-mode.ts is not loaded at all.
      isOffered: async () =>
        hasDesktopOperation('getDisplayMode') && (await import('./display-mode.ts')).hasDisplayModes(),
      // The import gives the module that isOffered has loaded already, so its startedIn outlives a
      // showing: the first one sets it, later ones leave it.
      show: async (container) => (await import('./display-mode.ts')).showDisplayModes(container),
    },
    {
      section: 'reminders',
      title: 'Reminders to customers',
      isOffered,
      show: async (container) => (await import('./reminder-settings.ts')).showReminderSettings(container),
    },
    {
      section: 'audit-log',
      title: 'Who changed what',
      show: async (container) => (await import('./audit-log.ts')).showAuditLog(container),
    },
  ],
};

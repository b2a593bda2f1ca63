// What backups, restores and moving companies offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { isAtHome } from '../../frame/browser/requests/remote-client.ts';

/**
 * Registers what this area adds to the page: a view, two modals, functions callable by name, and
 * two sections of the settings. The modules behind them are named only in dynamic imports inside
 * functions, so each is fetched when its function is called and not together with this list. The
 * strings are links to other code: a modal's id has to be the one its module mounts, and a
 * published name has to be an export of the module beside it.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'systemadmin',
      contentId: 'systemAdminContent',
      title: 'System Admin',
      icon: 'lock',
      group: 'Company',
      adminOnly: true,
      isOffered: isAtHome,
      load: () => import('./system-admin.ts'),
    },
  ],
  modals: [
    { id: 'restoreBackupModal', load: () => import('./restore-form.ts') },
    { id: 'companyImportModal', load: () => import('./company-import-form.ts') },
  ],
  published: [
    offer(
      () => import('./system-admin.ts'),
      'createManualBackup',
      'deleteUserPermanently',
      'enableNetworkAccess',
      'loadAllCompanies',
      'loadAllUsers',
      'loadBackups',
      'loadBackupSchedulerStatus',
      'loadBackupSettings',
      'loadNetworkAccessInfo',
      'resetUserPassword',
      'saveBackupSettings',
      'switchAdminTab',
      'toggleCompanyStatus',
      'toggleUserStatus',
    ),
    offer(() => import('./create-backup.ts'), 'createPreUpdateBackup'),
    offer(() => import('./restore-form.ts'), 'restoreFromBackup'),
    offer(() => import('./backup-notices.ts'), 'checkBackupHealth', 'checkBackupLocationReminder'),
    offer(
      () => import('./company-files.ts'),
      'exportCurrentCompany',
      'loadCompanyBackupsList',
      'selectBackupForImport',
    ),
    offer(
      () => import('./software-updates.ts'),
      'checkForUpdatesManual',
      'downloadUpdateNow',
      'loadCurrentVersion',
      'toggleAutoUpdates',
    ),
  ],
  settings: [
    {
      section: 'database',
      title: 'This company as a file',
      // In a client's books its routes are still those of the own installation.
      isOffered: isAtHome,
      // Importing and drawing form one promise, so whoever awaits it also waits for the module to
      // arrive.
      show: async (container) => (await import('./company-files.ts')).showCompanyFiles(container),
    },
    {
      section: 'updates',
      title: 'This program',
      // Has no isOffered, unlike the section above, so this entry sets no condition of its own.
      show: async (container) => (await import('./software-updates.ts')).showSoftwareUpdates(container),
    },
  ],
};

// What backups, restores and moving companies offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { remoteClient } from '../../frame/browser/requests/remote-client.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'systemadmin',
      contentId: 'systemAdminContent',
      title: 'System Admin',
      icon: 'lock',
      group: 'Company',
      adminOnly: true,
      load: () => import('./system-admin.ts'),
    },
  ],
  modals: [
    { id: 'restoreBackupModal', load: () => import('./restore-form.ts') },
    { id: 'companyImportModal', load: () => import('./company-import-form.ts') },
  ],
  published: [
    {
      names: [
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
      ],
      load: () => import('./system-admin.ts'),
    },
    { names: ['createPreUpdateBackup'], load: () => import('./create-backup.ts') },
    { names: ['restoreFromBackup'], load: () => import('./restore-form.ts') },
    { names: ['checkBackupHealth', 'checkBackupLocationReminder'], load: () => import('./backup-notices.ts') },
    {
      names: ['exportCurrentCompany', 'loadCompanyBackupsList', 'selectBackupForImport'],
      load: () => import('./company-files.ts'),
    },
    {
      names: ['checkForUpdatesManual', 'downloadUpdateNow', 'loadCurrentVersion', 'toggleAutoUpdates'],
      load: () => import('./software-updates.ts'),
    },
  ],
  settings: [
    {
      section: 'database',
      title: 'This company as a file',
      // In a client's books its routes are still those of the own installation.
      isOffered: () => !remoteClient.isOn,
      show: async (container) => (await import('./company-files.ts')).showCompanyFiles(container),
    },
    {
      section: 'updates',
      title: 'This program',
      show: async (container) => (await import('./software-updates.ts')).showSoftwareUpdates(container),
    },
  ],
};

// What the frame itself offers besides the areas: its own views, and screens that load when they are first needed.
import { hasDesktopOperation } from './desktop-bridge.ts';
import type { AreaEntry } from './entries.ts';
import { showFreezeRecoverySettings } from './health/freeze-watchdog.ts';
import { state } from './state.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'settings',
      contentId: 'settingsContent',
      title: 'Settings',
      icon: 'settings',
      group: 'Company',
      load: () => import('./main-app/settings-view.ts'),
    },
  ],
  settings: [
    {
      section: 'my-preferences',
      title: 'Start',
      // Contractors always begin with their hours.
      isOffered: () => state.role !== 'contractor',
      show: async (container) => (await import('./main-app/home-screen.ts')).showHomeScreenSetting(container),
    },
    {
      section: 'my-preferences',
      title: 'Notifications',
      show: async (container) => (await import('./main-app/bell-ring.ts')).showBellSettings(container),
    },
    {
      section: 'bug-reporting',
      title: 'Automatic reports',
      show: async (container) => (await import('./health/report-settings.ts')).showReportSettings(container),
    },
    // Only the desktop shell has a window to wake up.
    ...(hasDesktopOperation('getAutoUnstick')
      ? [{ section: 'diagnostics', title: 'Window', show: showFreezeRecoverySettings }]
      : []),
  ],
  modals: [
    { id: 'forgotPasswordModal', load: () => import('./sign-in/forgotten-password.ts') },
    { id: 'resetPasswordModal', load: () => import('./sign-in/forgotten-password.ts') },
    { id: 'passwordChangeModal', load: () => import('./sign-in/password-change.ts') },
    { id: 'contactSupportModal', load: () => import('./sign-in/support-message.ts') },
    { id: 'companyModal', load: () => import('./main-app/company-selector.ts') },
  ],
  published: [
    { names: ['showLogin', 'showRegister', 'dismissOpenModalsForLogin'], load: () => import('./sign-in/sign-in.ts') },
    {
      names: [
        'closeForgotPasswordModal',
        'closeResetPasswordModal',
        'showForgotPassword',
        'showResetPasswordModal',
        'submitForgotPassword',
        'submitResetPassword',
      ],
      load: () => import('./sign-in/forgotten-password.ts'),
    },
    {
      names: ['showPasswordChangeScreen', 'showPasswordChangeModal'],
      load: () => import('./sign-in/password-change.ts'),
    },
    { names: ['showContactSupportModal'], load: () => import('./sign-in/support-message.ts') },
    {
      names: [
        'checkCurrentCompany',
        'closeNoActiveCompanyModal',
        'enterMainApp',
        'handleNoActiveCompany',
        'reactivateCompanyFromModal',
        'resumeMainApp',
        'showNoActiveCompanyModal',
      ],
      load: () => import('./main-app/company-start.ts'),
    },
    { names: ['showCompanySelector'], load: () => import('./main-app/company-selector.ts') },
    { names: ['selectCompany'], load: () => import('./main-app/company-switch.ts') },
    {
      names: ['initializeSettingsSections', 'navigateToSettingsSection', 'toggleSettingsShowAll'],
      load: () => import('./main-app/settings-view.ts'),
    },
    { names: ['showMainApp'], load: () => import('./main-app/main-app.ts') },
    { names: ['openDefaultView'], load: () => import('./main-app/home-screen.ts') },
  ],
};

// What the frame itself offers besides the areas: its own views, and screens that load when they are first needed.
import { hasDesktopOperation } from './desktop-bridge.ts';
import { type AreaEntry, offer } from './entries.ts';
import { showFreezeRecoverySettings } from './health/freeze-watchdog.ts';
import { state } from './state.ts';

/**
 * Building this object loads none of the screens behind the arrow functions: each `import()` runs
 * when its function is called, and a module that was loaded before is handed out again as the same
 * instance. What is imported at the top, such as the freeze settings, loads together with this
 * list. Two conditions are asked at different times: `hasDesktopOperation` once, while the list is
 * built, so its entry is either there for good or absent, and `isOffered` on every call, so it
 * follows the role that `state` holds at that moment.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'settings',
      contentId: 'settingsContent',
      title: 'Settings',
      icon: 'settings',
      group: 'Company',
      // The published settings functions further down import the same module, so the view and
      // those functions share one instance and its state.
      load: () => import('./main-app/settings-view.ts'),
    },
  ],
  settings: [
    {
      section: 'my-preferences',
      title: 'Start',
      // Contractors always begin with their hours.
      isOffered: () => state.role !== 'contractor',
      // The module has to arrive before its function can be read from it, hence the brackets
      // around `await import`. A failed load rejects the promise that `show` returns.
      show: async (container) => (await import('./main-app/home-screen.ts')).showHomeScreenSetting(container),
    },
    {
      section: 'my-preferences',
      title: 'Notifications',
      // Stands in the same section as the start setting but has no `isOffered`, so no role is
      // asked about here.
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
    offer(() => import('./sign-in/sign-in.ts'), 'showLogin', 'showRegister', 'dismissOpenModalsForLogin'),
    offer(
      () => import('./sign-in/forgotten-password.ts'),
      'closeForgotPasswordModal',
      'closeResetPasswordModal',
      'showForgotPassword',
      'showResetPasswordModal',
      'submitForgotPassword',
      'submitResetPassword',
    ),
    offer(() => import('./sign-in/password-change.ts'), 'showPasswordChangeScreen', 'showPasswordChangeModal'),
    offer(() => import('./sign-in/support-message.ts'), 'showContactSupportModal'),
    offer(
      () => import('./main-app/company-start.ts'),
      'checkCurrentCompany',
      'closeNoActiveCompanyModal',
      'enterMainApp',
      'handleNoActiveCompany',
      'reactivateCompanyFromModal',
      'resumeMainApp',
      'showNoActiveCompanyModal',
    ),
    offer(() => import('./main-app/company-selector.ts'), 'showCompanySelector'),
    offer(() => import('./main-app/company-switch.ts'), 'selectCompany'),
    offer(
      () => import('./main-app/settings-view.ts'),
      'initializeSettingsSections',
      'navigateToSettingsSection',
      'toggleSettingsShowAll',
    ),
    offer(() => import('./main-app/main-app.ts'), 'showMainApp'),
    offer(() => import('./main-app/home-screen.ts'), 'openDefaultView'),
  ],
};

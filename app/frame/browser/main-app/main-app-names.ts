// What the main application publishes once it is there; before that nobody needs it.

import { publish, publishValue } from '../publish.ts';
import { watchReportingStandard } from '../reporting-standard.ts';
import { onBellRingSoundToggle, setBellRingMuted, testBellRingSound } from './bell-ring.ts';
import {
  hideCompanySelector,
  loadAvailableCompanies,
  revealCreateCompanyForm,
  showOnboardingCompanyCreation,
  updateCompanyModalLayout,
} from './company-selector.ts';
import { closeOpenModalsBeforeCompanySwitch, requireCompanySelection } from './company-switch.ts';
import { activeConnectionProfile, showConnectionInfo, updateConnectionStatus } from './connection-status.ts';
import { showCompanyName, toggleHeaderOverflow, toggleQuickActions } from './header.ts';
import { applyStandardSpecificUI, initializeUIFromSession } from './main-app.ts';
import {
  loadNavPreferences,
  renderNavBar,
  resetNavPreferences,
  saveNavPreferences,
  toggleNavCustomizeMode,
  toggleNavMoreMenu,
} from './nav-bar.ts';
import {
  loadVerticalSidebarVisibility,
  restoreSidebarSectionStates,
  restoreSidebarState,
  saveSidebarSectionStates,
  toggleSidebar,
} from './sidebar.ts';

export function publishMainApp(): void {
  publish({
    applyStandardSpecificUI,
    closeOpenModalsBeforeCompanySwitch,
    hideCompanySelector,
    initializeUIFromSession,
    loadAvailableCompanies,
    loadNavPreferences,
    loadVerticalSidebarVisibility,
    onBellRingSoundToggle,
    renderNavBar,
    requireCompanySelection,
    resetNavPreferences,
    restoreSidebarSectionStates,
    restoreSidebarState,
    revealCreateCompanyForm,
    saveNavPreferences,
    saveSidebarSectionStates,
    setBellRingMuted,
    showConnectionInfo,
    showOnboardingCompanyCreation,
    testBellRingSound,
    toggleHeaderOverflow,
    toggleNavCustomizeMode,
    toggleNavMoreMenu,
    toggleQuickActions,
    toggleSidebar,
    updateCompanyDisplay: showCompanyName,
    updateCompanyModalLayout,
    updateConnectionStatus,
  });
  publishValue('activeConnectionProfile', activeConnectionProfile);
  watchReportingStandard();
}

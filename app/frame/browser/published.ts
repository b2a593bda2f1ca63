// The frame's published names that are real from the start: their results are used at once.

import {
  applyBrandingToUI,
  applyBrandNameToText,
  appVersion,
  branding,
  fetchAppVersion,
  loadBranding,
} from './branding.ts';
import { constants } from './constants.ts';
import { appPrompt, confirmWithOptOut, dismissDialog, dismissPromptUser, promptUser, showModal } from './dialogs.ts';
import { ENV, isFeatureEnabled, setDebugMode } from './environment.ts';
import { validateForm, validators } from './form-check.ts';
import * as format from './format.ts';
import { clearSentryUserContext, setSentryUserContext } from './health/crash-reports.ts';
import {
  checkAutoBugReportPrompt,
  disableAutoBugReport,
  enableAutoBugReport,
  isBenignDeviceError,
  isExtensionNoiseError,
  sendAutoBugReport,
  showAutoBugReportPrompt,
  truncateMiddle,
} from './health/error-capture.ts';
import {
  freezeNudgeNow,
  loadFreezeRecoverySetting,
  onFreezeRecoveryToggle,
  sendFreezeTelemetry,
} from './health/freeze-watchdog.ts';
import { autoBugReporter } from './health/report-consent.ts';
import {
  appNameAndSupport,
  friendlyFetchError,
  hideServiceOfflineBanner,
  isServiceUnreachableError,
  showServiceOfflineBanner,
} from './health/service-notices.ts';
import { fireModifierReset, forceCompositorReflow } from './inputs/input-repair.ts';
import { attachSelectWheelHandler, wireEnterKeyForForm } from './inputs/page-keys.ts';
import { forceHideLoading, hideLoading, showLoading, withLoading } from './loading.ts';
import * as localDates from './local-dates.ts';
import { HomeScreenPref } from './main-app/home-screen.ts';
import * as navigation from './main-app/navigation.ts';
import { closeModal, openModal, toggleModalMaximize } from './modal.ts';
import { cleanupBlockingOverlays } from './modal-stack.ts';
import { closeNotice, reportNotice, showNotice } from './notice.ts';
import { publish, publishValue } from './publish.ts';
import { selectTableRow } from './records/table-rows.ts';
import { authenticatedFetch, getApiHeaders, originalFetch } from './request.ts';
import { HANDLED_ERROR_TYPES } from './requests/answer-check.ts';
import { apiCall, logApiError, logValidationError } from './requests/api-call.ts';
import { eventSocket } from './requests/event-socket.ts';
import { publishRemoteClient } from './requests/remote-client.ts';
import {
  checkAuth,
  forceLogout,
  forgetSession,
  logout,
  saveAuthState,
  startSessionKeeping,
  stopSessionKeeping,
  validateSessionWithServer,
} from './requests/session.ts';
import { showMessage } from './screens.ts';
import { getDeviceFingerprint } from './sign-in/device-id.ts';
import { applySmoothScroll } from './smooth-scroll.ts';
import { setCompany, setCompanyId, setRole, setUser, state, type User } from './state.ts';
import { readStored, storage } from './storage.ts';
import { getTerminology, STANDARD_TERMINOLOGY, term } from './terminology.ts';
import { unsavedChanges } from './unsaved-changes.ts';
import { currentView, showContent } from './view.ts';
import { initializeZoom, zoomFactor, zoomIn, zoomOut } from './zoom.ts';

export function publishFrame(): void {
  publish({
    ...constants,
    ...format,
    ...localDates,
    ...navigation,
    appNameAndSupport,
    appPrompt,
    apiCall,
    applyBrandingToUI,
    applyBrandNameToText,
    applySmoothScroll,
    attachSelectWheelHandler,
    authenticatedFetch,
    autoBugReporter,
    checkAuth,
    checkAutoBugReportPrompt,
    cleanupBlockingOverlays,
    clearAuthState: forgetSession,
    clearSentryUserContext,
    closeAutoBugReportPrompt: () => dismissDialog('autoBugReportPromptModal'),
    closeModal,
    closeNotification: closeNotice,
    confirmWithOptOut,
    disableAutoBugReport,
    enableAutoBugReport,
    ENV,
    fetchAppVersion,
    fireModifierReset,
    forceCompositorReflow,
    forceHideLoading,
    forceLogout,
    friendlyFetchError,
    getApiHeaders,
    getDeviceFingerprint,
    getTerminology,
    HANDLED_ERROR_TYPES,
    HomeScreenPref,
    hideLoading,
    hideServiceOfflineBanner,
    initializeZoom,
    isBenignDeviceError,
    isExtensionNoiseError,
    isFeatureEnabled,
    isPrimaryAdmin: () => state.user?.isPrimaryAdmin === true,
    isServiceUnreachableError,
    loadBranding,
    loadFreezeRecoverySetting,
    logApiError,
    logout,
    logValidationError,
    onFreezeRecoveryToggle,
    openModal,
    originalFetch,
    promptUser,
    reportNotificationError: reportNotice,
    saveAuthState,
    selectTableRow,
    sendAutoBugReport,
    setDebugMode,
    setSentryUserContext,
    showAutoBugReportPrompt,
    showContent,
    showError: (message: string, title?: string) => showNotice(message, 'error', title),
    showInfo: (message: string, title?: string) => showNotice(message, 'info', title),
    showLoading,
    showMessage,
    showModal,
    showNotification: showNotice,
    showServiceOfflineBanner,
    showSuccess: (message: string, title?: string) => showNotice(message, 'success', title),
    showWarning: (message: string, title?: string) => showNotice(message, 'warning', title),
    STANDARD_TERMINOLOGY,
    startSessionValidation: startSessionKeeping,
    stopSessionValidation: stopSessionKeeping,
    storage,
    term,
    toggleModalMaximize,
    truncateMiddle,
    unsavedChanges,
    validateForm,
    validateSessionWithServer,
    validators,
    wireEnterKeyForForm,
    withLoading,
    zoomIn,
    zoomOut,
    __freezeNudgeNow: freezeNudgeNow,
    __promptUserDismiss: dismissPromptUser,
    __sendFreezeTelemetry: sendFreezeTelemetry,
  });
  publishValue('authToken', () => readStored('token'));
  publishValue('activeCompanyId', () => state.companyId, setCompanyId);
  publishValue('currentCompany', () => state.company, setCompany);
  publishValue('currentCompanyRole', () => state.role, setRole);
  publishValue<Partial<User>>(
    'currentUser',
    () => state.user ?? {},
    (user) => setUser(user?.id ? (user as User) : null),
  );
  publishValue('currentModule', currentView);
  publishValue('currentZoomFactor', zoomFactor);
  publishValue('APP_BRANDING', branding);
  publishValue('APP_VERSION', appVersion);
  publishValue('socket', eventSocket);
  publishRemoteClient();
}

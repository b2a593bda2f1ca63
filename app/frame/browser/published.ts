// The frame's published names that are real from the start: their results are used at once.
import { appPrompt, confirmWithOptOut, dismissPromptUser, promptUser, showModal } from './dialogs.ts';
import { closeModal, openModal, toggleModalMaximize } from './modal.ts';
import { closeNotice, showNotice } from './notice.ts';
import { publish, publishValue } from './publish.ts';
import { getApiHeaders, originalFetch } from './request.ts';
import { setCompany, setCompanyId, setRole, setUser, state, type User } from './state.ts';
import { storage } from './storage.ts';
import { unsavedChanges } from './unsaved-changes.ts';
import { currentView, showContent } from './view.ts';

export function publishFrame(): void {
  publish({
    appPrompt,
    closeModal,
    closeNotification: closeNotice,
    confirmWithOptOut,
    getApiHeaders,
    openModal,
    originalFetch,
    promptUser,
    __promptUserDismiss: dismissPromptUser,
    showContent,
    showModal,
    showNotification: showNotice,
    storage,
    toggleModalMaximize,
    unsavedChanges,
  });
  publishValue('activeCompanyId', () => state.companyId, setCompanyId);
  publishValue('currentCompany', () => state.company, setCompany);
  publishValue('currentCompanyRole', () => state.role, setRole);
  publishValue<Partial<User>>(
    'currentUser',
    () => state.user ?? {},
    (user) => setUser(user?.id ? (user as User) : null),
  );
  publishValue('currentModule', currentView);
}

// Opening a company in this window, and what has to be settled before: no form of the books before stays open.

import { clearAddress } from '../address.ts';
import { latest } from '../latest.ts';
import { dropModals } from '../modal.ts';
import { openDialogs } from '../modal-stack.ts';
import { showFailure, showNotice } from '../notice.ts';
import { request } from '../request.ts';
import { leaveRemoteClient } from '../requests/remote-client.ts';
import { saveAuthState, startSessionKeeping } from '../requests/session.ts';
import { isScreenShown } from '../screens.ts';
import { askForCompany, type Company, setCompany, setRole, state } from '../state.ts';
import { windowStorage } from '../storage.ts';
import { unsavedChanges } from '../unsaved-changes.ts';
import { leaveView } from '../view.ts';
import { applyStandardSpecificUI, openFirstView, showMainApp, showOpenCompany } from './main-app.ts';

/**
 * Opens a company's books in this window. False when the user kept an unsaved form instead, or the server refused;
 * the company before then stays open.
 */
export async function selectCompany(companyId: number, companyName: string): Promise<boolean> {
  if (!(await closeOpenModalsBeforeCompanySwitch())) return false;
  let answer: { company: Company } | undefined;
  try {
    answer = await latest(selectCompany, request('POST', '/api/companies/open', { companyId }));
  } catch (error) {
    showFailure(error, `${companyName} could not be opened: `);
    return false;
  }
  // Whoever chose another company meanwhile wants that one.
  if (!answer) return false;
  leaveRemoteClient();
  leaveView();
  takeCompany(answer.company);
  saveAuthState();
  dropModals();
  if (isScreenShown('mainApp')) clearAddress();
  else {
    showMainApp();
    startSessionKeeping();
  }
  await openFirstView();
  return true;
}

/** Makes the server's record the open company and shows whose books they are. */
export function takeCompany(company: Company): void {
  // A membership without a role has all rights.
  const role = company.role_name ?? 'admin';
  setRole(role);
  windowStorage.write('currentCompanyRole', role);
  windowStorage.write('currentCompanyName', company.name);
  setCompany(company);
  applyStandardSpecificUI(company.reporting_standard);
  showOpenCompany();
}

/** Asks about each unsaved form, and closes them all only when none of them keeps the user. */
export async function closeOpenModalsBeforeCompanySwitch(): Promise<boolean> {
  const forms = openDialogs().filter((dialog) => dialog.id !== 'companyModal');
  if (!(await unsavedChanges.checkAll())) return false;
  dropModals(forms);
  return true;
}

/** For screens that create records or run reports: true when a company is open, else the user is asked to choose. */
export function requireCompanySelection(feature = 'this feature'): boolean {
  if (state.companyId !== null) return true;
  showNotice(`Please select a company before using ${feature}`, 'warning');
  askForCompany();
  return false;
}

// From a signed-in user to open books: the company of the last time, a choice, or the way back to a company when all
// of them were deactivated.
import { branding } from '../branding.ts';
import { draw, html } from '../draw.ts';
import { isServiceUnreachableError, onServiceBack, showServiceOfflineBanner } from '../health/service-notices.ts';
import { dropModal, mountModal, openModal } from '../modal.ts';
import { showNotice } from '../notice.ts';
import { demoVisit } from '../places.ts';
import { isAborted, RequestError, request } from '../request.ts';
import { startSessionKeeping } from '../requests/session.ts';
import { type Company, setCompany, state } from '../state.ts';
import { windowStorage } from '../storage.ts';
import type { CompanyEntry } from './company-list.ts';
import { showCompanySelector, showOnboardingCompanyCreation } from './company-selector.ts';
import { selectCompany, takeCompany } from './company-switch.ts';
import { readClients } from './connected-clients.ts';
import {
  deactivatedRows,
  findDeactivatedCompanies,
  type KnownCompany,
  reactivateCompany,
} from './deactivated-companies.ts';
import { showCompanyName } from './header.ts';
import { learnHomeScreen } from './home-screen.ts';
import { openFirstView, showMainApp } from './main-app.ts';
import { publishMainApp } from './main-app-names.ts';

publishMainApp();
// Most screens are lists: what these share is on its way before anybody opens one.
void import('../record-list.ts').catch(() => {});

/** What the user could go on with. */
interface Choice {
  active: CompanyEntry[];
  deactivated: KnownCompany[];
  /** Clients elsewhere are open to the user, or nothing else ever will be. */
  hasClients: boolean;
}

onServiceBack(() => {
  // The page began without an answer: only the company's id is known.
  if (state.user && !state.company) void checkCurrentCompany();
});

/** After a sign-in: the main application with the choice of a company, or the first company's form. */
export async function enterMainApp(): Promise<void> {
  const [choice] = await Promise.all([findChoice(), learnHomeScreen()]);
  if (choice.active.length + choice.deactivated.length === 0 && !choice.hasClients) {
    await showOnboardingCompanyCreation();
    return;
  }
  showMainApp();
  startSessionKeeping();
  await offer(choice);
}

/** At the page's start, for a session that was kept: the company of the last time opens without a question. */
export async function resumeMainApp(): Promise<void> {
  if (await demoVisit.content?.openCompany()) return;
  showMainApp();
  startSessionKeeping();
  // The view needs the company's id only, which is known; its record may arrive meanwhile.
  const isChecked = checkCurrentCompany();
  if (state.companyId !== null) await openFirstView();
  await isChecked;
}

/** True when a company is open afterwards. */
export async function checkCurrentCompany(): Promise<boolean> {
  const storedId = state.companyId;
  try {
    const { currentCompany } = await request<{ currentCompany: Company | null }>('GET', '/api/companies/current');
    if (currentCompany) takeCompany(currentCompany);
    else if (storedId !== null) await handleNoActiveCompany();
    else await offer(await findChoice());
    return currentCompany !== null;
  } catch (error) {
    if (isAborted(error)) return state.companyId !== null;
    if (error instanceof RequestError) await showCompanySelector(true);
    else console.error('The open company could not be checked:', error);
    // It asks until the service is back. Some screens wait for the company's record.
    if (isServiceUnreachableError(error)) showServiceOfflineBanner();
    return false;
  }
}

let isRecovering = false;

/** For a stored company that can't be used any more. */
export async function handleNoActiveCompany(): Promise<void> {
  if (isRecovering) return;
  isRecovering = true;
  try {
    setCompany(null);
    windowStorage.write('currentCompanyId', null);
    windowStorage.write('currentCompany', null);
    showCompanyName('No Company Selected');
    const choice = await findChoice();
    if (choice.active.length > 0) showNotice('Please select a company to continue', 'info');
    else if (choice.deactivated.length === 0 && !choice.hasClients)
      showNotice('Welcome! Please create your first company to get started.', 'info');
    await offer(choice);
  } catch (error) {
    console.error('No company could be offered:', error);
    await showCompanySelector(true);
  } finally {
    isRecovering = false;
  }
}

async function findChoice(): Promise<Choice> {
  const { companies: active } = await request<{ companies: CompanyEntry[] }>('GET', '/api/companies');
  if (active.length > 0) return { active, deactivated: [], hasClients: false };
  const { clients, clientOnlyStaff } = await readClients();
  return {
    active,
    deactivated: clientOnlyStaff ? [] : await findDeactivatedCompanies(),
    hasClients: clients.length > 0 || clientOnlyStaff,
  };
}

/** Where there is nothing to choose, the selector has the form for a first company. */
async function offer({ active, deactivated }: Choice): Promise<void> {
  if (active.length === 0 && deactivated.length > 0) await showNoActiveCompanyModal(deactivated);
  else await showCompanySelector(true);
}

/** Lets the user bring back a deactivated company or create a new one. */
export async function showNoActiveCompanyModal(inactiveCompanies: readonly KnownCompany[]): Promise<void> {
  const modal = document.getElementById('noActiveCompanyModal') ?? mountNoActiveCompanyModal();
  draw(modal.querySelector('#inactiveCompanyList')!, deactivatedRows(inactiveCompanies, reactivateCompanyFromModal));
  await openModal('noActiveCompanyModal');
}

export function closeNoActiveCompanyModal(): void {
  const modal = document.getElementById('noActiveCompanyModal');
  if (modal) dropModal(modal);
}

export async function reactivateCompanyFromModal(companyId: number): Promise<void> {
  const name = await reactivateCompany(companyId);
  if (name === null) return;
  closeNoActiveCompanyModal();
  await selectCompany(companyId, name);
}

function mountNoActiveCompanyModal(): HTMLElement {
  const createNew = () => {
    closeNoActiveCompanyModal();
    return showCompanySelector(true);
  };
  return mountModal({
    id: 'noActiveCompanyModal',
    title: 'No Active Companies',
    subtitle: html`<span class="text-warning">All your companies are currently deactivated</span>`,
    size: 'small',
    body: html`<p>You need an active company to use ${branding().app.name}. Would you like to:</p>
      <h3>Reactivate an existing company:</h3>
      <div id="inactiveCompanyList" class="company-list"></div>
      <h3>Or create a new company:</h3>
      <button type="button" class="btn btn-primary btn-wide" @click=${createNew}>Create New Company</button>`,
  });
}

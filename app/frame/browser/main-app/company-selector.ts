// Choosing a company, or creating one.
import { branding } from '../branding.ts';
import { html } from '../draw.ts';
import { friendlyFetchError, isServiceUnreachableError } from '../health/service-notices.ts';
import { latest } from '../latest.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../modal.ts';
import { showFailure, showNotice } from '../notice.ts';
import { aboutNewCompanies } from '../places.ts';
import { newRequestKey, request } from '../request.ts';
import { withBusyButton } from '../requests/open-request.ts';
import { logout, startSessionKeeping } from '../requests/session.ts';
import { isScreenShown, showMessage, showScreen } from '../screens.ts';
import { state } from '../state.ts';
import { showContent } from '../view.ts';
import {
  type CompanyEntry,
  companyListTemplate,
  showCompanies,
  showCompaniesComing,
  tellFailure,
} from './company-list.ts';
import { selectCompany } from './company-switch.ts';
import { readClients } from './connected-clients.ts';
import { findDeactivatedCompanies } from './deactivated-companies.ts';
import { showMainApp } from './main-app.ts';
import { updateBadge } from './update-badge.ts';

/** A list that comes sooner needs no "Loading…", after which the dialog would jump. */
const patienceMs = 150;

/** What the user is told who tries to leave without a company; null when they may leave. */
let reasonToStay: string | null = null;

/**
 * Mounted once, when the module loads. Each showing reuses these elements, and `arrange` sets
 * titles and visible parts anew.
 */
const modal = mountModal({
  id: 'companyModal',
  title: 'Select or Create Company',
  size: 'medium',
  body: html`<div id="companyModalGrid" class="company-grid">
    <section id="createCompanySection" class="hidden" aria-label="Create a company">
      <form id="createCompanyForm" class="stack" data-unguarded @submit=${createCompany}>
        <div id="createCompanyMessage"></div>
        <label class="field"><span>Company name</span>
          <input id="newCompanyName" class="form-input" maxlength="255" autocomplete="organization" required></label>
        <button type="submit" class="btn btn-primary">Create company</button>
        ${aboutNewCompanies.content?.()}
      </form>
    </section>
    ${companyListTemplate()}
  </div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="companySignOut" @click=${logout}>Sign out</button>
    <span class="spacer"></span>
    ${updateBadge('companyManager')}
    <button type="button" class="btn" id="restoreInstead" @click=${openBackups}>Restore a backup</button>
    <button type="button" class="btn" id="revealCreateCompany" @click=${revealCreateCompanyForm}>New company</button>
    <button type="button" class="btn" id="cancelCompanySelection" data-close>Cancel</button>`,
  // As long as `reasonToStay` is set, closing is refused and the reason is shown. Whoever wants to
  // close the dialog regardless must clear it first, as `openBackups` does.
  mayClose: () => {
    if (reasonToStay) showNotice(reasonToStay, 'warning');
    return reasonToStay === null;
  },
});

/** With `mandatory` the user can't go on without a company. */
export async function showCompanySelector(mandatory: unknown = false): Promise<void> {
  // Only a literal true counts, so an event object passed by a click handler leaves the choice
  // optional.
  const isMandatory = mandatory === true;
  // Set before `arrange`, which reads it to decide between the ways to close and "Sign out".
  reasonToStay = isMandatory ? 'You must select or create a company to continue' : null;
  arrange({
    title: 'Select or Create Company',
    subtitle: isMandatory
      ? 'You must select a company to continue'
      : 'Create a new company or select an existing one to continue',
    shows: 'list',
  });
  showCompaniesComing();
  const loading = loadAvailableCompanies();
  // The dialog opens after 150 ms at the latest. An answer after 80 ms is drawn before it opens;
  // one after 400 ms replaces "Loading…" in the open dialog. A failed request doesn't end the race
  // with an error, because `loadAvailableCompanies` handles it itself.
  await Promise.race([loading, new Promise((resolve) => setTimeout(resolve, patienceMs))]);
  await openModal('companyModal');
  await loading;
}

/** False when the user must choose first. */
export function hideCompanySelector(): Promise<boolean> {
  return closeModal('companyModal');
}

/** For somebody who has no company yet. */
export async function showOnboardingCompanyCreation(): Promise<void> {
  showScreen(null);
  reasonToStay = 'You must create a company to continue';
  arrange({
    title: `Welcome to ${branding().app.name}!`,
    subtitle: 'To get started, please create your first company below.',
    shows: 'form',
  });
  await openModal('companyModal');
  // Comes after the opening, since a field that isn't displayed can't take the focus.
  newName().focus();
}

export function revealCreateCompanyForm(): void {
  // The list stays visible beside the form. The layout is worked out afterwards because it reads
  // these classes; it also hides the "New company" button.
  section('createCompanySection').classList.remove('hidden');
  updateCompanyModalLayout();
  newName().focus();
  newName().scrollIntoView({ behavior: 'smooth', block: 'center' });
}

/** Form and list stand side by side when both are there. */
export function updateCompanyModalLayout(): void {
  // The order matters: the first entry, the form, also decides whether "New company" is shown.
  const sections = [section('createCompanySection'), section('companyListSection')];
  const isWide = sections.every((element) => !element.classList.contains('hidden'));
  document.getElementById('companyModalGrid')!.classList.toggle('two-columns', isWide);
  document
    .getElementById('revealCreateCompany')!
    .classList.toggle('hidden', !sections[0]!.classList.contains('hidden'));
}

export async function loadAvailableCompanies(): Promise<void> {
  try {
    // Both are asked for at the same time, and a failure of either ends in the catch below.
    const reading = Promise.all([request<{ companies: CompanyEntry[] }>('GET', '/api/companies'), readClients()]);
    const answer = await latest(loadAvailableCompanies, reading);
    // Without an answer from `latest` this call leaves the dialog untouched.
    if (!answer) return;
    const [{ companies }, { clients, clientOnlyStaff }] = answer;
    const hasNone = companies.length + clients.length === 0;
    // Deactivated companies are looked up only when there is neither a company nor a client, and
    // not for staff who work only for clients.
    showCompanies(companies, clients, hasNone && !clientOnlyStaff ? await findDeactivatedCompanies() : []);
    if (hasNone && !clientOnlyStaff) revealCreateCompanyForm();
    else if (clientOnlyStaff) {
      // Replaces the titles that `arrange` set, which the next showing sets again. The button is
      // hidden after `showCompanies`; a later `updateCompanyModalLayout` would bring it back while
      // the form is hidden.
      modal.querySelector('.modal-title')!.textContent = 'Choose a client';
      modal.querySelector('.modal-subtitle')!.textContent = 'These are the clients whose books you work in';
      document.getElementById('revealCreateCompany')!.classList.add('hidden');
    }
    // Clients don't count here: with no company and two clients the form stays hidden, yet a
    // primary administrator is offered the backups.
    offerBackups(companies.length === 0);
  } catch (error) {
    tellFailure(() => {
      showCompaniesComing();
      return loadAvailableCompanies();
    });
    // An unreachable server is told only in the list, where `tellFailure` has just put it; other
    // errors get a notice as well.
    if (!isServiceUnreachableError(error)) showFailure(error);
  }
}

function arrange({ title, subtitle, shows }: { title: string; subtitle: string; shows: 'list' | 'form' }): void {
  modal.querySelector('.modal-title')!.textContent = title;
  modal.querySelector('.modal-subtitle')!.textContent = subtitle;
  section('createCompanySection').classList.toggle('hidden', shows !== 'form');
  showMessage('createCompanyMessage', null);
  section('companyListSection').classList.toggle('hidden', shows !== 'list');
  for (const control of modal.querySelectorAll('.modal-close, #cancelCompanySelection'))
    control.classList.toggle('hidden', reasonToStay !== null);
  document.getElementById('companySignOut')!.classList.toggle('hidden', reasonToStay === null);
  // A first guess by what is shown; `loadAvailableCompanies` corrects it once the number of
  // companies is known.
  offerBackups(shows === 'form');
  updateCompanyModalLayout();
}

/** On a new computer the companies are in a backup, and none has to be created to get at them. */
function offerBackups(hasNoCompany: boolean): void {
  // The comparison with true also covers a missing user.
  const isOffered = hasNoCompany && state.user?.isPrimaryAdmin === true;
  document.getElementById('restoreInstead')!.classList.toggle('hidden', !isOffered);
}

async function openBackups(): Promise<void> {
  // Cleared first, or `mayClose` would refuse the closing that follows.
  reasonToStay = null;
  if (!(await closeModal('companyModal'))) return;
  // Someone who had to choose a company may not have the main app on screen yet. It must stand
  // before content can be shown in it.
  if (!isScreenShown('mainApp')) {
    showMainApp();
    startSessionKeeping();
  }
  await showContent('systemadmin', 'backuprestore');
}

/**
 * Stays the same through failed attempts, so a retry after a lost answer carries the key of the
 * first request. Only a successful creation brings a new one.
 */
let requestKey = newRequestKey();

async function createCompany(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  showMessage('createCompanyMessage', null);
  // The form is read from the event before anything is awaited, because `currentTarget` is null
  // once the event has been dispatched.
  await withBusyButton(event.currentTarget as HTMLFormElement, 'Creating...', async () => {
    try {
      const body = { companyName: newName().value.trim(), request_key: requestKey };
      const created = await request('POST', '/api/companies/create', body);
      // Renewed before the company is opened: if opening it throws, the next submit is a new
      // creation and not a repeat of this one.
      requestKey = newRequestKey();
      newName().value = '';
      // When it doesn't open, the selector comes back with the list, and a user who had to stay
      // before still has to. After onboarding this replaces the form-only view.
      const isOpen = await selectCompany(created.companyId, created.companyName);
      // It stands in the list now. Whoever saw only the form again would create a second one.
      if (!isOpen && isModalOpen('companyModal')) await showCompanySelector(reasonToStay !== null);
    } catch (error) {
      showMessage('createCompanyMessage', friendlyFetchError(error), 'error');
    }
  });
}

function newName(): HTMLInputElement {
  return document.getElementById('newCompanyName') as HTMLInputElement;
}

function section(id: string): HTMLElement {
  return document.getElementById(id)!;
}

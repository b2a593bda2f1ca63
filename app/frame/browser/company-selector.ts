// Choosing a company, or creating one.
import { branding } from './branding.ts';
import { selectCompany } from './company-switch.ts';
import { draw, html, nothing, type TemplateResult } from './draw.ts';
import { moveFocus } from './header-menu.ts';
import { closeModal, mountModal, openModal } from './modal.ts';
import { showFailure, showNotice } from './notice.ts';
import { withBusyButton } from './open-request.ts';
import { request } from './request.ts';
import { showScreen } from './screens.ts';
import { isServiceUnreachableError } from './service-notices.ts';
import { logout } from './session.ts';
import { state } from './state.ts';

/**
 * Shape of a row in the answer of GET /api/companies. The type is only asserted in
 * loadAvailableCompanies(), with no check at run time, so a field renamed on the server shows up
 * here as undefined.
 */
interface CompanyEntry {
  id: number;
  name: string;
  created_at: string | null;
  is_demo: boolean;
  role_name: string | null;
  reporting_standard: string;
  fund_type: string | null;
}

/** What the user is told who tries to leave without a company; null when they may leave. */
let reasonToStay: string | null = null;

/**
 * Mounted once, when the module loads; each opening reuses the same elements, and arrange() sets
 * them up for the case at hand. The handlers named in the markup are function declarations further
 * down, which exist by then because they are hoisted.
 */
const modal = mountModal({
  id: 'companyModal',
  title: 'Select or Create Company',
  size: 'medium',
  body: html`<div id="companyModalGrid" class="company-grid">
    <section id="createCompanySection" class="hidden" aria-label="Create a company">
      <form id="createCompanyForm" class="stack" data-unguarded @submit=${createCompany}>
        <label class="field"><span>Company name</span>
          <input id="newCompanyName" class="form-input" maxlength="255" autocomplete="organization" required></label>
        <button type="submit" class="btn btn-primary">Create company</button>
      </form>
    </section>
    <section id="companyListSection" aria-label="Your companies">
      <div id="companiesList" class="company-list" @keydown=${moveInList}></div>
    </section>
  </div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="companySignOut" @click=${logout}>Sign out</button>
    <span class="spacer"></span>
    <button type="button" class="btn" id="revealCreateCompany" @click=${revealCreateCompanyForm}>New company</button>
    <button type="button" class="btn" id="cancelCompanySelection" data-close>Cancel</button>`,
  // Reads the reason at the moment of closing, so one dialog serves both the optional and the
  // mandatory case. The warning appears only when leaving is refused.
  mayClose: () => {
    if (reasonToStay) showNotice(reasonToStay, 'warning');
    return reasonToStay === null;
  },
});

/** With `mandatory` the user can't go on without a company. */
export async function showCompanySelector(mandatory: unknown = false): Promise<void> {
  // Only a literal true counts. A click event or another truthy argument from a caller leaves the
  // choice optional.
  const isMandatory = mandatory === true;
  // Must be set before arrange(), which decides from it whether Cancel or Sign out is visible.
  reasonToStay = isMandatory ? 'You must select or create a company to continue' : null;
  arrange({
    title: 'Select or Create Company',
    subtitle: isMandatory
      ? 'You must select a company to continue'
      : 'Create a new company or select an existing one to continue',
    shows: 'list',
  });
  // Replaces the rows of an earlier opening, so that no outdated list can be clicked while the
  // request runs.
  draw(listElement(), html`<p class="text-muted">Loading…</p>`);
  // The dialog opens before the list is fetched: the loading text is seen meanwhile, and
  // showCompanies() can focus a row, which a hidden element would not accept.
  await openModal('companyModal');
  await loadAvailableCompanies();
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
  // The name field can take the focus only once the dialog is displayed, hence the wait before
  // focus().
  await openModal('companyModal');
  newName().focus();
}

/**
 * Leaves the list section as it is: called over the list, it gives two columns, and the New
 * company button disappears because the form is now there.
 */
export function revealCreateCompanyForm(): void {
  section('createCompanySection').classList.remove('hidden');
  updateCompanyModalLayout();
  newName().focus();
  newName().scrollIntoView({ behavior: 'smooth', block: 'center' });
}

/** Form and list stand side by side when both are there. */
export function updateCompanyModalLayout(): void {
  const sections = [section('createCompanySection'), section('companyListSection')];
  const isWide = sections.every((element) => !element.classList.contains('hidden'));
  document.getElementById('companyModalGrid')!.classList.toggle('two-columns', isWide);
  // The button is the counterpart of the form: it is hidden exactly while the form is visible.
  document
    .getElementById('revealCreateCompany')!
    .classList.toggle('hidden', !sections[0]!.classList.contains('hidden'));
}

/**
 * A failed request ends here instead of rejecting to the caller. An unreachable server is reported
 * inside the list, any other failure through showFailure().
 */
export async function loadAvailableCompanies(): Promise<void> {
  try {
    const { companies } = await request<{ companies: CompanyEntry[] }>('GET', '/api/companies');
    showCompanies(companies);
  } catch (error) {
    if (isServiceUnreachableError(error)) draw(listElement(), html`<p>Error connecting to server.</p>`);
    else showFailure(error);
  }
}

/**
 * Shows exactly one of the two sections, which also takes back a form revealed during an earlier
 * opening. Expects reasonToStay to be up to date, and ends with the layout because that is derived
 * from the sections' classes.
 */
function arrange({ title, subtitle, shows }: { title: string; subtitle: string; shows: 'list' | 'form' }): void {
  modal.querySelector('.modal-title')!.textContent = title;
  modal.querySelector('.modal-subtitle')!.textContent = subtitle;
  section('createCompanySection').classList.toggle('hidden', shows !== 'form');
  section('companyListSection').classList.toggle('hidden', shows !== 'list');
  for (const control of modal.querySelectorAll('.modal-close, #cancelCompanySelection'))
    control.classList.toggle('hidden', reasonToStay !== null);
  // The opposite of the close controls above: whoever can't cancel is offered to sign out, so the
  // dialog never lacks a way out.
  document.getElementById('companySignOut')!.classList.toggle('hidden', reasonToStay === null);
  updateCompanyModalLayout();
}

/**
 * Draws own companies first and demo companies under their heading, each group in the server's
 * order, then places the focus. With no company at all it opens the form beside the empty list.
 */
function showCompanies(companies: readonly CompanyEntry[]): void {
  const own = companies.filter((company) => !company.is_demo);
  const demo = companies.filter((company) => company.is_demo);
  if (companies.length === 0) {
    draw(
      listElement(),
      html`<div class="empty-state"><strong>No companies yet</strong><p>Create your first one to start its books.</p></div>`,
    );
    revealCreateCompanyForm();
    return;
  }
  draw(listElement(), [
    own.map(companyRow),
    demo.length > 0 ? html`<h3 class="company-heading">Demo companies</h3>${demo.map(companyRow)}` : nothing,
  ]);
  // Somebody may have begun typing a new company's name while the list was loading; the focus
  // stays with them.
  if (document.activeElement?.matches('#companyModal input')) return;
  const rows = [...listElement().querySelectorAll<HTMLElement>('.company-item')];
  // Data attributes are text, so "7" becomes 7 before the comparison. The user's own company_id
  // counts only while no company is open; if no row matches, the first one gets the focus.
  const last = rows.find((row) => Number(row.dataset.companyId) === (state.companyId ?? state.user?.company_id));
  (last ?? rows[0])?.focus();
}

/**
 * Marks only the company that is open now, whereas the focus may also go to the user's company_id.
 * With `nothing`, lit leaves aria-current out altogether.
 */
function companyRow({ id, name, is_demo: isDemo, ...company }: CompanyEntry): TemplateResult {
  const isOpen = id === state.companyId;
  return html`<button type="button" class=${`company-item${isOpen ? ' selected' : ''}`} data-company-id=${id}
    aria-current=${isOpen ? 'true' : nothing} @click=${() => selectCompany(id, name)}>
    <span class="company-name" title=${name}>${isDemo ? html`<span class="badge badge-accent">DEMO</span>` : nothing}
      ${name} ${fundBadge(company)}</span>
    <span class="text-muted text-small">Created: ${localDate(company.created_at)}</span>
  </button>`;
}

/**
 * Gives the day in the browser's time zone: a moment at 02:00 UTC shows as the day before in New
 * York.
 */
function localDate(moment: string | null): string {
  return moment ? new Date(moment).toLocaleDateString() : 'N/A';
}

/** Funds of one government look alike by name; their type tells them apart. */
function fundBadge({
  reporting_standard: standard,
  fund_type: fund,
}: Pick<CompanyEntry, 'reporting_standard' | 'fund_type'>) {
  return standard === 'gasb' && fund ? html`<span class="badge">🏛 ${fund}</span>` : nothing;
}

/**
 * The form is read from currentTarget before anything is awaited, since the browser clears that
 * property once the event has been dispatched. The field is emptied only after the server has
 * answered, so a failed attempt keeps the typed name. The new company is then opened just as a
 * click on its row would do.
 */
async function createCompany(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  await withBusyButton(event.currentTarget as HTMLFormElement, 'Creating...', async () => {
    const created = await request('POST', '/api/companies/create', { companyName: newName().value.trim() });
    newName().value = '';
    await selectCompany(created.companyId, created.companyName);
  });
}

/**
 * Other keys pass untouched, so Enter and Space still press the focused row.
 */
function moveInList(event: KeyboardEvent): void {
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveFocus(listElement(), event);
}

function newName(): HTMLInputElement {
  return document.getElementById('newCompanyName') as HTMLInputElement;
}

function listElement(): HTMLElement {
  return document.getElementById('companiesList')!;
}

function section(id: string): HTMLElement {
  return document.getElementById(id)!;
}

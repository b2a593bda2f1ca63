// The companies that the user may open, as the selector lists them. Long lists can be searched.

import { draw, html, nothing, type TemplateResult } from '../draw.ts';
import { formatDateDisplay } from '../local-dates.ts';
import { moveFocus } from '../menu-keys.ts';
import { type ConnectedClient, clientBooks, fundTypeLabel } from '../places.ts';
import { remoteClient } from '../requests/remote-client.ts';
import { state } from '../state.ts';
import { selectCompany } from './company-switch.ts';
import { deactivatedRows, type KnownCompany, reactivateCompany } from './deactivated-companies.ts';

export interface CompanyEntry {
  id: number;
  name: string;
  created_at: string | null;
  is_demo: boolean;
  role_name: string | null;
  reporting_standard: string;
  fund_type: string | null;
}

/**
 * Own companies and clients count together: 6 and 3 leave the search hidden, 6 and 4 show it.
 */
const searchableFrom = 10;

/**
 * Both hold what `showCompanies` was last given. `drawRows` filters them anew on each input, so
 * typing needs no request.
 */
let companies: readonly CompanyEntry[] = [];
let clients: readonly ConnectedClient[] = [];

/**
 * The other functions find these elements by id, so the template must stand in the document before
 * any of them is called.
 */
export function companyListTemplate(): TemplateResult {
  return html`<section id="companyListSection" class="stack" aria-label="Your companies" @keydown=${handleKey}>
    <input id="companySearch" class="form-input hidden" type="search" placeholder="Find a company"
      aria-label="Find a company" @input=${drawRows}>
    <div id="companiesList" class="company-list"></div>
  </section>`;
}

/** Empties the list until the companies have arrived. */
export function showCompaniesComing(): void {
  search().classList.add('hidden');
  // `drawRows` filters by this text even while the field is hidden, so a leftover name would hide
  // rows of the next list.
  search().value = '';
  tellInList('Loading…');
}

function tellInList(sentence: string): void {
  draw(list(), html`<p class="text-muted">${sentence}</p>`);
}

/** Where a company must be chosen, there is no other way on. */
export function tellFailure(tryAgain: () => unknown): void {
  draw(
    list(),
    html`<p class="text-muted">Error connecting to server.</p>
      <button type="button" class="btn" autofocus @click=${tryAgain}>Try again</button>`,
  );
  focusNext();
}

/** The company of the last time gets the focus, so that Enter opens it. Without any, deactivated ones can come back. */
export function showCompanies(
  entries: readonly CompanyEntry[],
  connected: readonly ConnectedClient[] = [],
  deactivated: readonly KnownCompany[] = [],
): void {
  // Both are set before `drawRows`, which reads them, as does the count that decides about the
  // search.
  companies = entries;
  clients = connected;
  search().classList.toggle('hidden', companies.length + clients.length < searchableFrom);
  drawRows();
  // Drawn after `drawRows`, so that this takes the place of its "No companies yet".
  if (deactivated.length > 0)
    draw(list(), [
      html`<p class="text-muted">All your companies are deactivated. Bring one back, or create a new one.</p>`,
      ...deactivatedRows(deactivated, reactivate),
    ]);
  focusNext();
}

/** Unless the user is typing the name of a new company. */
function focusNext(): void {
  if (!document.activeElement?.matches('#companyModal input'))
    list().querySelector<HTMLElement>('[autofocus]')?.focus();
}

/**
 * A null name means that there is nothing to open, and the list stays as it is.
 */
async function reactivate(companyId: number): Promise<void> {
  const name = await reactivateCompany(companyId);
  if (name !== null) await selectCompany(companyId, name);
}

/**
 * Draws own companies first, then clients, then demo companies; a heading appears only when its
 * group has a match. The search matches any part of a name regardless of case: " AC " finds
 * "Pacific".
 */
function drawRows(): void {
  const wanted = search().value.trim().toLowerCase();
  const found = companies.filter(({ name }) => name.toLowerCase().includes(wanted));
  const own = found.filter((company) => !company.is_demo);
  const demo = found.filter((company) => company.is_demo);
  const ofClients = clients.filter(({ company_name }) => company_name.toLowerCase().includes(wanted));
  draw(list(), [
    own.map(companyRow),
    ofClients.length > 0
      ? html`<h3 class="company-heading">Clients on their own computers</h3>${ofClients.map(clientRow)}`
      : nothing,
    demo.length > 0 ? html`<h3 class="company-heading">Demo companies</h3>${demo.map(companyRow)}` : nothing,
  ]);
  // Two kinds of empty: nothing to list at all, or nothing that matches. With 12 companies and no
  // match, only the second sentence appears.
  if (companies.length + clients.length === 0)
    draw(
      list(),
      html`<div class="empty-state"><strong>No companies yet</strong><p>Create your first one to start its books.</p></div>`,
    );
  else if (found.length + ofClients.length === 0) tellInList('No company has this name');
}

function companyRow({ id, name, is_demo: isDemo, ...company }: CompanyEntry): TemplateResult {
  // While a client's books are open no own company is marked, even if its id equals
  // `state.companyId`; `clientRow` marks the open one then.
  const isOpen = !remoteClient.isOn && id === state.companyId;
  return html`<button type="button" class=${`company-item${isOpen ? ' selected' : ''}`} data-company-id=${id}
    aria-current=${isOpen ? 'true' : nothing} ?autofocus=${id === companyOfLastTime()} @click=${() => selectCompany(id, name)}>
    <span class="company-name" title=${name}>${isDemo ? html`<span class="badge badge-accent">DEMO</span>` : nothing}
      ${name} ${fundBadge(company)}</span>
    <span class="text-muted text-small">Created: ${formatDateDisplay(company.created_at) || 'N/A'}</span>
  </button>`;
}

function clientRow(client: ConnectedClient): TemplateResult {
  const { id, company_name: name, access_level: level, connected_at: since, client_tailscale_ip: address } = client;
  const isOpen = remoteClient.isOn && id === remoteClient.connectionId;
  // The first client gets the focus only when there are no companies, since otherwise `companyRow`
  // marks one. This way a full list has a single row with `autofocus`.
  return html`<button type="button" class=${`company-item${isOpen ? ' selected' : ''}`} data-connection-id=${id}
    aria-current=${isOpen ? 'true' : nothing} ?autofocus=${companies.length === 0 && client === clients[0]}
    @click=${() => clientBooks.content?.open(client)}>
    <span class="company-name" title=${name}><span class="badge badge-accent">CLIENT</span>
      ${name || 'Unknown Client'} <span class="badge">${level === 'full' ? 'Full Access' : 'Read-Only'}</span></span>
    <span class="text-muted text-small">Connected: ${formatDateDisplay(since) || 'N/A'} | ${
      address ? `IP: ${address}` : 'Through the relay'
    }</span>
  </button>`;
}

/**
 * Prefers the open company, then the one stored with the user, and takes it only if it is still
 * listed. With 7 as the last one and 3 and 5 in the list, the answer is 3. The fallback follows
 * the order in which the companies were given, not the order drawn; an empty list gives undefined.
 */
function companyOfLastTime(): number | undefined {
  const last = state.companyId ?? state.user?.company_id;
  return companies.some(({ id }) => id === last) ? last! : companies[0]?.id;
}

/** Funds of one government look alike by name; their type tells them apart. */
function fundBadge({
  reporting_standard: standard,
  fund_type: fund,
}: Pick<CompanyEntry, 'reporting_standard' | 'fund_type'>) {
  // Other standards get no badge, even with a fund type. Without a label for the type, its raw
  // value is shown.
  return standard === 'gasb' && fund
    ? html`<span class="badge">${fundTypeLabel.content?.(fund) ?? fund}</span>`
    : nothing;
}

/** Whoever types on a row looks for a name, and Enter takes the first that is found. */
function handleKey(event: KeyboardEvent): void {
  // Names of special keys, such as "Tab", are longer than one character and fail the pattern, and
  // so does the space, which still presses the focused button. Shortcuts with Ctrl, Alt or Meta
  // are left alone. The focus moves on keydown, before the character is entered, so the first
  // letter already lands in the search field. Enter on a row isn't handled here, because the
  // button reacts to it by itself.
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveFocus(list(), event);
  else if (event.key === 'Enter' && event.target === search()) list().querySelector('button')?.click();
  else if (/^\S$/u.test(event.key) && !event.ctrlKey && !event.altKey && !event.metaKey) search().focus();
}

function search(): HTMLInputElement {
  return document.getElementById('companySearch') as HTMLInputElement;
}

function list(): HTMLElement {
  return document.getElementById('companiesList')!;
}

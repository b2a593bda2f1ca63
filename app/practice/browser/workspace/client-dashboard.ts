// All companies of the accountant, those of last week on top. Forms that are about a client offer the same list.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { selectCompany } from '../../../frame/browser/main-app/company-switch.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { ClientCompany, ClientDashboard } from '../../common/workspace.ts';
import { loadList } from './section-loading.ts';

/**
 * Shows an accountant's companies with summary figures and a searchable table from which one can
 * be opened. Loading stores the list in accountantClientsData, and the table, the search and the
 * lookup of names all work from that copy without asking the server again. readClients hands the
 * same list to forms and fetches it only when it is empty. Opening a company is left to
 * selectCompany.
 */
const path = '/api/accountant/dashboard';
let accountantClientsData: readonly ClientCompany[] = [];

export async function loadClientDashboard(): Promise<void> {
  await loadList<ClientDashboard>('client-dashboard', path, 'Failed to load client dashboard', (data, section) => {
    // Must be set before drawing: renderClientDashboard takes only the summary from its argument
    // and reads the companies from this variable.
    accountantClientsData = data.companies ?? [];
    renderClientDashboard(section, data);
  });
}

/** For the forms. Whoever opens one first has not seen the list yet. */
export async function readClients(): Promise<readonly ClientCompany[]> {
  // An empty list counts as not loaded, so an accountant without clients causes a request on each
  // call. A failed request rejects to the form that asked.
  if (accountantClientsData.length === 0)
    accountantClientsData = (await request<ClientDashboard>('GET', path)).companies;
  return accountantClientsData;
}

/**
 * The first option has an empty value, so a form can tell that no client was chosen; its text is
 * up to the caller.
 */
export const clientOptions = (clients: readonly ClientCompany[], empty: string): TemplateResult =>
  html`<option value="">${empty}</option>${clients.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}`;

function renderClientDashboard(section: HTMLElement, { summary }: ClientDashboard): void {
  // A missing summary, or a missing figure in it, is shown as 0.
  const { totalClients = 0, activeClients = 0, totalPendingItems = 0 } = summary ?? {};
  const count = (title: string, value: number, meaning: string) =>
    figure(title, html`${value.toLocaleString('en-US')}<small class="figure-meaning">${meaning}</small>`);
  draw(
    section,
    html`<dl class="figures">${count('Total Clients', totalClients, 'Companies under management')}
        ${count('Active Clients', activeClients, 'Accessed in last 30 days')}
        ${count('Pending Items', totalPendingItems, 'Require attention')}</dl>
      <div class="toolbar"><h2 class="card-title">All Clients</h2><span class="spacer"></span>
        <input type="search" class="form-input" placeholder="Search clients..." aria-label="Search clients"
          @input=${({ currentTarget }: Event) => filterClients((currentTarget as HTMLInputElement).value)}></div>
      <div class="table-wrap"><table class="table">
        <thead><tr><th>Company Name</th><th class="col-quantity amount">Pending</th><th class="col-date">Last Accessed</th>
          <th class="col-status">Actions</th></tr></thead>
        <tbody id="accountantClientRows">${renderClientsTableRows(accountantClientsData)}</tbody></table></div>`,
  );
}

function renderClientsTableRows(companies: readonly ClientCompany[]): TemplateResult | TemplateResult[] {
  // Also what a search without a match shows. The colspan has to follow the number of columns in
  // the table head.
  if (companies.length === 0) return html`<tr><td colspan="4">No clients found</td></tr>`;
  return companies.map(({ id, name, last_accessed: last, pending_items_count: pending }) => {
    // The handler sits on the row, and the button has none of its own: its click bubbles up to the
    // row. Giving the button the same handler would open the company twice.
    const open = () => switchToCompanyFromDashboard(id);
    return html`<tr class="client-row" @click=${open}><td class="clip fills" title=${name}>${name}</td>
      <td class="amount">${pending || html`<span class="zero">–</span>`}</td>
      <td class="date">${last ? new Date(last).toLocaleDateString() : 'Never'}</td>
      <td><button type="button" class="btn btn-small" aria-label="Open ${name}">Open</button></td></tr>`;
  });
}

export function filterClients(searchTerm: string): void {
  // Upper and lower case are treated alike, so "NOR" finds "Nordwind". An empty term is contained
  // in every name and brings the full list back.
  const wanted = searchTerm.toLowerCase();
  const found = accountantClientsData.filter(({ name }) => name.toLowerCase().includes(wanted));
  // Only the table body is drawn again, which leaves the search field alone while the user types.
  draw(document.getElementById('accountantClientRows')!, renderClientsTableRows(found));
}

export async function switchToCompanyFromDashboard(companyId: number): Promise<void> {
  // The list is searched only for the name; an id that is not in it is still passed on, with a
  // general name.
  const client = accountantClientsData.find(({ id }) => id === companyId);
  await selectCompany(companyId, client?.name ?? 'The company');
}

/** Opens another client's books at the section in which the accountant is at work. */
export async function openSectionIn(companyId: number, name: string, sectionId: string): Promise<void> {
  // The section is shown only after the switch has succeeded, as it would otherwise open in the
  // books of the company selected before.
  if (await selectCompany(companyId, name)) await showContent('practice', sectionId);
}

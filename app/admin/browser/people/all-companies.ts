// All companies of the installation, as a tab of its administration.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { handleNoActiveCompany } from '../../../frame/browser/main-app/company-start.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RecordList, type RowAction } from '../../../frame/browser/record-list.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { showCompanyUsersModal } from './company-users.ts';
import { dayOf } from './members.ts';
import { onPeopleChanged } from './people-changes.ts';

/**
 * A row as the administration's route answers it. Its id and name are also all that
 * showCompanyUsersModal needs, so a whole row can be handed over as the target company.
 */
interface ListedCompany {
  id: number;
  name: string;
  is_active: boolean;
  fiscal_year_end: string | null;
  created_at: string | null;
  created_by_username: string | null;
  user_count: number | null;
}

/**
 * Hands on the present state, not the wanted one: is_active true leads to a deactivation.
 */
const toggle = ({ id, name, is_active: isActive }: ListedCompany) => toggleCompanyStatus(id, name, isActive);

/**
 * The last two exclude each other through is_active, so a row offers one of them, and both run the
 * same toggle.
 */
const actions: RowAction<ListedCompany>[] = [
  { text: 'Manage Users', icon: 'people', run: showCompanyUsersModal },
  { text: 'Deactivate', icon: 'void', isOffered: ({ is_active }) => is_active, run: toggle },
  { text: 'Activate', icon: 'done', isOffered: ({ is_active }) => !is_active, run: toggle },
];

/**
 * Undefined until the first load, then kept, so that later loads read into the same list.
 */
let list: RecordList<ListedCompany, number> | undefined;

export const allCompaniesTemplate = (): TemplateResult => html`<div id="allCompaniesList"></div>`;

/** Reads the list and the count of active companies anew. */
export async function loadAllCompanies(): Promise<void> {
  // The container from allCompaniesTemplate has to be in the page by now, since the lookup is
  // taken as found.
  list ??= mountList(document.getElementById('allCompaniesList')!);
  await list.load();
}

// Registered once, when the module is evaluated. A tab that is absent or hidden asks the server
// for nothing.
onPeopleChanged(() => document.getElementById('allCompaniesList')?.checkVisibility() && loadAllCompanies());

/**
 * Sets up the list without reading; loadAllCompanies does that. It names statusOf, a constant
 * declared further down, which works because it runs after the module has been evaluated.
 */
const mountList = (container: HTMLElement) =>
  new RecordList<ListedCompany, number>(container, {
    records: 'companies',
    columns: [
      { title: 'Company', show: ({ name }) => name },
      { title: 'Users', className: 'col-number roomy', show: ({ user_count }) => String(user_count ?? 0) },
      { title: 'Year end', className: 'col-number spare', show: ({ fiscal_year_end }) => fiscal_year_end || '-' },
      {
        title: 'Created by',
        className: 'col-type spare',
        // An empty text becomes a dash here as well as null, whereas the user count replaces null
        // alone and still shows a real 0.
        show: ({ created_by_username }) => created_by_username || '-',
      },
      { title: 'Created', className: 'col-date roomy', show: ({ created_at }) => dayOf(created_at) },
      { title: 'Status', className: 'col-status', show: statusOf },
    ],
    nameOf: ({ name }) => name,
    figures: [{ title: 'Active companies', count: (active) => active }],
    search: {},
    // The route takes no search, so the narrowing happens here. The summary stays the server's
    // number: with 12 reported and 3 names matching, there are 3 rows and still 12 in the figure.
    async read(query) {
      const answer = await request<{ companies: ListedCompany[]; totalCompanies: number }>(
        'GET',
        '/api/admin/companies',
      );
      // Without a search this is an empty text, which every name includes, so all rows stay.
      const wanted = (query.get('search') ?? '').toLowerCase();
      const rows = answer.companies.filter(({ name }) => name.toLowerCase().includes(wanted));
      return { rows, summary: answer.totalCompanies };
    },
    open: showCompanyUsersModal,
    // The role in the open company says nothing about whoever administers the installation.
    rowActions: actions.map((action) => ({ ...action, reads: true })),
    empty: {
      icon: 'company',
      title: 'No companies in installation',
      text: 'People create them when they have signed in.',
    },
  });

const statusOf = ({ is_active: isActive }: ListedCompany): TemplateResult =>
  isActive ? html`<span class="status status-paid">Active</span>` : html`<span class="status">Deactivated</span>`;

/**
 * Takes the state that the company has now and asks for the opposite one. After a success the list
 * is read anew, unless the company just deactivated is the one open here: then
 * handleNoActiveCompany takes over.
 */
export async function toggleCompanyStatus(companyId: number, companyName: string, isActive: boolean): Promise<void> {
  const action = isActive ? 'deactivate' : 'activate';
  const agrees = await confirmDialog({
    title: isActive ? 'Deactivate company' : 'Activate company',
    message: `Are you sure you want to ${action} company "${companyName}"?`,
    confirmText: isActive ? 'Deactivate' : 'Activate',
  });
  if (!agrees) return;
  // The route has words of its own: for the active company 7 the path is /api/companies/7/archive,
  // though the texts say deactivate.
  const path = `/api/companies/${companyId}/${isActive ? 'archive' : 'unarchive'}`;
  try {
    // The first try goes without force, so that the server can refuse while people are signed in.
    // After a yes to the second question the same path is called with force; a no, or another
    // error, is thrown on to the outer catch.
    await request('PUT', path).catch(async (error) => {
      if (!(await endsSessions(error, companyName))) throw error;
      await request('PUT', path, { force: true });
    });
  } catch (error) {
    // Whoever declined to end the sessions has just answered a dialog about it, so that refusal
    // brings no further message.
    if (!isStillUsed(error)) showFailure(error, `Failed to ${action} company: `);
    return;
  }
  // Both verbs end in e, so adding a d gives "deactivated" or "activated".
  showNotice(`Company ${action}d successfully`, 'success');
  // This window worked in it as well.
  if (isActive && companyId === state.companyId) await handleNoActiveCompany();
  else await loadAllCompanies();
}

const isStillUsed = (error: unknown): error is RequestError =>
  error instanceof RequestError && error.body?.code === 'USERS_LOGGED_IN';

/** Whether the company is to be deactivated although its people are signed in. */
async function endsSessions(error: unknown, companyName: string): Promise<boolean> {
  // Other errors are not a matter for this question: false makes the caller throw them on.
  if (!isStillUsed(error)) return false;
  // If the answer carries no names, the list is empty and the message says "one or more users"
  // instead.
  const names = (error.body.loggedInUsers ?? []).map(({ username }: { username: string }) => username);
  return confirmDialog({
    title: 'Still in use',
    message: `"${companyName}" still has an active session for: ${names.join(', ') || 'one or more users'}.

This can happen when someone closes the app without signing out. Force deactivate now? This will end those sessions.`,
    confirmText: 'Force deactivate',
    danger: true,
  });
}

// The desk for requests to pay money: what has come in, what it goes for, and who decides on it.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { filterPanel, RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { isManager, onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { type ListedRequest, priorities, type RequestPage, type RequestStats } from '../../common/requests.ts';
import { onRequestsChanged } from '../changes.ts';
import { loadTamrixApprovalChains } from '../portal/approval-chains.ts';
import { loadTamrixPortal } from '../portal/portal-access.ts';
import { syncTamrixFromCloud } from '../portal/portal-sync.ts';
import { getTamrixPriorityBadge, getTamrixPriorityLabel, getTamrixStatusBadge, statuses } from '../requests/badges.ts';
import { changeStatuses, requestsPath } from '../requests/request-actions.ts';
import { openTamrixDetail } from '../requests/request-detail.ts';
import { openCreateTamrixRequestModal } from '../requests/request-form.ts';
import styles from './desk.css' with { type: 'text' };
import { loadTamrixQuickLinks, loadTamrixQuickLinksBar, openCreateQuickLinkModal } from './quick-links.ts';
import { openTamrixSettingsModal } from './settings.ts';
import { loadTamrixCategoryChart } from './spending.ts';

addStyles(styles);

const view = 'tamrix';

/**
 * Each key does three jobs: it marks the tab button, it names the panel that the tab shows, and it
 * stands in the address. A new tab therefore also needs a panel in the body below whose data-panel
 * is the same key.
 */
const tabs = {
  requests: { text: 'Requests', load: loadRequestsTab },
  spending: { text: 'Spending', load: loadTamrixCategoryChart },
  approvals: { text: 'Approvals', load: loadTamrixApprovalChains },
  portal: { text: 'Payee portal', load: loadTamrixPortal },
  links: { text: 'Quick links', load: loadTamrixQuickLinks },
};
type Tab = keyof typeof tabs;
/**
 * Outlives a visit to another view, so that coming back without a place opens the same tab. A
 * change of company sets it back.
 */
let chosenTab: Tab = 'requests';

/**
 * Has to run before the list is made, because the list looks up its container, tamrixRequestList,
 * in this body. The button for a new request wraps its call in an arrow function so that the click
 * event isn't passed on as an argument.
 */
const section = mountView(view, {
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${syncTamrixFromCloud}>${icon('repeat')}Fetch from portal</button>
    <button type="button" class="btn btn-quiet writes" id="tamrixSettingsButton" @click=${openTamrixSettingsModal}>Settings</button>
    <button type="button" class="btn btn-primary writes" @click=${() => openCreateTamrixRequestModal()}>${icon('add')}New request</button>`,
  tabs: Object.entries(tabs).map(
    ([tab, { text }]) => html`<button type="button" class="tab" role="tab" data-tab=${tab}
      @click=${() => showTab(tab as Tab)}>${text}</button>`,
  ),
  body: html`<div class="content-body" data-panel="requests">
      <div class="toolbar tamrix-links" id="tamrixQuickLinksBar"><span class="toolbar" id="tamrixQuickLinksContainer"></span>
        <button type="button" class="btn btn-small btn-quiet writes" @click=${openCreateQuickLinkModal}>+ Add</button></div>
      <div class="content-body" id="tamrixRequestList"></div></div>
    <div class="content-body tamrix-panel" data-panel="spending"><p class="text-muted">The newest 200 requests, whatever became of them.</p>
      <div id="tamrixCategoryChart" class="tamrix-chart"></div></div>
    <div class="content-body tamrix-panel" data-panel="approvals" id="tamrixApprovalChains"></div>
    <div class="content-body tamrix-panel" data-panel="portal" id="tamrixPortal"></div>
    <div class="content-body tamrix-panel" data-panel="links" id="tamrixQuickLinksList"></div>`,
});

/**
 * Each key is a column and a direction with a space between, which readRequests splits. The empty
 * key is the default and is read there as 'date desc'.
 */
const orders = {
  '': 'Newest first',
  'date asc': 'Oldest first',
  'amount desc': 'Largest first',
  'amount asc': 'Smallest first',
  'title asc': 'By title',
};

/**
 * The list owns filters, pages and ticks, and gets its rows through readRequests. Its last
 * argument writes the place that the list is at into the address under this view.
 */
const list = new RecordList<ListedRequest, RequestStats>(
  document.getElementById('tamrixRequestList')!,
  {
    records: 'requests',
    // The number tells apart two requests with the same title.
    nameOf: (each) => `${each.title} (${each.request_number})`,
    columns: [
      { title: 'Request', show: (each) => each.title },
      { title: 'From', show: (each) => each.submitted_by_name ?? '' },
      { title: 'Category', className: 'spare', show: (each) => each.category ?? '' },
      { title: 'Number', className: 'col-number spare', show: (each) => each.request_number },
      { title: 'Date', className: 'col-date roomy', show: (each) => each.created_at.slice(0, 10) },
      { title: 'Priority', className: 'col-number roomy', show: (each) => getTamrixPriorityBadge(each.priority) },
      { title: 'Amount', className: 'col-amount', leads: true, show: (each) => each.amount },
      { title: 'Status', className: 'col-status', show: (each) => getTamrixStatusBadge(each.status) },
    ],
    figures: [
      { title: 'Pending', amount: (stats) => stats.pending_amount },
      { title: 'Awaiting approval', count: (stats) => stats.awaiting_approval_count },
      { title: 'Need information', count: (stats) => stats.needs_info_count },
      { title: 'Approved, not paid', amount: (stats) => stats.approved_amount },
    ],
    search: {},
    filters: html`<select class="form-select" name="status" aria-label="Status"><option value="">All statuses</option>
        ${Object.entries(statuses).map(([status, { label }]) => html`<option value=${status}>${label}</option>`)}</select>
      <span class="date-range"><input class="form-input" type="date" name="date_from" aria-label="From">
        to <input class="form-input" type="date" name="date_to" aria-label="To"></span>
      <select class="form-select" name="sort" aria-label="Order">
        ${Object.entries(orders).map(([order, label]) => html`<option value=${order}>${label}</option>`)}</select>
      ${filterPanel(
        'More',
        html`<div class="form-grid">
          <label class="field"><span>Category</span><select class="form-select" name="category" id="tamrixCategoryFilter"><option value="">All categories</option></select></label>
          <label class="field"><span>Priority</span><select class="form-select" name="priority"><option value="">Any</option>
            ${priorities.map((priority) => html`<option value=${priority}>${getTamrixPriorityLabel(priority)}</option>`)}</select></label>
          <label class="field"><span>Amount from</span><input class="form-input amount-field" name="amount_min" placeholder=" "></label>
          <label class="field"><span>Amount to</span><input class="form-input amount-field" name="amount_max" placeholder=" "></label></div>`,
      )}`,
    read: readRequests,
    // Only the id is handed on, not the row that the list holds.
    open: ({ id }) => openTamrixDetail(id),
    tickClass: 'tamrix-row-check',
    amountOf: ({ amount }) => amount,
    bulkActions: [
      { text: 'Approve', icon: 'done', run: (requests) => changeStatuses(requests, 'approved') },
      { text: 'Reject', icon: 'close', run: (requests) => changeStatuses(requests, 'rejected') },
    ],
    create: { text: 'New request', icon: 'add', run: () => openCreateTamrixRequestModal() },
    empty: {
      icon: 'payment',
      title: 'No payment requests yet',
      text: 'Whoever wants money back, or a vendor paid, writes it down here. People outside the company send theirs through the payee portal.',
    },
  },
  (place) => notePlace(view, place),
);

// Runs at each visit, with a place if the address carries one.
registerView(view, {
  async onShow(_: unknown, place?: Place) {
    // Decided anew at each visit, since the module is set up once while the user's role may differ
    // by company.
    document.getElementById('tamrixSettingsButton')!.classList.toggle('hidden', !isManager());
    const { tab, ...filters } = place ?? {};
    // Three cases. A known tab in the place is opened; hasOwn keeps inherited names such as
    // 'toString' from passing as one. Any other place holds filters of the list: the requests tab
    // is shown without reading, since goTo brings the list to those filters. The categories come
    // first, because a select can't take a value that it has no option for. Without a place the
    // last chosen tab opens.
    if (tab && Object.hasOwn(tabs, tab)) await showTab(tab as Tab);
    else if (place) await Promise.all([showTab('requests', false), loadCategories().then(() => list.goTo(filters))]);
    else await showTab(chosenTab);
  },
});
// Rows and filters of one company mean nothing in the next, so the list starts afresh on the first
// tab.
onCompanyChanged(() => {
  list.reset();
  chosenTab = 'requests';
});
// Reads only the tab that is open; the others read when they are chosen.
onRequestsChanged(whileShown(view, loadTamrixDashboard));
// Entries in the journal matter here to the list alone, so the other tabs don't read again.
onJournalChanged(whileShown(view, () => chosenTab === 'requests' && list.load()));

/**
 * With isRead false the caller reads the list itself, and only the bar of quick links is loaded
 * here. Otherwise the list would be read twice.
 */
async function showTab(tab: Tab, isRead = true): Promise<void> {
  // Set before anything is read, so that a change announced meanwhile reloads the new tab and not
  // the one just left.
  chosenTab = tab;
  for (const button of section.querySelectorAll<HTMLElement>('[data-tab]'))
    button.ariaSelected = String(button.dataset.tab === tab);
  for (const panel of section.querySelectorAll<HTMLElement>('[data-panel]'))
    panel.classList.toggle('hidden', panel.dataset.panel !== tab);
  // The requests tab is left out because the list notes its own place, filters included; noting
  // the bare tab here would lose them.
  if (tab !== 'requests') notePlace(view, { tab });
  if (isRead) await tabs[tab].load();
  else await loadTamrixQuickLinksBar();
}

/**
 * The three don't depend on each other and are read at the same time.
 */
async function loadRequestsTab(): Promise<void> {
  await Promise.all([list.load(), loadTamrixQuickLinksBar(), loadCategories()]);
}

/** What is on screen of the desk. */
export async function loadTamrixDashboard(): Promise<void> {
  // Goes by the chosen tab, so despite its name it may load the chart, the approval chains, the
  // portal or the quick links.
  await tabs[chosenTab].load();
}

export const loadTamrixRequests = (): Promise<void> => list.load();
/** They stand above the list, and come with it. */
export const loadTamrixStats = loadTamrixRequests;
export const updateTamrixBatchCount = (): void => list.takeTicks();

/**
 * The ticks are cleared only if changeStatuses reports success. Otherwise they stay, and the same
 * requests can be tried again.
 */
export async function batchUpdateTamrix(status: string): Promise<void> {
  if (await changeStatuses(list.ticked(), status)) list.tick([]);
}

/**
 * Turns the list's query into the one that the server is asked. With sort 'amount desc', limit 50
 * and page 3 it adds sort_by=amount, sort_dir=desc and offset=100. The list's own parameters are
 * sent along unchanged. Page and limit must both be present, since a missing one would count as 0.
 */
async function readRequests(query: URLSearchParams) {
  const [sort_by, sort_dir] = (query.get('sort') || 'date desc').split(' ') as [string, string];
  const pageSize = Number(query.get('limit'));
  const page = Number(query.get('page'));
  const asked = new URLSearchParams([...query, ['sort_by', sort_by], ['sort_dir', sort_dir]]);
  asked.set('offset', String((page - 1) * pageSize));
  // The figures are asked for without the filters, so they speak of all requests while the rows
  // and the total follow the filters. If either request fails, the whole reading fails.
  const [{ requests, total }, { stats }] = await Promise.all([
    request<RequestPage>('GET', `${requestsPath}?${asked}`),
    request<{ stats: RequestStats }>('GET', '/api/tamrix/stats'),
  ]);
  // A last page that is partly filled counts as a page: 120 requests at 50 a page make 3. No
  // requests make 0 pages.
  const pagination = { page, pageSize, totalCount: total, totalPages: Math.ceil(total / pageSize) };
  return { rows: requests, pagination, summary: stats };
}

/** Without an answer the filter keeps its choices. */
async function loadCategories(): Promise<void> {
  const select = document.getElementById('tamrixCategoryFilter') as HTMLSelectElement;
  // On failure the present options stand in for the answer. The first is skipped because it is
  // 'All categories', which is put back separately below.
  const { categories } = await request<{ categories: string[] }>('GET', '/api/tamrix/categories').catch(() => ({
    categories: [...select.options].slice(1).map((option) => option.value),
  }));
  // Read after the answer has come, so that a choice made while waiting isn't lost.
  const chosen = select.value;
  // Replacing the options drops the selection, which is why it is set again afterwards. The first
  // option is the same element as before, with its empty value.
  select.replaceChildren(select.options[0]!, ...categories.map((category) => new Option(category, category)));
  // If the chosen category is no longer among the options, the browser selects none, and the
  // select's value becomes empty.
  select.value = chosen;
}

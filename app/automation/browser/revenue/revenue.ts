// Revenue contracts: what was agreed, what of it is due to be recognized, and what the notes to the statements say of it.
import { notePlace } from '../../../frame/browser/address.ts';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { journalChanged, onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedContract, PendingEntries, PendingEntry, PostedRevenue } from '../../common/revenue/contracts.ts';
import { contractsChanged, onContractsChanged } from '../changes.ts';
import { TabArea } from '../tab-area.ts';
import { revenuePath } from './open-contract.ts';
import styles from './revenue.css' with { type: 'text' };
import { dashboardTemplate, guideTemplate } from './revenue-overview.ts';
import { contractStatus, contractStatusNames, methodTemplate } from './revenue-words.ts';

// Mounts one view whose five tabs share a single content area. Choosing a tab runs showRevRecTab,
// which remembers it, notes it in the address, marks its button and calls that tab's loader. A
// loader either lets the area draw what it reads or puts a lasting panel into it, and the area
// keeps the last loader so that it can be run again. Contracts are filtered and summed here in the
// browser, not by the server. Posting and deleting only announce their change; the followers
// registered below then reload the tab on screen.
addStyles(styles);

const view = 'revenue-recognition';

/**
 * The form is imported when it is first asked for, so the view opens without its code. Without an
 * id it is opened for a new contract.
 */
const openForm = async (id?: number) => (await import('./contract-form.ts')).openRevRecContractModal(id);
const openObligations = async ({ id, contract_name }: Pick<ListedContract, 'id' | 'contract_name'>) =>
  (await import('./obligations.ts')).viewRevRecObligations(id, contract_name);

/**
 * The keys double as the tab names noted in the address, so renaming one breaks places already
 * noted. The loaders can be named here before they are written only because they are hoisted
 * function declarations; turned into constants, they would make this table throw while the module
 * loads.
 */
const tabs = {
  contracts: { id: 'tabRevRecContracts', text: 'Contracts', load: loadRevRecContracts },
  pending: { id: 'tabRevRecPending', text: 'Pending', load: loadRevRecPending },
  dashboard: { id: 'tabRevRecDashboard', text: 'Dashboard', load: loadRevRecDashboard },
  disclosures: { id: 'tabRevRecDisclosures', text: 'Disclosures', load: loadRevRecDisclosures },
  guide: { id: 'tabRevRecGuide', text: 'Guide', load: loadRevRecGuide },
};
type Tab = keyof typeof tabs;

/**
 * Written only by showRevRecTab. It outlives a visit to the view, so coming back without a tab in
 * the address opens the last one, and loadRevRecDisclosures checks it to see whether the reader
 * has moved on.
 */
let chosenTab: Tab = 'contracts';

mountView(view, {
  actions: html`<button type="button" class="btn btn-primary writes" @click=${() => openForm()}>${icon('add')}New contract</button>`,
  tabs: Object.entries(tabs).map(
    ([tab, { id, text }]) => html`<button type="button" class="tab" role="tab" id=${id}
      @click=${() => showRevRecTab(tab as Tab)}>${text}</button>`,
  ),
  body: html`<div id="revRecTabContent"></div>`,
});
/**
 * Has to follow mountView, whose body contains the element looked up here.
 */
const area = new TabArea(document.getElementById('revRecTabContent')!);
registerView(view, {
  // hasOwn accepts only the table's own keys: 'pending' opens Pending, while a missing tab, an
  // unknown one or an inherited name such as 'constructor' falls back to the tab chosen last.
  onShow: (_options, place) => showRevRecTab(Object.hasOwn(tabs, place?.tab ?? '') ? (place!.tab as Tab) : chosenTab),
});
// The arrow function looks up `reload` when the change happens. Passing area.reload itself would
// hold on to the empty function it starts with, and no tab would ever be read again.
for (const follow of [onJournalChanged, onContractsChanged]) follow(whileShown(view, () => area.reload()));

/**
 * One element for the life of the page. It stands outside the document until loadRevRecContracts
 * hands it to the area, and goes back in after another tab has taken its place.
 */
const listPanel = document.createElement('div');
/**
 * The figures above the rows come from the summary that readContracts returns, so they follow the
 * search and the status filter. Opening a row and its first action do the same thing.
 */
const list = new RecordList<ListedContract, ContractSummary>(listPanel, {
  records: 'contracts',
  columns: [
    { title: 'Contract', show: (contract) => contract.contract_name },
    { title: 'Customer', className: 'roomy', show: (contract) => contract.customer_name ?? '–' },
    { title: 'Method', className: 'col-status roomy', show: (contract) => methodTemplate(contract.recognition_method) },
    { title: 'Ends', className: 'col-date spare', show: (contract) => contract.end_date },
    { title: 'Value', className: 'col-amount', show: (contract) => contract.contract_value },
    { title: 'Recognized', className: 'col-amount spare', show: (contract) => contract.recognized_amount },
    { title: 'To come', className: 'col-amount roomy', leads: true, show: leftOf },
    { title: 'Status', className: 'col-status', show: (contract) => contractStatus(contract.status) },
  ],
  nameOf: (contract) => contract.contract_name,
  figures: [
    { title: 'Contracts', count: ({ count }) => count },
    { title: 'Value', amount: ({ value }) => value },
    { title: 'Recognized', amount: ({ recognized }) => recognized },
  ],
  search: {},
  filters: html`<select class="form-select" name="status" aria-label="Status"><option value="">All statuses</option>
    ${contractStatusNames.map(([status, text]) => html`<option value=${status}>${text}</option>`)}</select>`,
  read: readContracts,
  open: openObligations,
  rowActions: [
    { text: 'Obligations', icon: 'accounts', reads: true, run: openObligations },
    { text: 'Recognize what is due', icon: 'done', run: ({ id }) => postRevRecEntry(id) },
    { text: 'Edit', icon: 'edit', run: ({ id }) => void openForm(id) },
    { text: 'Delete', icon: 'delete', run: ({ id }) => deleteRevRecContract(id) },
  ],
  create: { text: 'Create First Contract', icon: 'add', run: () => openForm() },
  empty: {
    icon: 'trend',
    title: 'No Revenue Contracts Yet',
    text: 'Create your first revenue contract to start recognizing revenue per ASC 606 / IFRS 15.',
  },
});
onCompanyChanged(() => list.reset());

export async function showRevRecTab(tab: Tab): Promise<void> {
  // Set before the loader runs, because loadRevRecDisclosures compares it after a pause of its
  // own.
  chosenTab = tab;
  notePlace(view, { tab });
  // ariaSelected takes a string, so the buttons not chosen get 'false' rather than losing the
  // attribute.
  for (const [name, { id }] of Object.entries(tabs)) document.getElementById(id)!.ariaSelected = String(name === tab);
  await tabs[tab].load();
}

export async function loadRevRecContracts(): Promise<void> {
  // Holding comes before loading: it puts the panel on screen, makes this the loader to repeat,
  // and outdates any reading another tab still has under way, whose late answer would otherwise be
  // drawn over the list.
  area.hold(loadRevRecContracts, listPanel);
  await list.load();
}

/**
 * Totals of the rows left after filtering. The amounts are decimal strings made from whole cents.
 */
interface ContractSummary {
  count: number;
  value: string;
  recognized: string;
}

/**
 * Asks for the contracts without passing the query on, then applies search and status to the
 * answer. The summary is taken from the filtered rows, so the count and both sums describe what
 * the list shows.
 */
async function readContracts(query: URLSearchParams) {
  const contracts = await request<ListedContract[]>('GET', `${revenuePath}/contracts`);
  // A missing search becomes the empty string, which every name includes, so it filters nothing
  // out; an empty or missing status does the same. Typing 'AUD' finds 'Annual audit', since both
  // sides are lowercased. A contract without a customer is judged by its own name alone.
  const [typed, status] = [query.get('search')?.toLowerCase() ?? '', query.get('status')];
  const rows = contracts.filter(
    (contract) =>
      (!status || contract.status === status) &&
      [contract.contract_name, contract.customer_name].some((text) => text?.toLowerCase().includes(typed)),
  );
  // Adds in whole cents, because decimals drift: 0.1 + 0.2 gives 0.30000000000000004, while 10 +
  // 20 cents is exactly 30. No rows give zero.
  const sum = (column: 'contract_value' | 'recognized_amount') =>
    centsToDecimal(rows.reduce((cents, contract) => cents + toCents(contract[column])!, 0));
  return { rows, summary: { count: rows.length, value: sum('contract_value'), recognized: sum('recognized_amount') } };
}

/**
 * The transaction price counts where there is one; a missing or zero price falls back to the
 * contract value. With no price, a value of 1200.00 and 300.00 recognized, 120000 − 30000 leaves
 * 90000 cents, or 900.00. With a price of 1000.00 the same contract has 700.00 to come.
 */
function leftOf({
  status,
  transaction_price: price,
  contract_value: value,
  recognized_amount,
}: ListedContract): string {
  // A closed contract has nothing to come, even when less than its price was recognized.
  if (status === 'completed' || status === 'cancelled') return '0';
  return centsToDecimal((toCents(price) || toCents(value)!) - toCents(recognized_amount)!);
}

/**
 * Passes itself as the loader to repeat, so both the Retry button and a change to the journal read
 * the entries afresh.
 */
export async function loadRevRecPending(): Promise<void> {
  await area.show(loadRevRecPending, 'Error loading pending entries: ', async () => {
    const pending = await request<PendingEntries>('GET', `${revenuePath}/pending`);
    // With nothing due, the button that posts everything is not drawn either.
    if (pending.pendingCount === 0)
      return html`<div class="empty-state">${icon('complete')}<strong>Nothing is due</strong>
        <p>Revenue stands here from its day on, until it is posted. That happens by itself every hour.</p></div>`;
    return pendingTemplate(pending);
  });
}

/** More are due only after an import, and nobody reads them all. */
const pendingAtMost = 500;

/**
 * The count and total are the server's figures, while the table stops at pendingAtMost: of 620
 * entries it draws 500 and adds 'and 120 more'. The button posts whatever is due, including
 * entries that are not drawn.
 */
function pendingTemplate({ pendingCount, totalAmount, entries }: PendingEntries): TemplateResult {
  return html`<div class="toolbar"><dl class="figures">${figure('Due', pendingCount)}${figure('Total', leadingAmount(totalAmount))}</dl>
      <span class="spacer"></span>
      <button type="button" class="btn writes" id="postAllRevRecBtn" @click=${postAllPendingRevRec}>Recognize All Entries</button></div>
    <div class="table-wrap fills-view"><table class="table">
      <thead><tr><th class="col-date">Date</th><th>Contract</th><th class="roomy">Obligation</th><th class="spare">From</th>
        <th class="spare">To</th><th class="col-amount amount">Amount</th></tr></thead>
      <tbody>${entries.slice(0, pendingAtMost).map(pendingRow)}</tbody>
    </table></div>
    ${entries.length > pendingAtMost ? html`<p class="text-muted">and ${entries.length - pendingAtMost} more</p>` : nothing}`;
}

function pendingRow(entry: PendingEntry): TemplateResult {
  // openObligations wants the contract's id and name, which an entry carries under other keys.
  const contract = { id: entry.contract_id, contract_name: entry.contract_name };
  return html`<tr><td class="date">${formatDateDisplay(entry.period_end)}</td>
    <td class="obligation-name"><button type="button" class="btn-link row-link" @click=${() => openObligations(contract)}>${entry.contract_name}</button>
      ${entry.failure_reason ? html`<small class="text-danger">${entry.failure_reason}</small>` : nothing}</td>
    <td class="clip roomy">${entry.obligation_name}</td><td class="clip spare">${entry.deferred_account_name}</td>
    <td class="clip spare">${entry.revenue_account_name}</td>${amountCell(entry.recognition_amount)}</tr>`;
}

export async function loadRevRecDashboard(): Promise<void> {
  await area.show(loadRevRecDashboard, 'Error loading dashboard: ', async () =>
    dashboardTemplate(await request('GET', `${revenuePath}/dashboard`)),
  );
}

/**
 * The panel draws itself, so it is held like the contract list rather than drawn by the area.
 */
export async function loadRevRecDisclosures(): Promise<void> {
  const { disclosuresPanel, refreshDisclosures } = await import('./disclosures.ts');
  // Another tab may have been chosen while the module was loading. Going on would put the
  // disclosures under that tab's button and make them the ones to reload.
  if (chosenTab !== 'disclosures') return;
  area.hold(loadRevRecDisclosures, disclosuresPanel);
  await refreshDisclosures();
}

export async function loadRevRecGuide(): Promise<void> {
  // Nothing is requested here, hence the empty failure text. Going through the area still matters:
  // it replaces the loader to repeat and drops late answers from other tabs.
  await area.show(loadRevRecGuide, '', async () => guideTemplate());
}

export async function deleteRevRecContract(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${revenuePath}/contracts/${id}`,
    'contract',
    'Delete this revenue contract? Previously posted recognition entries will not be reversed.\n\nInvoice lines that were moved to deferred revenue for it stay there until you change their account.',
  );
  // Only a deletion that went through is announced; the announcement reloads the tab on screen.
  if (isGone) await contractsChanged();
}

/**
 * Names only the contract. Which of its entries are due is left to the server.
 */
export async function postRevRecEntry(id: number): Promise<void> {
  await post({ contract_ids: [id] });
}

export async function postAllPendingRevRec(): Promise<void> {
  await whileBusy(document.getElementById('postAllRevRecBtn'), 'Posting...', () => post({ post_all: true }));
}

/**
 * Posts either the named contracts or everything due. The journal is announced even when the
 * request fails, which reloads the tab on screen, and the error still goes on to the caller.
 */
async function post(body: { contract_ids: number[] } | { post_all: true }): Promise<void> {
  try {
    const { message, moved, failed } = await request<PostedRevenue>('POST', `${revenuePath}/post`, body);
    // Success is shown only if nothing was moved and nothing failed; a single failed entry turns
    // the notice into a warning, even when others were posted.
    showNotice(message, moved > 0 || failed.length > 0 ? 'warning' : 'success');
  } finally {
    // Entries that could not be posted say why from now on.
    journalChanged();
  }
}

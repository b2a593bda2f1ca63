// One customer: what they owe, everything that has changed it, and what is known about them.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { addStyles, type Content, draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { customerPicker } from '../../frame/browser/picker.ts';
import { publishedFunction, publishValue } from '../../frame/browser/publish.ts';
import { type Figure, figuresTemplate } from '../../frame/browser/records/list-templates.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { currentView, mountView, nameRecord, registerView, showContent } from '../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { renderCustomFieldValuesReadOnly } from '../../ledger/browser/dimensions/custom-fields.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { CustomerBalance, DueInvoice, HistoryTab } from '../common/customer-account.ts';
import { customerKind } from '../common/party-kinds.ts';
import styles from './customer.css' with { type: 'text' };
import { mountCustomerHistory, openRecord } from './customer-history.ts';
import { loadCustomerReminderSettings, reminderFields } from './customer-reminders.ts';
import { loadCustomerTravelSummary } from './customer-travel.ts';
import type { Party } from './party-actions.ts';
import { onPartiesChanged } from './party-changes.ts';

addStyles(styles);

/**
 * The one name under which the view is mounted, registered, shown and noted in the address, and
 * against which currentView is compared.
 */
const view = 'customer';
/**
 * Used in two ways: without a balance for the empty figures, at mounting and on a change of
 * customer, and with one when it has been read.
 */
const figures: Figure<CustomerBalance>[] = [
  { title: 'Outstanding', id: 'customerOutstanding', amount: (balance) => balance.outstanding },
  { title: 'Overdue', id: 'customerOverdue', amount: (balance) => balance.overdue, isBad: true },
  { title: 'Paid', id: 'customerPaid', amount: (balance) => balance.paid },
  { title: 'Open Invoices', id: 'customerOpenInvoices', count: (balance) => balance.open_invoices },
];
/**
 * The keys end up in data-tab, where markTab compares them with the tab that the history reports.
 */
const tabs: [HistoryTab, string][] = [
  ['all', 'All activity'],
  ['invoices', 'Invoices'],
  ['payments', 'Payments'],
  ['transactions', 'Transactions'],
];

/** The one on screen, or the last one that was. */
let customer: Party | null = null;
/** Of several customers opened quickly, the last one is shown. */
let latestOpening = 0;

/**
 * Has to run before the lines below, which look up elements that are drawn here. The handlers may
 * be named already because they are function declarations or are called only on a click.
 */
const section = mountView(view, {
  parent: 'customers',
  actions: html`<span class="customer-switcher"><select id="customerSwitcher" aria-label="Switch customer">
      <option value="">Switch customer...</option></select></span>
    <button type="button" class="btn writes" @click=${editCurrentCustomer}>${icon('edit')}Edit</button>
    <button type="button" class="btn writes" @click=${receivePayment}>${icon('deposit')}Receive payment</button>
    <button type="button" class="btn btn-primary writes" @click=${writeInvoice}>${icon('add')}New invoice</button>`,
  figures: figuresTemplate(figures),
  tabs: tabs.map(
    ([tab, text]) => html`<button type="button" class="tab" role="tab" data-tab=${tab} aria-selected=${tab === 'all'}
      @click=${() => switchCustomerTab(tab)}>${text}</button>`,
  ),
  body: html`<div id="customerHistory"></div>`,
  aside: html`<section id="customerDueInvoices"></section>
    <section id="customerFunds"></section>
    <section id="customerDetails"></section>
    <section class="hidden" id="customerDetailCustomFields"></section>
    <section class="hidden" id="customerTravelActivity"></section>
    ${reminderFields()}`,
});
section.querySelector('.content-title')!.id = 'customerDetailName';
section.querySelector('.record-title > p')!.id = 'customerDetailInfo';

const historyPlace = document.getElementById('customerHistory')!;
/**
 * The callbacks look at customer when they are called, so one history serves whoever is on screen.
 * They rely on a customer being set before the list reads, which show takes care of. The id is
 * noted along with the list's own place, so that onShow can find the same customer again.
 */
const history = mountCustomerHistory(historyPlace, {
  customerId: () => customer!.id,
  onPlace: (place) => notePlace(view, { id: String(customer!.id), ...place }),
  onTab: markTab,
});
// The variable outlives the view: it still holds the last customer when another screen is up. The
// check of the current view keeps that one from being taken for the customer on screen.
publishValue('currentCustomerId', () => (currentView() === view && customer?.id) || null);
publishValue('currentCustomerTab', history.tab);

// There are three ways in. A customer handed over by viewCustomerDetail is shown without a second
// request; a place names one by its id; with neither, the last customer is read again. If none of
// these yields a customer, the list of customers opens instead.
registerView(view, {
  async onShow(opened?: Party, place?: Place) {
    // A missing or unreadable id gives NaN, which || passes over in favour of the last customer.
    const shown = opened ?? (await readCustomer(Number(place?.id) || customer?.id));
    // A customer handed over without a place gets an empty one, so the history starts afresh. A
    // mere return to the view passes undefined, and the history keeps its tab and filters.
    if (shown) await show(shown, place ?? (opened && {}));
    else await closeCustomerDetail();
  },
});
// Without this, the next visit to the view would fall back on a customer of the former company.
onCompanyChanged(() => {
  customer = null;
  history.list.reset();
});
// Off screen nothing is read, because show loads both again when the view comes back.
onJournalChanged(() => {
  if (currentView() === view) void Promise.all([loadCustomerSummary(), loadCustomerHistory()]);
});
// Kinds are compared as objects, so a change among vendors doesn't cause a request here.
onPartiesChanged((kind) => {
  if (kind === customerKind && currentView() === view) void follow();
});

/** Opens a customer, who need not be in any list. One who can't be found leaves the screen as it is. */
export async function viewCustomerDetail(customerId: number | string): Promise<void> {
  // Suppose customer 5 is opened and then 8: they draw the numbers 1 and 2. If the answer for 5
  // comes last, its 1 no longer equals latestOpening and it is dropped.
  latestOpening += 1;
  const ownOpening = latestOpening;
  const opened = await readCustomer(Number(customerId));
  if (opened && ownOpening === latestOpening) await showContent(view, opened);
}

export const closeCustomerDetail = () => showContent('customers');

export async function editCurrentCustomer(): Promise<void> {
  // The form is imported only when somebody edits, which keeps it out of the first load of this
  // view.
  if (customer) await (await import('./customer-form.ts')).editCustomer(customer.id);
}

/** Reads the figures of the customer on screen again. */
export async function loadCustomerSummary(customerId = customer?.id): Promise<void> {
  if (!customerId) return;
  // Not awaited, so the figures don't wait for the funds, and skipped where no such function is
  // published.
  void publishedFunction('loadCustomerFunds')?.(customerId);
  const balance = await request<CustomerBalance>('GET', `/api/customers/${customerId}/balance`);
  // The user may have gone on to another customer during the request. A late answer must not be
  // drawn under the new name.
  if (customerId !== customer?.id) return;
  draw(section.querySelector('.figures')!, figuresTemplate(figures, balance));
  const place = document.getElementById('customerDueInvoices')!;
  // Also brings back the section that show has hidden on a change of customer.
  place.classList.toggle('hidden', balance.due.length === 0);
  draw(place, html`<h2>Open invoices</h2><ul class="plain-list">${balance.due.map(dueInvoice)}</ul>`);
}

/** Reads the entries of the customer on screen again, as they are filtered. */
export async function loadCustomerHistory(): Promise<void> {
  if (customer) await history.list.load();
}

export async function switchCustomerTab(tab: HistoryTab): Promise<void> {
  await history.showTab(tab);
}

export const clearCustomerFilters = () => history.clearFilters();

/** Shows the customer as they are now. One who was deleted leads back to the others. */
async function follow(): Promise<void> {
  const changed = await request<Party>('GET', `/api/customers/${customer!.id}`).catch(() => null);
  // Calling show without a place matters here: after an edit the user still has the same tab and
  // filters.
  await (changed ? show(changed) : closeCustomerDetail());
}

async function readCustomer(id: number | undefined): Promise<Party | null> {
  // No id means no request and no notice, just null. This is the ordinary case of a first visit
  // without an address.
  if (!id) return null;
  try {
    // The await is needed within the try: a promise returned bare would fail outside of it, and
    // the error would reach the caller rather than the notice.
    return await request<Party>('GET', `/api/customers/${id}`);
  } catch (error) {
    showFailure(error);
    return null;
  }
}

/** Without a place the history stays where it is. */
async function show(opened: Party, place?: Place): Promise<void> {
  // Has to be worked out before the next line overwrites the former customer.
  const isOther = opened.id !== customer?.id;
  // Set before anything is loaded, because the summary and the history both take the id from this
  // variable.
  customer = opened;
  if (isOther) {
    // Nobody should take the figures of one customer for those of another.
    draw(section.querySelector('.figures')!, figuresTemplate(figures));
    // Stays hidden until loadCustomerSummary knows whether there are open invoices.
    document.getElementById('customerDueInvoices')!.classList.add('hidden');
    historyPlace.classList.add('unread');
  }
  nameRecord(view, opened.customer_name, `${opened.email || 'No email'} • ${opened.phone || 'No phone'}`);
  draw(document.getElementById('customerDetails')!, detailsTemplate(opened));
  // The id names the customer and isn't a filter, so it is taken out. A place of { id: '12', tab:
  // 'payments' } leaves { tab: 'payments' }, which overrides the empty tab below; a place without
  // a tab leads to all activity.
  const { id: _, ...filters } = place ?? {};
  await Promise.all([loadCustomerSummary(), place ? history.list.goTo({ tab: '', ...filters }) : history.list.load()]);
  // Compares the objects, not the ids. If the same customer was read again meanwhile, the later
  // call has its own object and does the rest, so the side sections aren't loaded twice.
  if (opened !== customer) return;
  void loadCustomerReminderSettings(opened.id);
  void loadCustomerTravelSummary(opened);
  void renderCustomFieldValuesReadOnly('customerDetailCustomFields', 'customer', opened.id);
  offerOthers();
}

/** Only now: all names of a large company take longer than what the user has come for. */
function offerOthers(): void {
  const switcher = document.getElementById('customerSwitcher') as HTMLSelectElement;
  // This runs after each showing of a customer. A select that already has its picker is left
  // alone, or one choice would be heard by several listeners.
  if (switcher.dataset.picker !== undefined) return;
  customerPicker(switcher, {
    placeholder: 'Switch customer...',
    // Reads customer anew at each call, so the one on screen is left out even after a switch. A
    // row without is_active counts as active.
    where: ({ id, is_active: isActive }) => isActive !== false && id !== customer?.id,
  });
  switcher.addEventListener('change', () => {
    const id = Number(switcher.value);
    // Emptied so that the field is ready for the next choice. The id has been read before, and
    // setting a value from code fires no change event.
    switcher.value = '';
    if (id) void viewCustomerDetail(id);
  });
}

/**
 * Called by the history at each reading and not by the click, so the mark is also right when the
 * tab comes from a place or a reset.
 */
function markTab(shown: HistoryTab): void {
  for (const tab of section.querySelectorAll<HTMLElement>('.tab')) tab.ariaSelected = String(tab.dataset.tab === shown);
}

async function receivePayment(): Promise<void> {
  await publishedFunction('openRecordPaymentModal')?.(customer!.id);
}

async function writeInvoice(): Promise<void> {
  await publishedFunction('openNewInvoiceModal')?.(customer!.id);
}

function dueInvoice({ id, invoice_number: number, due_date: dueDate, balance }: DueInvoice): Content {
  // The dates are compared as text, which gives the right order for dates written year first:
  // '2024-03-09' is before '2024-03-10'. An invoice due today isn't late yet.
  const isLate = dueDate !== null && dueDate < todayLocal();
  const due = dueDate ? `${isLate ? 'Was due' : 'Due'} ${formatDateDisplay(dueDate)}` : 'No due date';
  return html`<li><a href="#" role="button" @click=${(event: Event) => {
    event.preventDefault();
    void openRecord('invoice', id);
  }}><span>${number}<small class=${isLate ? 'text-danger' : ''}>${due}</small></span>
    <span class="amount">${formatMoney(toCents(balance) ?? 0)}</span></a></li>`;
}

function detailsTemplate(party: Party): Content {
  // Joined in two steps so that missing parts leave no stray marks: Austin, TX and 78701 give
  // 'Austin, TX 78701', and without the city just 'TX 78701'.
  const region = [party.state, party.zip].filter(Boolean).join(' ');
  const place = [party.city, region].filter(Boolean).join(', ');
  const facts: [string, string][] = [
    ['Business', party.company_name],
    ['Contact', [party.first_name, party.last_name].filter(Boolean).join(' ')],
    ['Address', [party.address, place, party.country].filter(Boolean).join('\n')],
    ['Notes', party.notes],
    ['Status', party.is_active ? '' : 'Inactive'],
  ];
  // Drops facts with an empty or missing text. An active customer has an empty status, so only
  // Inactive is ever listed.
  const known = facts.filter(([, text]) => text);
  if (known.length === 0) return html`<h2>Details</h2><p class="text-muted text-small">No address yet.</p>`;
  return html`<h2>Details</h2><dl class="facts">${known.map(
    ([title, text]) => html`<div><dt>${title}</dt><dd class="customer-fact">${text}</dd></div>`,
  )}</dl>`;
}

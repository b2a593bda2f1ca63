// Where members of a company give its customers access to the portal. It uses the sign-in of the main page in this browser.
import './admin-customer-portal.css';
import { type Content, draw, html, nothing } from '../../frame/browser/draw.ts';
import { publish } from '../../frame/browser/publish.ts';
import { api, followTheme, sentenceOf } from '../../frame/browser/small-page.ts';
import { readStored } from '../../frame/browser/storage.ts';
import type { PortalAccounts } from '../common/administration.ts';
import { ask, tell } from './questions.ts';

/**
 * Draws the page once, then fills its statistics, customer table and activity log from the server,
 * and lets the user create or revoke a customer's access. The promise in accounts is shared:
 * loadStats replaces it, and the table and the log wait for that same answer. The table joins it
 * with a fresh list of customers, since a customer's own record doesn't tell whether there is
 * access. After each change refresh reads the accounts again and redraws all three places. The
 * last statement starts the page, once every constant above it has its value.
 */
interface Customer {
  id: number;
  customer_name: string | null;
  email: string | null;
  phone: string | null;
  address: string | null;
  created_at: string;
}

/**
 * The names are also the values of data-tab in the page and the keys by which showTab picks a
 * loader.
 */
type Tab = 'all' | 'portal-users' | 'no-access';

/**
 * The buttons are drawn in the order of these keys. A new tab needs an entry here and a loader in
 * showTab.
 */
const tabs: Record<Tab, { tab: string; heading: string }> = {
  all: { tab: 'All Customers', heading: 'All Customers' },
  'portal-users': { tab: 'Portal Users', heading: 'Customers with Portal Access' },
  'no-access': { tab: 'No Portal Access', heading: 'Customers Without Portal Access' },
};
/**
 * Has to stay at or above the minlength of 8 on the password field, or the browser would refuse to
 * submit the password it was given.
 */
const passwordLength = 12;
/** Without letters and digits that are easily taken for each other. */
const passwordLetters = 'ABCDEFGHJKLMNPQRSTUVWXYZabcdefghjkmnpqrstuvwxyz23456789';
/**
 * Counts from the moment the success message is shown, not from the click on the button.
 */
const closeAfterMs = 3000;
/** Further ones are searched for: a firm may have tens of thousands. */
const mostRows = 200;

/**
 * Read once, as the page loads. Signing in afterwards in another window takes effect here only
 * after a reload.
 */
const token = readStored('token');
/**
 * The address comes first: with ?company=7 the requests are for company 7, whichever company is
 * stored.
 */
const company = new URLSearchParams(location.search).get('company') ?? readStored('currentCompanyId') ?? '';

/**
 * The cast hides a null. An id that isn't in the page fails only where the element is used, so the
 * ids in the template and in the calls have to change together.
 */
const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/**
 * Every request of this page goes through here and so carries both the sign-in and the company.
 * Answer is what the caller expects; nothing checks the reply against it.
 */
const request = <Answer = any>(method: string, path: string, body?: object) =>
  api<Answer>(method, path, { headers: { Authorization: `Bearer ${token}`, 'X-Company-ID': company }, body });

/**
 * Set by showTab before it loads, and compared again when an answer arrives, to tell whether that
 * answer is still wanted.
 */
let shownTab: Tab = 'all';
/**
 * Holds the promise and not its result, so that the table and the log can wait for a request that
 * loadStats has only just sent. It has no value until readAccounts has run.
 */
let accounts: Promise<PortalAccounts>;

followTheme();
// Has to come before any use of byId, as it makes the elements. Handlers such as createAccess are
// read while the template is built, which works because they are function declarations; a const
// from further down would throw here.
draw(
  document.body,
  html`<header class="page-head"><h1>Admin: Customer Management Portal</h1><span class="badge badge-warning">INTERNAL USE ONLY</span></header>
    <main class="stack">
      <section class="card stack"><h2>Customer Portal Statistics</h2>
        <dl class="tiles"><div><dt>Total Portal Users</dt><dd id="totalPortalUsers">0</dd></div>
          <div><dt>Active This Month</dt><dd id="activeThisMonth">0</dd></div>
          <div><dt>Pending Registrations</dt><dd id="pendingRegistrations">0</dd></div></dl></section>
      <section class="card stack"><h2>Customer Portal Access Management</h2>
        <div class="tabs" role="tablist">${Object.entries(tabs).map(
          ([name, { tab }]) =>
            html`<button type="button" class="tab" role="tab" data-tab=${name} @click=${() => showTab(name as Tab)}>${tab}</button>`,
        )}</div>
        <form class="tools" @submit=${(event: Event) => {
          event.preventDefault();
          void searchCustomers();
        }}><input class="form-input" id="customerSearch" type="search" aria-label="Search"
          placeholder="Search by customer name, email, or ID..."><button class="btn">Search</button></form>
        <div id="newCredentials" class="message message-success lines hidden"></div>
        <h3 id="tableHeading"></h3><div id="customerTable"></div></section>
      <section class="card stack"><h2>Recent Portal Activity</h2><div id="activityLog"></div></section>
    </main>
    <dialog id="customerModal" aria-labelledby="customerModalTitle"><div class="stack"><h2 id="customerModalTitle">Customer Details</h2>
      <dl class="facts" id="customerFacts"></dl>
      <div class="buttons"><button type="button" class="btn" @click=${closeCustomerModal}>Close</button></div></div></dialog>
    <dialog id="createAccessModal" aria-labelledby="createAccessTitle"><form class="stack" id="createAccessForm" @submit=${createAccess}>
      <h2 id="createAccessTitle">Create Portal Access</h2>
      <label class="field"><span>Customer</span><input class="form-input" id="accessCustomer" readonly></label>
      <label class="field"><span>Email Address</span><input class="form-input" id="accessEmail" type="email" required></label>
      <label class="field"><span>Initial Password</span><input class="form-input" id="accessPassword" autocomplete="off" minlength="8" required></label>
      <div id="accessMessage" class="message lines hidden" role="status"></div>
      <div class="buttons"><button type="button" class="btn btn-quiet" @click=${closeCreateAccessModal}>Close</button>
        <button class="btn btn-primary">Create Portal Access</button></div></form></dialog>`,
);
// These too are read before the code below has run, so each has to remain a function declaration.
publish({
  showTab,
  searchCustomers,
  viewCustomer,
  closeCustomerModal,
  openCreateAccess,
  closeCreateAccessModal,
  revokeAccess,
});
// The close event comes however the dialog is closed: by its button, by the Escape key or by the
// timer. The password thus doesn't stay in the field.
byId('createAccessModal').addEventListener('close', resetAccessForm);
/**
 * loadStats has to be first. It sets accounts before its first await, so the other two find the
 * promise there although nobody waits for loadStats.
 */
function start(): void {
  void loadStats();
  void showTab('all');
  void loadActivityLog();
}

/**
 * Assigns and returns the same promise: one request serves the statistics, the table and the log.
 * Changing tabs or searching uses the last answer again, while the customers are fetched anew.
 */
const readAccounts = () => (accounts = request<PortalAccounts>('GET', '/api/portal/admin/accounts'));

/**
 * Never rejects, so start needs no handler and refresh goes on to the table and the log. After a
 * failure the figures stay as they were.
 */
async function loadStats(): Promise<void> {
  try {
    const { statistics } = await readAccounts();
    byId('totalPortalUsers').textContent = String(statistics.total);
    byId('activeThisMonth').textContent = String(statistics.active_this_month);
    byId('pendingRegistrations').textContent = String(statistics.pending);
  } catch (error) {
    console.error('The statistics could not be read:', error);
  }
}

/**
 * The order matters: loadTable takes the tab from shownTab, both for the path it requests and for
 * telling whether its answer is late.
 */
async function showTab(name: Tab): Promise<void> {
  shownTab = name;
  for (const tab of document.querySelectorAll<HTMLElement>('[data-tab]'))
    tab.ariaSelected = String(tab.dataset.tab === name);
  byId('tableHeading').textContent = tabs[name].heading;
  await { all: loadAllCustomers, 'portal-users': loadPortalUsers, 'no-access': loadNoAccessCustomers }[name]();
}

const loadAllCustomers = (): Promise<void> => loadTable(() => true, true);

/**
 * The unused first parameter is the customer. Access alone decides here, so people without it
 * never appear and there is nothing to offer creation for.
 */
const loadPortalUsers = (): Promise<void> =>
  loadTable((_, hasAccess) => hasAccess, false, 'Failed to load portal users');

const loadNoAccessCustomers = (): Promise<void> => loadTable((_, hasAccess) => !hasAccess, true);

/**
 * Whether a customer belongs on a tab. The access is passed in because it comes from the accounts
 * and not from the customer.
 */
type Wanted = (customer: Customer, hasAccess: boolean) => boolean;

/**
 * Fetches the customers, keeps those that fit both the tab and the search, and draws them. It
 * handles its own failures, so callers can wait for it without a catch.
 */
async function loadTable(
  isWanted: Wanted,
  offersCreation: boolean,
  failure = 'Failed to load customers',
): Promise<void> {
  const place = byId('customerTable');
  // Kept for comparison, as the user may change tabs while the requests are under way.
  const tab = shownTab;
  draw(place, 'Loading...');
  try {
    // Whoever was put aside may still have access, which is to be seen and ended.
    const path = tab === 'portal-users' ? '/api/customers?includeInactive=true' : '/api/customers';
    // Both answers are needed: without the accounts everybody would seem to have no access. If
    // either fails, the table gives way to the failure message.
    const [customers, { accounts: known }] = await Promise.all([request<Customer[]>('GET', path), accounts]);
    // A slow answer for a tab that was left must not overwrite the table of the present one. If
    // All Customers answers after Portal Users was chosen, its rows are dropped; the catch below
    // keeps its message back likewise.
    if (tab !== shownTab) return;
    const withAccess = new Set(known.map((account) => account.customer_id));
    // The search field is read now, not when the request was sent, so a late answer is still
    // filtered by what the field says at present.
    const wanted = customers.filter(
      (customer) => isWanted(customer, withAccess.has(customer.id)) && isSearched(customer),
    );
    renderCustomerTable(place, wanted, offersCreation, withAccess);
  } catch {
    if (tab === shownTab) draw(place, html`<p class="text-danger">${failure}</p>`);
  }
}

/**
 * An ID has to match in full, names and e-mails in part: 12 finds customer 12 but not customer
 * 112, unless 12 is in that one's name or e-mail. The line break between the two keeps a search
 * from matching the end of the name together with the start of the e-mail. An empty search lets
 * everybody through.
 */
function isSearched({ id, customer_name, email }: Customer): boolean {
  const searched = byId<HTMLInputElement>('customerSearch').value.trim().toLowerCase();
  return !searched || String(id) === searched || `${customer_name}\n${email}`.toLowerCase().includes(searched);
}

function renderCustomerTable(
  container: HTMLElement,
  customers: readonly Customer[],
  offersCreation: boolean,
  withAccess: ReadonlySet<number>,
): void {
  if (customers.length === 0) {
    draw(container, html`<p>No customers found</p>`);
    return;
  }
  // Of 250 customers 200 are drawn and the note says 50 more; with 30 this is -170 and there is no
  // note. The search has been applied before the cut, so it also reaches customers beyond the
  // first 200.
  const further = customers.length - mostRows;
  draw(
    container,
    html`<table class="records"><thead><tr><th>ID</th><th>Name</th><th>Email</th><th>Phone</th><th>Portal Status</th><th>Actions</th></tr></thead>
        <tbody>${customers.slice(0, mostRows).map((customer) => rowOf(customer, offersCreation, withAccess.has(customer.id)))}</tbody></table>
      ${further > 0 ? html`<p class="text-muted">${further} more: search for them by name, e-mail or ID.</p>` : nothing}`,
  );
}

/**
 * Create Access and Revoke exclude each other: the first needs a customer without access on a tab
 * that offers it, the second shows wherever there is access. View is always there.
 */
function rowOf(
  { id, customer_name: name, email, phone }: Customer,
  offersCreation: boolean,
  hasAccess: boolean,
): Content {
  // The visible text is the same in every row, so the label adds the name for those who hear the
  // buttons without seeing the row.
  const action = (text: string, run: () => unknown) =>
    html`<button type="button" class="btn" aria-label="${text} ${name}" @click=${run}>${text}</button> `;
  return html`<tr><td>${id}</td><td>${name || 'N/A'}</td><td>${email || 'N/A'}</td><td>${phone || 'N/A'}</td>
    <td><span class="badge ${hasAccess ? 'badge-success' : ''}">${hasAccess ? 'Active' : 'No Access'}</span></td>
    <td>${action('View', () => viewCustomer(id))}
      ${offersCreation && !hasAccess ? action('Create Access', () => openCreateAccess(id, name ?? '', email ?? '')) : nothing}
      ${hasAccess ? action('Revoke', () => revokeAccess(id)) : nothing}</td></tr>`;
}

/**
 * Loads the present tab again. The text isn't passed along, as isSearched takes it from the field
 * itself.
 */
function searchCustomers(): Promise<void> {
  return showTab(shownTab);
}

/**
 * Reads the customer anew instead of using the row, and opens the dialog only once there is
 * something to show in it.
 */
async function viewCustomer(id: number): Promise<void> {
  // Declared outside the try, so that only a failed request is reported as a failure to load.
  let customer: Customer;
  try {
    customer = await request<Customer>('GET', `/api/customers/${id}`);
  } catch {
    return tell('Failed to load customer details');
  }
  // Null and empty values alike appear as N/A. The date is written in the language and time zone
  // of the browser.
  const facts: [string, string | number | null][] = [
    ['Customer ID:', customer.id],
    ['Name:', customer.customer_name],
    ['Email:', customer.email],
    ['Phone:', customer.phone],
    ['Address:', customer.address],
    ['Created:', new Date(customer.created_at).toLocaleDateString()],
  ];
  draw(
    byId('customerFacts'),
    html`${facts.map(([title, value]) => html`<dt>${title}</dt><dd>${value || 'N/A'}</dd>`)}`,
  );
  byId<HTMLDialogElement>('customerModal').showModal();
}

function closeCustomerModal(): void {
  byId<HTMLDialogElement>('customerModal').close();
}

/**
 * The customer the open dialog is for. The form shows only a name, which two customers may share,
 * so the ID is kept here for createAccess to send.
 */
let accessCustomerId = 0;

/**
 * Sets the ID and the fields before the dialog opens. Name and e-mail come from the row; the
 * e-mail and the suggested password may still be edited, the name may not.
 */
function openCreateAccess(id: number, name: string, email: string): void {
  accessCustomerId = id;
  byId<HTMLInputElement>('accessCustomer').value = name;
  byId<HTMLInputElement>('accessEmail').value = email;
  byId<HTMLInputElement>('accessPassword').value = generatePassword();
  byId<HTMLDialogElement>('createAccessModal').showModal();
}

/**
 * Each letter is drawn independently from the browser's cryptographic random source. There are 55
 * letters, so round is 256 - 36 = 220: byte 219 gives the last letter, while bytes 220 to 255 are
 * dropped and drawn again. Each letter thus has exactly four bytes that lead to it.
 */
function generatePassword(): string {
  // A byte beyond the last whole round of the letters would make the first ones likelier.
  const round = 256 - (256 % passwordLetters.length);
  let password = '';
  // Counts letters and not draws, since a dropped byte adds none.
  while (password.length < passwordLength) {
    const [byte] = crypto.getRandomValues(new Uint8Array(1));
    if (byte! < round) password += passwordLetters[byte! % passwordLetters.length];
  }
  return password;
}

/**
 * Runs only after the browser has accepted the fields as required, long enough and an e-mail
 * address. Registers the customer, shows the credentials twice, in the dialog and on the page, and
 * then reloads the tables.
 */
async function createAccess(event: Event): Promise<void> {
  // Otherwise the browser would submit the form itself and load the page anew, losing the
  // credentials.
  event.preventDefault();
  const [email, password] = [
    byId<HTMLInputElement>('accessEmail').value,
    byId<HTMLInputElement>('accessPassword').value,
  ];
  try {
    await request('POST', '/api/portal/register', { email, password, customerId: accessCustomerId });
    // Read after the registration because the answer also has the portal's address, which the
    // credentials need.
    const { portal_url, opens_outside } = await readAccounts();
    const place = opens_outside ? '' : '\nThis address opens in the network of your firm only.';
    const credentials = `Email: ${email}\nPassword: ${password}\nURL: ${portal_url}${place}`;
    showAccessMessage(`Portal access created! Send these credentials to the customer:\n${credentials}`, 'success');
    // The dialog closes sooner than anybody can copy them, and nobody can read the password again.
    byId('newCredentials').textContent = credentials;
    byId('newCredentials').classList.remove('hidden');
    setTimeout(closeCreateAccessModal, closeAfterMs);
    // Goes to the tab of all customers, where the row now has Revoke; under No Portal Access it
    // would have vanished. The search text stays in force.
    await refresh('all');
  } catch (error) {
    showAccessMessage(sentenceOf(error) || 'Failed to create portal access', 'error');
  }
}

function showAccessMessage(text: string, look: 'success' | 'error'): void {
  byId('accessMessage').textContent = text;
  // Replaces the whole list of classes, which removes both hidden and the look of an earlier
  // message. resetAccessForm hides it again.
  byId('accessMessage').className = `message message-${look} lines`;
}

function closeCreateAccessModal(): void {
  byId<HTMLDialogElement>('createAccessModal').close();
}

/**
 * Clears the dialog only. The credentials on the page stay, and accessCustomerId is set anew at
 * the next opening.
 */
function resetAccessForm(): void {
  byId<HTMLFormElement>('createAccessForm').reset();
  byId('accessMessage').classList.add('hidden');
}

/**
 * Nothing is sent unless the user agrees. If the server refuses, its sentence is shown and the
 * table stays as it was.
 */
async function revokeAccess(id: number): Promise<void> {
  if (!(await ask('Are you sure you want to revoke portal access for this customer?'))) return;
  try {
    await request('DELETE', `/api/portal/admin/revoke/${id}`);
  } catch (error) {
    return tell(sentenceOf(error));
  }
  // Takes the tab that is shown by now, which needn't be the one where Revoke was clicked. Under
  // Portal Users the row disappears.
  await refresh(shownTab);
}

/**
 * The statistics come first because loadStats replaces accounts, from which the table and the log
 * then read. None of the three rejects, so a failed reload isn't mistaken for a failed creation in
 * createAccess.
 */
async function refresh(tab: Tab): Promise<void> {
  await loadStats();
  await Promise.all([showTab(tab), loadActivityLog()]);
}

async function loadActivityLog(): Promise<void> {
  // Uses the request that loadStats made instead of sending its own. The catch keeps this from
  // rejecting, on which refresh relies.
  const { activity } = await accounts.catch(() => ({ activity: [] }));
  const rows = activity.map(
    (event) =>
      html`<tr><td>${new Date(event.created_at).toLocaleString()}</td><td>${event.customer_name}</td><td>${event.action_description}</td></tr>`,
  );
  draw(
    byId('activityLog'),
    rows.length > 0
      ? html`<table><tbody>${rows}</tbody></table>`
      : html`<p class="text-muted">Nobody has used the portal yet.</p>`,
  );
}

// Has to stay at the end: showTab uses loadAllCustomers and its siblings, which are constants and
// would throw if read before their lines had run. Without a token no request is sent, and the user
// goes to the main page after closing the message.
if (token) start();
else void tell('You must be logged in as an admin to access this page').then(() => location.assign('/index.html'));

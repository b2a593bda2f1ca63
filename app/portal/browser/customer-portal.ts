// The portal: a company's customers sign in here, see what they owe and have paid, and look after themselves.
import './customer-portal.css';
import { draw, html } from '../../frame/browser/draw.ts';
import { publish } from '../../frame/browser/publish.ts';
import { followTheme } from '../../frame/browser/small-page.ts';
import { settingsDialogs, settingsScreen, showSettings } from './portal/account-settings.ts';
import { invoiceDialog, loadDashboard, loadInvoices, loadPayments, viewInvoice } from './portal/invoices.ts';
import { byId, type Screen, session } from './portal/session.ts';
import { passwordScreen, registerScreen, showLinkOutcome, signInScreen } from './portal/sign-in.ts';
import {
  cancelSubscription,
  loadSubscriptions,
  pauseSubscription,
  resumeSubscription,
} from './portal/subscriptions.ts';

/**
 * One record drives the navigation buttons, the page switch and the loading. A key is also the
 * `data-page` value of its button and, with `Page` added, the id of its section: `invoices` needs
 * `invoicesPage`. A new key without such a section makes choosePage fail.
 */
const screens: Record<Screen, { title: string; load(): unknown }> = {
  dashboard: { title: 'Dashboard', load: loadDashboard },
  invoices: { title: 'Invoices', load: loadInvoices },
  payments: { title: 'Payment History', load: loadPayments },
  subscriptions: { title: 'Subscriptions', load: loadSubscriptions },
  settings: { title: 'Account Settings', load: showSettings },
};
/**
 * Object.keys is typed as plain strings, hence the cast. The order of the keys above is the order
 * of the buttons.
 */
const names = Object.keys(screens) as Screen[];

followTheme();
// Drawn once, with the portal hidden, before a session is restored further down: enter and
// choosePage look these elements up by id. The dialogs stand outside of `#portal`, so hiding the
// portal does not hide them.
draw(
  document.body,
  html`${signInScreen(enter)}${registerScreen()}${passwordScreen()}
    <div id="portal" class="hidden">
      <header class="page-head"><strong><span data-brand-name>Corvanta Pro</span> - Customer Portal</strong>
        <span id="customerName"></span><button type="button" class="btn" @click=${logout}>Logout</button></header>
      <div id="portalLayout">
        <nav aria-label="Portal">${names.map((name) => html`<button type="button" data-page=${name} @click=${() => showPage(name)}>${screens[name].title}</button>`)}</nav>
        <main>
          <section id="dashboardPage" class="stack hidden"><h1>Dashboard</h1>
            <dl class="card tiles"><div><dt>Total Invoices</dt><dd id="totalInvoices">0</dd></div>
              <div><dt>Unpaid Amount</dt><dd id="unpaidAmount">$0.00</dd></div>
              <div><dt>Active Subscriptions</dt><dd id="activeSubscriptions">0</dd></div></dl>
            <section class="card stack"><h2>Recent Invoices</h2><div id="recentInvoices"></div></section></section>
          <section id="invoicesPage" class="stack hidden"><h1>Invoices</h1><div class="card" id="invoiceList"></div></section>
          <section id="paymentsPage" class="stack hidden"><h1>Payment History</h1><div class="card" id="paymentList"></div></section>
          <section id="subscriptionsPage" class="stack hidden"><h1>My Subscriptions</h1><div class="card" id="subscriptionList"></div></section>
          <section id="settingsPage" class="stack hidden"><h1>Account Settings</h1>${settingsScreen()}</section>
        </main></div></div>
    ${invoiceDialog()}${settingsDialogs(logout)}`,
);
publish({ showPage, logout, viewInvoice, pauseSubscription, resumeSubscription, cancelSubscription });
// A token that the server refuses leads back to the sign-in screen.
if (!showLinkOutcome() && session.restore()) void enter();

/**
 * The dashboard is loaded before anything is switched, so a failed load leaves the sign-in screen
 * in place. If the session has ended, logout forgets it; after another failure this function
 * leaves the session alone.
 */
async function enter(): Promise<void> {
  if (!(await loadDashboard())) return session.hasEnded ? logout() : undefined;
  byId('signInScreen').classList.add('hidden');
  byId('portal').classList.remove('hidden');
  // Not showPage, which would load the dashboard a second time.
  choosePage('dashboard');
}

/**
 * Sets the state of all sections and buttons, so it need not know which page was open before.
 */
function choosePage(name: Screen): void {
  for (const each of names) {
    byId(`${each}Page`).classList.toggle('hidden', each !== name);
    const button = document.querySelector(`[data-page="${each}"]`)!;
    if (each === name) button.setAttribute('aria-current', 'page');
    else button.removeAttribute('aria-current');
  }
}

/**
 * The switch comes first, so the page is already visible while its load is running.
 */
async function showPage(name: Screen): Promise<void> {
  choosePage(name);
  await screens[name].load();
}

/** The session stays valid on the server until it expires. */
function logout(): void {
  session.forget();
  // The dialogs are not inside `#portal` and would otherwise stay open over the sign-in screen.
  for (const dialog of document.querySelectorAll('dialog')) dialog.close();
  byId('portal').classList.add('hidden');
  byId('signInScreen').classList.remove('hidden');
  // What was typed at the last sign-in should not wait there for the next person at this browser.
  byId<HTMLFormElement>('loginForm').reset();
}

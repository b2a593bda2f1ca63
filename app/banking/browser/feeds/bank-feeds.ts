// The accounts at banks whose lines arrive by themselves, whichever provider serves their country: where each one records
// into, how it stands, and the way to link another one.
import { addStyles, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { reviewLines } from '../review-notice.ts';
import { flagOf } from './feed-list.ts';
import styles from './feeds.css' with { type: 'text' };
import {
  disconnect,
  linkCanadianBank,
  loadFeeds,
  map,
  openStripeFCLink,
  readAvailability,
  readUSObstacle,
  reconnect,
  refreshBalance,
  sync,
  syncAll,
} from './feeds.ts';
import {
  claimBankLinkInvitations,
  claimInvites,
  inviteClient,
  loadBankLinkInvitations,
  toggleInvites,
} from './invitations.ts';

// Runs once, when the module is first loaded, like the mounting of the view and the dialog below.
// Importing the module is therefore enough to have them.
addStyles(styles);

mountView('bank-feeds', {
  actions: html`<button type="button" class="btn btn-quiet" @click=${reviewLines}>${icon('reconcile')}Review transactions</button>
    <button type="button" class="btn btn-quiet writes hidden" id="syncAllFeedsBtn" @click=${once(syncAll)}>${icon('repeat')}Sync all</button>
    <button type="button" class="btn btn-quiet" id="bankInvitesToggle" aria-pressed="false" @click=${toggleInvites}>
      ${icon('mail')}Client invitations</button>
    <button type="button" class="btn btn-primary writes" id="connectBankBtn" @click=${connect}>${icon('add')}Connect a bank</button>`,
  body: html`<div class="message message-warning hidden" id="stripeFCAvailabilityNotice"></div>
    <div id="bankFeedsList"></div>
    <section class="stack" id="stripeFCSection" aria-label="Links through Stripe">
      <div id="bankLinkInvitations"></div>
      <div class="toolbar"><button type="button" class="btn btn-small writes" id="stripeFCLinkBtn" @click=${openStripeFCLink}>
        ${icon('link')}Link Bank with Stripe</button></div>
    </section>`,
});

// Three loads with different weight. The cloud is asked first without waiting, and a failure there
// is dropped; the feeds are awaited, so their failure reaches the caller; the older links follow
// in the background and report a failure as a notice.
registerView('bank-feeds', {
  async onShow() {
    void askCloud().catch(() => null);
    await loadFeeds();
    void showOlderLinks().catch(showFailure);
  },
});

/** Nobody has to wait for its service, and it has nothing for installations that it doesn't know. */
async function askCloud(): Promise<void> {
  // The answer decides about the rest: without registration no request for invitations is sent.
  const { isRegistered } = await readAvailability();
  if (!isRegistered) return;
  // Claiming changes data, so it is left to those who may write. The list doesn't wait for it.
  if (mayWrite()) void claimBankLinkInvitations();
  await loadBankLinkInvitations();
}

/**
 * Loads both modules side by side. The first is needed only for what it does when it runs, hence
 * the gap in the list; the data is asked for once both are ready.
 */
async function showOlderLinks(): Promise<void> {
  const [, { loadBankSyncData }] = await Promise.all([
    import('./older/older-links.ts'),
    import('./older/links-data.ts'),
  ]);
  await loadBankSyncData();
}

export const showBankFeedsSection = (): Promise<void> => showContent('bank-feeds');

/**
 * Waits until the dialog is closed before the other view takes the place of this one.
 */
async function importStatement(): Promise<void> {
  await closeModal('connectBankModal');
  await showContent('bankimport');
}

mountModal({
  id: 'connectBankModal',
  title: 'Where is this bank?',
  subtitle: 'We use a different secure connection for each country.',
  size: 'small',
  body: html`<div class="stack">
    <button type="button" class="btn btn-wide" @click=${() => connectCountry('US')}><span aria-hidden="true">${flagOf('US')}</span>United States</button>
    <div id="usBanksUnavailable"></div>
    <button type="button" class="btn btn-wide" @click=${() => connectCountry('CA')}><span aria-hidden="true">${flagOf('CA')}</span>Canada</button>
    <p class="text-muted">Banking elsewhere? You can still <button type="button" class="btn-link" @click=${importStatement}>import a
      statement file</button>.</p></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>`,
  // Asked at each opening, as the obstacle may have come or gone since. Drawing `nothing` clears a
  // reason that an earlier opening left.
  onOpen() {
    const reason = readUSObstacle();
    drawInPlace(
      document.getElementById('usBanksUnavailable')!,
      reason ? html`<p class="text-muted">${reason}</p>` : nothing,
    );
  },
});

function connect(): Promise<boolean> {
  return openModal('connectBankModal');
}

/**
 * Closes the question first, so that it doesn't lie under the provider's window. US goes to
 * Stripe, CA to the Canadian link; a failure of either is passed on to the caller.
 */
async function connectCountry(country: 'US' | 'CA'): Promise<void> {
  await closeModal('connectBankModal');
  await (country === 'US' ? openStripeFCLink() : linkCanadianBank());
}

// Makes these callable from the page as `BankFeeds`, for example `BankFeeds.refresh()`, which
// loads the feeds again. The keys are what callers use, so renaming a function here must not
// change them.
publish({
  BankFeeds: {
    claimInvites,
    // Wrapped, since the frame's function needs the id of a dialog and callers of this one give
    // none.
    closeModal: () => closeModal('connectBankModal'),
    connect,
    connectCountry,
    disconnect,
    inviteClient,
    map,
    reconnect,
    refresh: loadFeeds,
    refreshBalance,
    sync,
    syncAll,
    toggleInvites,
  },
});

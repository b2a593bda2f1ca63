// How the feeds of a company are drawn.
import { html, nothing, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { helpTipHtml } from '../../../frame/browser/inputs/help-tips.ts';
import { workOnce } from '../../../frame/browser/records/table-rows.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { LinkableAccount } from '../../common/bank-feeds.ts';
import {
  ago,
  type FeedRow,
  feedAmount,
  isDead,
  needsAttention,
  titleOf,
  waitsForAccount,
} from '../../common/feed-rows.ts';

/**
 * Everything the list needs comes in here: the drawing keeps no state and asks no server. The
 * functions get the row that was clicked, and the caller draws again with new options when
 * something has changed.
 */
export interface FeedListOptions {
  rows: readonly FeedRow[];
  accounts: readonly LinkableAccount[];
  /**
   * Some connections could not be loaded, so `rows` may lack banks that the company has.
   */
  isPartial: boolean;
  canConnect: boolean;
  /**
   * Asked anew for each row at every drawing, so the list shows progress only when it is drawn
   * again.
   */
  isSyncing(row: FeedRow): boolean;
  retry(): unknown;
  /**
   * Gets the value of the chosen option as text; it is empty if the user goes back to the
   * placeholder.
   */
  map(row: FeedRow, accountId: string): unknown;
  sync(row: FeedRow): unknown;
  refreshBalance(row: FeedRow): unknown;
  reconnect(row: FeedRow): unknown;
  disconnect(row: FeedRow): unknown;
}

export function feedList(options: FeedListOptions): TemplateResult {
  const { rows, isPartial, canConnect, retry } = options;
  // No rows after a partial load doesn't mean that there are no banks. Then the warning with
  // "Retry" is shown, not the invitation to connect a first one.
  if (rows.length === 0 && !isPartial) return noFeeds(canConnect);
  const unlinked = rows.filter(waitsForAccount).length;
  // For 0 this reads "0 connected accounts…", but the message is drawn only when at least one row
  // waits.
  const sentence =
    unlinked === 1
      ? '1 connected account is not linked to a ledger account yet.'
      : `${unlinked} connected accounts are not linked to a ledger account yet.`;
  return html`<div class="stack">
    ${
      isPartial
        ? html`<div class="message message-warning toolbar"><span>Some of your bank connections could not be loaded.</span>
            <span class="spacer"></span><button type="button" class="btn btn-small" @click=${retry}>Retry</button></div>`
        : nothing
    }
    ${
      unlinked > 0
        ? html`<div class="message message-warning"><strong>${sentence}</strong> Choose one under
            <strong>Records into</strong> below — until then no transactions will import.</div>`
        : nothing
    }
    <ul class="feeds">${rows.map((row) => feedItem(row, options))}</ul></div>`;
}

/**
 * One row: bank and status, ledger account, balance, actions. The labels for screen readers carry
 * the title of the row, as "Sync" or "Disconnect" alone would be the same on each.
 */
function feedItem(row: FeedRow, options: FeedListOptions): TemplateResult {
  const title = titleOf(row);
  // Turns an action on a row into a click handler. `currentTarget` is taken while the event is
  // handled, because the browser clears it afterwards; the work itself is handed to `workOnce`
  // together with the button.
  const press =
    (work: (row: FeedRow) => unknown) =>
    ({ currentTarget }: Event) =>
      workOnce(currentTarget as HTMLElement, () => work(row));
  // Drives both the label and `aria-disabled`. That attribute only announces the state: unlike
  // `disabled` it leaves the button its focus and still lets clicks through.
  const isSyncing = options.isSyncing(row);
  return html`<li class="feed ${needsAttention(row) ? 'needs-attention' : ''}">
    <div class="feed-bank"><strong class="feed-title" title=${title}><span>${row.institution}</span>
      ${row.lastFour ? html`<span>••${row.lastFour}</span>` : nothing}${flagOf(row.country)}</strong>
      ${row.name && row.name !== row.institution ? html`<span class="text-muted" title=${row.name}>${row.name}</span>` : nothing}
      ${statusOf(row)}</div>
    <label class="field"><span>Records into ${helpTipHtml('bank-feed-mapping')}</span>${accountChoice(row, options)}</label>
    <div class="field"><span>Balance</span>${balanceOf(row, press(options.refreshBalance))}</div>
    <div class="feed-actions writes">
      ${
        isDead(row)
          ? html`<button type="button" class="btn btn-small" aria-label="Reconnect ${title}" @click=${press(options.reconnect)}>Reconnect</button>`
          : html`<button type="button" class="btn btn-small" aria-label="Sync ${title} now" aria-disabled=${isSyncing}
              @click=${press(options.sync)}>${isSyncing ? 'Syncing…' : 'Sync now'}</button>`
      }
      <button type="button" class="btn btn-small btn-quiet" aria-label="Disconnect ${title}" @click=${press(options.disconnect)}>Disconnect</button>
    </div></li>`;
}

/**
 * The order matters: a dead connection says so even if it has no ledger account, since linking one
 * wouldn't bring any lines. "Connected" is left for rows that are alive and linked.
 */
function statusOf(row: FeedRow): TemplateResult {
  if (isDead(row)) return html`<span class="status status-soon">Needs reconnecting</span>`;
  if (row.linkedAccountId === null) return html`<span class="status">Not linked yet</span>`;
  return html`<span class="status status-paid">Connected · synced ${ago(row.syncedAt)}</span>`;
}

function accountChoice(row: FeedRow, { accounts, map }: FeedListOptions): TemplateResult {
  // Option values are text, so the id is made text as well: 12 becomes "12", and no link becomes
  // an empty string, the value of the placeholder.
  const linked = String(row.linkedAccountId ?? '');
  // An account that was deactivated is kept, and offered to nobody else.
  const isOffered = !linked || accounts.some((account) => account.id === row.linkedAccountId);
  // Hands the choice on without changing the row. The caller decides whether it holds, and may ask
  // the user first.
  const choose = ({ target }: Event) => map(row, (target as HTMLSelectElement).value);
  // `data-linked` keeps the saved account beside what the select shows at the moment. An account
  // that is linked but no longer in `accounts` gets an option of its own; without it the row would
  // look unlinked.
  return html`<select class="form-select ${linked ? '' : 'unset'}" data-linked=${linked} ?disabled=${!mayWrite()}
    aria-label="${titleOf(row)} records into" @change=${choose}>
    <option value="">— choose a ledger account —</option>
    ${isOffered ? nothing : html`<option value=${linked}>${row.linkedAccountName}</option>`}
    ${accounts.map((account) => html`<option value=${account.id}>${nameOfAccount(account)}</option>`)}</select>`;
}

/**
 * Leaves out what is missing: number 1010, name Checking and currency USD give "1010 · Checking
 * (USD)", the name alone gives "Checking".
 */
function nameOfAccount({ account_number: number, account_name: name, currency }: LinkableAccount): string {
  return `${number ? `${number} · ` : ''}${name}${currency ? ` (${currency})` : ''}`;
}

/**
 * The available amount appears only if it differs from the current one: 950.00 and 900.50 give
 * "$950.00 · $900.50 available", while two equal amounts are shown once. The comparison is between
 * the formatted texts.
 */
function balanceOf(row: FeedRow, refresh: (event: Event) => unknown): TemplateResult {
  const current = feedAmount(row.currentBalance, row.currency);
  const available = feedAmount(row.availableBalance, row.currency);
  // An empty current amount is shown as a dash. Only rows from Stripe get the refresh button; the
  // age is left out when no time is known.
  return html`<span class="feed-balance"><strong>${current || '—'}</strong>${
    available && available !== current ? ` · ${available} available` : nothing
  }</span>
    <span class="field-hint">${row.balanceAt ? `as of ${ago(row.balanceAt)} ` : nothing}${
      row.provider === 'stripe'
        ? html`<button type="button" class="btn-link writes" aria-label="Refresh the balance of ${titleOf(row)}" @click=${refresh}>refresh</button>`
        : nothing
    }</span>`;
}

/**
 * Those who can't connect a bank are told nothing about the button above, but the way through a
 * statement file is open to them as well.
 */
function noFeeds(canConnect: boolean): TemplateResult {
  return html`<div class="empty-state">${icon('bank', 'icon-large')}<strong>No banks connected yet</strong>
    <p>Connect a bank once and new transactions arrive on their own, ready for you to review — no more downloading
      statements every month.</p>
    ${canConnect ? html`<p>Click <strong>Connect a bank</strong> above and sign in with your normal online banking details.</p>` : nothing}
    <p>${canConnect ? 'Rather not connect? ' : nothing}You can always <button type="button" class="btn-link" @click=${() => showContent('bankimport')}>import a
      statement file</button> instead.</p></div>`;
}

/** Drawn, as not every computer has letters for flags. */
export function flagOf(country: string): TemplateResult {
  // Any country other than CA gets the flag and the name of the United States, so a third country
  // needs a case of its own here.
  const isCanadian = country === 'CA';
  // Both are drawn over a white ground of 16 by 12. Canada adds bands of 4 at either side and a
  // leaf between them; the United States adds four red stripes and then a blue field of 7 by 6.9,
  // which has to come last to cover the ends of the upper two.
  const bands = isCanadian
    ? svg`<path fill="#d52b1e" d="M0 0h4v12H0zM12 0h4v12h-4zM8 2.5l1 2 1.5-.5-.5 2 1 .5L8.3 8.5v1.5h-.6V8.500L5 6.500l1-.5-.5-2L7 4.500z"/>`
    : svg`<path fill="#b22234" d="M0 0h16v1.700H0zM0 3.400h16v1.700H0zM0 6.900h16v1.700H0zM0 10.300h16V12H0z"/><path fill="#3c3b6e" d="M0 0h7v6.900H0z"/>`;
  const name = isCanadian ? 'Canada' : 'United States';
  return html`<svg class="country-flag" viewBox="0 0 16 12" role="img" aria-label=${name}><path fill="#fff" d="M0 0h16v12H0z"/>${bands}</svg>`;
}

// Links through the provider before, which takes no new ones. Whoever still has some syncs them here; all others
// never see this.
import { confirmDialog } from '../../../../frame/browser/dialogs.ts';
import { drawInPlace, drawInto, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../../frame/browser/format.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../../frame/browser/local-dates.ts';
import { workOnce } from '../../../../frame/browser/records/table-rows.ts';
import { RequestError } from '../../../../frame/browser/request.ts';
import type { AvailableAccount, BankConnection, BankMapping, UnmappedAccount } from '../../../common/bank-links.ts';
import { ago } from '../../../common/feed-rows.ts';
import {
  createLocalAccountAndConnect,
  nameOfBankAccount,
  openBankMapping,
  openResetSync,
  removeBankMapping,
} from './account-mappings.ts';
import { disconnectBank, fetchBankAccounts, renameBank, resetAllBankSync } from './connected-banks.ts';
import { freeBankAccounts, linksData, listOf, loadConnectedBanks, onLinksData } from './links-data.ts';
import { syncAllAccounts, syncAllCompaniesBankFeeds, syncBankAccount, syncMappedAccount } from './links-sync.ts';

/**
 * The frame is drawn once, when the module loads, and starts hidden; afterwards only the three
 * containers inside it are filled anew. The handlers can be named here because press and
 * syncAllCompanies are function declarations and so exist before their place in the file. Without
 * #bankFeedsSection in the page, loading the module throws.
 */
const section = drawInto<HTMLDetailsElement>(
  document.getElementById('bankFeedsSection')!.querySelector('.content-body')!,
  html`<details class="older-links hidden"><summary>Links of the previous provider</summary>
    <div class="stack">
      <div class="toolbar"><h2>Connected banks</h2><span class="spacer"></span>
        <button type="button" class="btn btn-small btn-quiet writes" @click=${press(syncAllCompanies)}>Sync all companies</button>
        <button type="button" class="btn btn-small btn-quiet text-danger writes" @click=${press(resetAllBankSync)}>Reset all</button></div>
      <div id="connectedBanksContainer"></div>
      <section class="stack" id="mappedAccountsSection"><h2>Mapped accounts</h2><div id="mappedAccountsContainer"></div></section>
      <section class="stack" id="unmappedAccountsSection"><h2>Accounts without a bank</h2>
        <div id="unmappedAccountsContainer"></div></section>
    </div></details>`,
);
const part = (id: string) => section.querySelector<HTMLElement>(`#${id}`)!;

/**
 * False while the banks or the mappings are still being read, true once the fold has been set for
 * them. It keeps later redraws from overriding what the user did.
 */
let isUnfoldingDecided = false;
// Registering doesn't call the listener, so the first drawing needs a call of its own. Both stand
// below section, part and isUnfoldingDecided, because render uses all three and would throw before
// they are set.
onLinksData(render);
render();

/** Unfolds the older links once it is known that there are any; whoever folds them again is left alone. */
function unfold(): void {
  const { banks, mappings } = linksData();
  // A change of company sets both back to null, which opens the decision again for the new books.
  // Until both answers are in, the classes and the fold stay as they were.
  if (banks === null || mappings === null) {
    isUnfoldingDecided = false;
    return;
  }
  const hasLinks = listOf(banks).length > 0 || listOf(mappings).length > 0;
  // An error counts as no links in hasLinks, but not as knowing that there are none. If the banks
  // failed and the mappings are an empty list, the section is therefore shown, with the error and
  // its Retry button in reach.
  const isKnown = Array.isArray(banks) && Array.isArray(mappings);
  section.classList.toggle('has-links', hasLinks);
  section.classList.toggle('hidden', isKnown && !hasLinks);
  // Only the first full answer sets the fold. With two banks it opens; if the user folds it and a
  // sync then reads the mappings again, the flag is already true and it stays folded.
  if (!isUnfoldingDecided) section.open = hasLinks;
  isUnfoldingDecided = true;
}

/**
 * Asks first, since the sync reaches beyond the open company. After a yes,
 * syncAllCompaniesBankFeeds shows the outcome itself and reads the mappings again, which redraws
 * this section through the listener.
 */
async function syncAllCompanies(): Promise<void> {
  const message = 'This will sync bank feeds for ALL your companies. Continue?';
  if (await confirmDialog({ title: 'Sync all companies', message })) await syncAllCompaniesBankFeeds();
}

/**
 * Makes a click handler that hands the pressed button and the work to workOnce. The button is
 * taken from the event at once, because browsers clear currentTarget when the dispatch is over.
 */
function press(work: () => unknown): (event: Event) => Promise<void> {
  return ({ currentTarget }) => workOnce(currentTarget as HTMLElement, work);
}

/**
 * Runs after every change in links-data, whichever part changed. The details element itself isn't
 * drawn again, so a redraw touches its fold only through unfold.
 */
function render(): void {
  drawInPlace(part('connectedBanksContainer'), connectedBanks());
  drawInPlace(part('mappedAccountsContainer'), mappedAccounts());
  drawInPlace(part('unmappedAccountsContainer'), unmappedAccounts());
  unfold();
}

function connectedBanks(): TemplateResult {
  const { banks } = linksData();
  // Null, an error and an empty list are three different answers: still loading, failed, and no
  // bank linked. The first two must be ruled out before length is read.
  if (banks === null) return html`<p class="text-muted">Loading connected banks...</p>`;
  if (banks instanceof Error) return bankError(banks);
  if (banks.length === 0)
    return html`<p class="text-muted">No bank is linked through the previous provider. New ones are linked above.</p>`;
  return html`<ul class="feeds">${banks.map(bankItem)}</ul>`;
}

function bankError(error: Error): TemplateResult {
  // Anything but a RequestError, and a RequestError whose body is marked retryable, counts as the
  // service being away. Retry reads the banks and their accounts again, not the mappings.
  const isAway = !(error instanceof RequestError) || error.body?.retryable === true;
  const [title, advice] = isAway
    ? ['Bank sync service unavailable', 'Check your internet connection']
    : ['Could not load connected banks', 'Please try again later'];
  return html`<div class="message message-warning toolbar"><span><strong>${title}</strong> ${advice}</span><span class="spacer"></span>
    <button type="button" class="btn btn-small" @click=${press(loadConnectedBanks)}>${icon('repeat')}Retry</button></div>`;
}

function bankItem(bank: BankConnection): TemplateResult {
  const { id, institution_name: name, status, disconnect_reason: reason, accounts = [] } = bank;
  // The label is found on the accounts in available, not on the bank, so the first account of this
  // connection supplies it. Without one the name of the institution is shown, while renameBank
  // gets null.
  const label = linksData().available.find((account) => account.connectionId === id)?.connectionLabel ?? null;
  // Every status but 'active' is shown as Disconnected. checkConnectionsHealth sets 'disconnected'
  // along with the reason that appears below the toolbar.
  const isActive = status === 'active';
  return html`<li class="older-bank ${isActive ? '' : 'needs-attention'}">
    <div class="toolbar"><strong>${label || name}</strong>${label && label !== name ? html`<span class="text-muted">${name}</span>` : nothing}
      <span class="status ${isActive ? 'status-paid' : 'status-soon'}">${isActive ? 'Connected' : 'Disconnected'}</span>
      <span class="spacer"></span>
      ${accounts.length > 1 ? html`<button type="button" class="btn btn-small writes" @click=${press(() => syncAllAccounts(id))}>Sync all</button>` : nothing}
      <button type="button" class="btn btn-small writes" @click=${press(() => fetchBankAccounts(id))}>Refresh Accounts</button>
      <button type="button" class="btn btn-small btn-quiet writes" @click=${press(() => renameBank(bank, label))}>Rename</button>
      <button type="button" class="btn btn-small btn-quiet writes" aria-label="Remove ${label || name}" @click=${press(() => disconnectBank(id))}>Remove</button></div>
    ${!isActive && reason ? html`<p class="text-muted">${reason}</p>` : nothing}
    ${accounts.map(
      (account) => html`<div class="toolbar"><span>${nameOfBankAccount(account)}</span>
        <span class="text-muted">${(account.subtype || account.type)?.replaceAll('_', ' ')}</span><span class="spacer"></span>
        <button type="button" class="btn btn-small writes" aria-label="Sync ${nameOfBankAccount(account)}"
          @click=${press(() => syncBankAccount(account.id))}>Sync</button></div>`,
    )}</li>`;
}

function mappedAccounts(): TemplateResult {
  const { mappings } = linksData();
  if (mappings instanceof Error) return html`<p class="text-danger">Failed to load mapped accounts</p>`;
  if (!mappings?.length) return html`<p class="text-muted">No account is mapped.</p>`;
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Bank account</th><th>Records into</th><th class="roomy">Synced</th><th class="col-date roomy">Starts</th>
      <th><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${mappings.map(mappingRow)}</tbody></table></div>`;
}

function mappingRow(mapping: BankMapping): TemplateResult {
  const { id, teller_account_name, last_four, institution_name: bank } = mapping;
  // The mapping names its fields differently from what nameOfBankAccount takes, so they are
  // translated, with an empty string for a missing name or number.
  const name = nameOfBankAccount({ name: teller_account_name ?? '', institutionName: bank, lastFour: last_four ?? '' });
  return html`<tr><td class="clip" title="${name}, ${bank}">${name} <span class="text-muted">${bank}</span></td>
    <td class="clip" title=${mapping.local_account_name}>${mapping.local_account_number} ${mapping.local_account_name}</td>
    <td class="roomy">${ago(mapping.last_synced_at)}</td><td class="date roomy">${formatDateDisplay(mapping.sync_from_date)}</td>
    <td class="row-actions">
      <button type="button" class="btn btn-small writes" aria-label="Sync ${name} into ${mapping.local_account_name}" @click=${press(() => syncMappedAccount(id))}>Sync</button>
      <button type="button" class="btn btn-small btn-quiet writes" aria-label="Reset ${name}" @click=${press(() => openResetSync(mapping))}>Reset</button>
      <button type="button" class="row-button delete writes" title="Remove" aria-label="Remove the mapping of ${name}"
        @click=${press(() => removeBankMapping(id))}>${icon('delete')}</button></td></tr>`;
}

/**
 * Works through two lists in turn: ledger accounts without a bank come first, and only when none
 * is left are the free bank accounts offered, each to get a new ledger account.
 */
function unmappedAccounts(): TemplateResult {
  const { unmapped } = linksData();
  const free = freeBankAccounts();
  if (unmapped instanceof Error) return html`<p class="text-danger">Failed to load accounts</p>`;
  if (unmapped === null) return html`<p class="text-muted">Loading…</p>`;
  // Whether a bank account is free is settled once for the whole list: with two ledger accounts
  // and none free, both rows say "Connect a bank first" instead of offering the button.
  if (unmapped.length > 0)
    return html`<ul class="feeds">${unmapped.map((account) => unmappedItem(account, free.length > 0))}</ul>`;
  if (free.length === 0) return html`<p class="with-icon">${icon('complete')}All bank accounts are mapped!</p>`;
  return html`<div class="message">Your bank is connected but these accounts aren't linked to your books yet. Click
      <strong>Create &amp; Connect</strong> to add each one to your Chart of Accounts and start syncing.</div>
    <ul class="feeds">${free.map(quickConnectItem)}</ul>`;
}

function unmappedItem(account: UnmappedAccount, canConnect: boolean): TemplateResult {
  const { account_name: name, account_number: number, account_type: type, balance } = account;
  return html`<li class="older-bank toolbar"><span><strong>${name}</strong><br>
      <span class="text-muted">${number} • ${type} • Balance: ${formatCurrency(balance)}</span></span><span class="spacer"></span>
    ${
      canConnect
        ? html`<button type="button" class="btn btn-small writes" aria-label="Connect ${name} to a bank"
            @click=${() => openBankMapping(account)}>${icon('link')}Connect to Bank</button>`
        : html`<span class="text-muted">Connect a bank first</span>`
    }</li>`;
}

function quickConnectItem(account: AvailableAccount): TemplateResult {
  const { id, institutionName: bank, type, subtype } = account;
  // An empty bank or type is replaced by a general word and a missing subtype leaves out its
  // brackets, so the line reads "Bank • account" at the least.
  return html`<li class="older-bank toolbar"><span><strong>${nameOfBankAccount(account)}</strong><br>
      <span class="text-muted">${bank || 'Bank'} • ${type || 'account'}${subtype ? ` (${subtype})` : ''}</span></span>
    <span class="spacer"></span><button type="button" class="btn btn-small writes" aria-label="Create and connect ${nameOfBankAccount(account)}"
      @click=${press(() => createLocalAccountAndConnect(String(id)))}>${icon('add')}Create &amp; Connect</button></li>`;
}

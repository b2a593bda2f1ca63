// The company's link to the Velmora Platform, its figures and accounts.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { latest } from '../../frame/browser/latest.ts';
import { type Account, accountList } from '../../frame/browser/lists.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { switchRow } from '../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { request } from '../../frame/browser/request.ts';
import { isManager, state } from '../../frame/browser/state.ts';
import type { PlatformConfig, PlatformStats } from '../common/platform.ts';
import styles from './platform.css' with { type: 'text' };

addStyles(styles);

/**
 * Looks for the word anywhere in the type, so a type such as Other Expense passes too; upper and
 * lower case matter.
 */
const isExpense = ({ account_type }: Account) => account_type.includes('Expense');

/** The lists of accounts, with the column that each of them fills. */
const roles = [
  {
    id: 'platformSalesAccount',
    column: 'sales_income_account_id',
    label: 'Sales income',
    // Needs the exact type, unlike the expense test, so a longer type that merely contains the
    // word is left out.
    where: ({ account_type }: Account) => account_type === 'Income',
  },
  { id: 'platformCommissionAccount', column: 'commission_expense_account_id', label: 'Commissions', where: isExpense },
  {
    id: 'platformPayoutAccount',
    column: 'payout_liability_account_id',
    label: 'Payouts on their way',
    // The shortened word matches both Liability and Liabilities, in upper or lower case.
    where: ({ account_type }: Account) => /liabilit/i.test(account_type),
  },
  { id: 'platformFeesAccount', column: 'stripe_fees_account_id', label: 'Stripe fees', where: isExpense },
] as const;

/**
 * The order is binding: loadPlatformDashboard fills these by position from a list of values in the
 * same order.
 */
const figures = [
  ['platformStatMrr', 'Monthly revenue'],
  ['platformStatSubs', 'Active subscriptions'],
  ['platformStatComm', 'Pending commissions'],
  ['platformStatPayouts', 'Pending payouts'],
] as const;

/**
 * Searches the whole document and gives null while the panel isn't drawn, which the loading
 * functions use as their test.
 */
const part = (id: string) => document.getElementById(id);
/**
 * Reads the company at the time of the call, so a request follows the company that is chosen then.
 */
const withCompany = (body: object = {}) => ({ company_id: state.companyId, ...body });

/**
 * The panel has to be drawn first, because the pickers are attached to select elements found by id
 * in the document.
 */
export async function showPlatform(container: HTMLElement): Promise<void> {
  draw(container, panel());
  for (const { id, where } of roles)
    accountPicker(part(id) as HTMLSelectElement, { placeholder: 'Select account...', where });
  await loadPlatformConfig();
}

/**
 * All three parts start hidden, and loadPlatformConfig reveals the fitting ones. Until its answer
 * arrives, neither the form for the key nor the figures appear by mistake.
 */
const panel = (): TemplateResult => html`
  <div id="platformDisconnected" class="stack platform-part hidden">
    <p class="text-muted">Sell through the Velmora Platform? Its sales, commissions and payouts reach your books by themselves.</p>
    ${
      isManager()
        ? html`<div class="toolbar"><input class="form-input platform-key" type="password" id="platformApiKeyInput" autocomplete="off"
              placeholder="API key of the platform" aria-label="API key of the platform">
            <button type="button" class="btn" @click=${once(connectToPlatform)}>Connect</button></div>`
        : html`<p class="text-muted">An administrator or a manager connects it.</p>`
    }</div>
  <div id="platformConnected" class="hidden"><div class="setting"><span><strong id="platformOrgName"></strong>
      <p>Last sync: <span id="platformLastSync">not yet</span></p></span>
    <span class="toolbar writes"><button type="button" class="btn" id="platformSyncBtn" @click=${syncWithPlatform}>Sync now</button>
      ${isManager() ? html`<button type="button" class="btn btn-quiet" @click=${disconnectFromPlatform}>Disconnect</button>` : nothing}</span></div>
    <dl class="platform-figures">${figures.map(([id, title]) => html`<div><dt>${title}</dt><dd id=${id}>–</dd></div>`)}</dl></div>
  <div id="platformAccountMappings" class="platform-part hidden">
    <div class="form-grid">${roles.map(
      ({ id, label }) =>
        html`<div class="field"><label class="field-label" for=${id}>${label}</label><select id=${id}></select></div>`,
    )}</div>
    <div class="toolbar writes"><span class="spacer"></span>
      <button type="button" class="btn" @click=${once(savePlatformAccountMapping)}>Save accounts</button></div>
    ${switchRow({
      id: 'platformAutoJournal',
      title: 'Record sales by themselves',
      hint: 'Each sale posts once, with its commission and fees. Accept the bank line of a payout to the account of payouts.',
      onChange: savePlatformSettings,
    })}</div>`;

/**
 * Brings the whole panel in line with the server: it switches the parts, then fills in name, time,
 * accounts and switch. Connecting and disconnecting both end here and don't change the parts
 * themselves.
 */
export async function loadPlatformConfig(): Promise<void> {
  // Published functions can be called without the settings open, so a missing company or panel
  // ends the call quietly.
  if (!state.companyId || !part('platformConnected')) return;
  const path = `/api/platform/config?company_id=${state.companyId}`;
  const answer = await latest(
    loadPlatformConfig,
    request<{ connected: boolean; config: PlatformConfig | null }>('GET', path),
  );
  if (!answer) return;
  const { connected, config } = answer;
  // Both are required: a connection without a configuration is shown as disconnected, and below
  // this check config can't be null.
  const isOn = connected && config !== null;
  part('platformDisconnected')!.classList.toggle('hidden', isOn);
  for (const id of ['platformConnected', 'platformAccountMappings']) part(id)!.classList.toggle('hidden', !isOn);
  if (!isOn) return;
  part('platformOrgName')!.textContent = config.platform_org_name ?? 'Connected';
  if (config.last_sync_at) part('platformLastSync')!.textContent = formatMoment(config.last_sync_at);
  // Awaited before the values are set, since a select can only take a value for which it has an
  // option.
  await accountList.load();
  // An account that isn't chosen becomes the empty string, which stands for no choice.
  for (const { id, column } of roles) field(id).value = String(config[column] ?? '');
  // Only an explicit false switches it off; a value that is missing or null counts as on.
  field('platformAutoJournal').checked = config.auto_create_journal_entries !== false;
  // Not awaited, so the settings are usable before the figures arrive. A failure there leaves the
  // dashes in place and is only logged.
  void loadPlatformDashboard().catch((error) => console.warn('Figures of the platform:', error));
}

export async function loadPlatformDashboard(): Promise<void> {
  const path = `/api/platform/dashboard?company_id=${state.companyId}`;
  const answer = await latest(loadPlatformDashboard, request<{ stats?: PlatformStats }>('GET', path));
  // The panel is looked for again because it may have been left while the request was under way.
  if (!answer?.stats || !part('platformStatMrr')) return;
  const { mrr, active_subscriptions, pending_commissions, pending_payouts } = answer.stats;
  const shown = [
    formatCurrency(mrr),
    active_subscriptions,
    formatCurrency(pending_commissions),
    formatCurrency(pending_payouts),
  ];
  // Pairs by position: place 1 is platformStatSubs and receives active_subscriptions, a plain
  // count among three amounts of money.
  for (const [place, [id]] of figures.entries()) part(id)!.textContent = String(shown[place]);
}

/**
 * Takes two requests, one that stores the key and one that tests it and brings the name of the
 * organization. If either fails, the error ends the function before the field is cleared, so the
 * key can be corrected and sent again.
 */
export async function connectToPlatform(): Promise<void> {
  const input = field('platformApiKeyInput');
  // Spaces around a pasted key are removed, and a field with nothing but spaces counts as empty
  // and sends no request.
  const api_key = input.value.trim();
  if (!api_key) {
    complainAbout(input, 'Please enter your API key');
    return;
  }
  showNotice('Connecting to Platform...', 'info');
  await request('POST', '/api/platform/config', withCompany({ api_key }));
  const { organization } = await request<{ organization: { name: string } }>(
    'POST',
    '/api/platform/test-connection',
    withCompany({ api_key }),
  );
  showNotice(`Connected to ${organization.name}!`, 'success');
  input.value = '';
  await loadPlatformConfig();
}

export async function disconnectFromPlatform(): Promise<void> {
  const isDone = await askAndSend({
    title: 'Disconnect',
    message: 'Are you sure you want to disconnect from Velmora Platform? Synced data will be preserved.',
    confirmText: 'Disconnect',
    method: 'POST',
    path: '/api/platform/disconnect',
    body: withCompany(),
    done: 'Disconnected from Platform',
  });
  // Reloading hides the figures and accounts and shows the field for a key again; after a
  // cancelled question the panel stays as it is.
  if (isDone) await loadPlatformConfig();
}

/**
 * Locks its own button by hand during the run. The button is looked up once at the start, so the
 * same element is restored at the end.
 */
export async function syncWithPlatform(): Promise<void> {
  const button = part('platformSyncBtn') as HTMLButtonElement;
  button.disabled = true;
  button.textContent = 'Syncing...';
  try {
    const { records_synced } = await request<{ records_synced: number }>(
      'POST',
      '/api/platform/sync',
      withCompany({ sync_type: 'full' }),
    );
    showNotice(`Synced ${records_synced} records`, 'success');
    // Shows the time of this browser until the configuration is loaded again and the server's own
    // time replaces it.
    part('platformLastSync')!.textContent = formatMoment(new Date().toISOString());
    await loadPlatformDashboard();
  } finally {
    // Runs after a failure as well, so the button doesn't stay locked with the text of a running
    // sync.
    button.disabled = false;
    button.textContent = 'Sync now';
  }
}

export async function savePlatformAccountMapping(): Promise<void> {
  // An empty choice gives 0 and so null, while 12 stays 12. All four columns are sent each time,
  // so clearing a picker also clears the account stored for it.
  const chosen = roles.map(({ id, column }) => [column, Number(field(id).value) || null]);
  await request('POST', '/api/platform/config', withCompany(Object.fromEntries(chosen)));
  showNotice('Account mapping saved', 'success');
}

/**
 * Runs on each change of the switch, without a button to save. It posts to the same path as the
 * key and the accounts, but with this one setting.
 */
export async function savePlatformSettings(): Promise<void> {
  const auto_create_journal_entries = field('platformAutoJournal').checked;
  await request('POST', '/api/platform/config', withCompany({ auto_create_journal_entries }));
}

// The accounts that have statements: how far each is reconciled, and the way into its next statement.

import { drawInPlace, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { formatNumber } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { watchRowKeys, workOnce } from '../../frame/browser/records/table-rows.ts';
import { mayWrite, onCompanyChanged } from '../../frame/browser/state.ts';
import { mountView, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { StatementAccount } from '../common/sessions.ts';
import { onSessionsRolledBack } from './changes.ts';
import {
  checkIncompleteReconciliation,
  getBankAccounts,
  leaveSession,
  reconciling,
  reconSign,
  takeUpSession,
  tellFailure,
} from './session-state.ts';

/**
 * Lists the accounts with their reconciled and current balances and opens the one that is chosen.
 * Each load fetches the accounts, then asks for the open session of each, and stores those
 * sessions in the shared reconciling state before the rows are drawn from both. Choosing a row
 * takes up its open session and shows the workspace, or, for users who may write, opens the form
 * for the next statement. The list is loaded again when the view is shown, and while it is shown
 * also after journal changes and rollbacks.
 */
const section = mountView('reconciliation', {
  actions: html`<button type="button" class="btn" @click=${() => showContent('reconciliation-history')}>${icon('clock')}History</button>`,
  body: html`<div class="table-wrap"><table class="table" id="bankAccountsGrid">
      <thead><tr><th>Account</th><th class="col-date roomy">Reconciled to</th><th class="col-amount amount roomy">Reconciled</th>
        <th class="col-amount amount">Balance</th><th class="col-number amount roomy">Open lines</th>
        <th class="col-status"><span class="visually-hidden">Statement</span></th></tr></thead>
      <tbody></tbody></table></div>
    <div id="noStatementAccounts"></div>`,
});
const rows = section.querySelector('tbody')!;
// The listener sits on the table body, so it goes on working for rows that are drawn later.
rows.addEventListener('click', ({ target }) => choose((target as Element).closest('tr')));
watchRowKeys(rows, 'tr', { Enter: choose, ' ': choose });

registerView('reconciliation', { onShow: loadBankAccounts });
for (const follow of [onJournalChanged, onSessionsRolledBack]) follow(whileShown('reconciliation', loadBankAccounts));
// With the list emptied, selectBankAccount finds no account of the former company and loads again
// before it chooses.
onCompanyChanged(() => {
  accounts = [];
});

/**
 * As last read from the server. Rows are drawn from it, and selectBankAccount looks its account up
 * here.
 */
let accounts: readonly StatementAccount[] = [];

/** Reads the accounts and which of them have a session in progress. */
export async function loadBankAccounts(): Promise<void> {
  if (!requireCompanySelection('bank reconciliation')) return;
  try {
    accounts = await getBankAccounts();
    // The requests run side by side, one for each account, and a single failure sends the whole
    // load to the catch, so no half-filled table is drawn.
    const sessions = await Promise.all(accounts.map(({ id }) => checkIncompleteReconciliation(id)));
    const open = sessions.filter((session) => session !== null);
    // The map is replaced as a whole, which also drops sessions that were completed or deleted
    // elsewhere. A session with account_id 7 is then found under openSessions[7].
    reconciling.openSessions = Object.fromEntries(open.map((session) => [session.account_id, session]));
    // Drawing comes last because each row looks up its session in the map just stored.
    drawAccounts();
  } catch (error) {
    tellFailure(error, ['Failed to load bank accounts: ', 'Error loading bank accounts: ']);
  }
  // What comes next opens at once. A module that can't be loaded now is asked for again by the click.
  Promise.all([import('./workspace.ts'), import('./statement-form.ts')]).catch(() => {});
}

/** Goes on with the account's session in progress, or asks for its next statement. */
export async function selectBankAccount(accountId: number): Promise<void> {
  // Whoever calls this by its name may come before the list was shown, or know a newer account.
  if (!accounts.some(({ id }) => id === accountId)) await loadBankAccounts();
  // Data attributes are strings, so the number is converted before it is compared.
  for (const row of rows.rows) row.classList.toggle('selected', row.dataset.accountId === String(accountId));
  const account = accounts.find(({ id }) => id === accountId);
  // An id that is still unknown after loading, or whose loading failed, ends here without a
  // message.
  if (!account) return;
  const session = reconciling.openSessions[accountId];
  if (session) {
    // The workspace shows the shared session, so that has to be set before the view opens.
    takeUpSession(account, session);
    await showContent('reconciliation-workspace');
  } else if (mayWrite()) {
    // leaveSession also clears the account, so the chosen one must be set after it. The statement
    // form reads its title, its sign and the account to begin with from there.
    leaveSession();
    reconciling.account = account;
    await (await import('./statement-form.ts')).showStatementEntryModal();
  }
}

export const showReconciliationAccountPicker = (): Promise<void> => showContent('reconciliation');

function choose(row: HTMLElement | null): void {
  // A click outside a row gives null and a row without an id gives NaN; neither passes the test
  // below.
  const id = Number(row?.dataset.accountId);
  if (row && id) void workOnce(row, () => selectBankAccount(id));
}

function drawAccounts(): void {
  drawInPlace(rows, accounts.map(rowTemplate));
  rows.closest('.table-wrap')!.classList.toggle('hidden', accounts.length === 0);
  // Null clears the hint once there are accounts, while the line above hides the table when there
  // are none.
  drawInPlace(document.getElementById('noStatementAccounts')!, accounts.length > 0 ? null : noAccounts());
}

/**
 * Only the first row is in the tab order; the others have tabindex -1 and are left to the key
 * handling of the table.
 */
function rowTemplate(account: StatementAccount, index: number): TemplateResult {
  const { id, account_name: name, bank_name: bank, last_reconciled_date: day, unreconciled_count: open } = account;
  const sign = reconSign(account);
  // Shows what is owed as a positive amount: -80.00 on a credit card becomes 80.00, while a bank
  // balance keeps its sign.
  const natural = (balance: string) => centsToDecimal(sign * (toCents(balance) ?? 0));
  const session = reconciling.openSessions[id];
  return html`<tr class="bank-account-card" data-account-id=${id} tabindex=${index === 0 ? 0 : -1}>
    <td class="clip fills" title=${bank || name}>${icon(sign < 0 ? 'card' : 'bank')} ${name}</td>
    <td class="date roomy">${day ? formatDateDisplay(day) : 'Never'}</td>
    ${amountCell(natural(account.reconciled_balance), 'roomy')}
    ${amountCell(natural(account.balance), 'leads')}
    <td class="amount roomy">${open > 0 ? formatNumber(open, 0) : '–'}</td>
    <td>${
      session
        ? html`<span class="status status-partial" title="Statement of ${formatDateDisplay(session.statement_date)}">In progress</span>`
        : html`<span class="btn-link writes">Reconcile</span>`
    }</td></tr>`;
}

function noAccounts(): TemplateResult {
  return html`<div class="empty-state">${icon('bank', 'icon-large')}<strong>No accounts with statements yet</strong>
    <p>Bank accounts, credit cards and credit lines are reconciled here once the chart of accounts has them.</p>
    <button type="button" class="btn btn-primary" @click=${() => showContent('accounts')}>Open the chart of accounts</button></div>`;
}

// Clients' money at a glance: who holds what, and one client's ledger below it.
import type { Place } from '../../../frame/browser/address.ts';
import { appPrompt } from '../../../frame/browser/dialogs.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { LedgerEntry, TrustAccount, TrustBalance } from '../../common/trust.ts';
import { activeAccount, chooseAccount, readTrustAccounts } from './active-account.ts';
import { entryTypeLabels } from './entry-types.ts';
import { lfOpenAdjustment, lfOpenDeposit, lfOpenDrawdown, lfOpenOutflow, lfOpenTrustSetup } from './trust-forms.ts';

/** Whose ledger is open. */
let openLedger: { customerId: number; matterId: number | null } | null = null;

export async function show(pane: HTMLElement, place: Place): Promise<void> {
  if (place.account) chooseAccount(Number(place.account));
  if (place.client) openLedger = { customerId: Number(place.client), matterId: null };
  const accounts = await latest(pane, readTrustAccounts());
  if (!accounts) return;
  const account = accounts.find(({ id }) => String(id) === place.account) ?? (await findActive(accounts));
  if (!account) {
    draw(pane, noAccount());
    return;
  }
  draw(pane, frame(accounts, account));
  await Promise.all([showBalances(account.id), openLedger && showLedger(openLedger.customerId, openLedger.matterId)]);
}

async function findActive(accounts: readonly TrustAccount[]): Promise<TrustAccount | undefined> {
  const id = await activeAccount();
  return accounts.find((account) => account.id === id);
}

const noAccount =
  () => html`<div class="empty-state">${icon('scales', 'icon-large')}<strong>No trust account yet</strong>
  <p>Clients' money lies in a bank account of its own. Flag yours, and every client gets a ledger.</p>
  <button type="button" class="btn btn-primary writes" @click=${lfOpenTrustSetup}>Set up a trust account</button></div>`;

function frame(accounts: readonly TrustAccount[], account: TrustAccount): TemplateResult {
  const choose = ({ target }: Event) => {
    const id = (target as HTMLSelectElement).value;
    openLedger = null;
    void show((target as Element).closest<HTMLElement>('.tab-pane')!, { account: id });
  };
  const isApart = toCents(account.book_balance) !== toCents(account.subledger_sum);
  return html`<dl class="figures">${figure('In the books', leadingAmount(account.book_balance))}
      ${figure('Held for clients', leadingAmount(account.subledger_sum), isApart ? 'text-danger' : '')}
      ${figure('Clients', String(account.client_count))}</dl>
    <div class="toolbar">
      <select class="form-select" id="lfTrustAccount" aria-label="Trust account" @change=${choose}>${accounts.map(
        ({ id, account_name }) => html`<option value=${id} ?selected=${id === account.id}>${account_name}</option>`,
      )}</select>
      <button type="button" class="btn writes" @click=${lfOpenDeposit}>${icon('deposit')}Deposit</button>
      <button type="button" class="btn writes" @click=${lfOpenDrawdown}>${icon('invoice')}Pay invoice</button>
      <button type="button" class="btn writes" @click=${() => lfOpenOutflow('refund_to_client')}>${icon('refund')}Refund</button>
      <button type="button" class="btn writes" @click=${() => lfOpenOutflow('disbursement')}>${icon('payment')}Disbursement</button>
      <span class="spacer"></span>
      <button type="button" class="btn btn-quiet writes" @click=${lfOpenAdjustment}>Adjust a ledger</button>
      <button type="button" class="btn btn-quiet writes" @click=${lfOpenTrustSetup}>Set up another account</button>
    </div>
    <div id="lfTrustBalances"></div><div id="lfSubledgerBox"></div>`;
}

async function showBalances(accountId: number): Promise<void> {
  const box = document.getElementById('lfTrustBalances')!;
  const rows = await latest(box, request<TrustBalance[]>('GET', `/api/trust/balances?trust_account_id=${accountId}`));
  if (!rows) return;
  const holding = rows.filter((row) => toCents(row.balance) !== 0);
  draw(box, holding.length > 0 ? balanceTable(holding) : noMoney());
}

const noMoney = () => html`<div class="empty-state"><strong>No client funds yet</strong>
  <p>When a client pays a retainer, click <strong>Deposit</strong> above to record it — the money lands in this trust account and the client's individual balance starts tracking.</p></div>`;

const balanceTable = (rows: readonly TrustBalance[]) => html`<div class="table-wrap"><table class="table two-lines">
  <thead><tr><th>Client</th><th>Matter</th><th class="col-amount amount">Balance</th><th class="col-date roomy">Last activity</th><th></th></tr></thead>
  <tbody>${rows.map(
    (row) => html`<tr><td>${row.customer_name}</td>
      <td>${row.matter_number ? `${row.matter_number} ${row.matter_name}` : html`<span class="text-muted">(client level)</span>`}</td>
      ${amountCell(row.balance, 'col-amount leads')}<td class="date roomy">${formatDateDisplay(row.last_activity_date)}</td>
      <td class="row-actions"><button type="button" class="btn btn-small btn-quiet" aria-label="Ledger of ${row.customer_name} ${row.matter_number ?? ''}"
        @click=${() => showLedger(row.customer_id, row.matter_id, true)}>Ledger</button></td></tr>`,
  )}</tbody></table></div>`;

async function showLedger(customerId: number, matterId: number | null, isAsked = false): Promise<void> {
  openLedger = { customerId, matterId };
  const box = document.getElementById('lfSubledgerBox')!;
  const query = new URLSearchParams({
    ...{ trust_account_id: String(await activeAccount()), customer_id: String(customerId), include_voided: 'true' },
    ...(matterId && { matter_id: String(matterId) }),
  });
  const entries = await latest(box, request<LedgerEntry[]>('GET', `/api/trust/subledger?${query}`));
  if (!entries) return;
  draw(box, entries.length > 0 ? ledgerTable(entries) : nothing);
  activateHelpTips(box);
  if (isAsked) box.scrollIntoView({ behavior: 'smooth', block: 'start' });
}

const ledgerTable = (
  entries: readonly LedgerEntry[],
) => html`<section class="stack"><h2>Trust ledger — ${entries[0]!.customer_name}${vxUi.tip('trust-subledger')}</h2>
  <div class="table-wrap"><table class="table two-lines">
  <thead><tr><th class="col-date">Date</th><th>Type</th><th class="col-number roomy">Matter</th><th class="roomy">Memo / Payee</th>
    <th class="col-number spare">Invoice</th><th class="col-amount amount">Amount</th><th class="col-amount amount">Balance</th><th></th></tr></thead>
  <tbody>${entries.map(ledgerRow)}</tbody></table></div></section>`;

function ledgerRow(entry: LedgerEntry): TemplateResult {
  const signed = toCents(entry.signed_amount)!;
  const amount = entry.voided ? formatMoney(Math.abs(toCents(entry.amount)!), '') : formatMoney(signed, '');
  return html`<tr class=${entry.voided ? 'voided' : nothing}><td class="date">${formatDateDisplay(entry.entry_date)}</td>
    <td>${entryTypeLabels[entry.entry_type]}${entry.voided ? html`<span class="reason"> (VOID: ${entry.void_reason})</span>` : nothing}</td>
    <td class="roomy">${entry.matter_number ?? ''}</td><td class="roomy">${entry.payee ?? entry.memo ?? ''}</td>
    <td class="spare">${entry.invoice_number ?? ''}</td><td class="amount col-amount">${amount}</td>
    <td class="amount left-over">${formatMoney(toCents(entry.running_balance)!, '')}</td>
    <td class="row-actions">${
      entry.voided
        ? nothing
        : html`${
            entry.entry_type === 'transfer_to_operating'
              ? html`<button type="button" class="btn btn-small btn-quiet" @click=${() => vxUi.openPdf(`/api/trust/entries/${entry.id}/notice.pdf`)}>Notice</button>`
              : nothing
          }<button type="button" class="btn btn-small btn-quiet writes" @click=${() => lfVoidEntry(entry.id)}>Void</button>`
    }</td></tr>`;
}

export async function lfVoidEntry(entryId: number): Promise<void> {
  const reason = await appPrompt('Void reason (required — kept in the bar audit trail):', '', {
    ...{ title: 'Void Trust Entry', placeholder: 'Reason for voiding', okLabel: 'Void' },
  });
  if (!reason?.trim()) return;
  const body = { entry_id: entryId, reason: reason.trim(), request_key: newRequestKey() };
  const voided = await saveToBooks<any>('POST', '/api/trust/void', body);
  if (voided) showNotice(`Entry voided${voided.reversal_transaction_id ? ' (GL reversed)' : ''}`, 'success');
}

// Clients' money at a glance: who holds what, and one client's ledger below it.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { TrustAccount } from '../../common/trust.ts';
import { activeAccount, chooseAccount, readTrustAccounts } from './active-account.ts';
import { openLedgerOf, showLedgers } from './ledgers.ts';
import { lfOpenAdjustment, lfOpenDeposit, lfOpenDrawdown, lfOpenOutflow, lfOpenTrustSetup } from './trust-forms.ts';

/**
 * Whatever the place names is remembered first, the account through chooseAccount and the client
 * through openLedgerOf, so that the reading and drawing below already start from that choice.
 * Without an account or client in the place, the earlier choice stands.
 */
export async function show(pane: HTMLElement, place: Place): Promise<void> {
  if (place.account) chooseAccount(Number(place.account));
  if (place.client) openLedgerOf(Number(place.client));
  // No answer at all ends the call with the pane as it is; an empty list is truthy and goes on to
  // the invitation to set up an account.
  const accounts = await latest(pane, readTrustAccounts());
  if (!accounts) return;
  // The place holds text and the account a number, hence the comparison as strings: "7" finds id
  // 7. An absent or unknown id falls back to the active account.
  const account = accounts.find(({ id }) => String(id) === place.account) ?? (await findActive(accounts));
  if (!account) {
    draw(pane, noAccount());
    return;
  }
  draw(pane, frame(accounts, account));
  // Must follow the drawing, since both boxes are looked up by ids that frame has only just put on
  // the page.
  await showLedgers({
    accountId: account.id,
    byMatter: true,
    balances: document.getElementById('lfTrustBalances')!,
    ledger: document.getElementById('lfSubledgerBox')!,
  });
}

/**
 * Undefined when the active id is not in the list, which show treats as having no account.
 */
async function findActive(accounts: readonly TrustAccount[]): Promise<TrustAccount | undefined> {
  const id = await activeAccount();
  return accounts.find((account) => account.id === id);
}

const noAccount =
  () => html`<div class="empty-state">${icon('scales', 'icon-large')}<strong>No trust account yet</strong>
  <p>Clients' money lies in a bank account of its own. Flag yours, and every client gets a ledger.</p>
  <button type="button" class="btn btn-primary writes" @click=${lfOpenTrustSetup}>Set up a trust account</button></div>`;

function frame(accounts: readonly TrustAccount[], account: TrustAccount): TemplateResult {
  // The open client is forgotten before the other account is shown, because the new place names no
  // client and show would otherwise leave the former one open.
  const choose = ({ target }: Event) => {
    const id = (target as HTMLSelectElement).value;
    openLedgerOf(null);
    void show((target as Element).closest<HTMLElement>('.tab-pane')!, { account: id });
  };
  // Compared in cents rather than as text, so that only a difference in money counts. Books of
  // 1000.00 against 950.00 held give 100000 and 95000, and the second figure turns red.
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

// Money of buyers and tenants: who has how much in escrow, and each one's ledger.
import type { Place } from '../../../frame/browser/address.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { activeAccount, chooseAccount, readTrustAccounts } from '../../../law/browser/trust/active-account.ts';
import { openLedgerOf, showLedgers } from '../../../law/browser/trust/ledgers.ts';
import { reOpenEmdDeposit, reOpenEmdRefund, reOpenTrustSetup } from './escrow-forms.ts';

/**
 * Draws the pane for one escrow account: its totals, a picker among the accounts, and two
 * containers that showLedgers fills. An account named in the place is chosen first, because
 * activeAccount is asked afterwards which one to show. The active id is then looked up among the
 * accounts just read, and without a match the pane only offers to set an account up. A change in
 * the picker runs this function again with the new id, so first and later drawings take the same
 * path.
 */
export async function show(pane: HTMLElement, place: Place): Promise<void> {
  if (place.account) chooseAccount(Number(place.account));
  const accounts = await latest(pane, readTrustAccounts());
  if (!accounts) return;
  const accountId = await activeAccount();
  const account = accounts.find(({ id }) => id === accountId);
  if (!account) {
    draw(
      pane,
      html`<div class="empty-state">${icon('key', 'icon-large')}<strong>No escrow account yet</strong>
        <p>Earnest money and security deposits belong to your clients. They lie in a bank account of their own, where each client has a ledger.</p>
        <button type="button" class="btn btn-primary writes" @click=${reOpenTrustSetup}>Set up escrow account</button></div>`,
    );
    return;
  }
  const choose = ({ target }: Event) => {
    // Comes before the redraw, so that the ledger opened under the account being left is not
    // carried over to the next one.
    openLedgerOf(null);
    // The value of a select is a string, as the account of a place is; show makes the number of
    // it.
    void show(pane, { account: (target as HTMLSelectElement).value });
  };
  draw(
    pane,
    html`<dl class="figures">${figure('In the books', leadingAmount(account.book_balance))}
        ${figure('Held for clients', leadingAmount(account.subledger_sum))}</dl>
      <div class="toolbar"><select class="form-select" aria-label="Escrow account" @change=${choose}>${accounts.map(
        ({ id, account_name }) => html`<option value=${id} ?selected=${id === account.id}>${account_name}</option>`,
      )}</select>
        <button type="button" class="btn writes" @click=${reOpenEmdDeposit}>${icon('deposit')}Earnest money</button>
        <button type="button" class="btn writes" @click=${reOpenEmdRefund}>${icon('refund')}Refund</button>
        <span class="spacer"></span><button type="button" class="btn btn-quiet writes" @click=${reOpenTrustSetup}>Set up another account</button></div>
      <div class="escrow-clients"></div><div class="escrow-ledger"></div>`,
  );
  // Has to follow draw: both containers are part of the template above, and the non-null
  // assertions rest on that.
  await showLedgers({
    accountId: account.id,
    balances: pane.querySelector<HTMLElement>('.escrow-clients')!,
    ledger: pane.querySelector<HTMLElement>('.escrow-ledger')!,
    empty: html`<div class="empty-state"><strong>No client funds yet</strong>
      <p>Record the earnest money of a buyer here. Deposits of tenants are collected on the rent roll.</p></div>`,
  });
}

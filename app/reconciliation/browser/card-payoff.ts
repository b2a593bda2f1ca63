// A card that has just been reconciled usually has to be paid: the form for that opens with everything that is known.
import {
  addCheckSplitLine,
  openWriteCheckModal,
  toggleCheckAccountFilter,
} from '../../checks/browser/checks/check-form.ts';
import { html } from '../../frame/browser/draw.ts';
import { field } from '../../frame/browser/form.ts';
import { closeModal, mountModal, openModal } from '../../frame/browser/modal.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { centsToDecimal, formatMoney, toCents } from '../../frame/common/money.ts';
import { openNewBillModal, updateBillItem } from '../../purchases/browser/bills/bill-form.ts';
import type { StatementAccount } from '../common/sessions.ts';

const modalId = 'creditCardPayoffModal';

interface Payoff {
  account: StatementAccount;
  owedCents: number;
  statementDate: string | null;
}

let pendingCardPayoff: Payoff | null = null;

mountModal({
  id: modalId,
  title: 'Pay this card?',
  size: 'small',
  body: html`<p><strong id="ccPayoffAccountName"></strong> is reconciled. <strong id="ccPayoffAmount"></strong> is owed on it.</p>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Not now</button><span class="spacer"></span>
    <button type="button" class="btn" @click=${payCreditCardWithBill}>Enter a bill</button>
    <button type="button" class="btn btn-primary" id="ccPayoffCheck" @click=${payCreditCardWithCheck}>Write a check</button>`,
});

/** Offers to pay what a reconciled card owes. A single cent is left alone. */
export async function offerCreditCardPayoff(
  account: StatementAccount,
  clearedBalance: number | string,
  statementDate: string | null,
): Promise<void> {
  const owedCents = -(toCents(clearedBalance) ?? 0);
  if (account.account_type !== 'Credit Card' || owedCents <= 1 || !mayWrite()) return;
  pendingCardPayoff = { account, owedCents, statementDate };
  document.getElementById('ccPayoffAccountName')!.textContent = account.account_name;
  document.getElementById('ccPayoffAmount')!.textContent = formatMoney(owedCents);
  await openModal(modalId);
}

/** The payee, the bank account and the number are left to the user. */
export async function payCreditCardWithCheck(): Promise<void> {
  if (!pendingCardPayoff) return;
  const { account, owedCents } = pendingCardPayoff;
  await closeModal(modalId);
  if (!(await openWriteCheckModal())) return;
  const amount = field('checkAmount');
  amount.value = centsToDecimal(owedCents);
  // The amount in words follows.
  amount.dispatchEvent(new Event('input', { bubbles: true }));
  field('checkMemo').value = `Payment on ${account.account_name}`;
  // A card is among the accounts of a check only when all are offered.
  field('checkShowAllAccounts').checked = true;
  toggleCheckAccountFilter();
  document.getElementById('checkSplitLines')!.replaceChildren();
  addCheckSplitLine(account.id, centsToDecimal(owedCents), 'Credit card payment');
}

/** The bank that issued the card may be no vendor yet, so the user chooses one. */
export async function payCreditCardWithBill(): Promise<void> {
  if (!pendingCardPayoff) return;
  const { account, owedCents, statementDate } = pendingCardPayoff;
  await closeModal(modalId);
  if (!(await openNewBillModal())) return;
  if (statementDate) field('billDate').value = statementDate.slice(0, 10);
  updateBillItem(0, 'description', `Payment on ${account.account_name}`);
  updateBillItem(0, 'account_id', account.id);
  updateBillItem(0, 'unit_price', centsToDecimal(owedCents));
}

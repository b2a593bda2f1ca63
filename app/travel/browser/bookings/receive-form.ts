// The supplier pays a commission: what arrives counts, and the agent's share with it.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { booksKey } from '../../../frame/browser/requests/remote-client.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import {
  amountField,
  amountOf,
  dateField,
  formFoot,
  idOf,
  labelled,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { DepositAccount, ListedBooking } from '../../common/bookings.ts';
import { agentShare } from '../../common/shares.ts';
import { optionsOf } from '../travel-lists.ts';

/**
 * The options are drawn without a value of their own, so the browser takes the text as the value.
 * These very words are sent as payment_method; rewording one changes what is sent.
 */
export const paymentMethods = ['Check', 'ACH', 'Wire', 'Credit card', 'Cash'];

export const accountOptions = (accounts: readonly DepositAccount[]) =>
  optionsOf('Select account…', accounts, ({ id, account_name }) => [id, account_name]);

/**
 * Built at each use and not once at loading, so the remembered account belongs to the books that
 * booksKey names at that moment.
 */
const rememberedKey = () => `travelLastDepositAcct_${booksKey('default')}`;

/**
 * The accounts are read before the form opens, since its select is drawn from them. The amount
 * starts as the booked commission and may be changed to what really came.
 */
export async function travelOpenReceive(booking: ListedBooking): Promise<boolean> {
  const accounts = await request<DepositAccount[]>('GET', '/api/travel/deposit-accounts');
  const opened = vxUi.openModal(
    'Receive commission',
    html`<p class="dialog-message">${[booking.supplier_name, booking.guest_name, booking.booking_reference].filter(Boolean).join(' · ')}</p>
      <div class="form-grid">
        ${labelled('Deposit to', html`<select class="form-select" id="tvRcvAccount">${accountOptions(accounts)}</select>`)}
        ${dateField('Date received', 'tvRcvDate')}
        <div @input=${() => showShare(booking)} @change=${() => showShare(booking)}>${amountField('Amount received', 'tvRcvAmount')}</div>
        ${labelled('Payment method', html`<select class="form-select" id="tvRcvMethod"><option value="">–</option>${paymentMethods.map((method) => html`<option>${method}</option>`)}</select>`)}
        ${textField('Reference', 'tvRcvRef')}${textField('Notes', 'tvRcvNotes')}
      </div>
      <p class="text-muted" id="tvRcvShare" aria-live="polite"></p>`,
    formFoot('Record receipt'),
    false,
    (requestKey) => travelSubmitReceive(booking.id, requestKey),
  );
  // Storage holds text, so the ids are compared as text. An account that is gone from the list
  // falls back to the first one, and with no accounts at all the field stays empty, which
  // travelSubmitReceive refuses.
  const usual = accounts.find(({ id }) => String(id) === readStored(rememberedKey())) ?? accounts[0];
  field('tvRcvAccount').value = String(usual?.id ?? '');
  writeAmountField(field('tvRcvAmount'), toCents(booking.commission_amount));
  // Setting a value from code fires no input event by itself, so the first sentence is drawn by
  // hand.
  showShare(booking);
  return opened;
}

/**
 * Compares in cents. With 100.00 booked and 80.00 typed, 8000 differs from 10000, so the sentence
 * names both amounts and both shares; typing 100.00 again brings back the short one.
 */
function showShare({ commission_amount: booked, agent_commission_percent: percent }: ListedBooking): void {
  // While the field is empty or unreadable, the amount counts as 0.
  const cents = readAmountField(field('tvRcvAmount')) ?? 0;
  const before = toCents(booked) ?? 0;
  const share = (commission: number) => formatMoney(agentShare(commission, percent));
  document.getElementById('tvRcvShare')!.textContent =
    cents === before
      ? `The agent gets ${share(cents)} of it.`
      : `The commission becomes ${formatMoney(cents)} instead of ${formatMoney(before)}, and the agent gets ${share(cents)} instead of ${share(before)}.`;
}

/**
 * The checks run in the order of the fields and stop at the first that fails, so one complaint
 * shows at a time and nothing is sent.
 */
async function travelSubmitReceive(id: number, requestKey: string): Promise<boolean | undefined> {
  const account = idOf('tvRcvAccount');
  if (!account) return complainAbout(field('tvRcvAccount'), 'Pick a deposit account');
  if (!textOf('tvRcvDate')) return complainAbout(field('tvRcvDate'), 'Enter the date received');
  // Written as "not above zero" so that an unreadable amount, zero and a negative one are all
  // refused by one test.
  if (!((readAmountField(field('tvRcvAmount')) ?? 0) > 0))
    return complainAbout(field('tvRcvAmount'), 'Enter a positive amount received');
  const received = await saveToBooks<{ amount: string; reopenedYears?: ReopenedYear[] }>(
    'POST',
    `/api/travel/bookings/${id}/receive-commission`,
    {
      request_key: requestKey,
      ...{ deposit_account_id: account, received_date: textOf('tvRcvDate'), amount_received: amountOf('tvRcvAmount') },
      ...{ payment_method: textOf('tvRcvMethod'), reference: textOf('tvRcvRef'), notes: textOf('tvRcvNotes') },
    },
  );
  // Returns before the account is stored, so only an account that took a recorded receipt is
  // offered first next time.
  if (!received) return false;
  writeStored(rememberedKey(), String(account));
  // Shows the amount from the server's answer, not the one typed.
  showNotice(`Recorded ${formatMoney(toCents(received.amount)!)} commission received`, 'success');
  return undefined;
}

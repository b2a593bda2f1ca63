// Takes a card at the counter: for a customer, for one of their invoices, or from somebody who walked in.
import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { addStyles, draw, drawInPlace, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { checkAmounts, readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, customerPicker } from '../../../frame/browser/picker.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView, showContent } from '../../../frame/browser/view.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { PaymentGateway } from '../../common/gateways.ts';
import type { UnpaidInvoice } from '../../common/payments.ts';
import { takesMoney } from '../deposit-accounts.ts';
import { estimateFee, findActiveGateway, modeBadge } from '../gateways/active-gateway.ts';
import { CardField } from '../gateways/card-field.ts';
import styles from './virtual-terminal.css' with { type: 'text' };

addStyles(styles);

/**
 * Names the view for both `mountView` and `registerView`, so the two calls have to share it.
 */
const view = 'virtual-terminal';
/**
 * Key under which the last used deposit account is remembered; `send` writes it and
 * `initVirtualTerminal` reads it.
 */
const rememberedAs = 'virtualTerminal';
/** What most cards cost, for a gateway whose settings don't say. */
const usualFee = { default_fee_percentage: '2.9', default_fee_flat: '0.30' };

// The markup holds the ids that the lookups below need, so mounting comes before them. `charge`
// can be named here because function declarations are hoisted. With `novalidate` the browser
// checks nothing on submit, which leaves the checks to `charge`.
mountView(view, {
  actions: html`<button type="button" class="btn" @click=${() => showContent('checkout-links')}>${icon('link')}Checkout links</button>`,
  body: html`<div class="message hidden" id="vtGatewayStatus">To charge cards, set up Stripe first.
      <button type="button" class="btn-link" @click=${() => showContent('settings', 'payment-gateway')}>Open the settings</button></div>
    <div class="terminal" id="vtTerminal"><form class="stack" id="vtForm" novalidate @submit=${charge}>
      <div class="form-grid">
        <div class="field"><label class="field-label" for="vtCustomer">Customer</label><select id="vtCustomer"></select></div>
        <label class="field"><span>Invoice</span><select class="form-select" id="vtInvoice"></select></label>
        <label class="field"><span>Amount</span>
          <input class="form-input amount amount-field" id="vtAmount" inputmode="decimal" autocomplete="off"></label>
        <div class="field"><label class="field-label" for="vtDepositAccount">Put into</label><select id="vtDepositAccount"></select></div>
        <label class="field wide"><span>For</span><input class="form-input" id="vtDescription" maxlength="200" autocomplete="off"></label>
      </div>
      <div class="field"><span class="field-label">Card <span id="vtMode"></span></span><div class="card-place" id="vtCard"></div>
        <span class="field-error" id="vtCardError" role="alert"></span></div>
      <label class="field"><span>Receipt to</span><input class="form-input" type="email" id="vtEmail" autocomplete="off"></label>
      <dl class="facts hidden" id="vtFeePreview"></dl>
      <div class="toolbar"><button type="submit" class="btn btn-primary writes" id="vtCharge">Charge card</button></div></form>
    <section class="stack"><h2>Taken in this visit</h2><ul class="plain-list" id="vtRecent"></ul></section></div>`,
});

const [customer, invoice, depositAccount] = ['vtCustomer', 'vtInvoice', 'vtDepositAccount'].map(
  (id) => document.getElementById(id) as HTMLSelectElement,
) as [HTMLSelectElement, HTMLSelectElement, HTMLSelectElement];
const amount = field('vtAmount');
const card = new CardField(document.getElementById('vtCard')!, document.getElementById('vtCardError')!);

/**
 * Null until `initVirtualTerminal` has found an active Stripe gateway; while it is null the whole
 * terminal stays hidden.
 */
let gateway: PaymentGateway | null = null;
/**
 * The invoices now offered in the select, kept so that choosing one can find its balance without
 * another request.
 */
let unpaid: readonly UnpaidInvoice[] = [];
/**
 * Identifies one sale to the server. It stays the same while the outcome is unknown, so that a
 * second try can be recognized as a repeat, and changes once the sale is over or the card was
 * declined.
 */
let requestKey = newRequestKey();
/**
 * Newest first, and held in memory alone: reloading the page empties it.
 */
let recent: { name: string; time: string; cents: number }[] = [];

customerPicker(customer, { placeholder: '— Walk-in / No customer —', waits: true });
accountPicker(depositAccount, { placeholder: '— Select account —', where: takesMoney });
customer.addEventListener('change', () => vtCustomerChanged());
invoice.addEventListener('change', () => {
  // The entry for no invoice has an empty value, which `Number` turns into 0. If no invoice has
  // that id, the typed amount stays as it is.
  const chosen = unpaid.find(({ id }) => id === Number(invoice.value));
  if (chosen) writeAmountField(amount, toCents(chosen.balance_due));
  updateVtFeePreview();
});
// Browsers fire `input` for what the user enters, not for values set by code, so the code that
// changes the amount itself also refreshes the preview.
amount.addEventListener('input', updateVtFeePreview);
// Leaving closes the card field, and `initVirtualTerminal` opens it again on the next showing.
registerView(view, { onShow: initVirtualTerminal, onLeave: () => card.close() });
// Payments and customers belong to one company. Setting the value fires no `change` event; the
// invoices and the email are read anew when `initVirtualTerminal` calls `vtCustomerChanged`.
onCompanyChanged(() => {
  recent = [];
  customer.value = '';
});

async function initVirtualTerminal(): Promise<void> {
  // Looked up on each showing, since the gateway may have been set up or switched off in the
  // settings meanwhile.
  gateway = await findActiveGateway(['stripe']);
  document.getElementById('vtGatewayStatus')!.classList.toggle('hidden', gateway !== null);
  document.getElementById('vtTerminal')!.classList.toggle('hidden', gateway === null);
  showRecentPayments();
  if (!gateway) return;
  draw(document.getElementById('vtMode')!, modeBadge(gateway));
  const accounts = await accountList.load();
  const usual = accounts.find(({ id }) => id === gateway!.deposit_to_account_id);
  // An account already chosen wins, then the one used last, then the gateway's own deposit
  // account. With none of these the select stays empty and `charge` asks for one.
  if (!depositAccount.value && !LastUsedAccounts.applyToSelect(depositAccount.id, rememberedAs))
    depositAccount.value = String(usual?.id ?? '');
  await vtCustomerChanged();
  // A card field that fails to open is reported here, so the rest of the form stays usable.
  await card.open(gateway).catch(showFailure);
}

async function vtCustomerChanged(): Promise<void> {
  // A walk-in has an empty value and so the id 0: nothing is requested, and the answers are null
  // and an empty list.
  const id = Number(customer.value);
  const reading = Promise.all([
    id ? request<{ email: string | null }>('GET', `/api/customers/${id}`) : null,
    id ? request<UnpaidInvoice[]>('GET', `/api/customers/${id}/unpaid-invoices`) : [],
  ]);
  // The select serves as the key for `latest`. Without answers the function ends before it touches
  // the form, so an overtaken reading can't put one customer's invoices under another's name.
  const answers = await latest(customer, reading);
  if (!answers) return;
  const [known, invoices] = answers;
  // Cards are charged in US dollars here.
  unpaid = invoices.filter(({ currency }) => !currency || currency === 'USD');
  // Replaces whatever was typed, and empties the field for a walk-in or a customer without an
  // email.
  field('vtEmail').value = known?.email ?? '';
  draw(invoice, [
    html`<option value="">— No invoice —</option>`,
    ...unpaid.map((each) => {
      const due = formatCents(toCents(each.balance_due) ?? 0);
      return html`<option value=${each.id}>${each.invoice_number} — ${due} due</option>`;
    }),
  ]);
  updateVtFeePreview();
}

function updateVtFeePreview(): void {
  const place = document.getElementById('vtFeePreview')!;
  // An unreadable amount counts as 0, which hides the preview.
  const cents = readAmountField(amount) ?? 0;
  place.classList.toggle('hidden', cents <= 0);
  // Percentage and flat fee fall back separately. `Number(null)` is 0 and `Number(undefined)` is
  // NaN, so a missing setting, or no gateway at all, leads to the usual fee.
  const fee = estimateFee(
    {
      default_fee_percentage: Number(gateway?.default_fee_percentage)
        ? gateway!.default_fee_percentage
        : usualFee.default_fee_percentage,
      default_fee_flat: Number(gateway?.default_fee_flat) ? gateway!.default_fee_flat : usualFee.default_fee_flat,
    },
    cents,
  );
  const row = (title: string, value: number) => html`<div><dt>${title}</dt><dd>${formatMoney(value)}</dd></div>`;
  // With 10000 cents charged and an estimated fee of 320, the last row shows 9680 cents.
  draw(place, [row('Charged', cents), row('Fee, about', fee), row('You get', cents - fee)]);
}

/**
 * What the server answers to a charge. `type` and `number` name the record in the notice, and
 * `isRepeated` decides which notice appears.
 */
interface Charged {
  type: 'payment' | 'receipt';
  number: string;
  /** The first answer got lost: nothing was charged now. */
  isRepeated?: boolean;
  reopenedYears?: ReopenedYear[];
}

/**
 * Checks the form, has the card field turn the card into a payment method id, and leaves the
 * request to `send`. Errors of both steps end up in the one `catch`.
 */
async function charge(event: Event): Promise<void> {
  event.preventDefault();
  const form = document.getElementById('vtForm') as HTMLFormElement;
  const button = document.getElementById('vtCharge') as HTMLButtonElement;
  // The disabled button doubles as the sign that a charge is under way, so a second submit ends
  // here.
  if (button.disabled || !checkAmounts(form) || !field('vtEmail').reportValidity()) return;
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return void complainAbout(amount, 'Enter the amount to charge');
  if (!depositAccount.value) return void complainAbout(depositAccount, 'Choose where the money goes');
  // Set before the first `await`; otherwise another submit could slip in while the card is being
  // read.
  button.disabled = true;
  try {
    const payment_method_id = await card.read();
    // Without an id nothing is sent, and form and key stay for the next try.
    if (payment_method_id) await send(cents, payment_method_id);
  } catch (error) {
    showFailure(error);
    // For errors other than a `RequestError` the empty object leaves all four undefined. A lost
    // connection therefore keeps the key, and a retry goes out under the same one.
    const { declined, charged, willBeBooked, savedRecord } = (error instanceof RequestError && error.body) || {};
    // Each of these means that the sale must not be sent again, although the request failed.
    const isOver = charged || willBeBooked || savedRecord;
    // Under the same key the gateway would only repeat its refusal, and the next payer's card would count as charged.
    if (declined || isOver) requestKey = newRequestKey();
    // After a mere refusal the entries stay, so the same payer can try another card.
    if (isOver) await emptyForm();
  } finally {
    button.disabled = false;
  }
}

/**
 * Sends the charge and, once it is recorded, prepares the terminal for the next payer. Empty
 * selects become null, because `Number('')` is 0.
 */
async function send(cents: number, payment_method_id: string): Promise<void> {
  const charged = await saveToBooks<Charged>('POST', '/api/virtual-terminal/charge', {
    payment_method_id,
    amount: centsToDecimal(cents),
    customer_id: Number(customer.value) || null,
    invoice_id: Number(invoice.value) || null,
    deposit_account_id: Number(depositAccount.value),
    description: field('vtDescription').value.trim() || null,
    email: field('vtEmail').value.trim() || null,
    request_key: requestKey,
  } as { request_key: string });
  // Without an answer nothing counts as finished: key, entries and the list of payments stay.
  if (!charged) return;
  // Changed before anything else, so that no later step can leave the finished sale's key in use.
  requestKey = newRequestKey();
  LastUsedAccounts.remember(rememberedAs, depositAccount.value);
  const record = `${charged.type === 'payment' ? 'payment' : 'sales receipt'} ${charged.number}`;
  // It may be the next payer's card by now, and they would leave without paying: that notice stays.
  if (charged.isRepeated)
    showNotice(
      `${formatMoney(cents)} had been charged already and is recorded as ${record}. Nothing was charged now: if this is another sale, enter it again.`,
      'warning',
      null,
      0,
    );
  else showNotice(`${formatMoney(cents)} charged and recorded as ${record}`, 'success');
  // Has to run before `emptyForm`, which clears the customer whose name is read here.
  addVtRecentPayment(cents, customer.selectedOptions[0]?.value ? customer.selectedOptions[0].text : 'Walk-in');
  await emptyForm();
}

/** The next payer begins anew; only the account stays. */
async function emptyForm(): Promise<void> {
  // Fires no `change` event, hence the explicit call of `vtCustomerChanged` below, which also
  // resets invoices, email and fee preview.
  customer.value = '';
  writeAmountField(amount, null);
  field('vtDescription').value = '';
  await vtCustomerChanged();
  // Opens the field afresh for the next card. The gateway is set by now, as the form is hidden
  // without one.
  await card.open(gateway!);
}

function addVtRecentPayment(cents: number, name: string): void {
  const time = new Date().toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
  recent = [{ name, time, cents }, ...recent];
  showRecentPayments();
}

function showRecentPayments(): void {
  drawInPlace(
    document.getElementById('vtRecent')!,
    recent.length > 0
      ? recent.map(
          ({ name, time, cents }) =>
            html`<li class="terminal-payment"><span>${name}<small>${time}</small></span><span class="amount">${formatMoney(cents)}</span></li>`,
        )
      : html`<li class="text-muted">No recent payments</li>`,
  );
}

// The form for money that a customer pays: which invoices it pays, where it went, and a card that is charged at once. It also
// corrects payments, and applies later what is left of them.
import { formatCents } from '../../../documents/common/currency-symbols.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { askFor, latest } from '../../../frame/browser/latest.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import {
  closeModal,
  isModalOpen,
  markModalSaved,
  mountModal,
  openModal,
  renewRequestKey,
  saveModal,
} from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, chooseStored } from '../../../frame/browser/picker.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { type BooksRecord, saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { confirmReconciledEdit } from '../../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { customerChoice, customerSelect, fillCustomerChoice } from '../../../parties/browser/customer-choice.ts';
import type { PaymentDetails, UnpaidInvoice } from '../../common/payments.ts';
import { isUndepositedFunds, takesMoney } from '../deposit-accounts.ts';
import { OpenInvoices, openInvoicesTemplate, type PayableInvoice, payableInvoices } from './open-invoices.ts';
import { deletePayment } from './payment-actions.ts';
import styles from './payment-form.css' with { type: 'text' };
import { GatewayFields, gatewayFieldsTemplate } from './payment-gateway-fields.ts';
import { methodOptions, referenceHint } from './payment-methods.ts';

addStyles(styles);

const modalId = 'customerPaymentModal';
/** Under this name the account that payments last went to is remembered. */
const rememberedAs = 'customerPayment';
const noCustomer = 'Select a customer above to see unpaid invoices';

/**
 * What `openForm` hands to `fill`. With a `payment` the form corrects that one; without it a new
 * payment begins from `start`, or empty when that is missing too.
 */
interface FormContent {
  payment?: PaymentDetails;
  viewOnly?: boolean;
  /** Where a new payment begins. */
  start?: { customerId?: number | null; invoiceId?: number | null; method?: string; isAtBank?: true };
}

/**
 * Mounted while the module loads, before the lookups below, because those expect the fields to be
 * in the document. The handlers may name things that are declared further down, since they run
 * only once somebody uses the form.
 */
const modal = mountModal({
  id: modalId,
  formId: 'customerPaymentForm',
  title: 'Receive payment',
  size: 'full',
  body: html`
    <div class="form-head">
      <div class="field wide"><label class="field-label" for="custPayCustomer">Customer</label>
        ${customerSelect('custPayCustomer', 'customer_id')}</div>
      <label class="field"><span>Amount <span id="custPayCurrencyCode"></span></span>
        <input class="form-input amount amount-field" id="custPayAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="custPayDate" required></label>
      <label class="field"><span>Method</span><select class="form-select" id="custPayMethod">${methodOptions()}</select></label>
      <label class="field"><span>Reference</span>
        <input class="form-input" id="custPayReference" maxlength="100" autocomplete="off"></label>
    </div>
    ${openInvoicesTemplate()}
    <div class="form-end">
      <div class="stack">
        <div class="form-grid">
          <div class="field"><label class="field-label" for="custPayDepositAccount">Put into</label>
            <select id="custPayDepositAccount"></select></div>
          <label class="field"><span>Memo</span><input class="form-input" id="custPayMemo" maxlength="500" autocomplete="off"></label>
          <label class="field hidden" id="custPayCurrencyRow"><span>Paid in</span>
            <select class="form-select" id="custPayCurrency"></select></label>
        </div>
        ${gatewayFieldsTemplate()}
        <p class="message hidden" id="custPayFixed"></p>
      </div>
      <dl class="totals">
        <div><dt>Received</dt><dd id="custPayTotalAmount"></dd></div>
        <div><dt>Applied</dt><dd id="custPayAppliedAmount"></dd></div>
        <div class="total"><dt>Unapplied</dt><dd id="custPayUnappliedAmount"></dd></div>
        <div class="payment-status" id="custPayOverpayment" role="status"></div>
      </dl>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="custPayDelete" @click=${remove}>Delete</button>
    <button type="button" class="btn btn-quiet" id="custPaySpread" @click=${spreadAll}>${icon('split')}Pay the oldest first</button>
    <button type="button" class="btn btn-quiet" id="custPayClear" @click=${clearAll}>Clear</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn" id="custPaySaveNew" @click=${() => submitCustomerPayment(false, true)}>Save & new</button>
    <button type="submit" class="btn btn-primary" id="custPaySave"></button>`,
  onOpen: fill,
  save,
  openSaved: (id) => openCustomerPaymentModal(id),
  // The follow-up is taken out and cleared before it runs. It opens this same form again, and the
  // next closing must not start it a second time.
  onClose() {
    gateway.close();
    const next = afterClose;
    afterClose = null;
    void next?.();
  },
});

const form = document.getElementById('customerPaymentForm') as HTMLFormElement;
const customer = document.getElementById('custPayCustomer') as HTMLSelectElement;
const depositAccount = document.getElementById('custPayDepositAccount') as HTMLSelectElement;
/**
 * Currency and method are selects in the template. They are typed as inputs because mostly their
 * value is needed; `fillMethod` casts back where a real select is asked for.
 */
const [amount, currency, method] = ['custPayAmount', 'custPayCurrency', 'custPayMethod'].map(field) as [
  HTMLInputElement,
  HTMLInputElement,
  HTMLInputElement,
];

/** The payment that is being changed; null while a new one is written. */
let edited: PaymentDetails | null = null;
/**
 * True for a deleted payment and for a user who may not write, too, not just when the caller asked
 * for it. `fill` sets it anew at each opening.
 */
let isViewOnly = false;
/** Everything that the customer could pay, in any currency. */
let owed: PayableInvoice[] = [];
/** Somebody has said how much came in. Until then the amount follows the invoices. */
let isAmountGiven = false;
/** Somebody has chosen the invoices. Until then the amount pays the one that it fits, or the oldest ones. */
let areInvoicesChosen = false;
/**
 * What to do once the form has closed, set by `submitCustomerPayment` and run by `onClose`.
 */
let afterClose: (() => unknown) | null = null;

/**
 * Looks up its table and search field when it is constructed, so the form has to be mounted by
 * then.
 */
const invoices = new OpenInvoices({
  // With 100.00 given and 60.00 applied, ticking an invoice of 70.00 gives it the remaining 40.00.
  // Null, while the amount follows the invoices, lets a tick pay the whole invoice and the amount
  // grow with it.
  restCents: () => (isAmountGiven ? (readAmountField(amount) ?? 0) - invoices.appliedCents() : null),
  onChange() {
    areInvoicesChosen = true;
    if (!isAmountGiven) writeAmountField(amount, invoices.appliedCents() || null);
    updatePaymentSummary();
  },
});
/**
 * The gateway gets functions instead of values, so it reads the fields as they are when it needs
 * them and not as they were when the page loaded.
 */
const gateway = new GatewayFields({
  payment: () => ({
    customer_id: Number(customer.value),
    payment_date: field('custPayDate').value || null,
    deposit_to_account_id: Number(depositAccount.value) || null,
    memo: field('custPayMemo').value.trim() || null,
  }),
  invoiceIds: () => invoices.applied().map(({ id }) => id),
  // Here the gateway's payment is already recorded, so the form's own `save` is not run. The form
  // is marked as saved first, because `closeModal` can refuse to close.
  async onPaid() {
    journalChanged();
    markModalSaved(modalId);
    await closeModal(modalId);
  },
});

customerChoice(customer);
accountPicker(depositAccount, { placeholder: 'Select account...', where: takesMoney });
// Wrapped in a function, because the event would otherwise arrive as the `invoiceId` parameter.
// The same holds for the currency below.
customer.addEventListener('change', () => loadCustomerUnpaidInvoices());
amount.addEventListener('input', followAmount);
currency.addEventListener('change', () => showInvoices());
method.addEventListener('change', () => (field('custPayReference').placeholder = referenceHint(method.value)));
saveByCtrlEnter(modal);

/** Opens the form for a new payment, or with a stored one; with `viewOnly` nothing in it can be changed. */
export async function openCustomerPaymentModal(paymentId?: number | string | null, viewOnly = false): Promise<boolean> {
  // Null, undefined and an empty string become 0 or NaN here, and both open an empty form.
  const id = Number(paymentId);
  if (!id) return openForm({});
  // Undefined means that this answer is no longer wanted, and then the form is left alone.
  const payment = await latest(modal, request<PaymentDetails>('GET', `/api/payments/${id}`));
  return payment !== undefined && (await openForm({ payment, viewOnly }));
}

/** Opens the form for a new payment of this customer, who pays this invoice. */
export function openRecordPaymentModal(
  customerId?: number | string | null,
  invoiceId?: number | null,
): Promise<boolean> {
  // The invoice id travels through `fill` to `showInvoices`, which applies all that the invoice
  // owes, and the amount follows from that.
  return openForm({ start: { customerId: Number(customerId) || null, invoiceId } });
}

/** Opens the form for money that has reached the bank already: nobody has to take it there. */
export const openBankPaymentModal = (): Promise<boolean> => openForm({ start: { isAtBank: true } });

export const closeCustomerPaymentModal = (): Promise<boolean> => closeModal(modalId);

/** Saves the form. Afterwards the next payment can begin with the same customer, or empty. */
export async function submitCustomerPayment(copyAfterSave = false, startNew = false): Promise<boolean> {
  // Read before saving, since the form is reset when it opens again. If both flags are set,
  // `copyAfterSave` wins and the customer stays.
  const start = { customerId: Number(customer.value), method: method.value };
  // Has to be set before `saveModal`, because the form closes in the course of saving and
  // `onClose` looks for it then.
  if (copyAfterSave || startNew)
    afterClose = () => openForm({ start: copyAfterSave ? start : { method: start.method } });
  const isSaved = await saveModal(modalId);
  // After a failed save the form is still open. Left in place, the follow-up would open a new
  // payment when the user merely cancels.
  if (!isSaved) afterClose = null;
  return isSaved;
}

async function openForm(content: FormContent): Promise<boolean> {
  if (!requireCompanySelection('payments')) return false;
  // A form that is already open is closed first. When that is refused, it stays as it is and the
  // new content is dropped.
  if (isModalOpen(modalId) && !(await closeModal(modalId))) return false;
  return openModal(modalId, content);
}

/**
 * Sets the state of the module first, then the plain fields, then the locks, and loads the lists
 * last. `lockFields` and the loading functions read `edited` and `isViewOnly`, so these must be
 * right before either runs.
 */
async function fill({ payment, viewOnly = false, start = {} }: FormContent = {}): Promise<void> {
  form.reset();
  edited = payment ?? null;
  isViewOnly = viewOnly || Boolean(payment?.voided_at) || !mayWrite();
  // A stored payment has its amount, and changing its invoices must not rewrite it. A new one
  // starts without, so the amount follows what is ticked.
  isAmountGiven = edited !== null;
  if (payment) form.dataset.paymentId = String(payment.id);
  else delete form.dataset.paymentId;
  field('custPayDate').value = payment?.payment_date ?? todayLocal();
  field('custPayMemo').value = payment?.memo ?? '';
  field('custPayReference').value = payment?.reference_number ?? '';
  fillMethod(payment ? payment.payment_method : (start.method ?? 'Check'));
  writeAmountField(amount, payment ? toCents(payment.payment_amount) : null);
  lockFields();
  // The default applies to undefined only: a stored payment whose customer is null stays without
  // one and doesn't take the customer from `start`.
  const { customer_id: customerId = start.customerId ?? null, customer_name: name } = payment ?? {};
  // The three run side by side, but the invoices wait for the customer choice, because they are
  // read for the customer that is selected. A gateway is offered for new payments only.
  await Promise.all([
    gateway.open(edited === null && !isViewOnly),
    fillDepositAccount(start.isAtBank),
    fillCustomerChoice(customer, customerId, name).then(() => loadCustomerUnpaidInvoices(start.invoiceId)),
  ]);
  if (edited === null && customer.value) amount.focus();
}

/** Shows a stored method too that isn't offered any more. */
function fillMethod(stored: string | null): void {
  const select = method as unknown as HTMLSelectElement;
  chooseStored(select, stored);
  // A value that is set from code fires no change event, so one is sent by hand. The listener on
  // the field then renews the hint for the reference.
  select.dispatchEvent(new Event('change'));
}

/**
 * Chooses in this order: the account of the stored payment, the one that was used last, the usual
 * one. The usual one is a bank account for money at the bank, and otherwise Undeposited Funds.
 */
async function fillDepositAccount(isAtBank = false): Promise<void> {
  const accounts = await accountList.load();
  const isBank = (account: Account) => takesMoney(account) && account.account_type === 'Bank';
  chooseStored(depositAccount, edited?.deposit_to_account_id, edited?.deposit_account_name ?? 'Account as stored');
  const isChosen = edited !== null || LastUsedAccounts.applyToSelect(depositAccount.id, rememberedAs);
  // For money at the bank the remembered account counts only if it is a bank account. If the last
  // payment went to Undeposited Funds, the first bank account in the list is taken instead.
  if (
    isChosen &&
    (!isAtBank || accounts.some((account) => isBank(account) && String(account.id) === depositAccount.value))
  )
    return;
  const isUsual = isAtBank ? isBank : (account: Account) => takesMoney(account) && isUndepositedFunds(account);
  // Without a fitting account the choice stays empty, and `save` then asks for one.
  depositAccount.value = String(accounts.find(isUsual)?.id ?? '');
}

/** Money that a gateway took or that lies at the bank stays as it came. */
function lockFields(): void {
  const fixed = isViewOnly ? null : reasonToStay(edited);
  for (const control of form.querySelectorAll<HTMLInputElement>('input, select, textarea')) {
    // The invoices of a fixed payment can still be changed, so their table is left out here and
    // gets its own lock through `isLocked`. The search stays usable even when the form can only be
    // read.
    if (control.closest('.payable-invoices, .gateway-box') || control.type === 'search') continue;
    control.disabled = isViewOnly || (fixed !== null && control.id !== 'custPayMemo');
  }
  const reason = document.getElementById('custPayFixed')!;
  reason.textContent = edited?.voided_at ? 'This payment was deleted. Its entry was reversed.' : fixed;
  reason.classList.toggle('hidden', !reason.textContent);
  const toggle = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);
  // Deleting is offered for a stored payment that nothing holds in place, neither a gateway nor a
  // deposit.
  toggle('custPayDelete', edited !== null && !isViewOnly && fixed === null);
  toggle('custPaySaveNew', edited === null && !isViewOnly);
  for (const id of ['custPaySpread', 'custPayClear', 'custPaySave']) toggle(id, !isViewOnly);
  document.getElementById('custPaySave')!.textContent = edited ? 'Save' : 'Save payment';
  modal.querySelector('.modal-title')!.textContent = edited ? `Payment ${edited.payment_number}` : 'Receive payment';
}

/**
 * Null means that the payment may change freely. The gateway is looked at first, so a card payment
 * that also lies in a deposit gets the advice to refund it.
 */
function reasonToStay(payment: PaymentDetails | null): string | null {
  const name = payment?.gateway_provider === 'paypal' ? 'PayPal' : 'Stripe';
  if (payment?.gateway_provider)
    return `${name} took this payment. Its memo and the invoices that it pays can change; to give money back, refund it from the invoice.`;
  if (payment?.bank_deposit_id)
    return 'This payment was taken to the bank. Its memo and the invoices that it pays can change; for anything else, take it out of its deposit first.';
  return null;
}

/** Reads what the chosen customer owes. */
export async function loadCustomerUnpaidInvoices(invoiceId?: number | null): Promise<void> {
  // Begun before the request goes out. If another customer has been chosen by the time the answer
  // arrives, it comes back empty and the function leaves without touching the form.
  const asking = askFor(customer);
  const id = Number(customer.value);
  const path = `/api/customers/${id}/unpaid-invoices`;
  // Without a customer, or in a form that is only read, nothing is asked. A payment that is merely
  // viewed shows just the invoices that it pays.
  const unpaid = id && !isViewOnly ? await asking.answer(request<UnpaidInvoice[]>('GET', path)) : [];
  if (!unpaid) return;
  // The stored applications belong to the payment's own customer. After a switch to another one
  // they are dropped, and the amount is suggested for that customer's invoices. The zero lets a
  // payment without a customer match the empty choice.
  const isStored = edited !== null && id === (edited.customer_id ?? 0);
  // What the stored payment pays counts as open again: an invoice with 80.40 left, of which this
  // payment pays 250.00, is offered with 330.40.
  owed = payableInvoices(unpaid, isStored ? edited!.applications : []);
  areInvoicesChosen = isStored;
  fillCurrencies(owed.find((invoice) => invoice.id === invoiceId)?.currency);
  showInvoices(invoiceId);
}

/** A payment is in dollars, or in the one currency of all that it pays. */
function fillCurrencies(asked?: string): void {
  // Dollars come first and are there even if nothing is owed in them; the set keeps a currency
  // from appearing twice.
  const codes = [...new Set(['USD', edited?.currency ?? 'USD', ...owed.map((invoice) => invoice.currency)])];
  draw(
    currency,
    codes.map((code) => html`<option>${code}</option>`),
  );
  // Set after drawing, since a select takes only a value that it has an option for. The stored
  // currency goes before that of the invoice asked for.
  currency.value = edited?.currency ?? asked ?? 'USD';
  document.getElementById('custPayCurrencyRow')!.classList.toggle('hidden', codes.length < 2);
}

function showInvoices(invoiceId?: number | null): void {
  const code = currency.value || 'USD';
  // A payment in dollars can pay invoices of any currency; one in EUR is offered invoices in EUR
  // alone.
  const offered = owed.filter((invoice) => code === 'USD' || invoice.currency === code);
  // The objects in `owed` outlive a change of currency. An amount left on an invoice that is now
  // hidden would come back unnoticed when its currency is chosen again.
  for (const invoice of owed) if (!offered.includes(invoice)) invoice.amountToApply = 0;
  const asked = offered.find((invoice) => invoice.id === invoiceId);
  // An invoice that was asked for counts as chosen, so typing an amount afterwards doesn't move
  // the money to another one.
  if (asked) {
    asked.amountToApply = asked.openCents;
    areInvoicesChosen = true;
  }
  const nothing = edited ? 'This payment has not been applied to any invoices' : 'This customer owes nothing';
  const emptyText = customer.value ? nothing : noCustomer;
  // Comes before the sums below, because `appliedCents` counts the invoices that were filled in
  // last and converts them by the currency given here.
  invoices.fill(offered, { currency: code, emptyText, isLocked: isViewOnly });
  if (!isAmountGiven) writeAmountField(amount, invoices.appliedCents() || null);
  else if (!areInvoicesChosen) invoices.suggest(readAmountField(amount) ?? 0);
  updatePaymentSummary();
}

/**
 * An amount that can't be read leaves the invoices as they are. Emptying the field gives the
 * amount back to the invoices: from the next tick on it follows them again.
 */
function followAmount(): void {
  const cents = readAmountField(amount);
  isAmountGiven = amount.value.trim() !== '';
  if (!areInvoicesChosen && cents !== null) invoices.suggest(cents);
  updatePaymentSummary();
}

function spreadAll(): void {
  const given = readAmountField(amount) ?? 0;
  // Without an amount the limit is as good as endless, so the offered invoices are paid in full
  // and their sum becomes the amount.
  invoices.spread(given > 0 ? given : Number.MAX_SAFE_INTEGER);
  if (given === 0) writeAmountField(amount, invoices.appliedCents() || null);
  updatePaymentSummary();
}

function clearAll(): void {
  invoices.clear();
  // An empty choice is a choice, too. Without this the next digit in the amount would spread the
  // money over the invoices again.
  areInvoicesChosen = true;
  updatePaymentSummary();
}

/** Shows what came in, what of it pays invoices, and what stays with the customer. */
export function updatePaymentSummary(): void {
  const code = currency.value || 'USD';
  const [paid, applied] = [readAmountField(amount) ?? 0, invoices.appliedCents()];
  // Below zero when more is applied than came in. That is shown in red here and refused by `save`.
  const rest = paid - applied;
  const show = (id: string, cents: number) => (document.getElementById(id)!.textContent = formatCents(cents, code));
  show('custPayTotalAmount', paid);
  show('custPayAppliedAmount', applied);
  show('custPayUnappliedAmount', rest);
  document.getElementById('custPayCurrencyCode')!.textContent = code === 'USD' ? '' : `in ${code}`;
  const status = document.getElementById('custPayOverpayment')!;
  status.classList.toggle('text-danger', rest < 0);
  status.textContent = describeRest(rest, code);
  gateway.calculateGatewayFee();
}

/**
 * With 150.00 received and 100.00 applied in dollars, the 50.00 stays with the customer; with
 * 80.00 received it says that $20.00 more is applied than came in. Without a customer there is
 * nothing to say.
 */
function describeRest(rest: number, code: string): string {
  if (rest === 0 || !customer.value) return '';
  if (rest < 0) return `${formatCents(-rest, code)} more than came in`;
  return code === 'USD'
    ? 'Stays with the customer, for a later invoice'
    : `A payment in ${code} has to be applied in full`;
}

/**
 * False keeps the form open. The plain checks come first and the card is read last, so no card is
 * taken up for a form that would be turned down anyway.
 */
async function save(requestKey: string): Promise<boolean> {
  if (isViewOnly) return false;
  if (gateway.waitsForPayPal())
    return complainAbout(method, 'Press the PayPal button: it takes and records the payment');
  const [paid, applied] = [readAmountField(amount) ?? 0, invoices.appliedCents()];
  if (paid <= 0) return complainAbout(amount, 'Enter how much came in');
  const code = currency.value || 'USD';
  // What is left over may stay with the customer in dollars, but not in another currency. Applying
  // more than came in is refused in both.
  if (paid < applied) return complainAbout(amount, `${formatCents(applied, code)} are applied to invoices`);
  if (paid > applied && code !== 'USD') return complainAbout(amount, `A payment in ${code} has to be applied in full`);
  if (!depositAccount.value) return complainAbout(depositAccount, 'Choose where the money went');
  if (edited && !(await confirmReconciledEdit(edited.transaction_id, 'edit'))) return false;
  // An empty object adds nothing to the body when no card is charged. Anything falsy means that
  // the card couldn't be read, and the save stops before a request is sent.
  const card = gateway.chargesCard() ? await gateway.readCard() : {};
  if (!card) return false;
  const saved = await send({ ...readBody(), ...card, request_key: requestKey });
  if (!saved) return false;
  // Correcting an older payment doesn't change where the next new one is put.
  if (!edited) LastUsedAccounts.remember(rememberedAs, depositAccount.value);
  // Number, sum and currency come from the answer, so the notice names what was stored and not
  // what was typed.
  const sum = formatCents(toCents(saved.payment_amount) ?? 0, saved.currency);
  showNotice(`Payment ${saved.payment_number} ${edited ? 'saved' : `of ${sum} recorded`}`, 'success');
  return true;
}

type Saved = PaymentDetails & { reopenedYears?: readonly ReopenedYear[] };

async function send(body: BooksRecord): Promise<Saved | null> {
  if (edited) {
    // `updated_at` goes along to say which state of the payment the form was filled from.
    const { id, updated_at } = edited;
    return saveToBooks<Saved>('PUT', `/api/payments/${id}`, { ...body, updated_at });
  }
  try {
    return await saveToBooks<Saved>('POST', `/api/customers/${customer.value}/payments`, body);
  } catch (error) {
    // Under the same key the gateway would only repeat its refusal.
    if (error instanceof RequestError && error.body?.declined) renewRequestKey(modalId);
    // Thrown on in either case, so the caller learns of the refusal; the new key serves the next
    // try.
    throw error;
  }
}

/** Fields that can't change are left out, so that the payment keeps them. */
function readBody() {
  // Each amount is in the currency of its invoice, while `payment_amount` below is in that of the
  // payment. Invoices that get nothing are absent from the list.
  const applications = invoices
    .applied()
    .map(({ id, amountToApply }) => ({ invoice_id: id, amount_applied: centsToDecimal(amountToApply) }));
  const memo = field('custPayMemo').value.trim() || null;
  // The locked amount field is the sign that `lockFields` found a reason to stay. A form that is
  // only read doesn't get this far, as `save` has returned before.
  if (amount.disabled) return { memo, applications };
  return {
    memo,
    applications,
    customer_id: Number(customer.value),
    payment_date: field('custPayDate').value,
    payment_amount: centsToDecimal(readAmountField(amount) ?? 0),
    currency: currency.value || 'USD',
    payment_method: method.value || null,
    reference_number: field('custPayReference').value.trim() || null,
    deposit_to_account_id: Number(depositAccount.value),
  };
}

async function remove(): Promise<void> {
  // Saying no to the question, or a deletion that doesn't happen, leaves the form open as it was.
  if (!edited || !(await deletePayment(edited))) return;
  markModalSaved(modalId);
  await closeModal(modalId);
}

// One payment to one vendor for as many of their bills as it takes, with money and with the credits that are still open.
import { NumberSuggestion } from '../../../checks/browser/checks/number-suggestion.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { confirmDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { readVendor } from '../../../parties/browser/party-choice.ts';
import { vendorField, wireVendorField } from '../../../parties/browser/vendor-field.ts';
import { creditUses } from '../../common/bill-allocation.ts';
import type { SavedBillPayment, UnappliedPayment } from '../../common/bill-payments.ts';
import type { ListedBill } from '../../common/bills.ts';
import type { VendorCredit } from '../../common/vendor-credits.ts';
import {
  checkVendorHasBankForHint,
  isTransfer,
  resetBankTransfer,
  sendTransfer,
  transferSection,
  updateBankTransferPreview,
} from './bank-transfer.ts';
import { BillTable, billTableTemplate } from './bill-table.ts';
import { followOpenTransfers } from './open-transfers.ts';
import { loadPaymentAccounts, methodOptions } from './payment-fields.ts';

const modalId = 'recordBillPaymentModal';
const rememberedAs = 'billPayment';

/**
 * Mounted while the module loads and ahead of the vendor field, the table and the number
 * suggestion, which look up elements of this body. Both submit buttons end in save, which decides
 * by the method whether the money is sent or only recorded.
 */
const modal = mountModal({
  id: modalId,
  title: 'Pay bills',
  size: 'full',
  body: html`
    <div class="form-head">
      ${vendorField('payment')}
      <label class="field"><span>Payment date</span><input class="form-input" type="date" id="billPaymentDate" required></label>
      <div class="field"><label class="field-label" for="paymentAccountId">Paid from</label><select id="paymentAccountId"></select></div>
      <label class="field"><span>Method</span><select class="form-select" id="billPaymentMethod" @change=${followMethod}>${methodOptions()}</select></label>
      <label class="field"><span id="billPaymentReferenceLabel">Reference</span>
        <input class="form-input" id="billPaymentReference" maxlength="50" autocomplete="off"></label>
    </div>
    ${transferSection()}
    <div class="credit-banner hidden" id="billPaymentCreditBanner"></div>
    <p class="credit-banner hidden" id="billPaymentUnapplied"></p>
    ${billTableTemplate('paymentBillsBody')}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Notes</span><textarea class="form-textarea" id="billPaymentNotes" rows="2"></textarea></label>
        <label class="checkbox" id="billPaymentPrintLaterRow"><input type="checkbox" id="billPaymentPrintLater" @change=${followMethod}>
          Print Later</label>
        <label class="field hidden" id="billPaymentCurrencyRow"><span>Bills in</span>
          <select class="form-select" id="billPaymentCurrency" data-unguarded @change=${() => showBills([])}></select></label>
      </div>
      <dl class="totals">
        <div><dt>Put on bills</dt><dd id="totalAllocatedAmount"></dd></div>
        <div id="creditsAppliedSummary"><dt>Credits applied</dt><dd id="totalCreditsAppliedAmount"></dd></div>
        <div class="total payment-total"><dt><label for="billPaymentAmount">Payment</label></dt>
          <dd><input class="form-input amount amount-field" id="billPaymentAmount" inputmode="decimal" placeholder="0.00"
            autocomplete="off" @input=${showStatus}></dd></div>
        <div class="payment-status" id="allocationStatusBadge" role="status"></div>
      </dl>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${autoAllocatePayment}>${icon('split')}Pay the oldest first</button>
    <button type="button" class="btn btn-quiet" @click=${clearAllAllocations}>Clear</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="btnRecordPayment">Record payment</button>
    <button type="submit" class="btn btn-primary hidden" id="btnSendZellePayment">Send payment</button>`,
  onOpen: fill,
  save,
});

/**
 * The vendor's open bills in all currencies. The table holds only those of the currency shown.
 */
let openBills: ListedBill[] = [];
/** The oldest first, as they are used up. */
let openCredits: VendorCredit[] = [];
/** What the vendor got already and no bill knows of. */
let unappliedCents = 0;
/** Of several vendors chosen quickly, the bills of the last one are shown. */

const vendor = wireVendorField('payment', (chosen) => loadVendor(chosen?.id ?? null));
/**
 * The credits are passed as a function, so the table asks for the sum that holds at that moment;
 * another vendor brings other credits.
 */
const table = new BillTable({
  container: document.getElementById('paymentBillsBody')!,
  openCredits: openCreditCents,
  onChange: followBills,
});
const checkNumber = new NumberSuggestion({
  numberId: 'billPaymentReference',
  // No account is given for other methods, nor for a check that is printed later, so no number is
  // suggested for them.
  bankAccountId: () => (isCheck() && !field('billPaymentPrintLater').checked ? field('paymentAccountId').value : ''),
});
loadPaymentAccounts('paymentAccountId');
// Numbers are suggested per account, so another account needs another look.
field('paymentAccountId').addEventListener('change', () => checkNumber.update());

/** Opens the form for a vendor, with these bills ticked. Without a vendor the user chooses one. */
export async function openRecordBillPaymentModal(
  vendorId?: number | string | null,
  billIds: number | string | readonly number[] = [],
): Promise<boolean> {
  if (!requireCompanySelection('bill payments')) return false;
  // A vendor id that is missing, 0 or no number becomes null. One bill id or a list both end up as
  // a list of numbers: "7" becomes [7], and [7, 9] stays as it is.
  return openModal(modalId, Number(vendorId) || null, [billIds].flat().map(Number));
}

export const selectBillForPayment = (billId: number | string, vendorId: number | string): Promise<boolean> =>
  openRecordBillPaymentModal(vendorId, billId);

/**
 * The form is used again for each payment, so it is emptied first and then given its defaults.
 * What depends on the method or the vendor comes after these are set.
 */
async function fill(vendorId: number | null, billIds: readonly number[] = []): Promise<void> {
  modal.querySelector('form')!.reset();
  checkNumber.forget();
  field('billPaymentDate').value = todayLocal();
  field('billPaymentMethod').value = 'Check';
  field('paymentAccountId').value = '';
  // The accounts are loaded before the last used one is chosen from them. If that fails, the form
  // opens all the same.
  await accountList.load().catch(() => {});
  LastUsedAccounts.applyToSelect('paymentAccountId', rememberedAs);
  // The method was set by code, which fires no change event, so the label and the number field are
  // brought in line here.
  followMethod();
  resetBankTransfer();
  vendor.set(vendorId, vendorId ? (await readVendor(vendorId)).vendor_name : null);
  // The bills are loaded from here because the callback of the vendor field passes only the
  // vendor, without the bills to tick.
  await loadVendor(vendorId, billIds);
  // With the vendor known, the account is the first thing to choose. The select itself isn't
  // focused, but the input that its picker places right behind it.
  if (vendorId) document.querySelector<HTMLElement>('#paymentAccountId + input')?.focus();
}

/** Without its credits and former payments a vendor can be paid all the same. */
async function loadVendor(vendorId: number | null, billIds: readonly number[] = []): Promise<void> {
  // The function itself is the key of the request: a later call makes this one outdated, and its
  // answer is then dropped.
  const asking = askFor(loadVendor);
  // Neither this nor the look at open transfers is awaited, so slow answers from a bank don't hold
  // up the list of bills.
  void checkVendorHasBankForHint(vendorId);
  // Bills whose transfer has come back are open again.
  void followOpenTransfers(vendorId).then((isChanged) => {
    // The bills are read again with the same ones ticked, but only if no other vendor has been
    // chosen meanwhile.
    if (isChanged && asking.isLatest()) void loadVendor(vendorId, billIds);
  });
  // Only the bills have no fallback, so their failure stops the loading. Without a vendor, three
  // empty lists take the same path and clear what the previous vendor left.
  const answers: [ListedBill[], VendorCredit[], UnappliedPayment[]] | undefined = vendorId
    ? await asking.answer(
        Promise.all([
          request<ListedBill[]>('GET', `/api/bills?status=open&vendor_id=${vendorId}`),
          request<VendorCredit[]>('GET', `/api/vendor-credits?status=open&vendor_id=${vendorId}`).catch(() => []),
          request<UnappliedPayment[]>('GET', `/api/vendors/${vendorId}/unapplied-payments`).catch(() => []),
        ]),
      )
    : [[], [], []];
  if (!answers) return;
  const [bills, credits, payments] = answers;
  openBills = bills;
  // Credits that are used up are left out. Those of the same date are ordered by id, so the order
  // in which they are used is fixed.
  openCredits = credits
    .filter((credit) => Number(credit.remaining_amount) > 0)
    .sort((a, b) => a.credit_date.localeCompare(b.credit_date) || a.id - b.id);
  unappliedCents = payments.reduce((sum, { unapplied }) => sum + (toCents(unapplied) ?? 0), 0);
  // Comes before showBills, which reads the chosen currency from the select filled here.
  fillCurrencies(billIds);
  showBills(billIds);
}

/** One payment pays bills of one currency, so the others wait. */
function fillCurrencies(billIds: readonly number[]): void {
  const currencyOf = ({ currency }: ListedBill) => currency || 'USD';
  // Dollars come first and the others keep the order of the bills: EUR, USD, CAD becomes USD, EUR,
  // CAD.
  const currencies = [...new Set(openBills.map(currencyOf))].sort((a, b) => Number(b === 'USD') - Number(a === 'USD'));
  // The first open bill among those asked for decides the currency. Asked ones in another currency
  // are not in the table until the user switches, and the switch ticks none.
  const asked = openBills.find(({ id }) => billIds.includes(id));
  const select = field('billPaymentCurrency');
  draw(
    select,
    currencies.map((code) => html`<option>${code}</option>`),
  );
  // Set after the options are drawn, since a select takes only a value that it offers.
  select.value = asked ? currencyOf(asked) : (currencies[0] ?? '');
  document.getElementById('billPaymentCurrencyRow')!.classList.toggle('hidden', currencies.length < 2);
}

const shownCurrency = () => field('billPaymentCurrency').value || 'USD';

function showBills(tickedIds: readonly number[]): void {
  // A bill without a currency counts as dollars, the same rule by which the currencies were
  // collected.
  const bills = openBills.filter(({ currency }) => (currency || 'USD') === shownCurrency());
  // Credits pay bills in US dollars only.
  const takesCredits = shownCurrency() === 'USD' && bills.length > 0 && openCredits.length > 0;
  modal.classList.toggle('without-credits', !takesCredits);
  // Filling reports a change, so the totals run once before the banner below is drawn. They run
  // again at the end, when the place for the unused credits exists.
  table.fill(bills, tickedIds);
  const banner = document.getElementById('billPaymentCreditBanner')!;
  banner.classList.toggle('hidden', !takesCredits);
  const credits = openCredits.map(
    (credit) => `${credit.credit_number || 'Credit'} ${formatMoney(toCents(credit.remaining_amount) ?? 0)}`,
  );
  draw(
    banner,
    html`<div><strong>This vendor has ${formatMoney(openCreditCents())} in open credits</strong>
        <p>${credits.join(', ')} · Unused: <span id="billPaymentCreditUnused"></span></p>
        <p class="text-muted">Enter a credit against a bill, and the amount to pay drops by the same amount. The bill keeps its original total.</p></div>
      <button type="button" class="btn" @click=${applyCreditsToSelectedBills}>Apply credits to selected bills</button>`,
  );
  const unapplied = document.getElementById('billPaymentUnapplied')!;
  // The hint needs three things: money paid without a bill, dollars as the currency shown, and at
  // least one bill to apply it to.
  unapplied.classList.toggle('hidden', unappliedCents === 0 || shownCurrency() !== 'USD' || bills.length === 0);
  unapplied.textContent = `${formatMoney(unappliedCents)} that you have paid this vendor pay no bill yet. Open a bill to apply them, instead of paying again.`;
  showStatus();
}

function openCreditCents(): number {
  // The full sum before anything entered in this form is taken off; showStatus subtracts that for
  // the unused part.
  return openCredits.reduce((sum, credit) => sum + (toCents(credit.remaining_amount) ?? 0), 0);
}

/** A typed amount lasts until the bills get other ones. */
function followBills(): void {
  // A sum of 0 empties the field instead of writing a zero. Writing fires no input event, so the
  // status is brought up to date by hand.
  writeAmountField(field('billPaymentAmount'), table.cashCents() || null);
  showStatus();
}

function autoAllocatePayment(): void {
  if (table.dueBills().length === 0) {
    showNotice('No outstanding bills to allocate', 'warning');
    return;
  }
  // An empty or unreadable amount goes in as 0, which the table takes as paying everything that is
  // owed.
  const { paidCents, rest } = table.allocate(readAmountField(field('billPaymentAmount')) ?? 0);
  // Spreading has already run followBills, which put the sum on the bills into this field. With
  // 200.00 typed and 150.00 owed the field now says 150.00; this puts 200.00 back, so the other
  // 50.00 shows as unallocated.
  writeAmountField(field('billPaymentAmount'), paidCents);
  showStatus();
  if (rest > 0) showNotice(`${formatMoney(rest)} will be recorded as credit/overpayment`, 'info');
}

function clearAllAllocations(): void {
  // The table reports the change, and that empties the payment's amount as well.
  table.clear();
}

function applyCreditsToSelectedBills(): void {
  // The credits have to be applied before the message is made, as it reads their new sum from the
  // table.
  if (table.applyCredits())
    showNotice(`${formatMoney(table.creditCents())} in credits applied to the selected bills`, 'success');
  else showNotice('Tick the bills you are paying first, then apply the credits to them', 'info');
}

/**
 * Reads the table and the amount afresh each time, so it can be called after any change and in any
 * order.
 */
function showStatus(): void {
  const [allocated, credits] = [table.cashCents(), table.creditCents()];
  const paid = readAmountField(field('billPaymentAmount')) ?? 0;
  const show = (id: string, cents: number) => {
    // The place for the unused credits is part of the banner and doesn't exist before that is
    // drawn for the first time.
    const place = document.getElementById(id);
    if (place) place.textContent = formatMoney(cents, shownCurrency() === 'USD' ? '$' : `${shownCurrency()} `);
  };
  show('totalAllocatedAmount', allocated);
  show('totalCreditsAppliedAmount', credits);
  show('billPaymentCreditUnused', openCreditCents() - credits);
  const [look, sign, text] = describe(paid, allocated, credits);
  const badge = document.getElementById('allocationStatusBadge')!;
  badge.className = `payment-status ${look}`;
  draw(badge, html`${sign && icon(sign)}${text}`);
  // The preview of a transfer depends on the amount, so it follows each change of the status.
  updateBankTransferPreview();
}

function describe(
  paid: number,
  allocated: number,
  credits: number,
): [look: string, sign: IconName | null, text: string] {
  // Stands before the next case, which would otherwise ask for an amount although credits pay the
  // bills. Further down, 150.00 paid with 120.00 on bills leaves 30.00 unallocated, and 100.00 is
  // 20.00 too little.
  if (paid === 0 && allocated === 0 && credits > 0) return ['text-success', 'complete', 'Paid entirely by credit'];
  if (paid === 0) return ['text-muted', null, 'Enter payment amount'];
  if (paid === allocated) return ['text-success', 'complete', 'Fully Allocated'];
  if (paid < allocated) return ['text-danger', 'warning', `Over-allocated by ${formatMoney(allocated - paid)}`];
  const rest = formatMoney(paid - allocated);
  return ['text-warning', 'warning', `${rest} unallocated — adjust amount or allocate to bills`];
}

/** A check that is printed later gets its number then. */
function followMethod(): void {
  // The box keeps its tick while another method hides it, so the method is tested as well.
  // Otherwise the reference of a wire transfer could be locked.
  const isPrinted = isCheck() && field('billPaymentPrintLater').checked;
  document.getElementById('billPaymentPrintLaterRow')!.classList.toggle('hidden', !isCheck());
  document.getElementById('billPaymentReferenceLabel')!.textContent = isCheck() ? 'Check number' : 'Reference';
  field('billPaymentReference').disabled = isPrinted;
  field('billPaymentReference').placeholder = isPrinted ? 'When printed' : '';
  void checkNumber.update();
}

const isCheck = () => field('billPaymentMethod').value === 'Check';

/**
 * Checks the amounts first, then asks about a rest, and only then sends or records. Each refusal
 * answers false before anything has been written.
 */
async function save(requestKey: string): Promise<boolean> {
  const amount = field('billPaymentAmount');
  const [paid, allocated, credits] = [readAmountField(amount) ?? 0, table.cashCents(), table.creditCents()];
  const account = field('paymentAccountId');
  // An amount of 0 is fine as long as credits are entered: then credits alone pay the bills, and
  // no account is needed.
  if (paid === 0 && credits === 0) return complainAbout(amount, 'Tick the bills to pay, or enter an amount');
  if (paid < allocated) return complainAbout(amount, `${formatMoney(allocated, '')} are put on the bills`);
  if (paid > 0 && !account.value) return complainAbout(account, 'Choose the account that the money comes from');
  // More than the bills take is allowed, but only once the user has agreed to leave the rest with
  // the vendor.
  if (paid > allocated && !(await mayStay(paid - allocated))) return false;
  // Transfers leave here, after the checks that both ways share and before the check number, which
  // concerns only recorded payments.
  if (isTransfer()) return send(requestKey, paid, credits);
  // A tick left over from a check doesn't count once another method is chosen.
  const isPrinted = field('billPaymentPrintLater').checked && isCheck();
  // Without money there is no check, so the number isn't looked at when only credits are applied.
  if (paid > 0 && !(await checkNumber.mayUse(requestKey))) return false;
  const body = { ...readHeader(), ...readAmounts(paid), print_later: isPrinted, request_key: requestKey };
  const saved = await saveToBooks<SavedBillPayment>('POST', '/api/bill-payments/batch', body);
  if (!saved) return false;
  // Remembered only after a successful save that moved money, as credits alone say nothing about
  // the account.
  if (paid > 0) LastUsedAccounts.remember(rememberedAs, account.value);
  const further = isPrinted ? '. The check waits to be printed.' : '';
  showNotice(paid > 0 ? `Payment recorded${further}` : 'Credits applied', 'success');
  return true;
}

async function send(requestKey: string, paidCents: number, creditCents: number): Promise<boolean> {
  const amount = field('billPaymentAmount');
  // A transfer carries money only, so credits on the bills stop it here.
  if (creditCents > 0) return complainAbout(amount, 'Apply the credits first, then send what is left');
  const sent = await sendTransfer({ ...readHeader(), ...readAmounts(paidCents), request_key: requestKey });
  if (!sent) return false;
  showNotice(`${formatMoney(paidCents)} sent`, 'success');
  return true;
}

/**
 * Turns the form's cents into the decimal amounts that the server gets, for recorded payments and
 * transfers alike.
 */
function readAmounts(paidCents: number) {
  const credits = openCredits.map(({ id, remaining_amount }) => ({
    id,
    remainingCents: toCents(remaining_amount) ?? 0,
  }));
  // Replaces cents by a decimal amount and keeps the other properties: bill_id 4 with 12550 cents
  // becomes bill_id 4 with an amount of 125.50.
  const inDecimals = <Part extends { cents: number }>({ cents, ...part }: Part) => ({
    ...part,
    amount: centsToDecimal(cents),
  });
  // The table knows only how much credit each bill gets. Which of the vendor's credits supply it
  // is worked out here, from the list sorted oldest first.
  return {
    amount: centsToDecimal(paidCents),
    allocations: table.allocations().map(inDecimals),
    credit_applications: creditUses(table.dueBills(), credits).map(inDecimals),
  };
}

/**
 * The account may be null here: save insists on one only when money is paid.
 */
function readHeader() {
  return {
    vendor_id: vendor.id(),
    payment_date: field('billPaymentDate').value,
    payment_account_id: Number(field('paymentAccountId').value) || null,
    payment_method: field('billPaymentMethod').value || null,
    reference_number: field('billPaymentReference').value.trim() || null,
    notes: field('billPaymentNotes').value.trim() || null,
  };
}

/**
 * Answers false when the user goes back, which ends the save and leaves the form as it was.
 */
function mayStay(restCents: number): Promise<boolean> {
  return confirmDialog({
    title: `${formatMoney(restCents)} pays no bill`,
    message: "It stays as this vendor's credit: you can put it on a later bill.",
    confirmText: 'Record it',
    cancelText: 'Back to the form',
    unasked: true,
  });
}

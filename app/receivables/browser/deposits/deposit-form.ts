// The form in which payments and cash sales that wait are taken to the bank together, as the one amount that its statement
// will show.
import { type Content, drawInPlace, html, repeat } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, markModalSaved, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { type BooksRecord, saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { confirmReconciledEdit } from '../../../ledger/browser/reconciliation/reconciled-guard.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BankDeposit, DepositDetails, WaitingPayment } from '../../common/deposits.ts';
import { isUndepositedFunds } from '../deposit-accounts.ts';
import { deleteDeposit } from './deposit-actions.ts';

/** A payment, or a sale that was paid at once. */
interface WaitingMoney extends WaitingPayment {
  /** 'payment5' or 'receipt5'. */
  key: string;
}

/**
 * What the server may add to its answer when a save opens closed years again.
 */
interface Posted {
  reopenedYears?: readonly ReopenedYear[];
}

const modalId = 'bankDepositModal';

/**
 * Mounted when the module is first loaded, which puts the fields into the document. Everything
 * below that looks up an element by its id relies on this having run. `fill`, `save` and `reset`
 * work on the module's own state, so there is one such form at a time.
 */
const modal = mountModal({
  id: modalId,
  formId: 'bankDepositForm',
  title: 'Deposit payments',
  subtitle: 'Those that wait in Undeposited Funds',
  size: 'large',
  body: html`
    <div class="form-grid">
      <label class="field"><span>Date</span><input class="form-input" type="date" id="depositDate" required></label>
      <div class="field"><label class="field-label" for="depositBankAccount">Bank account</label>
        <select id="depositBankAccount"></select></div>
      <label class="field"><span>Memo</span><input class="form-input" id="depositMemo" maxlength="500" autocomplete="off"></label>
    </div>
    <div class="table-wrap deposit-payments"><table class="table"><thead><tr>
        <th class="col-tick"><input type="checkbox" id="selectAllPayments" aria-label="Deposit all payments"
          @change=${({ target }: Event) => ((target as HTMLInputElement).checked ? selectAllPayments() : deselectAllPayments())}></th>
        <th class="col-date roomy">Date</th><th>Customer</th><th class="roomy">Method</th><th class="roomy">Reference</th>
        <th class="col-number roomy">Number</th><th class="col-amount amount">Amount</th></tr></thead>
      <tbody id="depositPaymentsBody"></tbody></table></div>
    <p class="text-muted hidden" id="depositOtherMoney"></p>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="deleteDepositBtn" @click=${remove}>Delete</button>
    <span><strong id="depositPaymentsCount">0</strong> selected</span>
    <strong class="amount" id="depositTotalAmount" role="status">$0.00</strong>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary writes"><span id="submitDepositBtnText">Create Deposit</span></button>`,
  onOpen: fill,
  save,
  // Takes the id of a saved deposit and opens it in this same form.
  openSaved: (id) => openBankDepositModal(id),
  onClose: reset,
});

const bankAccount = document.getElementById('depositBankAccount') as HTMLSelectElement;

/** The saved deposit that is being changed; null for a new one. */
let editedDeposit: DepositDetails | null = null;
/**
 * All rows on screen, ticked or not: first what the edited deposit already holds, then what still
 * waits.
 */
let waitingMoney: readonly WaitingMoney[] = [];
/** The keys of what is ticked. */
const selected = new Set<string>();

accountPicker(bankAccount, {
  remembers: 'bankDeposit',
  placeholder: 'Select bank account...',
  // Narrower than what may receive money elsewhere: only accounts of type 'Bank', and none that
  // holds trust money.
  where: ({ account_type: type, is_trust_account: holdsTrust }) => type === 'Bank' && !holdsTrust,
});
saveByCtrlEnter(modal);

/** Opens the form with all payments that wait, or with a saved deposit. */
export async function openBankDepositModal(depositId?: number | string | null): Promise<boolean> {
  // Anything that is not a usable id means a new deposit: '12' gives 12, while undefined, null,
  // '', 0 and 'abc' all give null. Without a company nothing opens and the answer is false.
  return requireCompanySelection('bank deposits') && openModal(modalId, Number(depositId) || null);
}

export const closeBankDepositModal = (): Promise<boolean> => closeModal(modalId);
export const submitBankDeposit = (): Promise<boolean> => saveModal(modalId);

/**
 * Runs at each opening. The old state is cleared first, so no rows or ticks of an earlier deposit
 * stand there while the requests are under way.
 */
async function fill(id: number | null): Promise<void> {
  reset();
  // The result of `accountList.load()` is not kept, but it has to finish here: `showOtherMoney`
  // looks for its account in that list.
  const [deposit, payments, receipts] = await Promise.all([
    id ? request<DepositDetails>('GET', `/api/bank-deposits/${id}`) : null,
    request<WaitingPayment[]>('GET', '/api/payments/undeposited'),
    request<WaitingPayment[]>('GET', '/api/sales-receipts/undeposited'),
    accountList.load(),
  ]);
  editedDeposit = deposit;
  // An item of a deposit has an id of its own, which is replaced by that of its payment. Item 3
  // for payment 5 thus gets the key 'payment5', and saving sends back 5, not 3. Receipts are taken
  // with the id that they come with.
  const items = (deposit?.items ?? []).map((item) => ({ ...item, id: item.payment_id }));
  const deposited = [...withKeys('payment', items), ...withKeys('receipt', deposit?.receipts ?? [])];
  const waiting = [...withKeys('payment', payments), ...withKeys('receipt', receipts)];
  waitingMoney = [...deposited, ...waiting];
  // What the deposit already holds starts ticked and what waits does not, so saving an untouched
  // deposit keeps its contents.
  for (const { key } of deposited) selected.add(key);
  modal.querySelector('.modal-title')!.textContent = deposit
    ? `Bank deposit ${deposit.deposit_number}`
    : 'Deposit payments';
  document.getElementById('submitDepositBtnText')!.textContent = deposit ? 'Save Deposit' : 'Create Deposit';
  document.getElementById('deleteDepositBtn')!.classList.toggle('hidden', deposit === null);
  field('depositDate').value = deposit?.deposit_date ?? todayLocal();
  field('depositMemo').value = deposit?.memo ?? '';
  bankAccount.value = String(deposit?.bank_account_id ?? '');
  // Drawn only now, since the rows read both `waitingMoney` and `selected`.
  drawPayments();
  // Gets only what still waits. The payments of the edited deposit have left Undeposited Funds,
  // and subtracting them would make the rest too small.
  await showOtherMoney(waiting);
}

/**
 * Payments and receipts are numbered separately, so payment 5 and receipt 5 can stand in one list.
 * The prefix keeps their ticks apart.
 */
function withKeys(kind: 'payment' | 'receipt', money: readonly WaitingPayment[]): WaitingMoney[] {
  return money.map((each) => ({ ...each, key: `${kind}${each.id}` }));
}

/** Other entries may have put money there, too. */
async function showOtherMoney(waiting: readonly WaitingMoney[]): Promise<void> {
  const funds = accountList.current().find(isUndepositedFunds);
  const account = funds && (await request<{ calculated_balance: string }>('GET', `/api/accounts/${funds.id}`));
  const paid = waiting.reduce((sum, payment) => sum + (toCents(payment.payment_amount) ?? 0), 0);
  // With a balance of 500.00 and waiting payments of 300.00 and 150.00, 50.00 came from elsewhere
  // and the note appears. If there is no such account, the balance counts as 0, the rest is not
  // above zero and the note stays hidden.
  const rest = (toCents(account?.calculated_balance) ?? 0) - paid;
  const note = document.getElementById('depositOtherMoney')!;
  note.classList.toggle('hidden', rest <= 0);
  note.textContent = `Undeposited Funds holds ${formatMoney(rest)} more, from other entries. Record a transfer when you take it to the bank.`;
}

/** The next deposit begins anew. */
function reset(): void {
  // The browser's own reset touches only the fields. The deposit, the rows and the ticks live in
  // this module and must be cleared separately, or the next opening would begin with them.
  modal.querySelector('form')!.reset();
  editedDeposit = null;
  waitingMoney = [];
  selected.clear();
  drawPayments();
}

export function selectAllPayments(): void {
  for (const { key } of waitingMoney) selected.add(key);
  drawPayments();
}

export function deselectAllPayments(): void {
  selected.clear();
  drawPayments();
}

/**
 * The set is the truth and the boxes follow it: each change goes into `selected` first, then
 * everything is drawn from there.
 */
function togglePaymentSelection(key: string, isTicked: boolean): void {
  if (isTicked) selected.add(key);
  else selected.delete(key);
  drawPayments();
}

/**
 * Draws rows, header box and totals from the state together. Call it after every change to
 * `waitingMoney` or `selected`, or the three disagree.
 */
function drawPayments(): void {
  const rows = repeat(waitingMoney, ({ key }) => key, rowTemplate);
  const nothing = html`<tr><td colspan="7" class="text-muted">No payments wait to be deposited. Those that you put into Undeposited
    Funds appear here.</td></tr>`;
  drawInPlace(document.getElementById('depositPaymentsBody')!, waitingMoney.length > 0 ? rows : nothing);
  const all = field('selectAllPayments');
  // Comparing sizes is enough, because `selected` holds only keys of rows in `waitingMoney`. With
  // 2 of 3 ticked the header box is half set, with 3 of 3 it is ticked, and with no rows at all it
  // is neither.
  const [count, whole] = [selected.size, waitingMoney.length];
  all.checked = count > 0 && count === whole;
  all.indeterminate = count > 0 && count < whole;
  updateDepositSummary();
}

function updateDepositSummary(): void {
  // Added up in whole cents, as fractions of dollars would gather rounding errors. An amount that
  // cannot be read counts as 0.
  const total = waitingMoney
    .filter(({ key }) => selected.has(key))
    .reduce((sum, payment) => sum + (toCents(payment.payment_amount) ?? 0), 0);
  document.getElementById('depositPaymentsCount')!.textContent = String(selected.size);
  document.getElementById('depositTotalAmount')!.textContent = formatMoney(total);
}

/**
 * The key doubles as the id of the box, and the label around the customer's name points to it, so
 * a click on the name ticks the row too.
 */
function rowTemplate(payment: WaitingMoney): Content {
  const { key, payment_number: number, customer_name: customer } = payment;
  const isTicked = selected.has(key);
  const follow = ({ target }: Event) => togglePaymentSelection(key, (target as HTMLInputElement).checked);
  return html`<tr class=${isTicked ? 'selected' : ''}><td class="col-tick"><input type="checkbox" id=${key}
      aria-label="Deposit payment ${number}" .checked=${isTicked} @change=${follow}></td>
    <td class="date roomy">${formatDateDisplay(payment.payment_date)}</td>
    <td class="clip" title=${customer ?? ''}><label for=${key}>${customer ?? 'Walk-in'}</label></td>
    <td class="clip roomy">${payment.payment_method}</td>
    <td class="clip roomy" title=${payment.reference_number ?? ''}>${payment.reference_number}</td>
    <td class="clip roomy">${number}</td>
    <td class="amount leads">${formatMoney(toCents(payment.payment_amount) ?? 0, '')}</td></tr>`;
}

/**
 * Checks what needs no server first, then asks about a reconciled deposit, and sends last. Each
 * `false` means that nothing was saved.
 */
async function save(requestKey: string): Promise<boolean> {
  if (!bankAccount.value) return complainAbout(bankAccount, 'Choose the bank account');
  if (selected.size === 0) {
    showNotice('Please select at least one payment to deposit', 'error');
    return false;
  }
  // Only a saved deposit can have been reconciled already, so a new one skips the question.
  // Declining it ends the save with the form unchanged.
  if (editedDeposit && !(await confirmReconciledEdit(editedDeposit.transaction_id, 'edit'))) return false;
  const isNew = editedDeposit === null;
  const deposit = {
    deposit_date: field('depositDate').value,
    bank_account_id: Number(bankAccount.value),
    memo: field('depositMemo').value.trim() || null,
    payment_ids: idsOf('payment'),
    receipt_ids: idsOf('receipt'),
  };
  const saved = await send({ ...deposit, request_key: requestKey });
  if (!saved) return false;
  const total = formatMoney(toCents(saved.total_amount) ?? 0);
  const done = isNew ? 'created' : 'updated';
  showNotice(`Deposit ${saved.deposit_number} ${done} successfully! Total: ${total}`, 'success');
  return true;
}

/**
 * Rebuilding the key tells the kinds apart: with 'payment5' and 'receipt5' both ticked, each kind
 * gives [5]. Comparing ids alone would put 5 into both lists even if just one were ticked.
 */
function idsOf(kind: 'payment' | 'receipt'): number[] {
  return waitingMoney.filter(({ key, id }) => key === `${kind}${id}` && selected.has(key)).map(({ id }) => id);
}

/**
 * Gives back the deposit in one shape, or null when it was not saved. The answer to a change is
 * the deposit itself, while that to a new one wraps it in `deposit`.
 */
async function send(body: BooksRecord): Promise<BankDeposit | null> {
  if (editedDeposit) {
    // `updated_at` is the value read when the form was filled, so the request says which state of
    // the deposit the change is based on.
    const { id, updated_at } = editedDeposit;
    return saveToBooks<BankDeposit & Posted>('PUT', `/api/bank-deposits/${id}`, { ...body, updated_at });
  }
  const created = await saveToBooks<{ deposit: BankDeposit } & Posted>('POST', '/api/bank-deposits', body);
  return created ? created.deposit : null;
}

async function remove(): Promise<void> {
  // Stops for a new deposit, and also when the question is declined or the delete fails; the form
  // then stays open as it was.
  if (!editedDeposit || !(await deleteDeposit(editedDeposit))) return;
  // Marked as saved before closing, since the entries in the form have no deposit to belong to any
  // more.
  markModalSaved(modalId);
  await closeModal(modalId);
}

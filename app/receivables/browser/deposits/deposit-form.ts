// The form in which payments that wait are taken to the bank together, as the one amount that its statement will show.
import { type Content, drawInPlace, html, repeat } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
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
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BankDeposit, DepositDetails, WaitingPayment } from '../../common/deposits.ts';
import { isUndepositedFunds } from '../deposit-accounts.ts';
import { deleteDeposit } from './deposit-actions.ts';

interface Posted {
  reopenedYears?: readonly ReopenedYear[];
}

const modalId = 'bankDepositModal';
const rememberedAs = 'bankDeposit';

const modal = mountModal({
  id: modalId,
  formId: 'bankDepositForm',
  title: 'Bank deposit',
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
        <th class="col-number roomy">Payment</th><th class="col-amount amount">Amount</th></tr></thead>
      <tbody id="depositPaymentsBody"></tbody></table></div>
    <p class="text-muted hidden" id="depositOtherMoney"></p>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="deleteDepositBtn" @click=${remove}>Delete</button>
    <span><strong id="depositPaymentsCount">0</strong> selected</span>
    <strong class="amount" id="depositTotalAmount" role="status">$0.00</strong>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary writes"><span id="submitDepositBtnText">Create Deposit</span></button>`,
  onOpen: fill,
  save,
  openSaved: (id) => openBankDepositModal(id),
  onClose: reset,
});

const bankAccount = document.getElementById('depositBankAccount') as HTMLSelectElement;

/** The saved deposit that is being changed; null for a new one. */
let editedDeposit: DepositDetails | null = null;
let undepositedPaymentsData: readonly WaitingPayment[] = [];
/** In the order in which they were ticked. */
const selectedPaymentIds = new Set<number>();

accountPicker(bankAccount, {
  placeholder: 'Select bank account...',
  where: ({ account_type: type }) => type === 'Bank',
});
saveByCtrlEnter(modal);

/** Opens the form with all payments that wait, or with a saved deposit. */
export async function openBankDepositModal(depositId?: number | string | null): Promise<boolean> {
  return requireCompanySelection('bank deposits') && openModal(modalId, Number(depositId) || null);
}

export const closeBankDepositModal = (): Promise<boolean> => closeModal(modalId);
export const submitBankDeposit = (): Promise<boolean> => saveModal(modalId);

async function fill(id: number | null): Promise<void> {
  reset();
  const [deposit, waiting] = await Promise.all([
    id ? request<DepositDetails>('GET', `/api/bank-deposits/${id}`) : null,
    request<WaitingPayment[]>('GET', '/api/payments/undeposited'),
    accountList.load(),
  ]);
  editedDeposit = deposit;
  const deposited = (deposit?.items ?? []).map((item) => ({ ...item, id: item.payment_id }));
  undepositedPaymentsData = [...deposited, ...waiting];
  for (const { id: paymentId } of deposited) selectedPaymentIds.add(paymentId);
  modal.querySelector('.modal-title')!.textContent = deposit
    ? `Bank deposit ${deposit.deposit_number}`
    : 'Bank deposit';
  document.getElementById('submitDepositBtnText')!.textContent = deposit ? 'Save Deposit' : 'Create Deposit';
  document.getElementById('deleteDepositBtn')!.classList.toggle('hidden', deposit === null);
  field('depositDate').value = deposit?.deposit_date ?? todayLocal();
  field('depositMemo').value = deposit?.memo ?? '';
  bankAccount.value = String(deposit?.bank_account_id ?? '');
  if (!deposit) chooseBank();
  drawPayments();
  await showOtherMoney(waiting);
}

/** Cash sales lie there too, without being payments of a customer. */
async function showOtherMoney(waiting: readonly WaitingPayment[]): Promise<void> {
  const funds = accountList.current().find(isUndepositedFunds);
  const account = funds && (await request<{ calculated_balance: string }>('GET', `/api/accounts/${funds.id}`));
  const paid = waiting.reduce((sum, payment) => sum + (toCents(payment.payment_amount) ?? 0), 0);
  const rest = (toCents(account?.calculated_balance) ?? 0) - paid;
  const note = document.getElementById('depositOtherMoney')!;
  note.classList.toggle('hidden', rest <= 0);
  note.textContent = `Undeposited Funds holds ${formatMoney(rest)} more, such as cash sales. Record a transfer when you take it to the bank.`;
}

/** The only bank, or the one of the last deposit. */
function chooseBank(): void {
  if (LastUsedAccounts.applyToSelect(bankAccount.id, rememberedAs)) return;
  const [only, ...others] = accountList
    .current()
    .filter(({ account_type: type, is_active: isActive }) => type === 'Bank' && isActive !== false);
  if (only && others.length === 0) bankAccount.value = String(only.id);
}

/** The next deposit begins anew. */
function reset(): void {
  modal.querySelector('form')!.reset();
  editedDeposit = null;
  undepositedPaymentsData = [];
  selectedPaymentIds.clear();
  drawPayments();
}

export function selectAllPayments(): void {
  selectedPaymentIds.clear();
  for (const { id } of undepositedPaymentsData) selectedPaymentIds.add(id);
  drawPayments();
}

export function deselectAllPayments(): void {
  selectedPaymentIds.clear();
  drawPayments();
}

function togglePaymentSelection(id: number, isTicked: boolean): void {
  if (isTicked) selectedPaymentIds.add(id);
  else selectedPaymentIds.delete(id);
  drawPayments();
}

function drawPayments(): void {
  const rows = repeat(undepositedPaymentsData, ({ id }) => id, rowTemplate);
  const nothing = html`<tr><td colspan="7" class="text-muted">No payments wait to be deposited. Those that you put into Undeposited
    Funds appear here.</td></tr>`;
  drawInPlace(document.getElementById('depositPaymentsBody')!, undepositedPaymentsData.length > 0 ? rows : nothing);
  const all = field('selectAllPayments');
  const [count, whole] = [selectedPaymentIds.size, undepositedPaymentsData.length];
  all.checked = count > 0 && count === whole;
  all.indeterminate = count > 0 && count < whole;
  updateDepositSummary();
}

function updateDepositSummary(): void {
  const selected = undepositedPaymentsData.filter(({ id }) => selectedPaymentIds.has(id));
  const total = selected.reduce((sum, payment) => sum + (toCents(payment.payment_amount) ?? 0), 0);
  document.getElementById('depositPaymentsCount')!.textContent = String(selected.length);
  document.getElementById('depositTotalAmount')!.textContent = formatMoney(total);
}

function rowTemplate(payment: WaitingPayment): Content {
  const { id, payment_number: number, customer_name: customer } = payment;
  const isTicked = selectedPaymentIds.has(id);
  const follow = ({ target }: Event) => togglePaymentSelection(id, (target as HTMLInputElement).checked);
  return html`<tr class=${isTicked ? 'selected' : ''}><td class="col-tick"><input type="checkbox" id="payment${id}"
      aria-label="Deposit payment ${number}" .checked=${isTicked} @change=${follow}></td>
    <td class="date roomy">${formatDateDisplay(payment.payment_date)}</td>
    <td class="clip" title=${customer ?? ''}><label for="payment${id}">${customer ?? 'Walk-in'}</label></td>
    <td class="clip roomy">${payment.payment_method}</td>
    <td class="clip roomy" title=${payment.reference_number ?? ''}>${payment.reference_number}</td>
    <td class="clip roomy">${number}</td>
    <td class="amount leads">${formatMoney(toCents(payment.payment_amount) ?? 0, '')}</td></tr>`;
}

async function save(requestKey: string): Promise<boolean> {
  if (!bankAccount.value) return complainAbout(bankAccount, 'Choose the bank account');
  if (selectedPaymentIds.size === 0) {
    showNotice('Please select at least one payment to deposit', 'error');
    return false;
  }
  const isNew = editedDeposit === null;
  const deposit = {
    deposit_date: field('depositDate').value,
    bank_account_id: Number(bankAccount.value),
    memo: field('depositMemo').value.trim() || null,
    payment_ids: [...selectedPaymentIds],
  };
  const saved = await send({ ...deposit, request_key: requestKey });
  if (!saved) return false;
  LastUsedAccounts.remember(rememberedAs, bankAccount.value);
  const total = formatMoney(toCents(saved.total_amount) ?? 0);
  const done = isNew ? 'created' : 'updated';
  showNotice(`Deposit ${saved.deposit_number} ${done} successfully! Total: ${total}`, 'success');
  return true;
}

async function send(body: BooksRecord): Promise<BankDeposit | null> {
  if (editedDeposit) {
    const { id, updated_at } = editedDeposit;
    return saveToBooks<BankDeposit & Posted>('PUT', `/api/bank-deposits/${id}`, { ...body, updated_at });
  }
  const created = await saveToBooks<{ deposit: BankDeposit } & Posted>('POST', '/api/bank-deposits', body);
  return created ? created.deposit : null;
}

async function remove(): Promise<void> {
  if (!editedDeposit || !(await deleteDeposit(editedDeposit))) return;
  markModalSaved(modalId);
  await closeModal(modalId);
}

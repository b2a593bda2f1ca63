// Money paid back to a customer from one of the company's own accounts: what is left of a credit or of a payment.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { CustomerRefund } from '../../common/refunds.ts';
import { readUnusedMoney, type UnusedMoney } from '../customers/unused-money.ts';
import { takesMoney } from '../deposit-accounts.ts';

/**
 * Mounts one dialog when the module loads and uses it again for later openings.
 * openIssueRefundModal hands a customer, and perhaps one credit or payment, to fill, which reads
 * the customer's unused money into `unused`, draws it as choices and proposes the sum that is
 * left. A change of the choice proposes the sum anew. save looks the choice up in that same list,
 * checks the amount against it and sends the refund through saveToBooks.
 */
const modalId = 'issueRefundModal';
const methods = ['Check', 'Cash', 'ACH', 'Wire Transfer', 'Zelle', 'Other'];

const modal = mountModal({
  id: modalId,
  formId: 'issueRefundForm',
  title: 'Pay money back',
  body: html`<input type="hidden" id="issueRefundCustomer">
    <label class="field"><span>What is paid back</span><select class="form-select" id="issueRefundSource"></select>
      <span class="field-hint" id="issueRefundHint"></span></label>
    <div class="form-grid">
      <label class="field"><span>Amount</span>
        <input class="form-input amount amount-field" id="issueRefundAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="issueRefundDate" required></label>
      <div class="field"><label class="field-label" for="issueRefundAccount">Paid from</label><select id="issueRefundAccount"></select></div>
      <label class="field"><span>Method</span><select class="form-select" id="issueRefundMethod">
        ${methods.map((method) => html`<option>${method}</option>`)}</select></label>
      <label class="field"><span>Check number</span>
        <input class="form-input" id="issueRefundCheckNumber" maxlength="50" autocomplete="off"></label>
      <label class="field"><span>Reason</span>
        <input class="form-input" id="issueRefundReason" maxlength="200" autocomplete="off"></label>
      <label class="field wide"><span>Memo</span><input class="form-input" id="issueRefundMemo" maxlength="500" autocomplete="off"></label>
    </div>`,
  saveText: 'Pay back',
  onOpen: fill,
  save,
});

/**
 * These elements come from the body given to mountModal, so the lookups have to stay below that
 * call. Above it they would find null, and the casts would hide that from the type checker.
 */
const account = document.getElementById('issueRefundAccount') as HTMLSelectElement;
const source = document.getElementById('issueRefundSource') as HTMLSelectElement;
/**
 * Replaced at each opening by fill. The limit that save applies is therefore what was left when
 * the dialog was filled, not a fresh reading.
 */
let unused: readonly UnusedMoney[] = [];

accountPicker(account, { placeholder: 'Select Account', where: takesMoney, remembers: 'customerRefund' });
source.addEventListener('change', showLeft);

/** Opens the dialog for a customer, with what is left of this credit or payment. */
export function openIssueRefundModal(customerId: number | string, chosen?: UnusedMoney): Promise<boolean> {
  return openModal(modalId, Number(customerId), chosen);
}

/**
 * The id alone would not tell a credit from a payment with the same number: credit 7 becomes
 * "credit-7" and payment 7 becomes "payment-7". The options and the lookup in chosenMoney must
 * build the key alike, or no choice would be found.
 */
const keyOf = ({ type, id }: UnusedMoney): string => `${type}-${id}`;

async function fill(customerId: number, chosen?: UnusedMoney): Promise<void> {
  modal.querySelector('form')!.reset();
  // The two loads run side by side, and just the first result is kept. If either fails, fill stops
  // here with the form reset but not filled.
  [unused] = await Promise.all([readUnusedMoney(customerId), accountList.load()]);
  field('issueRefundCustomer').value = String(customerId);
  field('issueRefundDate').value = todayLocal();
  draw(
    source,
    unused.map((money) => {
      const { name, leftCents } = money;
      return html`<option value=${keyOf(money)}>${name}, ${formatMoney(leftCents)} left</option>`;
    }),
  );
  // Has to follow draw, because a select takes on a value only if it has an option with it.
  if (chosen) source.value = keyOf(chosen);
  source.disabled = unused.length === 0;
  document.getElementById('issueRefundHint')!.textContent =
    unused.length > 0
      ? ''
      : 'This customer has no credit and no unused payment. For returned goods, write a credit memo first.';
  account.value = '';
  // Setting a select from script fires no change event, so the amount for the first choice must be
  // written by hand.
  showLeft();
}

function chosenMoney(): UnusedMoney | undefined {
  return unused.find((money) => keyOf(money) === source.value);
}

/**
 * Overwrites whatever amount was typed, since a sum meant for one credit need not fit the next.
 * With nothing chosen it writes null.
 */
function showLeft(): void {
  writeAmountField(field('issueRefundAmount'), chosenMoney()?.leftCents ?? null);
}

async function save(requestKey: string): Promise<boolean> {
  const [amount, money] = [field('issueRefundAmount'), chosenMoney()];
  // An unreadable amount counts as 0, so the check below turns away empty, zero and negative input
  // with one message.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return complainAbout(amount, 'Enter how much is paid back');
  // Paying back exactly what is left is allowed. With 5000 cents left, 5000 passes and 5001 is
  // refused.
  if (money && cents > money.leftCents) return complainAbout(amount, `${formatMoney(money.leftCents)} are left`);
  if (!account.value) return complainAbout(account, 'Choose the account that the money comes from');
  // At most one of credit_id and payment_id is set, by the type of the chosen money. An empty
  // check number goes out as null, while an empty reason or memo goes out as an empty string.
  const body = {
    refund_date: field('issueRefundDate').value,
    refund_amount: centsToDecimal(cents),
    refund_method: field('issueRefundMethod').value,
    refund_from_account_id: Number(account.value),
    credit_id: money?.type === 'credit' ? money.id : null,
    payment_id: money?.type === 'payment' ? money.id : null,
    refund_reason: field('issueRefundReason').value.trim(),
    check_number: field('issueRefundCheckNumber').value.trim() || null,
    memo: field('issueRefundMemo').value.trim(),
    request_key: requestKey,
  };
  type Answer = { refund: CustomerRefund; reopenedYears: ReopenedYear[] };
  const path = `/api/customers/${field('issueRefundCustomer').value}/refunds`;
  const saved = await saveToBooks<Answer>('POST', path, body);
  // Without an answer nothing is announced here, and false tells the caller that no refund was
  // saved.
  if (!saved) return false;
  // The notice names the amount from the answer, not the one in the field, so it shows what was
  // recorded.
  const sum = formatMoney(toCents(saved.refund.refund_amount) ?? 0);
  showNotice(`Refund ${saved.refund.refund_number} of ${sum} issued successfully!`, 'success');
  return true;
}

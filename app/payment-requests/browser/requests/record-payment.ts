// Writing the payment of a request into the books, between two accounts.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { RequestDetail } from '../../common/requests.ts';
import { requestsPath, tellRequestsChanged } from './request-actions.ts';

/**
 * Writes the payment of a request into the books as a debit on one account and a credit on
 * another. openConvertModal closes the detail dialog and opens this one; fill then fetches the
 * request and suggests accounts, and save posts what was chosen. requestId and termsVersion carry
 * the request from fill to save, so save depends on fill having run.
 */
const modalId = 'tamrixConvertModal';

mountModal({
  id: modalId,
  title: 'Record Payment',
  body: html`<p id="tamrixConvertSummary"></p>
    <div class="field"><label class="field-label" for="tamrixConvertDebit">What it was for (debit)</label><select id="tamrixConvertDebit"></select></div>
    <div class="field"><label class="field-label" for="tamrixConvertCredit">Paid from (credit)</label><select id="tamrixConvertCredit"></select></div>
    <div class="form-grid"><label class="field"><span>Date</span><input class="form-input" type="date" id="tamrixConvertDate" required></label>
      <label class="field"><span>Memo</span><input class="form-input" id="tamrixConvertMemo" maxlength="500"></label></div>`,
  saveText: 'Record Payment',
  onOpen: fill,
  save,
});
/**
 * Both selects come from the body given to mountModal, so they can be looked up only after that
 * call.
 */
const debit = document.getElementById('tamrixConvertDebit') as HTMLSelectElement;
const credit = document.getElementById('tamrixConvertCredit') as HTMLSelectElement;
const placeholder = '-- Select Account --';
// isExpense and paysOut are function declarations and so can be used above their own lines. As
// const arrows they would throw here while the module loads.
accountPicker(debit, { placeholder, prefers: { where: isExpense, others: 'Other accounts' } });
accountPicker(credit, { placeholder, prefers: { where: paysOut, others: 'Other accounts' } });

let requestId = 0;
/**
 * The version of the terms that fill showed. It goes back with the save, so the server can tell
 * which terms the user had in view.
 */
let termsVersion = 0;

export async function openConvertModal(id: number): Promise<void> {
  await closeModal('tamrixDetailModal');
  await openModal(modalId, id);
}

export const closeTamrixConvertModal = (): Promise<boolean> => closeModal(modalId);
export const convertTamrixToTransaction = (): Promise<boolean> => saveModal(modalId);

/**
 * Matches anywhere in the type and in any case: "Cost of Goods Sold" and "Other Expense" pass,
 * "Income" does not.
 */
function isExpense({ account_type: type }: { account_type: string }): boolean {
  return /expense|cost of goods/i.test(type);
}

/**
 * "Other Current Assets" passes as well as "Bank", because part of the type is enough.
 */
function paysOut({ account_type: type }: { account_type: string }): boolean {
  return /bank|cash|credit card|current assets/i.test(type);
}

async function fill(id: number): Promise<void> {
  requestId = id;
  const { request: shown, transfer } = await request<RequestDetail>('GET', `${requestsPath}/${id}`);
  termsVersion = shown.terms_version;
  // A transfer that is unclear, failed or returned does not count as money sent. Any other one
  // supplies the amount shown and the account paid from: with 80 sent on a request for 100, the
  // summary says 80.
  const sent = transfer && !['unclear', 'failed', 'returned'].includes(transfer.status) ? transfer : null;
  draw(
    document.getElementById('tamrixConvertSummary')!,
    html`<strong>${shown.title}</strong> (${shown.request_number})<br>${formatCurrency(sent?.amount ?? shown.amount)}${
      shown.vendor_name ? html`<br>Vendor: ${shown.vendor_name}` : ''
    }`,
  );
  // Select values are text, hence String. An unknown account becomes '', which save refuses until
  // somebody chooses one.
  debit.value = String(shown.account_id ?? '');
  credit.value = String(sent?.source_account_id ?? '');
  field('tamrixConvertDate').value = todayLocal();
  field('tamrixConvertMemo').value = '';
}

async function save(request_key: string): Promise<boolean> {
  // The complaint goes to the select that is empty: to credit if debit is filled, otherwise to
  // debit, also when both are empty.
  if (!debit.value || !credit.value)
    return complainAbout(debit.value ? credit : debit, 'Please select both debit and credit accounts');
  if (debit.value === credit.value) return complainAbout(credit, 'Debit and credit accounts must be different');
  type Answer = { transaction_id: number; reopenedYears: ReopenedYear[] };
  // The ids go out as numbers, and a memo of blanks only goes out as null. request_key is handed
  // on just as the dialog gave it.
  const saved = await saveToBooks<Answer>('POST', `${requestsPath}/${requestId}/convert`, {
    debit_account_id: Number(debit.value),
    credit_account_id: Number(credit.value),
    transaction_date: field('tamrixConvertDate').value,
    memo: field('tamrixConvertMemo').value.trim() || null,
    terms_version: termsVersion,
    request_key,
  });
  // Without an answer there is no transaction to name, so neither the notice nor the refresh
  // follows.
  if (!saved) return false;
  showNotice(`Request converted to transaction #${saved.transaction_id}`, 'success');
  await tellRequestsChanged();
  return true;
}

// Pays what payrolls have left owing to tax offices and insurers: tick what is paid, and one entry takes it off.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { openSavedEntry } from '../../../ledger/browser/journal/journal-lines.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { PayrollLiabilities, PayrollLiability } from '../../common/payroll-reports.ts';

/**
 * Lists open payroll liabilities in a modal and posts one payment for the ticked ones. On opening,
 * fill loads balances and accounts, resets the form and draws the rows. The table itself holds the
 * state: tickedLines reads ticks and amounts from it, both for the running total and for save.
 * save sends nothing without a positive ticked amount and an account to pay from, and remembers
 * that account after a payment that went through.
 */
const modalId = 'payLiabilitiesModal';
/** Under this name the account that the last payment came from is remembered. */
const rememberedAs = 'payLiabilities';

/**
 * mountModal has to put the form into the document at once, because payLiabRows is looked up right
 * after it.
 */
const modal = mountModal({
  id: modalId,
  title: 'Pay Payroll Liabilities',
  subtitle: 'Records the payment. The money is sent where you pay your taxes.',
  size: 'large',
  body: html`<div class="form-grid">
      <label class="field"><span>Payment date</span><input class="form-input" type="date" id="payLiabDate" required></label>
      <label class="field"><span>Paid from</span><select class="form-select" id="payLiabFrom" required></select></label>
      <label class="field"><span>Paid to</span><input class="form-input" id="payLiabPayee" autocomplete="off"></label>
      <label class="field"><span>Check or reference number</span>
        <input class="form-input" id="payLiabRef" maxlength="100" autocomplete="off"></label>
    </div>
    <div class="table-wrap record-sheet"><table class="table">
      <thead><tr><th class="col-tick"></th><th>Owed on</th><th class="col-amount amount">Owed</th>
        <th class="col-amount amount">Payment</th></tr></thead>
      <tbody id="payLiabRows"></tbody>
      <tfoot><tr><td></td><td>Total payment</td><td></td><td class="amount leads" id="payLiabTotal" role="status"></td></tr></tfoot>
    </table></div>`,
  saveText: 'Record payment',
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});
const rows = document.getElementById('payLiabRows')!;
// Events from the checkboxes and amount fields bubble up to the table body, so the rows that fill
// draws anew need no listeners of their own.
rows.addEventListener('input', recalcPayLiabTotal);
rows.addEventListener('change', recalcPayLiabTotal);

export const openPayLiabilitiesModal = (): Promise<boolean> => openModal(modalId);
export const closePayLiabilitiesModal = (): Promise<boolean> => closeModal(modalId);
export const submitPayLiabilities = (): Promise<boolean> => saveModal(modalId);

/**
 * Adds whole cents, so no rounding error builds up: ticked payments of 125.10 and 74.90 are 12510
 * + 7490 = 20000 cents.
 */
export function recalcPayLiabTotal(): void {
  const cents = tickedLines().reduce((sum, line) => sum + line.cents, 0);
  document.getElementById('payLiabTotal')!.textContent = formatMoney(cents);
}

async function fill(): Promise<void> {
  // Loaded before the form is touched, so a failed request leaves its fields as they were.
  const { liabilities, pay_from_accounts: sources } = await request<PayrollLiabilities>(
    'GET',
    '/api/payroll/liabilities',
  );
  // The reset must come before the fields are filled; done later it would wipe the date and the
  // account set below.
  modal.querySelector('form')!.reset();
  // Only a balance of exactly zero is dropped; a negative one is still listed.
  const owed = liabilities.filter(({ balance }) => toCents(balance) !== 0);
  draw(
    rows,
    owed.length > 0 ? owed.map(rowTemplate) : html`<tr><td colspan="4" class="text-muted">Nothing is owed.</td></tr>`,
  );
  draw(
    field('payLiabFrom'),
    sources.map(({ id, account_name: name }) => html`<option value=${id}>${name}</option>`),
  );
  const last = LastUsedAccounts.get(rememberedAs);
  // The remembered account is used only while it is still on offer. Its id was stored as the text
  // of the select's value, hence the comparison as strings.
  if (sources.some(({ id }) => String(id) === last)) field('payLiabFrom').value = last!;
  field('payLiabDate').value = todayLocal();
  // Values set from code fire no input event, so the total has to be refreshed by hand.
  recalcPayLiabTotal();
}

/** Nothing is ticked at first: each office is paid on days of its own. */
function rowTemplate({ id, account_name: name, balance }: PayrollLiability) {
  // The payment starts at the full balance but never below zero: 310.25 owed offers 310.25, while
  // a balance of -50.00 offers zero, which save leaves out even when the row is ticked.
  const cents = toCents(balance) ?? 0;
  return html`<tr><td class="col-tick"><input type="checkbox" id="payLiab${id}" data-account-id=${id} aria-label="Pay ${name}"></td>
    <td><label for="payLiab${id}">${name}</label></td><td class="amount">${formatMoney(cents, '')}</td>
    <td><input class="form-input amount amount-field" data-account-id=${id} inputmode="decimal" autocomplete="off"
      aria-label="Payment on ${name}" .value=${centsToDecimal(Math.max(cents, 0))}></td></tr>`;
}

/**
 * Goes from each ticked box to the amount field in the same table row, so the two must stay within
 * one tr. An amount that reads as null counts as 0 cents.
 */
function tickedLines(): { accountId: number; cents: number }[] {
  return [...rows.querySelectorAll<HTMLInputElement>('[type="checkbox"]:checked')].map((box) => ({
    accountId: Number(box.dataset.accountId),
    cents: readAmountField(box.closest('tr')!.querySelector('.amount-field')!) ?? 0,
  }));
}

async function save(requestKey: string): Promise<boolean> {
  // Ticked rows at zero or below are left out: with ticks at 200.00 and 0.00, one line is posted.
  const lines = tickedLines().filter(({ cents }) => cents > 0);
  if (lines.length === 0) {
    showNotice('Select at least one liability to pay', 'error');
    return false;
  }
  const source = field('payLiabFrom').value;
  if (!source) return complainAbout(field('payLiabFrom'), 'Choose the account that the money comes from');
  // A blank payee or reference goes out as null and not as empty text, and the cents are turned
  // back into decimals. The request key comes from the caller and is passed on unchanged.
  const paid = await saveToBooks<{ message: string; reopenedYears: ReopenedYear[] }>(
    'POST',
    '/api/payroll/liabilities/pay',
    {
      payment_date: field('payLiabDate').value,
      pay_from_account_id: Number(source),
      payee: field('payLiabPayee').value.trim() || null,
      reference_number: field('payLiabRef').value.trim() || null,
      lines: lines.map(({ accountId, cents }) => ({ account_id: accountId, amount: centsToDecimal(cents) })),
      request_key: requestKey,
    },
  );
  // Without an answer the account isn't remembered and no success is reported.
  if (!paid) return false;
  LastUsedAccounts.remember(rememberedAs, source);
  showNotice(paid.message, 'success');
  return true;
}

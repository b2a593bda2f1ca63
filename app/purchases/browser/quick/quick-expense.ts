// One expense, paid at once from the bank.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { focusDialog } from '../../../frame/browser/modal-stack.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { offerNewAccount } from '../../../ledger/browser/accounts/missing-account.ts';
import { openSavedEntry, saveEntry } from '../../../ledger/browser/journal/journal-lines.ts';

const modalId = 'quickExpenseModal';

/**
 * The element is kept because fill resets the form inside it and openDraftedExpense gives it the
 * focus.
 */
const modal = mountModal({
  id: modalId,
  title: 'Expense',
  size: 'small',
  body: html`
    <div class="field"><label class="field-label" for="quickExpenseAccount">Category</label>
      <select id="quickExpenseAccount"></select></div>
    <div class="field"><label class="field-label" for="quickExpensePaymentAccount">Paid from</label>
      <select id="quickExpensePaymentAccount"></select></div>
    <div class="form-grid">
      <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="quickExpenseAmount"
        inputmode="decimal" placeholder="0.00" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="quickExpenseDate"></label>
    </div>
    <label class="field"><span>Description</span><input class="form-input" id="quickExpenseDescription" autocomplete="off"></label>`,
  saveText: 'Save expense',
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});

/**
 * The order of the ids decides which select is which: the category is debited, the payer credited.
 */
const [category, payer] = ['quickExpenseAccount', 'quickExpensePaymentAccount'].map(
  (id) => document.getElementById(id) as HTMLSelectElement,
) as [HTMLSelectElement, HTMLSelectElement];
/** Whether the form takes material and goods too, and what was paid by card. */
let takesAllCosts = false;
/** The same when the form is sent again after a lost answer. */
let reference = '';
/**
 * Belongs to one opening of the form: fill clears it, and openDraftedExpense sets it afterwards.
 */
let hearsOfEntry: ((entryId: number) => unknown) | null = null;

accountPicker(category, {
  placeholder: 'Select expense category...',
  // Any type with "expense" in its name fits, whatever its case. Cost of goods sold joins only
  // while takesAllCosts is set, which is why the flag is read inside the function and not once at
  // the start.
  where: ({ account_type: type, is_active: isActive }) =>
    isActive !== false && (/expense/i.test(type) || (takesAllCosts && type === 'Cost of Goods Sold')),
});
// Once a new account has been dealt with, the focus moves on to the account that pays.
offerNewAccount(category, { type: 'Expense', goOn: () => payer.focus() });
accountPicker(payer, {
  remembers: 'quickExpense',
  placeholder: 'Pay from...',
  // Trust accounts are left out in both modes, even where their type is Bank.
  where: ({ account_type: type, is_active: isActive, is_trust_account: holdsTrust }) =>
    isActive !== false && (type === 'Bank' || (takesAllCosts && type === 'Credit Card')) && !holdsTrust,
});

export async function openQuickExpenseModal(): Promise<boolean> {
  return requireCompanySelection('expenses') && openModal(modalId);
}

/** For beginners, who know of no other form for what they have bought. */
export async function openSpentMoneyModal(): Promise<boolean> {
  // The extra argument is meant for fill, which stores it as takesAllCosts; the plain way in
  // leaves it out and gets false.
  return requireCompanySelection('expenses') && openModal(modalId, true);
}

/** What a receipt says. */
export interface PaidExpense {
  account_id: number | null;
  /** The account that it was paid from. */
  payment_account_id?: number | null;
  amount: string | null;
  date: string | null;
  description: string | null;
}

/** Opens the form with what a receipt says, for people to check. `onSaved` hears of the entry that comes of it. */
export async function openDraftedExpense(paid: PaidExpense, onSaved?: (entryId: number) => unknown): Promise<boolean> {
  // Opening comes first, since fill empties the form and would wipe out anything written before
  // it. Without a company, or if the window doesn't open, nothing is filled in and onSaved is
  // dropped.
  if (!(await openQuickExpenseModal())) return false;
  // The field in which somebody is about to type doesn't follow its choice.
  (document.activeElement as HTMLElement | null)?.blur();
  // An account that the receipt doesn't name leaves the select as it was opened, for people to
  // choose.
  if (paid.account_id) category.value = String(paid.account_id);
  if (paid.payment_account_id) payer.value = String(paid.payment_account_id);
  writeAmountField(field('quickExpenseAmount'), toCents(paid.amount));
  if (paid.date) field('quickExpenseDate').value = paid.date;
  field('quickExpenseDescription').value = paid.description ?? '';
  // Gives the dialog back the focus that was taken away before the fields were written.
  focusDialog(modal);
  // Set only now, because fill has just cleared the listener of an earlier draft.
  hearsOfEntry = onSaved ?? null;
  return true;
}

/** The expense as it stands in the form. */
export function readDraftedExpense(): PaidExpense {
  // An amount that can't be read stays null here, unlike in save, where it counts as zero. An
  // empty select gives Number('') = 0, which also turns into null.
  const cents = readAmountField(field('quickExpenseAmount'));
  return {
    account_id: Number(category.value) || null,
    payment_account_id: Number(payer.value) || null,
    amount: cents === null ? null : centsToDecimal(cents),
    date: field('quickExpenseDate').value || null,
    description: field('quickExpenseDescription').value.trim() || null,
  };
}

/** The name by which the assistant asks for a form for expenses. */
export { openQuickExpenseModal as openExpenseModal };

export const closeQuickExpenseModal = (): Promise<boolean> => closeModal(modalId);
export const submitQuickExpense = (): Promise<boolean> => saveModal(modalId);

/**
 * Brings the form to its starting state on every opening, so nothing of an earlier expense or
 * draft is carried over.
 */
async function fill(isForAllCosts = false): Promise<void> {
  takesAllCosts = isForAllCosts;
  modal.querySelector('form')!.reset();
  hearsOfEntry = null;
  // Resetting a form puts a select back on its default option, which needn't be empty, so both are
  // cleared by hand.
  for (const select of [category, payer]) select.value = '';
  field('quickExpenseDate').value = todayLocal();
  // Made once per opening and not per attempt: sending the same form twice carries the same
  // reference.
  reference = `QE-${Date.now()}`;
}

/**
 * Checks the fields, books the entry and only then tells the listener and the user. A false result
 * means that nothing was reported as saved.
 */
async function save(requestKey: string): Promise<boolean> {
  const [amount, date] = [field('quickExpenseAmount'), field('quickExpenseDate')];
  const cents = readAmountField(amount) ?? 0;
  // Finds the first gap in the order category, payer, amount, date, so one complaint is shown at a
  // time. An unreadable amount was turned into 0 above and fails just like zero or a negative one.
  const missing =
    [category, payer].find(({ value }) => !value) ?? (cents > 0 ? null : amount) ?? (date.value ? null : date);
  if (missing) return complainAbout(missing, 'Please fill in all required fields');
  const sum = centsToNumber(cents);
  const description = field('quickExpenseDescription').value.trim() || 'Quick Expense';
  // Both lines carry the same sum, so the entry balances: 1,250.00 is read as 125000 cents and
  // debits the category with 1250 while crediting the payer with 1250.
  const expense = {
    transactionDate: date.value,
    description,
    reference,
    entries: [
      { accountId: Number(category.value), debitAmount: sum, creditAmount: 0 },
      { accountId: Number(payer.value), debitAmount: 0, creditAmount: sum },
    ],
  };
  const saved = await saveEntry(expense, requestKey);
  if (!saved) return false;
  // Only a drafted expense can have a listener; for a form opened by hand this does nothing.
  await hearsOfEntry?.(saved.id);
  showNotice('Expense recorded successfully!', 'success');
  return true;
}

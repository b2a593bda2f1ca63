// The form that moves an amount from one account to another, usually between two bank accounts.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker, chooseStored, optionsOf } from '../../../frame/browser/picker.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { fillTrackingFields, readTrackingFields, trackingFields } from '../dimensions/dimension-pickers.ts';
import { editedText } from './journal-line-reader.ts';
import {
  type EntryLine,
  openSavedEntry,
  type StoredEntry,
  type StoredLine,
  saveEntry,
  storedFields,
} from './journal-lines.ts';

const modalId = 'transferFundsModal';
/** Under this name the account that money was last taken from is remembered. */
const sourceKey = 'transferFrom';
/**
 * The order is fixed: source first, destination second. The markup, the pickers and the
 * destructuring of the two selects follow it, and each id also names its hint, as in
 * transferFromAccountBalance.
 */
const ends = [
  { id: 'transferFromAccount', label: 'From', placeholder: 'Select source account...' },
  { id: 'transferToAccount', label: 'To', placeholder: 'Select destination account...' },
] as const;

/**
 * Mounting has to come before the selects are looked up below, because it creates them. The dialog
 * is built once and reused: each opening runs fill, and each submit runs save, whose result
 * decides whether the dialog closes.
 */
const modal = mountModal({
  id: modalId,
  title: 'Transfer Funds',
  body: html`
    <div class="form-grid">
      <label class="field" for="transferDate"><span>Date</span>
        <input class="form-input" id="transferDate" type="date"></label>
      <label class="field" for="transferAmount"><span>Amount</span>
        <input class="form-input amount amount-field" id="transferAmount" inputmode="decimal" autocomplete="off"></label>
    </div>
    <div class="form-grid">${ends.map(
      ({ id, label }) => html`<div class="field"><label class="field-label" for=${id}>${label}</label>
        <select class="form-select" id=${id} @change=${showBalances}></select>
        <span class="field-hint" id="${id}Balance"></span></div>`,
    )}</div>
    <label class="checkbox"><input type="checkbox" id="transferShowAllAccounts" data-unguarded
      @change=${updateTransferAccountDropdowns}> All Accounts</label>
    <label class="field" for="transferMemo"><span>Memo</span>
      <input class="form-input" id="transferMemo" autocomplete="off"></label>
    ${trackingFields('transfer')}`,
  saveText: 'Transfer',
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});
/**
 * Both pickers share the filter isOffered, so one checkbox governs both ends. The cast to a pair
 * holds because ends has two entries.
 */
const [source, destination] = ends.map(({ id, placeholder }) => {
  const select = document.getElementById(id) as HTMLSelectElement;
  accountPicker(select, { placeholder, where: isOffered });
  return select;
}) as [HTMLSelectElement, HTMLSelectElement];

/** The transfer that is being changed; null while a new one is written. */
let edited: StoredEntry | null = null;

/** Opens the form for a new transfer, or with a stored one. */
export async function openTransferFundsModal(transfer?: StoredEntry): Promise<boolean> {
  // Without a selected company the second half is not evaluated, so the form stays closed and the
  // result is false.
  return requireCompanySelection('transfers') && openModal(modalId, transfer);
}

/** Saves the transfer and closes the form when that worked. */
export const saveTransfer = () => saveModal(modalId);

/** Follows the box for all accounts: a choice that is still offered stays. */
export function updateTransferAccountDropdowns(): void {
  // With Card as destination and the box cleared, Card is missing from the options and the select
  // is emptied. A bank account such as Savings is still found and stays.
  for (const select of [source, destination]) {
    const isStillOffered = optionsOf(select).some(({ value }) => value === select.value);
    if (!isStillOffered) select.value = '';
  }
  // This follows the clearing above, so a source that was just dropped can be replaced by the
  // remembered one. The destination gets no default.
  LastUsedAccounts.applyToSelect(source.id, sourceKey);
  // Setting a select from code fires no change event, so the hints have to be redrawn here.
  showBalances();
}

/**
 * Prepares the reused form on each opening. The reset comes first, so that nothing from the
 * previous transfer, including the box for all accounts, carries over into this one.
 */
async function fill(transfer?: StoredEntry): Promise<void> {
  modal.querySelector('form')!.reset();
  edited = transfer ?? null;
  modal.dataset.transactionId = String(transfer?.id ?? '');
  modal.querySelector('.modal-title')!.textContent = transfer ? 'Edit Transfer' : 'Transfer Funds';
  // Both loads run side by side and must finish before any account is chosen, since fillStored and
  // showBalances look accounts up in the loaded list.
  await Promise.all([accountList.load(), fillTrackingFields('transfer', transfer)]);
  if (transfer) fillStored(transfer);
  else {
    field('transferDate').value = todayLocal();
    // The picks of the last opening are cleared first; otherwise a source that is still offered
    // would stay and keep the remembered one out.
    for (const select of [source, destination]) chooseStored(select, null);
    updateTransferAccountDropdowns();
  }
  showBalances();
}

/**
 * Turns a two-line entry back into form values. The amount is taken from the debited line alone,
 * as both lines carry the same one.
 */
function fillStored(transfer: StoredEntry): void {
  const { debited, credited } = linesOf(transfer);
  field('transferDate').value = transfer.transaction_date;
  field('transferMemo').value = transfer.description ?? '';
  writeAmountField(field('transferAmount'), toCents(debited.debit));
  const accounts = [credited, debited].map((line) => findAccount(line.account_id));
  // Set before the accounts are chosen, since it decides what the pickers offer. An account that
  // is not in the loaded list gives undefined, which differs from Bank and so ticks the box too.
  field('transferShowAllAccounts').checked = accounts.some((account) => account?.account_type !== 'Bank');
  // The stored name goes along with the id, so the picker can show an account by name even when it
  // is inactive.
  chooseStored(source, credited.account_id, credited.account_name);
  chooseStored(destination, debited.account_id, debited.account_name);
}

/**
 * Checks the form, then writes the entry. False keeps the form open with its contents. The request
 * key is handed on unchanged to saveEntry.
 */
async function save(requestKey: string): Promise<boolean> {
  const date = field('transferDate');
  const amount = field('transferAmount');
  const cents = readAmountField(amount);
  // Finds the first gap in the order date, source, destination, amount, so the focus lands there.
  // An amount of 0 counts as a gap because 0 is falsy, while -5 gives -500 cents, passes here and
  // meets the next check.
  const missing = [date, source, destination].find((each) => each.value === '') ?? (cents ? null : amount);
  if (missing) return refuse(missing, 'Please fill in all required fields');
  if (cents! < 0) return refuse(amount, 'A transfer needs an amount above 0. Swap the accounts to move money back.');
  if (source.value === destination.value)
    return refuse(destination, 'Source and destination accounts must be different');
  // An empty or null memo leads to the default texts below, both for the entry and for its lines.
  const memo = editedText(field('transferMemo'), edited?.description);
  const transfer = {
    stored: edited,
    transactionDate: date.value,
    description: memo || 'Transfer between accounts',
    transactionType: 'Transfer',
    ...readTrackingFields('transfer'),
    entries: readLines(centsToNumber(cents!), memo),
  };
  const saved = await saveEntry(transfer, requestKey);
  // Nothing was stored, so no success is announced and the remembered source stays as it was.
  if (!saved) return false;
  showNotice(edited ? 'Transfer updated successfully!' : 'Transfer completed successfully!', 'success');
  LastUsedAccounts.remember(sourceKey, source.value);
  return true;
}

/**
 * Builds the debit for the destination first and the credit for the source second. For an edit,
 * the stored lines are put in the same order, so that the index pairs each with its successor.
 */
function readLines(amount: number, memo: string | null): EntryLine[] {
  const lines = [
    { accountId: Number(destination.value), debitAmount: amount, creditAmount: 0, description: memo || 'Transfer' },
    { accountId: Number(source.value), debitAmount: 0, creditAmount: amount, description: memo || 'Transfer' },
  ];
  if (!edited) return lines;
  const { debited, credited } = linesOf(edited);
  const isMemoStored = memo === edited.description;
  // Later spreads win: stored fields first, then account, amount and text from the form, then the
  // line's own text if the memo is unchanged. With the memo still Reserve, lines reading Out and
  // In keep their texts; a new memo goes to both.
  return [debited, credited].map((stored, index) => ({
    ...storedFields(stored, edited!),
    ...lines[index]!,
    // Lines may have texts of their own, which only a new memo replaces.
    ...(isMemoStored && { description: stored.memo }),
  }));
}

/**
 * Finds the sides by amount, since stored lines can come in either order. If the first line has a
 * debit of 0 and a credit of 100, the second is the debited one. Converting to cents matters
 * because the text 0.00 would count as true. The entry must have two lines.
 */
function linesOf({ entries }: StoredEntry): { debited: StoredLine; credited: StoredLine } {
  const [first, second] = entries as [StoredLine, StoredLine];
  return toCents(first.debit) ? { debited: first, credited: second } : { debited: second, credited: first };
}

/**
 * Returns the literal false, so that a check in save can report, move the focus and stop in one
 * statement.
 */
function refuse(place: HTMLElement, sentence: string): false {
  showNotice(sentence, 'error');
  place.focus();
  return false;
}

function showBalances(): void {
  for (const { id } of ends) {
    // An empty select becomes the number 0. When no account has that id, the hint is blanked,
    // which also removes the balance of an earlier choice.
    const account = findAccount(Number(field(id).value));
    document.getElementById(`${id}Balance`)!.textContent = account ? `Balance ${formatCurrency(account.balance)}` : '';
  }
}

/**
 * Reads the box at the time of the call, so the same filter gives a new answer after it changes.
 * Until it is ticked, bank accounts that hold trust money are left out as well.
 */
function isOffered({ account_type: type, is_trust_account: holdsTrust }: Account): boolean {
  return (type === 'Bank' && !holdsTrust) || field('transferShowAllAccounts').checked;
}

function findAccount(id: number): Account | undefined {
  return accountList.current().find((account) => account.id === id);
}

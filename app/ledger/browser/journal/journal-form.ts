// The form for a general journal entry. Bank lines, memorized templates and the assistant open it and fill it by its ids
// and classes. The marks that they leave on the modal say what else its save settles.
import { draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, markModalSaved, mountModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { publish, publishValue } from '../../../frame/browser/publish.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { showMessage } from '../../../frame/browser/screens.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import { fillTrackingFields, readTrackingFields, trackingFields } from '../dimensions/dimension-pickers.ts';
import { openAfresh, saveByCtrlEnter, watchLineEntry } from './journal-line-entry.ts';
import { editedText, readLines } from './journal-line-reader.ts';
import { JournalLineTable, journalSheet, showTotal, type Totals } from './journal-line-table.ts';
import { openSavedEntry, type StoredEntry, saveEntry } from './journal-lines.ts';
import { advanceTemplate, forgetTemplate } from './template-origin.ts';

const modalId = 'generalJournalModal';
const messageId = 'journalMessage';

/**
 * Mounting happens while the module loads, because the table and the party field below look up
 * elements of this body. The functions named here are hoisted declarations; fill and save use the
 * table and the variables further down, which is fine as they run only after an opening.
 */
const modal = mountModal({
  id: modalId,
  title: 'General Journal Entry',
  size: 'full',
  formId: 'generalJournalForm',
  body: html`
    <div class="form-grid journal-head">
      <label class="field" for="journalDate"><span>Date</span>
        <input class="form-input" id="journalDate" type="date" required></label>
      <label class="field" for="journalReference"><span>Reference</span>
        <input class="form-input" id="journalReference" maxlength="100" autocomplete="off"></label>
      <label class="field" for="journalDescription"><span>Description</span>
        <input class="form-input" id="journalDescription" autocomplete="off"></label>
      <label class="field" for="journalEntityType"><span>For a customer or vendor</span>
        <select class="form-select" id="journalEntityType" @change=${() => loadJournalEntities()}>
          <option value="">Nobody in particular</option>
          <option value="customer">Customer</option>
          <option value="vendor">Vendor</option></select></label>
      <div class="field" id="journalEntityField"><label class="field-label" id="journalEntityLabel" for="journalEntityId"></label>
        <select class="form-select" id="journalEntityId"></select></div>
    </div>
    ${trackingFields('journal')}
    ${journalSheet('journalEntriesContainer', [
      html`<span id="journalBalanceStatus" role="status"></span> <span>Difference <span id="journalDifference"></span></span>`,
      html`<span id="journalDebitsTotal"></span>`,
      html`<span id="journalCreditsTotal"></span>`,
    ])}
    <div id=${messageId}></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${addJournalLine}>${icon('add')}Add line</button>
    <button type="button" class="btn btn-quiet" id="journalDeleteBtn" @click=${deleteJournalEntryFromModal}>Delete</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save Entry</button>`,
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});

/**
 * These class names are a contract beyond this form: amount evaluation finds the fields by
 * journal-debit and journal-credit, and callers that fill lines by script use them too. The prefix
 * in lineId has to agree with the id that removeJournalLine looks up.
 */
const table = new JournalLineTable({
  container: document.getElementById('journalEntriesContainer')!,
  classes: {
    line: 'journal-line',
    account: 'journal-account',
    debit: 'journal-debit',
    credit: 'journal-credit',
    memo: 'journal-memo',
  },
  lineId: 'journalLine_',
  accountId: 'journalAccount_',
  onAmounts: showTotals,
});
/**
 * The select stays the holder of the value, and the code below reads and redraws it directly. The
 * combo field attached to it is needed for the placeholder.
 */
const party = document.getElementById('journalEntityId') as HTMLSelectElement;
const partyField = ComboSelect.attach(party)!;

/** The entry that is being changed; null while a new one is written. */
let edited: StoredEntry | null = null;
/** What a new entry is, where whoever prepared it knows better. */
let preparedType: string | null | undefined;

watchLineEntry(table);
saveByCtrlEnter(modal);
// These change the form at once for whoever opened it.
publish({ addJournalLine, removeJournalLine, updateJournalTotals });
// Makes the table's count readable and writable as a plain window property, for callers that empty
// the container and start counting again.
publishValue(
  'journalLineCount',
  () => table.count,
  (count: number) => (table.count = count),
);

/** Opens the form for a new entry, or with a stored or prepared one. It resolves once the form can be filled. */
export async function openGeneralJournalModal(entry?: StoredEntry): Promise<boolean> {
  // Without a selected company the answer is false and the form is left as it is.
  return requireCompanySelection('journal entries') && openAfresh(modalId, entry);
}

/** The new entry as it stands in the form, also half-written, for `openGeneralJournalModal`; null while another one is changed. */
export function readPreparedEntry(): StoredEntry | null {
  // The result has the shape of a stored entry, so that fill can take it back in unchanged.
  if (edited) return null;
  const lines = table.lines().map((line) => {
    const { account, debit, credit, memo } = table.fieldsOf(line);
    // An amount that can't be read yet counts as 0 here, so a half-written line does not stop the
    // copy. The save is stricter and refuses such an amount.
    const amount = (side: HTMLInputElement) => centsToDecimal(parseAmount(side.value) ?? 0);
    const account_name = account.value ? account.selectedOptions[0]?.text : '';
    return {
      account_id: Number(account.value),
      account_name,
      debit: amount(debit),
      credit: amount(credit),
      memo: memo.value,
    };
  });
  // The id of 0 makes fill treat this as a new entry: it shows the values but leaves edited null,
  // and the save posts instead of changing. The prepared type goes along, since no field of the
  // form shows it. A line with just an account or just an amount is kept; the empty lines at the
  // end fall out.
  return {
    id: 0,
    transaction_type: preparedType,
    transaction_date: field('journalDate').value,
    reference_number: field('journalReference').value.trim(),
    description: field('journalDescription').value.trim(),
    entity_type: party.value === '' ? null : field('journalEntityType').value,
    entity_id: Number(party.value) || null,
    entity_name: party.value === '' ? null : party.selectedOptions[0]!.text,
    ...readTrackingFields('journal'),
    entries: lines.filter(({ account_id, debit, credit }) => account_id || Number(debit) || Number(credit)),
  } as StoredEntry;
}

function addJournalLine(): void {
  table.append();
}

/**
 * The number is the one in the line's id, not its position, so it stays valid when lines above are
 * removed. A number that is not there does nothing.
 */
function removeJournalLine(number: number): void {
  const line = document.getElementById(`journalLine_${number}`);
  if (line) table.remove(line);
}

/**
 * For callers that set amounts by script, where no input event tells the table about them.
 */
export function updateJournalTotals(): void {
  table.changed();
}

/** Saves the entry and closes the form when that worked. */
export function saveJournalEntry(): Promise<boolean> {
  // Goes through the modal instead of calling save directly, because the modal supplies the
  // request key.
  return saveModal(modalId);
}

/** Offers the customers or vendors, as the name type says. It never fails: the list says when they are missing. */
export async function loadJournalEntities(): Promise<void> {
  const type = field('journalEntityType').value;
  // Taken before the early return, so that going back to nobody also outdates a list that is still
  // on its way.
  const asking = askFor(party);
  const wrapper = document.getElementById('journalEntityField')!;
  wrapper.style.display = type === '' ? 'none' : '';
  document.getElementById('journalEntityLabel')!.textContent = type === 'vendor' ? 'Vendor:' : 'Customer:';
  // The old options go before the request starts. Otherwise a customer's id could still be chosen
  // while the type already says vendor, and a save would send the two together.
  offerParties(type === '' ? '-- Select --' : 'Loading...');
  if (type === '') return;
  try {
    const answer = await asking.answer(request('GET', type === 'vendor' ? '/api/vendors' : '/api/customers'));
    // Nothing comes back when a later choice of type has overtaken this request; its list must not
    // replace the newer one.
    if (!answer) return;
    // Takes a bare array as well as an object that wraps the list; an object with neither key
    // gives an empty list.
    const records: Record<string, any>[] = Array.isArray(answer)
      ? answer
      : (answer?.customers ?? answer?.vendors ?? []);
    offerParties('-- Select --', records);
  } catch (error) {
    // The failure ends here because fill waits for this function together with the other lists. A
    // rejection would leave the form without its lines.
    console.error('Customers and vendors could not be loaded:', error);
    offerParties('-- Error loading --');
  }
}

/** Deletes the stored entry that stands in the form, after asking, and closes the form. */
export async function deleteJournalEntryFromModal(): Promise<void> {
  // A new entry has nothing stored to delete.
  if (!edited) return;
  const { deleteTransaction } = await import('../transactions/transaction-editing.ts');
  // The question to the user is part of deleteTransaction. When the entry was not deleted, the
  // form stays open with what it holds.
  if (!(await deleteTransaction(edited.id))) return;
  // Has to come before the close, which would otherwise ask about unsaved changes to an entry that
  // no longer exists.
  markModalSaved(modalId);
  await closeModal(modalId);
}

function offerParties(placeholder: string, records: readonly Record<string, any>[] = []): void {
  // The text is set twice: on the combo field, which the user sees, and on the empty option of the
  // select beneath it.
  partyField.placeholder = placeholder;
  draw(party, [
    html`<option value="">${placeholder}</option>`,
    ...records.map(
      (record) =>
        html`<option value=${record.id}>${record.customer_name ?? record.vendor_name ?? record.name}</option>`,
    ),
  ]);
}

/**
 * Runs at each opening and brings the one mounted form into its starting state. What an earlier
 * entry left is cleared first, then the head is filled, then the lists are awaited, and the lines
 * come last.
 */
async function fill(entry?: StoredEntry): Promise<void> {
  modal.querySelector('form')!.reset();
  showMessage(messageId, '');
  // A mark left from an earlier opening would tie the next entry to the wrong bank line. Whoever
  // opens the form must therefore set its marks after the opening, not before.
  for (const mark of ['transactionId', 'pendingBankTxId']) delete modal.dataset[mark];
  forgetTemplate(modal);
  // An entry without an id, or with 0, is a prepared one: its values are shown, but it is posted
  // as new.
  edited = entry?.id ? entry : null;
  preparedType = edited ? undefined : entry?.transaction_type;
  modal.querySelector('.modal-title')!.textContent = edited ? 'Edit Journal Entry' : 'General Journal Entry';
  document.getElementById('journalDeleteBtn')!.classList.toggle('hidden', !edited);
  field('journalDate').value = entry?.transaction_date ?? todayLocal();
  field('journalReference').value = entry?.reference_number ?? '';
  field('journalDescription').value = entry?.description ?? '';
  // Set before the lists are loaded, because loadJournalEntities reads this field to decide
  // between customers and vendors. A type without a party is dropped.
  field('journalEntityType').value = entry?.entity_id ? (entry.entity_type ?? '') : '';
  const accounts = accountList.current().length === 0 ? accountList.load() : null;
  // A select can hold only a value that is among its options, so the accounts, parties and
  // dimensions have to be there before stored values are chosen.
  await Promise.all([accounts, loadJournalEntities(), fillTrackingFields('journal', entry)]);
  if (entry) fillStored(entry);
  else table.begin();
  table.changed();
}

function fillStored(entry: StoredEntry): void {
  // The mark is set for a stored entry only; a prepared one has no id to tell.
  if (edited) modal.dataset.transactionId = String(entry.id);
  chooseStored(party, entry.entity_id, entry.entity_name);
  table.fillStored(entry);
}

async function save(requestKey: string): Promise<boolean> {
  // When a line can't be used, the reader has told the user why, and false keeps the form open
  // with everything typed.
  const entries = readLines(table, messageId);
  if (!entries) return false;
  const transactionDate = field('journalDate').value;
  // The party's type and id go together: with customer chosen but nobody picked, both are sent as
  // null. For a stored entry preparedType is undefined, so no type is given with the change.
  const entry = {
    stored: edited,
    transactionDate,
    transactionType: preparedType,
    reference: editedText(field('journalReference'), edited?.reference_number),
    description: editedText(field('journalDescription'), edited?.description),
    entityType: party.value === '' ? null : field('journalEntityType').value,
    entityId: Number(party.value) || null,
    ...readTrackingFields('journal'),
    entries,
  };
  // An empty answer means that nothing was saved, so there is no notice, no origin is settled and
  // the form stays open.
  const saved = await saveEntry(entry, requestKey);
  if (!saved) return false;
  showNotice(edited ? 'Journal entry updated' : 'Journal entry saved', 'success');
  // Needs the id of the saved entry, so it can't come earlier. Failing to link the bank line does
  // not turn the result into false, since the entry is posted by then and a second save would be
  // wrong.
  await settleOrigin(saved.id, transactionDate);
  return true;
}

/** An entry may come from a memorized template or from a bank line, which both have to know that it is posted. */
async function settleOrigin(transactionId: number, transactionDate: string): Promise<void> {
  // Read before the first wait, so that the link goes to the bank line this entry was opened for,
  // whatever happens to the marks meanwhile.
  const { pendingBankTxId } = modal.dataset;
  await advanceTemplate(modal, { id: transactionId, date: transactionDate });
  try {
    // An entry that did not come from a bank line has no mark and sends nothing.
    if (pendingBankTxId)
      await request('POST', `/api/transaction-matching/link-journal/${pendingBankTxId}`, {
        transaction_id: transactionId,
      });
  } catch (error) {
    // Somebody else has settled the bank line meanwhile; its list is out of date.
    if (error instanceof RequestError && error.body?.refresh) showNotice(error.message, 'info');
    else showFailure(error, 'The entry is saved, but what it came from was not updated: ');
  }
}

/**
 * The table calls this with sums over its lines. They are whole cents, so the comparison with 0 is
 * exact: 10000 against 9999 leaves 1 and reads as out of balance.
 */
function showTotals({ debitCents, creditCents }: Totals): void {
  const difference = Math.abs(debitCents - creditCents);
  const status = document.getElementById('journalBalanceStatus')!;
  showTotal('journalDebitsTotal', debitCents, '$');
  showTotal('journalCreditsTotal', creditCents, '$');
  showTotal('journalDifference', difference, '$');
  // Equal sums are not enough for the tick: a form without amounts has 0 on both sides and shows
  // no status at all.
  status.textContent = difference > 0 ? '✗ Out of Balance' : debitCents > 0 ? '✓ Balanced' : '';
  status.className = difference > 0 ? 'balance-out' : 'balance-in';
}

// The form for a transaction of any number of lines, new or stored. Templates, registers and the assistant open it and
// fill it by its ids and classes once its opener has finished.

import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { attachPartyField, openQuickCreate, readParty, writeParty } from '../../../frame/browser/inputs/party-field.ts';
import { accountList, customerList, loadUnknown, vendorList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, markModalSaved, mountModal, renewRequestKey, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publish, publishValue } from '../../../frame/browser/publish.ts';
import { showMessage } from '../../../frame/browser/screens.ts';
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import { renderCustomFieldsForEntity, saveCustomFieldValues } from '../dimensions/custom-fields.ts';
import { fillTrackingFields, readTrackingFields, trackingFields } from '../dimensions/dimension-pickers.ts';
import { memorizeEntry } from '../places.ts';
import { loadIntercompanyPartners } from './intercompany-partner.ts';
import { addAccountTo, openAfresh, saveByCtrlEnter, watchLineEntry } from './journal-line-entry.ts';
import { complainAboutLine, editedText, readLines } from './journal-line-reader.ts';
import { JournalLineTable, journalSheet, showTotal, type Totals } from './journal-line-table.ts';
import { openSavedEntry, type StoredEntry, type StoredVersion, saveEntry } from './journal-lines.ts';
import {
  findMissingName,
  getAccountAPARType,
  requiredPartyType,
  updateNameRequirement,
  watchLineNames,
} from './line-names.ts';

const modalId = 'enhancedTransactionModal';
const messageId = 'enhancedTransactionMessage';

const modal = mountModal({
  id: modalId,
  title: 'Create Transaction',
  size: 'full',
  formId: 'enhancedTransactionForm',
  body: html`
    <div class="form-grid journal-head">
      <label class="field" for="enhancedTransactionDate"><span>Date</span>
        <input class="form-input" id="enhancedTransactionDate" type="date" required></label>
      <label class="field" for="enhancedTransactionReference"><span>Reference</span>
        <input class="form-input" id="enhancedTransactionReference" maxlength="100" autocomplete="off"></label>
      <div class="field"><label class="field-label" for="enhancedTransactionEntity">Customer or vendor</label>
        <input class="form-input" id="enhancedTransactionEntity" placeholder="General">
        <div id="enhancedTransactionEntityDropdown"></div></div>
      <label class="field" for="enhancedTransactionMemo"><span>Memo</span>
        <input class="form-input" id="enhancedTransactionMemo" autocomplete="off"></label>
      <label class="field" for="enhancedTransactionType"><span>Type</span>
        <input class="form-input" id="enhancedTransactionType" list="enhancedTransactionTypes" maxlength="100"
          value="General Journal"></label>
      <datalist id="enhancedTransactionTypes">${['General Journal', 'Cash Sale', 'Expense', 'Check', 'Deposit'].map(
        (type) => html`<option value=${type}></option>`,
      )}</datalist>
    </div>
    ${trackingFields('enhancedTransaction')}
    <div id="transactionCustomFields"></div>
    <div id="enhancedTransactionICSection" class="toolbar hidden">
      <label class="checkbox"><input type="checkbox" id="enhancedTransactionICCheck"
        @change=${() => showPartner()}> Between two of your companies</label>
      <label class="toolbar hidden" id="enhancedTransactionICCounterpartyRow" for="enhancedTransactionICPartner"><span>With</span>
        <select class="form-select" id="enhancedTransactionICPartner"></select></label>
    </div>
    ${journalSheet(
      'enhancedEntriesContainer',
      [
        html`<span id="enhancedBalanceText" role="status"></span>`,
        html`<span id="enhancedTotalDebits"></span>`,
        html`<span id="enhancedTotalCredits"></span>`,
      ],
      true,
    )}
    <div id=${messageId}></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${() => addEnhancedEntry()}>${icon('add')}Add line</button>
    <button type="button" class="btn btn-quiet writes" id="memorizeEnhancedBtn" @click=${memorize}>${icon('repeat')}Memorize</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="button" class="btn" @click=${saveAndNewTransaction}>Save and New</button>
    <button type="submit" class="btn btn-primary" id="saveEnhancedTransactionBtn">Save Transaction</button>`,
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});

const form = modal.querySelector('form')!;
const saveButton = document.getElementById('saveEnhancedTransactionBtn') as HTMLButtonElement;
const payee = field('Entity');
const table = new JournalLineTable({
  container: document.getElementById('enhancedEntriesContainer')!,
  classes: {
    line: 'transaction-entry-row',
    account: 'account-select-enhanced',
    debit: 'debit-input-enhanced',
    credit: 'credit-input-enhanced',
    memo: 'memo-input-enhanced',
    name: 'entity-input-enhanced',
  },
  lineId: 'enhancedEntry',
  accountId: 'accountSelect',
  amountClass: 'amount-field',
  onAmounts: showTotals,
});

/** The entry that is being changed; null while a new one is written. */
let edited: (Partial<StoredEntry> & StoredVersion) | null = null;
/** The day of the entry saved last: whoever enters a pile of them goes on with it. */
let lastUsedDate: string | null = null;
/** The form begins the next transaction instead of closing. */
let goesOn = false;

watchLineEntry(table);
saveByCtrlEnter(modal);
watchLineNames(table, (name, typed) => void addParty(name, typed));
attachPartyField(payee, document.getElementById('enhancedTransactionEntityDropdown')!, {
  mustExist: true,
  addNew: (typed) => void addParty(payee, typed),
});
keepUnknownPayee();
// These change the form at once for whoever opened it.
publish({
  addEnhancedEntry,
  getAccountAPARType,
  resetTransactionModal,
  updateEnhancedTotals: () => table.changed(),
});
publishValue(
  'enhancedEntryCount',
  () => table.count,
  (count: number) => (table.count = count),
);

/** Opens the form for a new transaction, with two empty lines. It resolves once the form can be filled. */
export async function openEnhancedTransactionModal(): Promise<boolean> {
  return requireCompanySelection('transaction creation') && openAfresh(modalId);
}

/** Opens the form with a stored transaction. */
export function openEditTransactionModal(entry: StoredEntry): Promise<boolean> {
  return openAfresh(modalId, entry);
}

/** Saves, and goes on with an empty form. */
export async function saveAndNewTransaction(): Promise<void> {
  goesOn = true;
  try {
    await saveModal(modalId);
  } finally {
    goesOn = false;
  }
}

/** Opens the form for a new customer or vendor, who becomes the payee. */
export function openQuickAddEntityFromTransaction(): Promise<void> {
  return addParty(payee, '');
}

/** Opens the form for a new account, which is chosen on that line. */
export async function openQuickAddAccountFromTransaction(lineNumber: number): Promise<void> {
  const line = document.getElementById(`enhancedEntry${lineNumber}`);
  if (line) await addAccountTo(table, line);
}

/** The template gets what is stored: the form closes first, and asks about changes. */
async function memorize(): Promise<void> {
  const { id } = edited!;
  if (await closeModal(modalId)) await memorizeEntry.content?.(id);
}

/** Appends a line. The account is an id or, as in templates, a name. */
export function addEnhancedEntry(
  account: number | string = '',
  name = '',
  entityType = '',
  debit: number | string = '',
  credit: number | string = '',
  memo = '',
): HTMLElement {
  const [named, another] = accountList.current().filter(({ account_name: accountName }) => accountName === account);
  // Of several accounts with that name the user chooses.
  const accountId = named ? !another && named.id : Number(account);
  const party = { entity_name: name, entity_type: entityType };
  const line = table.append({ account_id: accountId || undefined, debit, credit, memo, ...party });
  updateNameRequirement(table, line);
  table.changed();
  return line;
}

/** Puts the form back to a new transaction; its lines stay. */
function resetTransactionModal(): void {
  edited = null;
  form.reset();
  writeParty(payee, '');
  showMessage(messageId, '');
  showMode('Create Transaction', 'Save Transaction');
  showTotals({ debitCents: 0, creditCents: 0 });
}

/** Who has one company only, isn't asked. Called once for each filling: of two calls, the first could be answered last. */
async function offerPartners(partnerId: number | null): Promise<void> {
  field('ICCheck').checked = partnerId !== null;
  showPartner();
  const [partner, section] = ['enhancedTransactionICPartner', 'enhancedTransactionICSection'];
  // Until the choice is there, a save says nothing of it.
  document.getElementById(section)!.classList.add('hidden');
  await loadIntercompanyPartners(partner, section, partnerId);
}

function showPartner(): void {
  const row = document.getElementById('enhancedTransactionICCounterpartyRow')!;
  row.classList.toggle('hidden', !field('ICCheck').checked);
}

/** Where the choice isn't offered, nothing is said of it, so that the stored partner stays. */
function readPartner(): number | null | undefined {
  const isOffered = !document.getElementById('enhancedTransactionICSection')!.classList.contains('hidden');
  if (!isOffered) return undefined;
  return field('ICCheck').checked ? Number(field('ICPartner').value) || null : null;
}

async function fill(entry?: StoredEntry): Promise<void> {
  resetTransactionModal();
  table.clear();
  const furtherFields = Promise.all([
    fillTrackingFields('enhancedTransaction', entry),
    renderCustomFieldsForEntity('transactionCustomFields', 'transaction', entry?.id),
  ]);
  await loadUnknown(accountList, customerList, vendorList);
  if (entry) fillStored(entry);
  else begin();
  await furtherFields;
}

function begin(): void {
  field('Date').value = lastUsedDate ?? todayLocal();
  void offerPartners(null);
  table.begin();
}

function fillStored(entry: StoredEntry): void {
  edited = entry;
  showMode('Edit Transaction', 'Update Transaction');
  field('Date').value = entry.transaction_date;
  field('Type').value = entry.transaction_type ?? '';
  field('Reference').value = entry.reference_number ?? '';
  field('Memo').value = entry.description ?? '';
  writeParty(payee, entry.entity_name, entry.entity_type, entry.entity_id);
  void offerPartners(entry.intercompany_partner_company_id ?? null);
  table.fillStored(entry);
  for (const line of table.lines()) updateNameRequirement(table, line);
  if (entry.is_voided) showMessage(messageId, 'This transaction is voided. It can be read, but not changed.', 'info');
}

async function save(requestKey: string): Promise<boolean> {
  const entries = readLines(table, messageId);
  if (!entries || !namesEverybody()) return false;
  const saved = await saveEntry({ stored: edited, ...readHeader(), entries }, requestKey);
  if (!saved) return false;
  lastUsedDate = field('Date').value;
  if (!(await saveCustomFieldValues('transactionCustomFields', 'transaction', saved.id))) {
    // The entry stands: saving once more changes it and posts no second one.
    edited = { ...edited, id: saved.id, transaction_date: lastUsedDate, updated_at: undefined };
    showMode('Edit Transaction', 'Update Transaction');
    renewRequestKey(modalId);
    return false;
  }
  if (goesOn) await beginNext();
  else showNotice(edited ? 'Transaction updated' : 'Transaction saved', 'success');
  return !goesOn;
}

async function beginNext(): Promise<void> {
  showNotice('Transaction saved! Ready for next entry.', 'success');
  // What was filled in with a stored transaction would come back by a reset.
  if (edited) await fill();
  else {
    resetTransactionModal();
    begin();
  }
  markModalSaved(modalId);
  field('Date').focus();
}

function readHeader() {
  const party = readParty(payee);
  return {
    transactionDate: field('Date').value,
    transactionType: editedText(field('Type'), edited?.transaction_type),
    reference: editedText(field('Reference'), edited?.reference_number),
    description: editedText(field('Memo'), edited?.description),
    entityType: party?.type ?? null,
    entityId: party?.id ?? null,
    intercompanyPartnerCompanyId: readPartner(),
    ...readTrackingFields('enhancedTransaction'),
  };
}

/** False after telling the user which name is missing, or not on file. */
function namesEverybody(): boolean {
  const missing = findMissingName(table);
  if (missing) return complainAboutLine(messageId, missing.sentence, missing.field);
  if (readParty(payee) !== undefined) return true;
  const sentence = `"${payee.value}" is not on file. Choose a name from the list, or add it.`;
  return complainAboutLine(messageId, sentence, payee);
}

function showMode(title: string, saveText: string): void {
  modal.querySelector('.modal-title')!.textContent = title;
  saveButton.textContent = saveText;
  const isMemorable = edited && !edited.is_voided && memorizeEntry.content;
  document.getElementById('memorizeEnhancedBtn')!.classList.toggle('hidden', !isMemorable);
  if (edited) Object.assign(saveButton.dataset, { transactionId: edited.id, editMode: 'true' });
  else for (const mark of ['transactionId', 'editMode']) delete saveButton.dataset[mark];
}

/** Only a balanced entry can be saved, and none that is voided. */
function showTotals({ debitCents, creditCents }: Totals): void {
  const isBalanced = debitCents === creditCents && debitCents > 0;
  const isEmpty = debitCents === 0 && creditCents === 0;
  const difference = centsToDecimal(Math.abs(debitCents - creditCents));
  const text = document.getElementById('enhancedBalanceText')!;
  showTotal('enhancedTotalDebits', debitCents);
  showTotal('enhancedTotalCredits', creditCents);
  text.className = isBalanced ? 'balance-in' : isEmpty ? '' : 'balance-out';
  text.textContent = isBalanced
    ? 'Transaction Balanced ✓'
    : isEmpty
      ? 'Enter Transaction Amounts'
      : `Difference: $${difference} (D:${centsToNumber(debitCents)} C:${centsToNumber(creditCents)})`;
  saveButton.disabled = !isBalanced || edited?.is_voided === true;
}

/** A name that is not on file would get lost, so the field keeps the focus until it is chosen or added. */
function keepUnknownPayee(): void {
  const isUnknown = () => readParty(payee) === undefined;
  payee.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab' || event.defaultPrevented || !isUnknown()) return;
    event.preventDefault();
    payee.classList.add('invalid-entry');
  });
  payee.addEventListener('blur', () => {
    // A press on the list of names comes first.
    setTimeout(() => {
      if (isUnknown() && payee.checkVisibility()) payee.focus();
    }, 250);
  });
}

async function addParty(name: HTMLInputElement, typed: string): Promise<void> {
  const party = await openQuickCreate(requiredPartyType(name), typed);
  if (!party) return;
  writeParty(name, party.name, party.type, party.id);
  name.dispatchEvent(new Event('change', { bubbles: true }));
}

function field(name: string): HTMLInputElement {
  return document.getElementById(`enhancedTransaction${name}`) as HTMLInputElement;
}

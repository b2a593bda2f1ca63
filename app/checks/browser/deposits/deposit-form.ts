// The form for money from any sources that reaches a bank account as one amount. Payments of customers that wait in Undeposited
// Funds are taken to the bank in a form of their own.
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { accountList, customerList, vendorList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import {
  fillTrackingFields,
  readTrackingFields,
  trackingFields,
} from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { openAfresh, saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { editedText } from '../../../ledger/browser/journal/journal-line-reader.ts';
import {
  type EntryLine,
  openSavedEntry,
  type StoredEntry,
  type StoredLine,
  saveEntry,
  storedFields,
} from '../../../ledger/browser/journal/journal-lines.ts';
import { getAccountAPARType, nameRequirement } from '../../../ledger/browser/journal/line-names.ts';
import { advanceTemplate, forgetTemplate } from '../../../ledger/browser/journal/template-origin.ts';
import { readDepositText, writeDepositText } from '../../common/deposit-text.ts';
import { findBankLine, inWrittenOrder } from '../../common/entry-shape.ts';
import { bankAccountPicker, complainAtPicker } from '../bank-account-field.ts';
import { lacksSomething, type MemorizedEntry, memorize, memorizeButton, memorizedLine } from '../memorizing.ts';
import {
  fillTemplateStrip,
  showTemplateMode,
  type TemplateKeeper,
  templateButton,
  templateStrip,
} from '../template-editing.ts';
import { type DepositLine, DepositLines, depositLineSheet, isUnusualAccount } from './deposit-lines.ts';
import styles from './deposits.css' with { type: 'text' };
import { findPayer } from './payer-field.ts';

addStyles(styles);

const modalId = 'makeDepositModal';
/** Under this name the bank account of the last deposit is remembered. */
/** Stands for the memo of a deposit that has none. */
const unnamed = 'Deposit';

const modal = mountModal({
  id: modalId,
  title: 'Make Deposit',
  size: 'full',
  body: html`${templateStrip}
    <div class="form-head">
      <div class="field"><label class="field-label" for="depositAccount">Deposit to</label>
        <select id="depositAccount"></select></div>
      <label class="field entry-actions"><span>Date</span>
        <input class="form-input" type="date" id="depositTicketDate" required></label>
      <label class="field deposit-wide"><span>Memo</span>
        <input class="form-input" id="quickDepositMemo" autocomplete="off"></label>
    </div>
    ${trackingFields('makeDeposit')}
    ${depositLineSheet()}
    <div class="toolbar"><label class="checkbox"><input type="checkbox" id="depositShowAllAccounts" data-unguarded
        @change=${toggleDepositAccountFilter}> All Accounts</label>
      <span class="text-muted">Cash that you keep is a line with a minus.</span></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${addDepositItem}>${icon('add')}Add line</button>
    <span class="entry-actions">${memorizeButton(memorizeDepositFromForm)}</span>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <span class="toolbar entry-actions">
      <button type="button" class="btn" @click=${saveDepositAndNew}>Save and New</button>
      <button type="submit" class="btn btn-primary">Save</button></span>
    ${templateButton}`,
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});

const bankAccount = document.getElementById('depositAccount') as HTMLSelectElement;
const lines = new DepositLines(showTotal);

/** The deposit that is being changed; null while a new one is written. */
let edited: StoredEntry | null = null;
/** What the form began with: the deposit that is being changed, or one that was prepared. */
let source: StoredEntry | null = null;
/** Keeps the template that is being changed in the form, if it is one. */
let keeper: TemplateKeeper | null = null;
/** What the texts of stored lines came to when the form opened: a text that says the same still stays as it is stored. */
const openedTexts = new Map<number, string>();

bankAccountPicker(bankAccount, 'makeDeposit');
saveByCtrlEnter(modal);

/**
 * Opens an empty form, or one with a stored or prepared deposit. It resolves once the form can be filled. With a `keeper` the
 * deposit belongs to a template, which the form changes.
 */
export async function openMakeDepositModal(deposit?: StoredEntry, templateKeeper?: TemplateKeeper): Promise<boolean> {
  return requireCompanySelection('deposits') && openAfresh(modalId, deposit, templateKeeper);
}

export function addDepositItem(): void {
  lines.append().querySelector<HTMLElement>('.cs-combo')?.focus();
}

export function toggleDepositAccountFilter(): void {
  lines.followAccountFilter();
}

/** To be called after lines were filled by code. */
export function updateDepositTotal(): void {
  lines.changed();
}

/** True when the deposit was saved. The form closes then, unless the caller goes on with it. */
export const saveDeposit = (closes = true): Promise<boolean> => saveModal(modalId, closes);

/** Goes on with an empty form and the same date. */
export async function saveDepositAndNew(): Promise<void> {
  const date = field('depositTicketDate').value;
  if (!(await saveDeposit(false)) || !(await openMakeDepositModal())) return;
  if (date) field('depositTicketDate').value = date;
}

/** Keeps what stands on the form as a template, without posting it. */
export async function memorizeDepositFromForm(): Promise<void> {
  const deposit = readMemorizedDeposit();
  if (deposit) await memorize(deposit);
}

function readMemorizedDeposit(): MemorizedEntry | null {
  const complete = lines.completeLines();
  const needs = {
    'Bank Account': bankAccount.value !== '',
    'At least one deposit line with an account and amount': complete.length > 0,
  };
  if (lacksSomething(needs)) return null;
  const name = field('quickDepositMemo').value.trim() || unnamed;
  const sources = complete.map((line) => {
    const cents = lines.centsOf(line);
    const stored = findStored(line);
    return memorizedLine(
      lines.fieldsOf(line).account.value,
      cents > 0 ? 'credit' : 'debit',
      Math.abs(cents),
      textOf(line),
      { classId: stored?.class_id, locationId: stored?.location_id, ...readPayer(lines.fieldsOf(line).payer) },
    );
  });
  const entries = [memorizedLine(bankAccount.value, 'debit', sumOf(complete), name), ...sources];
  return {
    transaction_type: 'Deposit',
    description: name,
    reference: null,
    ...readTrackingFields('makeDeposit'),
    entries,
  };
}

async function fill(deposit?: StoredEntry, templateKeeper?: TemplateKeeper): Promise<void> {
  source = deposit ?? null;
  edited = deposit?.id ? deposit : null;
  keeper = templateKeeper ?? null;
  openedTexts.clear();
  forgetTemplate(modal);
  modal.querySelector('form')!.reset();
  showTemplateMode(
    modal,
    keeper !== null,
    keeper ? 'Edit Memorized Deposit' : edited ? 'Edit Deposit' : 'Make Deposit',
  );
  fillTemplateStrip(modal, keeper);
  const names = Promise.all([customerList.load(), vendorList.load()]);
  await Promise.all([accountList.load(), names, fillTrackingFields('makeDeposit', deposit)]);
  if (deposit) fillStored(deposit);
  else begin();
}

function begin(): void {
  field('depositTicketDate').value = todayLocal();
  lines.fill();
  chooseStored(bankAccount, null);
}

function fillStored(deposit: StoredEntry): void {
  const bankLine = findBankLine(deposit.entries, 'debit')!;
  const sources = inWrittenOrder(deposit.entries).filter((line) => line !== bankLine);
  field('depositTicketDate').value = deposit.transaction_date;
  field('quickDepositMemo').value = memoOf(deposit);
  field('depositShowAllAccounts').checked = sources.some((line) => isUnusualAccount(line.account_id));
  chooseStored(bankAccount, bankLine?.account_id, bankLine?.account_name);
  lines.fill(sources.map((line) => lineOf(line, field('quickDepositMemo').value)));
  for (const line of lines.lines()) {
    const { id } = lines.storedLine(line) ?? {};
    if (id) openedTexts.set(id, textOf(line));
  }
}

const memoOf = ({ description }: StoredEntry): string => (description === unnamed ? '' : (description ?? ''));

function lineOf(line: StoredLine, depositMemo: string): DepositLine {
  const { method, checkNumber, memo } = readDepositText(line.memo ?? '', depositMemo);
  return {
    id: line.id,
    payer: line.entity_type && line.entity_id ? `${line.entity_type}_${line.entity_id}` : '',
    payer_name: line.entity_name,
    account_id: line.account_id,
    account_name: line.account_name,
    memo,
    method,
    check_number: checkNumber,
    amount: centsToDecimal((toCents(line.credit) ?? 0) - (toCents(line.debit) ?? 0)),
  };
}

function showTotal(): void {
  document.getElementById('depositTotalDisplay')!.textContent = formatMoney(lines.sumCents());
}

const sumOf = (added: readonly Element[]) => added.reduce((sum, line) => sum + lines.centsOf(line), 0);
const textOf = (line: Element) => writeDepositText(lines.textOf(line), field('quickDepositMemo').value.trim());

/** False after telling the user what is missing. Whatever would get lost stops the save. */
function isComplete(): boolean {
  if (!bankAccount.value) return complainAtPicker(bankAccount, 'Choose the bank account that gets the money');
  for (const [index, line] of lines.lines().entries()) {
    const { account, payer } = lines.fieldsOf(line);
    const cents = lines.centsOf(line);
    if (cents !== 0 && !account.value)
      return complainAtPicker(account, `Line ${index + 1} has an amount but no account. Choose an account for it.`);
    // What customers owe, and what vendors are owed, is kept by name.
    const kind = cents !== 0 ? getAccountAPARType(account.value) : null;
    if (kind && !payer.value.startsWith(kind === 'AP' ? 'vendor_' : 'customer_'))
      return complainAtPicker(payer, nameRequirement(account.value)!);
  }
  const [first] = lines.completeLines();
  if (!first) return complainAtPicker(lines.fieldsOf(lines.lines()[0]!).account, 'Enter where the money comes from');
  if (sumOf(lines.completeLines()) > 0) return true;
  return complainAbout(lines.fieldsOf(first).amount, 'Nothing is left to deposit. The lines must come to more than 0.');
}

async function save(requestKey: string): Promise<boolean> {
  if (!isComplete()) return false;
  if (keeper) return saveTemplate(keeper);
  const memo = editedText(field('quickDepositMemo'), edited && memoOf(edited)) ?? unnamed;
  const isMemoStored = edited !== null && memo === (memoOf(edited) || unnamed);
  const deposit = {
    stored: edited,
    transactionDate: field('depositTicketDate').value,
    transactionType: 'Deposit',
    description: isMemoStored ? edited!.description : memo,
    ...readTrackingFields('makeDeposit'),
    entries: [readBankLine(isMemoStored ? null : memo), ...lines.completeLines().map(readLine)],
  };
  const saved = await saveEntry(deposit, requestKey);
  if (!saved) return false;
  showNotice('Deposit saved', 'success');
  await advanceTemplate(modal, { id: saved.id, date: deposit.transactionDate });
  return true;
}

async function saveTemplate({ save: keep }: TemplateKeeper): Promise<boolean> {
  const deposit = readMemorizedDeposit();
  return deposit !== null && keep(deposit);
}

const findStored = (line: Element): StoredLine | undefined =>
  source?.entries.find(({ id }) => id === lines.storedLine(line)?.id);

/** Without a new memo the stored line keeps its text. */
function readBankLine(memo: string | null): EntryLine {
  const stored = edited && findBankLine(edited.entries, 'debit');
  return {
    ...(stored && storedFields(stored, edited!)),
    ...(memo !== null && { description: memo }),
    accountId: Number(bankAccount.value),
    debitAmount: centsToNumber(sumOf(lines.completeLines())),
    creditAmount: 0,
  };
}

function readLine(line: Element): EntryLine {
  const { account, payer } = lines.fieldsOf(line);
  const stored = findStored(line);
  const text = textOf(line);
  const cents = lines.centsOf(line);
  return {
    ...(stored && storedFields(stored, source!)),
    ...readPayer(payer, stored),
    accountId: Number(account.value),
    debitAmount: centsToNumber(Math.max(-cents, 0)),
    creditAmount: centsToNumber(Math.max(cents, 0)),
    description: stored && openedTexts.get(stored.id) === text ? stored.memo : text,
  };
}

/** A name that is not on file stays with its line until somebody is chosen. */
function readPayer({ value }: HTMLSelectElement, stored?: StoredLine): Partial<EntryLine> {
  const [type, id] = value.split('_');
  if (!type) return stored && !stored.entity_id ? {} : { entityType: null, entityId: null, entityName: null };
  const isStored = stored?.entity_type === type && stored.entity_id === Number(id);
  const entityName = findPayer(value)?.label ?? (isStored ? stored.entity_name : null);
  return { entityType: type, entityId: Number(id), entityName };
}

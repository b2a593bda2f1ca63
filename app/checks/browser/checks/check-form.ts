// The form in which a check is written: one payment from a bank account to one payee, for any number of accounts. Other
// screens open it and fill it by its ids and classes once its opener has finished.
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { checkAmounts, readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import type { Party } from '../../../frame/browser/inputs/party-field.ts';
import { accountList, customerList, loadUnknown, vendorList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored, optionsOf } from '../../../frame/browser/picker.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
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
import { loadTaxCodes, populateTaxCodeSelects, taxCodesCache } from '../../../tax/browser/tax-codes.ts';
import { inWrittenOrder } from '../../common/entry-shape.ts';
import type { PrintedCheck } from '../../common/printed-check.ts';
import { bankAccountPicker, complainAtPicker } from '../bank-account-field.ts';
import { memorize, memorizeButton } from '../memorizing.ts';
import { saveAndPrintCheck } from '../printing/check-print.ts';
import { prepareCheckSettings } from '../printing/check-settings.ts';
import {
  fillTemplateStrip,
  showTemplateMode,
  type TemplateKeeper,
  templateButton,
  templateStrip,
} from '../template-editing.ts';
import {
  followCheckLines,
  getCheckActiveTaxCode,
  onCheckTaxCodeChange,
  readCheckTax,
  resetCheckAmount,
  watchCheckAmount,
} from './check-amount.ts';
import { type CheckLine, CheckLines, checkLineSheet, isUnusualAccount } from './check-lines.ts';
import { readMemorizedCheck } from './check-memorizing.ts';
import {
  checkNumberIsKnown,
  mayUseCheckNumber,
  suggestNextCheckNumber,
  toggleCheckPrintLater,
  typedCheckNumber,
  writeCheckNumber,
} from './check-number.ts';
import { type CheckPayee, readCheckPayee, readPayeeAddress, watchCheckPayee, writeCheckPayee } from './check-payee.ts';
import styles from './checks.css' with { type: 'text' };

addStyles(styles);

const modalId = 'writeCheckModal';
/** Under this name the bank account of the last check is remembered. */

const modal = mountModal({
  id: modalId,
  title: 'Write Check',
  size: 'full',
  body: html`${templateStrip}
    <div class="form-head">
      <div class="field wide"><label class="field-label" for="checkPayeeName">Pay to</label>
        <input class="form-input" id="checkPayeeName" maxlength="200"><div id="checkPayeeDropdown"></div></div>
      <div class="field"><label class="field-label" for="checkBankAccount">Paid from</label>
        <select id="checkBankAccount" @change=${suggestNextCheckNumber}></select></div>
      <label class="field entry-actions"><span>Date</span><input class="form-input" type="date" id="checkDate" required></label>
      <div class="field"><label class="field-label" for="checkNumber">Check number</label>
        <input class="form-input" id="checkNumber" maxlength="100" autocomplete="off">
        <label class="checkbox field-hint entry-actions"><input type="checkbox" id="checkPrintLater" @change=${toggleCheckPrintLater}>
          Print Later</label></div>
      <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="checkAmount"
        inputmode="decimal" placeholder="0.00" autocomplete="off"></label>
      <label class="field wide"><span>Address</span>
        <textarea class="form-textarea" id="checkPayeeAddress" rows="3"></textarea></label>
      <div class="check-line">
        <p id="checkAmountWords"></p>
        <label class="field"><span>Memo</span><input class="form-input" id="checkMemo" autocomplete="off"></label>
      </div>
    </div>
    ${trackingFields('check')}
    ${checkLineSheet(
      html`<tr><td></td><td id="checkSplitStatus" role="status"></td><td class="amount" id="checkSplitTotal"></td>
        <td id="checkTaxSummary" colspan="2"></td></tr>`,
    )}
    <div class="check-options">
      <label class="checkbox"><input type="checkbox" id="checkShowAllAccounts" data-unguarded
        @change=${toggleCheckAccountFilter}> All Accounts</label>
      <label class="toolbar-field"><span>Tax code</span><select class="form-select" id="checkTaxCode"
        @change=${() => onCheckTaxCodeChange(lines)}></select></label>
      <span class="text-muted hidden" id="checkTaxHint">Enter the lines without tax. It is added to the amount.</span>
      <select id="checkExpenseAccount" class="hidden" aria-label="Account of the first line" data-unguarded></select>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${() => addCheckSplitLine()}>${icon('add')}Add line</button>
    <span class="entry-actions">${memorizeButton(memorizeCheckFromForm)}</span>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <span class="toolbar entry-actions">
      <button type="button" class="btn" @click=${once(saveAndPrint)}>${icon('print')}Save and Print</button>
      <button type="button" class="btn" @click=${once(saveCheckAndNew)}>Save and New</button>
      <button type="submit" class="btn btn-primary">Save</button></span>
    ${templateButton}`,
  onOpen: fill,
  save,
  openSaved: openSavedEntry,
});

const bankAccount = document.getElementById('checkBankAccount') as HTMLSelectElement;
const lines = new CheckLines(followLines);

/** The check that is being changed; null while a new one is written. */
let edited: StoredEntry | null = null;
/** Keeps the template that is being changed in the form, if it is one. */
let keeper: TemplateKeeper | null = null;

/** A new check that was begun elsewhere or is half-written, in the shape of a stored entry. */
export interface PreparedCheck extends Partial<Omit<StoredEntry, 'entries' | 'tracking_assignments'>> {
  tax_code_id?: number | null;
  tracking_assignments?: readonly { dimension_id: number; value_id: number | null }[];
  entries?: PreparedLine[];
}

/** Without an account where none was chosen yet. */
type PreparedLine = Partial<Omit<StoredLine, 'debit' | 'credit' | 'account_id'>> & {
  account_id?: number;
  debit: number | string;
  credit: number | string;
};

bankAccountPicker(bankAccount, 'writeCheck');
watchCheckPayee(takeUsualAccount);
watchCheckAmount(lines);
saveByCtrlEnter(modal);
lines.container.addEventListener('change', syncCheckLegacyExpenseAccount);
// These change the form at once for whoever opened it.
publish({ addCheckSplitLine, getCheckActiveTaxCode, recalculateCheckSplitTotals, toggleCheckAccountFilter });

/** Opens the form for a new check. It resolves once the form can be filled. */
export async function openWriteCheckModal(): Promise<boolean> {
  return requireCompanySelection('writing checks') && openAfresh(modalId);
}

/** With a `keeper` the check belongs to a template, which the form changes. */
export function openStoredCheck(check: StoredEntry, templateKeeper?: TemplateKeeper): Promise<boolean> {
  return openAfresh(modalId, check, templateKeeper);
}

export function openPreparedCheck(check: PreparedCheck): Promise<boolean> {
  return openAfresh(modalId, { ...check, id: 0 } as StoredEntry);
}

/** The new check as it stands on the form, with all that is still missing; null while another one is changed. */
export function readPreparedCheck(): PreparedCheck | null {
  if (edited || keeper) return null;
  const { entityName: entity_name, entityType: entity_type, entityId: entity_id } = readCheckPayee();
  const payee = { entity_name, entity_type, entity_id };
  const cents = readAmountField(field('checkAmount')) ?? 0;
  const paid = lines.lines().flatMap((line) => {
    const { account, memo } = lines.fieldsOf(line);
    const [amount, { classId: class_id, locationId: location_id }] = [lines.sumCents([line]), lines.tagsOf(line)];
    const account_name = account.value ? account.selectedOptions[0]?.text : undefined;
    const tags = { class_id, location_id };
    return account.value || amount
      ? [{ ...lineOf(account.value, amount, 0), account_name, memo: memo.value.trim(), ...payee, ...tags }]
      : [];
  });
  const memo = field('checkMemo').value.trim() || null;
  return {
    transaction_date: field('checkDate').value,
    description: memo,
    reference_number: typedCheckNumber(),
    print_later: field('checkPrintLater').checked,
    payee_address: field('checkPayeeAddress').value.trim() || null,
    ...payee,
    ...readTrackingFields('check'),
    tax_code_id: Number(field('checkTaxCode').value) || null,
    entries: [...paid, { ...lineOf(bankAccount.value, 0, cents), memo, ...payee }],
  };
}

const lineOf = (accountId: string, debit: number, credit: number): PreparedLine => ({
  account_id: Number(accountId) || undefined,
  debit: centsToNumber(debit),
  credit: centsToNumber(credit),
});

export function setCheckTemplateEditMode(isOn: boolean): void {
  showTemplateMode(modal, isOn, isOn ? 'Edit Memorized Check' : 'Write Check');
}

/** Appends a line. With an amount of its own it is no longer what is left of the check. */
export function addCheckSplitLine(accountId: number | string = '', amount: number | string = '', memo = ''): void {
  const cents = toCents(amount);
  const isBlank = accountId === '' && cents === null && memo === '';
  const line = lines.append(
    isBlank ? undefined : { account_id: accountId, amount: cents === null ? '' : centsToDecimal(cents), memo },
  );
  lines.changed();
  if (isBlank) line.querySelector<HTMLElement>('.cs-combo')?.focus();
}

function recalculateCheckSplitTotals(): void {
  lines.changed();
}

export function toggleCheckAccountFilter(): void {
  lines.followAccountFilter();
}

/** True when the check was saved. The form closes then, unless the caller goes on with it. */
export const saveCheck = (closes = true): Promise<boolean> => saveModal(modalId, closes);

/** Goes on with an empty form and the same date. */
export async function saveCheckAndNew(): Promise<void> {
  const date = field('checkDate').value;
  if (!(await saveCheck(false)) || !(await openWriteCheckModal())) return;
  if (date) field('checkDate').value = date;
}

/** Keeps what stands on the form as a template, without posting it. */
export async function memorizeCheckFromForm(): Promise<void> {
  const check = readMemorizedCheck(lines);
  if (check) await memorize(check);
}

async function saveAndPrint(): Promise<void> {
  if (field('checkPrintLater').checked) {
    complainAbout(
      field('checkPrintLater'),
      'This check waits for the next print of all checks. Untick it to print now.',
    );
    return;
  }
  if (!checkAmounts(modal) || !modal.querySelector('form')!.reportValidity()) return;
  if (!isComplete() || !suitsPayee()) return;
  await saveAndPrintCheck(async () => {
    await checkNumberIsKnown();
    const check = readPrintedCheck();
    return (await saveCheck()) ? check : null;
  });
}

async function fill(check?: StoredEntry, templateKeeper?: TemplateKeeper): Promise<void> {
  edited = check?.id ? check : null;
  keeper = templateKeeper ?? null;
  modal.querySelector('form')!.reset();
  setCheckTemplateEditMode(keeper !== null);
  fillTemplateStrip(modal, keeper);
  if (edited) modal.querySelector('.modal-title')!.textContent = 'Edit Check';
  forgetTemplate(modal);
  void prepareCheckSettings();
  // Thousands of names may take a while, and the first of them is typed anyway.
  void loadNames();
  await Promise.all([accountList.load(), loadTaxCodes(), fillTrackingFields('check', check)]);
  populateTaxCodeSelects();
  field('checkTaxCode').value = '';
  field('checkTaxCode')
    .closest('label')!
    .classList.toggle('hidden', taxCodesCache.current().length === 0);
  document.getElementById('checkTaxHint')!.classList.add('hidden');
  if (check) fillContent(check as PreparedCheck);
  else begin();
}

/** Without them the check can still be written. */
const loadNames = (): Promise<void> => loadUnknown(customerList, vendorList).catch(() => {});

function begin(): void {
  field('checkDate').value = todayLocal();
  writeCheckPayee({ entityName: null, entityType: null, entityId: null }, null);
  writeCheckNumber(null, false);
  resetCheckAmount();
  lines.fill();
  bankAccount.value = '';
}

function fillContent(check: PreparedCheck): void {
  const { entries = [] } = check;
  const bankLine = entries.find((line) => toCents(line.credit));
  const paid = inWrittenOrder(entries).filter((line) => line !== bankLine);
  field('checkDate').value = check.transaction_date ?? todayLocal();
  field('checkMemo').value = check.description ?? '';
  writeCheckPayee(payeeOf(check), check.payee_address ?? null);
  writeCheckNumber(check.reference_number ?? null, check.print_later === true);
  field('checkShowAllAccounts').checked = paid.some((line) => isUnusualAccount(line.account_id ?? 0));
  const amount = (value: number | string) => centsToDecimal(toCents(value) ?? 0);
  resetCheckAmount(toCents(bankLine?.credit));
  lines.fill(paid.map((line): CheckLine => ({ ...line, amount: amount(line.debit) })));
  chooseStored(bankAccount, bankLine?.account_id, bankLine?.account_name);
  if (check.tax_code_id) {
    field('checkTaxCode').value = String(check.tax_code_id);
    onCheckTaxCodeChange(lines);
  }
  if (!check.reference_number && !check.print_later && !edited && !keeper) void suggestNextCheckNumber();
}

/** Names that are not on file stand in the lines. */
function payeeOf({ entity_name, entity_type, entity_id, entries = [] }: PreparedCheck): CheckPayee {
  if (entity_type && entity_id)
    return { entityName: entity_name ?? null, entityType: entity_type, entityId: entity_id };
  const name = entity_name ?? entries.find((line) => line.entity_name)?.entity_name ?? null;
  return { entityName: name, entityType: null, entityId: null };
}

/** The first line of a check to a vendor begins with the account that their bills usually go to. */
function takeUsualAccount({ type, id }: Party): void {
  const [line, another] = lines.lines();
  const usual =
    type === 'vendor' && vendorList.current().find((vendor) => vendor.id === id)?.default_expense_account_id;
  if (!usual || !line || another || lines.fieldsOf(line).account.value) return;
  const { account } = lines.fieldsOf(line);
  if (!optionsOf(account).some(({ value }) => value === String(usual))) return;
  account.value = String(usual);
  syncCheckLegacyExpenseAccount();
}

function followLines(): void {
  followCheckLines(lines);
  syncCheckLegacyExpenseAccount();
}

/** Other screens read the account of a check from a field of its own: that of its first line. */
function syncCheckLegacyExpenseAccount(): void {
  const [line] = lines.lines();
  const chosen = line && lines.fieldsOf(line).account.selectedOptions[0];
  draw(
    document.getElementById('checkExpenseAccount')!,
    chosen ? html`<option value=${chosen.value}>${chosen.text}</option>` : '',
  );
}

/** False after telling the user what is missing. */
function isComplete(): boolean {
  const amount = field('checkAmount');
  const cents = readAmountField(amount) ?? 0;
  const missing = lines.missingAccountMessage();
  if (missing) {
    showNotice(missing, 'error');
    return false;
  }
  if (!bankAccount.value) return complainAtPicker(bankAccount, 'Choose the bank account that the check is drawn on');
  const below = lines.lines().find((line) => (readAmountField(lines.fieldsOf(line).amount) ?? 0) < 0);
  if (below) return complainAbout(lines.fieldsOf(below).amount, 'Enter an amount above 0');
  if (cents <= 0) return complainAbout(amount, 'Enter the amount of the check');
  const complete = lines.completeLines();
  if (complete.length === 0)
    return complainAtPicker(lines.fieldsOf(lines.lines()[0]!).account, 'Choose what the check is for');
  const total = readCheckTax(lines)?.total ?? complete.reduce((sum, line) => sum + line.cents, 0);
  return (
    total === cents ||
    complainAbout(
      amount,
      `Distribution total ($${centsToDecimal(total)}) must equal check amount ($${centsToDecimal(cents)})`,
    )
  );
}

/** False after telling the user that an account needs another kind of payee. It asks who is on file. */
function suitsPayee(): boolean {
  const unnamed = lines.completeLines().find(({ accountId }) => needsOtherName(accountId));
  return !unnamed || complainAbout(field('checkPayeeName'), nameRequirement(unnamed.accountId)!);
}

/** What vendors are owed, and what customers owe, is kept by name. */
function needsOtherName(accountId: number): boolean {
  const kind = getAccountAPARType(accountId);
  return kind !== null && readCheckPayee().entityType !== (kind === 'AP' ? 'vendor' : 'customer');
}

async function save(requestKey: string): Promise<boolean> {
  // Enter in a field leads to what is still missing, and whoever types on must not have to wait for names there.
  if (!isComplete()) return false;
  await Promise.all([loadNames(), checkNumberIsKnown()]);
  if (!suitsPayee()) return false;
  if (keeper) return saveTemplate(keeper);
  const taxLines = await resolveTax();
  if (!taxLines) return false;
  const number = field('checkNumber').value.trim() || null;
  if (number !== edited?.reference_number && !(await mayUseCheckNumber(requestKey))) return false;
  const payee = readCheckPayee();
  const isLater = field('checkPrintLater').checked;
  const memo = editedText(field('checkMemo'), edited?.description);
  const check = {
    stored: edited,
    transactionDate: field('checkDate').value,
    transactionType: 'Check',
    description: memo,
    reference: isLater ? null : number,
    printLater: isLater,
    payeeAddress: field('checkPayeeAddress').value.trim() || null,
    entityType: payee.entityType,
    entityId: payee.entityId,
    ...readTrackingFields('check'),
    entries: [...readLines(payee), ...taxLines.map((line) => ({ ...line, ...payee })), readBankLine(payee, memo)],
  };
  const saved = await saveEntry(check, requestKey);
  if (!saved) return false;
  showNotice(isLater ? 'Check saved. It waits to be printed.' : 'Check saved', 'success');
  await advanceTemplate(modal, { id: saved.id, date: check.transactionDate });
  return true;
}

async function saveTemplate({ save: keep }: TemplateKeeper): Promise<boolean> {
  const check = readMemorizedCheck(lines);
  return check !== null && keep(check);
}

function readLines(payee: CheckPayee): EntryLine[] {
  return lines.completeLines().map(({ line, accountId, cents, memo }) => ({
    ...lines.tagsOf(line),
    ...keptFields(lines.storedLine(line)?.id, payee),
    accountId,
    debitAmount: centsToNumber(cents),
    creditAmount: 0,
    description: memo || null,
  }));
}

function readBankLine(payee: CheckPayee, memo: string | null): EntryLine {
  const stored = edited?.entries.find((line) => toCents(line.credit));
  return {
    ...keptFields(stored?.id, payee),
    accountId: Number(bankAccount.value),
    debitAmount: 0,
    creditAmount: centsToNumber(readAmountField(field('checkAmount'))!),
    // A line may have a text of its own, which only a new memo replaces.
    description: stored && memo === edited!.description ? stored.memo : memo,
  };
}

/** What a stored line says and the form doesn't show. Its name changes only with the payee of the check. */
function keptFields(lineId: number | undefined, payee: CheckPayee): Partial<EntryLine> {
  const stored = edited?.entries.find((line) => line.id === lineId);
  if (!stored) return payee;
  const isSamePayee = JSON.stringify(payeeOf(edited!)) === JSON.stringify(payee);
  return { ...storedFields(stored, edited!), ...(!isSamePayee && payee) };
}

/** The lines that the tax is posted to; null when it costs something else than the form shows. */
async function resolveTax(): Promise<EntryLine[] | null> {
  const tax = readCheckTax(lines);
  if (!tax) return [];
  type Split = { account_id: number; amount: number; memo: string }[];
  const { taxAmount, split } = await request<{ taxAmount: number; split: Split }>(
    'POST',
    `/api/tax-codes/${tax.taxCodeId}/resolve-purchase-tax`,
    { base: centsToNumber(tax.base) },
  );
  if (toCents(taxAmount) === tax.tax)
    return split.map(({ account_id, amount, memo }) => {
      return { accountId: account_id, debitAmount: amount, creditAmount: 0, description: memo };
    });
  await taxCodesCache.reload();
  lines.changed();
  complainAbout(field('checkAmount'), 'The rate of this tax code has changed. Save again if the new amount is right.');
  return null;
}

function readPrintedCheck(): PrintedCheck {
  return {
    date: field('checkDate').value,
    payee: field('checkPayeeName').value.trim(),
    payeeAddress: readPayeeAddress(),
    amount: centsToDecimal(readAmountField(field('checkAmount'))!),
    memo: field('checkMemo').value.trim(),
    checkNumber: field('checkNumber').value.trim(),
    splitLines: lines.completeLines().map(({ line, cents, memo }) => ({
      accountName: lines.fieldsOf(line).account.selectedOptions[0]!.text,
      amount: centsToDecimal(cents),
      memo,
    })),
  };
}

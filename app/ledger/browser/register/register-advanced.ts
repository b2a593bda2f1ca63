// From a row of the register into the form for transactions of any number of lines, with what the row holds.

import { writeParty } from '../../../frame/browser/inputs/party-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import type { EntryLine, StoredEntry } from '../journal/journal-lines.ts';
import { readAccount } from './register-pickers.ts';
import { newEntry } from './register-posting.ts';
import { fieldOf, readRow } from './register-row.ts';
import { registerSplitRows } from './register-splits.ts';
import { register } from './register-state.ts';
import { hasTax } from './register-tax.ts';
import { cancelEditExcelRegisterRow, cancelExcelRegisterRow } from './typed-rows.ts';

/**
 * Carries what a register row holds into the transaction form, along three paths that keep one
 * order: open the form and stop if that is refused, fill it from the row, and only then cancel the
 * row, whose fields may be read until that point. Amounts travel as one signed number of cents,
 * seen from the register's own account: positive is a debit to it, negative a credit. Whichever
 * path fills in values from the row also marks the form dirty.
 */
type Row = HTMLTableRowElement;

const formId = 'enhancedTransactionModal';

/** Moves a new entry into the form, also half-typed. Its tax has lines of its own there, which follow from the whole row. */
export async function openAdvancedFromRegister(button: Element): Promise<void> {
  const row = button.closest<Row>('tr')!;
  // A row with tax must be complete: when readRow() gives null, no form opens and the row stays as
  // it is.
  if (hasTax(row)) {
    const typed = readRow(row);
    if (typed) await moveIntoForm(row, newEntry(register.account!.id, typed).entries);
    return;
  }
  const form = await import('../journal/transaction-form.ts');
  if (!(await form.openEnhancedTransactionModal())) return;
  fillHeader(row);
  document.getElementById('enhancedEntriesContainer')!.replaceChildren();
  const { value: name, dataset: party } = fieldOf(row, 'payee');
  const cents = centsOf(row);
  const add = (accountId: number | null, debitCents: number, memo = '') =>
    form.addEnhancedEntry(accountId ?? '', name, party.entityType, amount(debitCents), amount(-debitCents), memo);
  // A payment of 25.00 makes cents -2500, so this line becomes a credit of 25.00 and the other
  // side gets 2500, a debit.
  add(register.account!.id, cents);
  for (const split of registerSplitRows(row)) {
    const field = (part: string) => split.querySelector<HTMLInputElement>(`.register-split-${part}`)!;
    const share = parseAmount(field('amount').value) ?? 0;
    // The direction comes from the total: with a payment of 100.00 a share of 60.00 gives -(-1) *
    // 6000, a debit of 60.00. A negative share lands on the opposite side, and an empty one is
    // skipped.
    if (share !== 0) add(readAccount(field('account')), -Math.sign(cents) * share, field('memo').value);
  }
  if (!row.dataset.splitGroup) add(readAccount(fieldOf(row, 'account')), -cents);
  cancelExcelRegisterRow(button);
  unsavedChanges.markDirty(formId);
}

/** Moves a new entry that is complete into the form, where its class, its location and other values are chosen. */
export async function moveIntoForm(row: Row, lines: readonly EntryLine[]): Promise<void> {
  const form = await import('../journal/transaction-form.ts');
  if (!(await form.openEnhancedTransactionModal())) return;
  fillHeader(row);
  document.getElementById('enhancedEntriesContainer')!.replaceChildren();
  for (const { accountId, entityName, entityType, debitAmount, creditAmount, description } of lines)
    form.addEnhancedEntry(accountId, entityName ?? '', entityType ?? '', debitAmount, creditAmount, description ?? '');
  // cancelExcelRegisterRow() takes an element inside the row, and no button is at hand here, so
  // the first cell serves.
  cancelExcelRegisterRow(row.cells[0]!);
  unsavedChanges.markDirty(formId);
  document.querySelector<HTMLElement>(`#${formId} .tracking-fields .field:not(.hidden) select`)?.focus();
}

/** Opens a saved entry in the form, with what its row has changed. */
export async function openAdvancedFromEditRegister(button: Element, transactionId: number): Promise<void> {
  const row = button.closest<Row>('tr')!;
  const stored = await readStored(transactionId);
  if (!stored) return;
  const form = await import('../journal/transaction-form.ts');
  if (!(await form.openEditTransactionModal(stored))) return;
  // An untouched row adds nothing: the form keeps the stored entry and isn't marked dirty here.
  if (row.dataset.typed) {
    fillHeader(row);
    fillAmounts(row, stored);
    unsavedChanges.markDirty(formId);
  }
  cancelEditExcelRegisterRow(button);
}

async function readStored(transactionId: number): Promise<StoredEntry | null> {
  try {
    return await request<StoredEntry>('GET', `/api/transactions/${transactionId}`);
  } catch (error) {
    if (!isAborted(error)) showNotice('Could not load this transaction for editing. Please try again.', 'error');
    return null;
  }
}

function fillHeader(row: Row): void {
  const payee = fieldOf(row, 'payee');
  formField('Date').value = fieldOf(row, 'date').value;
  formField('Reference').value = fieldOf(row, 'ref').value;
  formField('Type').value = fieldOf(row, 'type').value;
  formField('Memo').value = fieldOf(row, 'memo').value.trim() || payee.value;
  writeParty(formField('Entity'), payee.value, payee.dataset.entityType, payee.dataset.entityId);
}

/** The form has its lines in the order of the record. */
function fillAmounts(row: Row, { entries }: StoredEntry): void {
  const cents = centsOf(row);
  const lines = document.querySelectorAll(`#${formId} .transaction-entry-row`);
  for (const [index, { id }] of entries.entries()) {
    const line = lines[index]!;
    // The dataset holds text, hence String(id). Each line but the row's own gets the full opposite
    // amount, which suits an entry of two lines: a deposit of 40.00 debits the row's line and
    // credits the other.
    const debitCents = String(id) === row.dataset.lineId ? cents : -cents;
    line.querySelector<HTMLInputElement>('.debit-input-enhanced')!.value = amount(debitCents);
    const credit = line.querySelector<HTMLInputElement>('.credit-input-enhanced')!;
    credit.value = amount(-debitCents);
    // Setting a value from code fires no event, so listeners are told here, once both fields of
    // the line are set.
    credit.dispatchEvent(new Event('input', { bubbles: true }));
  }
}

function centsOf(row: Row): number {
  const [payment, deposit] = [fieldOf(row, 'payment'), fieldOf(row, 'deposit')];
  return (parseAmount(deposit.value) ?? 0) - (parseAmount(payment.value) ?? 0);
}

/**
 * Called with a value and its negative, it fills at most one of debit and credit; zero leaves both
 * empty.
 */
function amount(cents: number): string {
  return cents > 0 ? centsToDecimal(cents) : '';
}

function formField(name: string): HTMLInputElement {
  return document.getElementById(`enhancedTransaction${name}`) as HTMLInputElement;
}

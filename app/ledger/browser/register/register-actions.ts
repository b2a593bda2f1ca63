// What can be done with the rows of the register, with the mouse and with the keys.

import { watchRowKeys, workOnce } from '../../../frame/browser/records/table-rows.ts';
import { advanceMark } from '../reconciliation/reconciliation-marks.ts';
import { deleteTransaction, editTransaction } from '../transactions/transaction-editing.ts';
import { openAdvancedFromEditRegister, openAdvancedFromRegister } from './register-advanced.ts';
import {
  addRegisterTransactionQuickEntry,
  copyLine,
  noteTyping,
  saveExcelRegisterRow,
  updateExcelRegisterRow,
} from './register-entry.ts';
import { clearRegisterFilters } from './register-filters.ts';
import { reloadRegister } from './register-loading.ts';
import {
  removeRegisterSplitLine,
  splitEntryRow,
  toggleRegisterSplit,
  updateRegisterSplitRemaining,
} from './register-splits.ts';
import { lineOfRow } from './register-table.ts';
import { cancelEditExcelRegisterRow, cancelExcelRegisterRow, rowOf } from './typed-rows.ts';

type Row = HTMLTableRowElement;

/** The buttons of all rows, by what they do. */
const actions: Record<string, (button: HTMLElement, row: Row) => unknown> = {
  save: (button, row) => (isEdit(row) ? updateExcelRegisterRow(button) : saveExcelRegisterRow(button)),
  cancel: (button, row) => (isEdit(row) ? cancelEditExcelRegisterRow(button) : cancelExcelRegisterRow(button)),
  advanced: (button, row) =>
    isEdit(row)
      ? openAdvancedFromEditRegister(button, Number(row.dataset.transactionId))
      : openAdvancedFromRegister(button),
  split: toggleRegisterSplit,
  'remove-split': removeRegisterSplitLine,
  edit: (_, row) => editTransaction(Number(row.dataset.transactionId)),
  copy: (_, row) => copyLine(lineOfRow(row)!),
  delete: (_, row) => deleteTransaction(Number(row.dataset.transactionId)),
  status(_, row) {
    const { id, is_reconciled: status } = lineOfRow(row)!;
    return toggleReconciliationStatusRegister(id, status);
  },
  'clear-filters': clearRegisterFilters,
};

/** Follows all rows of the register, those to come too. */
export function watchRegisterRows(body: HTMLTableSectionElement): void {
  body.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-action]');
    if (!button) return;
    const row = rowOf(button);
    void workOnce(row, () => actions[button.dataset.action!]!(button, row));
  });
  body.addEventListener('dblclick', ({ target }) => {
    const row = (target as Element).closest<Row>('.register-line');
    if (row && !(target as Element).closest('button')) press(row, 'edit');
  });
  body.addEventListener('keydown', (event) => {
    const row = rowOf(event.target as Element);
    if (!row.matches('.register-line')) handleTypingKey(event, row);
    else if (event.key === 'Insert') addRegisterTransactionQuickEntry(row);
  });
  body.addEventListener('input', ({ target }) => {
    noteTyping(target as Element);
    const row = rowOf(target as Element);
    if (row.matches('.register-entry-row')) updateRegisterSplitRemaining(row);
  });
  watchRowKeys(body, '.register-line', { Enter: '.edit', Delete: '.delete', ' ': '[data-action="status"]' });
}

/** Goes on to the next status of a line: not reconciled, pending, reconciled, and around. */
export async function toggleReconciliationStatusRegister(lineId: number, currentStatus: number): Promise<void> {
  const updated = await advanceMark(`/api/transaction-entries/${lineId}/reconciliation-status`, currentStatus);
  if (updated !== null) await reloadRegister();
}

/** Enter saves the row and Escape leaves it, from every field of it. Buttons keep their own Enter. */
function handleTypingKey(event: KeyboardEvent, row: Row): void {
  const field = event.target as Element;
  const isEnter = event.key === 'Enter' && !event.shiftKey && !event.isComposing && !field.matches('button');
  if ((!isEnter && event.key !== 'Escape') || isCreating(event)) return;
  event.preventDefault();
  const entryRow = row.matches('.register-split-row') ? splitEntryRow(row) : row;
  if (entryRow) press(entryRow, isEnter ? 'save' : 'cancel');
}

/** This very key has chosen to add what was typed to the list of payees or accounts. */
function isCreating({ defaultPrevented, target }: KeyboardEvent): boolean {
  return defaultPrevented && (target as Element).nextElementSibling?.querySelector('.add-new.selected') != null;
}

function press(row: Row, action: string): void {
  row.querySelector<HTMLElement>(`[data-action="${action}"]`)?.click();
}

function isEdit(row: Row): boolean {
  return row.matches('.excel-register-edit-row[data-transaction-id]');
}

// The rows of the register that are typed in, and how they go.
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { drawRegister, focusLine, registerBody, withCompanions } from './register-table.ts';

type Row = HTMLTableRowElement;

/** The name under which the page knows that something typed into the register is not saved. */
export const unsavedRows = 'registerTable';

export function typedRows(): Row[] {
  return [...registerBody().querySelectorAll<Row>('.excel-register-edit-row')];
}

export function rowOf(element: Element): Row {
  return element.closest<Row>('tr')!;
}

export function removeRow(row: Row): void {
  for (const part of withCompanions(row)) part.remove();
  noteSaved(row);
}

export function noteSaved(row: Row): void {
  delete row.dataset.typed;
  if (!typedRows().some(({ dataset }) => dataset.typed)) unsavedChanges.markClean(unsavedRows);
}

export function cancelExcelRegisterRow(button: Element): void {
  removeRow(rowOf(button));
  // The next key can begin another one.
  document.getElementById('registerAddLine')?.focus();
}

export function cancelEditExcelRegisterRow(button: Element): void {
  const row = rowOf(button);
  removeRow(row);
  drawRegister();
  focusLine(row.dataset.lineId);
}

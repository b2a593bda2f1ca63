// Typing into the register: new entries in a row at its end, saved ones in their own place. While an entry is being saved
// the next one can be typed already; a refused one comes back as it was, with the server's sentence below it.

import type { ConfirmOptions } from '../../../frame/browser/dialogs.ts';
import { drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { friendlyFetchError } from '../../../frame/browser/health/service-notices.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import { type EntryToSave, openSavedEntry, type StoredEntry, saveEntry } from '../journal/journal-lines.ts';
import { changedEntry, newEntry } from './register-posting.ts';
import { fieldOf, focusRow, makeRow, type RowStart, readRow } from './register-row.ts';
import { addRegisterSplitLine, setRegisterSplitMode, splitEntryRow } from './register-splits.ts';
import { memoOf, register } from './register-state.ts';
import { drawRegister, lineOfRow, registerBody, withCompanions } from './register-table.ts';
import { cancelEditExcelRegisterRow, noteSaved, removeRow, rowOf, typedRows, unsavedRows } from './typed-rows.ts';

type Row = HTMLTableRowElement;

unsavedChanges.init(unsavedRows, saveTypedRows);

/** What the rows that edit an entry have read of it. */
const edited = new WeakMap<Row, { entry: StoredEntry; lineId: number }>();
/** By them the server knows a row that is sent again after its answer was lost. */
const requestKeys = new WeakMap<Row, string>();
const savesUnderWay = new Set<Promise<boolean>>();
/** Sooner than this nobody has turned to the next entry. */
const soonMs = 300;

/** Has a row for a new entry at the end of the register. What was typed into the one that is there stays. */
export function addExcelStyleRegisterRow(start: Partial<RowStart> = {}): void {
  begin(start);
}

/** The same below one of the lines, with its date. */
export function addRegisterTransactionQuickEntry(below?: Row | null): void {
  if (isEntryBegun()) return;
  const line = lineOfRow(below ?? null);
  if (line) begin({ date: line.transaction_date, balance: line.balance }, below!);
  else begin();
}

/**
 * Posts the new entry of the row that the button stands in. The row for the next one is ready at once. An entry that needs
 * more than a row has fields for goes on in the form.
 */
export async function saveExcelRegisterRow(button: Element): Promise<void> {
  const row = rowOf(button);
  const entry = readEntry(row);
  if (!entry) return;
  if (register.needsTrackingFields) {
    const { moveIntoForm } = await import('./register-advanced.ts');
    await moveIntoForm(row, entry.entries);
    return;
  }
  const isDone = send(row, entry);
  begin({ date: entry.transactionDate }, withCompanions(row).at(-1));
  await isDone;
}

/** Turns the line of an entry of two lines into fields. False when the open register doesn't show the entry. */
export function editTransactionInline(transactionId: number, entry: StoredEntry): boolean {
  const line = register.lines.find((shown) => shown.transaction_id === transactionId);
  if (!line) return false;
  const open = registerBody().querySelector<Row>(`.excel-register-edit-row[data-line-id="${line.id}"]`);
  if (open) {
    focusRow(open);
    return true;
  }
  const row = makeRow({
    ...startFrom(line, entry),
    date: line.transaction_date,
    reference: line.reference ?? '',
    balance: line.balance,
    transactionId,
  });
  row.dataset.lineId = String(line.id);
  edited.set(row, { entry, lineId: line.id });
  registerBody().querySelector(`.register-line[data-line-id="${line.id}"]`)!.replaceWith(row);
  focusRow(row);
  return true;
}

/** Saves the entry that is edited in the row of the button. */
export async function updateExcelRegisterRow(button: Element): Promise<void> {
  const row = rowOf(button);
  if (!row.dataset.typed) {
    cancelEditExcelRegisterRow(button);
    return;
  }
  const entry = readEntry(row);
  if (entry) await send(row, entry);
}

/** Begins a new entry that is filled like the one of the line, except for its date and its reference. */
export async function copyLine(line: RegisterLine): Promise<void> {
  if (isEntryBegun()) return;
  const entry = await latest(copyLine, request<StoredEntry>('GET', `/api/transactions/${line.transaction_id}`));
  // Whoever didn't wait for it has begun to type.
  if (!entry || isEntryBegun()) return;
  const row = begin(startFrom(line, entry));
  const others = entry.entries.filter(({ id }) => id !== line.id);
  if (others.length < 2) return;
  setRegisterSplitMode(row, true);
  const sign = Math.sign(centsOf(line.debit_amount, line.credit_amount));
  for (const other of others) {
    addRegisterSplitLine(row, {
      memo: other.memo ?? '',
      amount: centsToDecimal(-sign * centsOf(other.debit, other.credit)),
      account: { id: other.account_id, name: other.account_name },
    });
  }
}

/** To be called for everything that is typed into a row. */
export function noteTyping(field: Element): void {
  // Working out an amount that nobody changed is no edit.
  if (field.matches('[data-unguarded]')) return;
  const row = rowOf(field);
  const entryRow = row.matches('.register-split-row') ? splitEntryRow(row) : row;
  if (entryRow) entryRow.dataset.typed = 'true';
  unsavedChanges.markDirty(unsavedRows);
}

/** Asks about what is typed and not saved. False when the user would rather go on with it. */
export async function mayDropTypedRows(): Promise<boolean> {
  // Saves under way decide first: asked now, the user might send the same entry again.
  await Promise.all(savesUnderWay);
  return unsavedChanges.checkBeforeClose(unsavedRows);
}

/** Drops all that is typed, as when another register opens. */
export function dropTypedRows(): void {
  for (const row of typedRows()) removeRow(row);
}

/** Puts an empty row behind the given one, or at the end, and the focus into it. One that was begun already stays. */
function begin(start: Partial<RowStart> = {}, after?: Row): Row {
  const open = openRow();
  if (open?.dataset.typed) {
    focusRow(open);
    return open;
  }
  if (open) removeRow(open);
  const date = open ? fieldOf(open, 'date').value : todayLocal();
  const balance = register.lines.at(-1)?.balance ?? register.openingBalance;
  const row = makeRow({ date, balance, ...start });
  const belowLine = after?.dataset.lineId ?? after?.dataset.belowLine;
  if (belowLine) row.dataset.belowLine = belowLine;
  if (after?.isConnected) after.after(row);
  else registerBody().append(row);
  focusRow(row);
  return row;
}

/** True, with a word to the user, while another new entry is half typed. */
function isEntryBegun(): boolean {
  const open = openRow();
  if (!open?.dataset.typed) return false;
  focusRow(open);
  showNotice('Save or cancel the entry that you have begun first', 'info');
  return true;
}

/** The row for the next new entry. Those that are being saved or came back don't count. */
function openRow(): Row | null {
  return registerBody().querySelector<Row>('.register-entry-row:not([inert], .saved, .refused)');
}

function startFrom(line: RegisterLine, entry: StoredEntry): Partial<RowStart> {
  const own = entry.entries.find(({ id }) => id === line.id);
  const other = entry.entries.find(({ id }) => id !== line.id);
  const party = own?.entity_id ? own : entry;
  return {
    payee: { name: line.entity_name ?? '', type: party.entity_type, id: party.entity_id },
    type: line.transaction_type ?? undefined,
    memo: memoOf(line),
    cents: centsOf(line.debit_amount, line.credit_amount),
    account: other && { id: other.account_id, name: other.account_name },
  };
}

function centsOf(debit: string, credit: string): number {
  return toCents(debit)! - toCents(credit)!;
}

/** Null when something is missing: the user has been told. */
function readEntry(row: Row): EntryToSave | null {
  const typed = readRow(row);
  if (!typed) return null;
  const stored = edited.get(row);
  return stored ? changedEntry(stored.entry, stored.lineId, typed) : newEntry(register.account!.id, typed);
}

/**
 * Answers whether the entry was saved. Its row goes as soon as the register shows the line. `agreed` has the titles of the
 * questions that the user has answered with yes.
 */
async function send(row: Row, entry: EntryToSave, agreed: readonly string[] = []): Promise<boolean> {
  for (const part of withCompanions(row)) {
    if (part.matches('.register-row-message')) part.remove();
    else part.inert = true;
  }
  // One after the other: entries of a day stand in the order in which they were posted.
  const sentAt = performance.now();
  const save = Promise.all(savesUnderWay).then(() => transmit(row, entry, sentAt, agreed));
  savesUnderWay.add(save);
  const isSaved = await save;
  savesUnderWay.delete(save);
  return isSaved;
}

async function transmit(row: Row, entry: EntryToSave, sentAt: number, agreed: readonly string[]): Promise<boolean> {
  let question: ConfirmOptions | undefined;
  const ask = async (asked: ConfirmOptions) => {
    if (!agreed.includes(asked.title)) question = asked;
    return !question;
  };
  try {
    const saved = await saveEntry(entry, requestKeyOf(row), ask);
    if (!saved) {
      askInRow(row, question!, agreed);
      return false;
    }
    row.dataset.savedId = String(saved.id);
    row.classList.add('saved');
    noteSaved(row);
    return true;
  } catch (error) {
    takeBack(row, sentAt, error);
    // The user may have gone on to another view.
    if (!row.checkVisibility())
      showFailure(error, `The entry in the register${error instanceof RequestError ? ' was not saved' : ''}: `);
    return false;
  }
}

function requestKeyOf(row: Row): string {
  const key = requestKeys.get(row) ?? newRequestKey();
  requestKeys.set(row, key);
  return key;
}

/**
 * Puts a question below the row that it is about. Whoever types the next entry already goes on with it: the focus stays
 * where it is, so that no key meant for a field gives the answer.
 */
function askInRow(row: Row, { title, message, confirmText }: ConfirmOptions, agreed: readonly string[]): void {
  const agree = async () => {
    // The row may have been changed since.
    const entry = readEntry(row);
    if (entry) await send(row, entry, [...agreed, title]);
  };
  giveBack(row);
  const place = showBelow(row, html`${title}. ${message} ${rowAnswer(confirmText!, agree)}`);
  if (document.activeElement === document.body) place.focus();
}

/** Gives a row that was not saved back to the user, who may have begun the next one. */
function takeBack(row: Row, sentAt: number, error: unknown): void {
  giveBack(row);
  const savedId = error instanceof RequestError && error.body?.savedRecord?.id;
  const openSaved = () => {
    removeRow(row);
    drawRegister();
    return openSavedEntry(savedId);
  };
  showBelow(row, [friendlyFetchError(error), savedId ? rowAnswer('Open the saved entry', openSaved) : nothing]);
  const next = openRow();
  if (next?.contains(document.activeElement)) {
    // Its first keys may be on their way. In this row they would replace what stands there.
    if (next.dataset.typed || performance.now() - sentAt > soonMs) return;
    removeRow(next);
  } else if (document.activeElement !== document.body) return;
  focusRow(row);
}

function giveBack(row: Row): void {
  for (const part of withCompanions(row)) part.inert = false;
  row.classList.add('refused');
}

function showBelow(row: Row, content: unknown): HTMLElement {
  const message = drawInto(
    document.createElement('tbody'),
    html`<tr class="register-row-message"><td colspan="11" role="alert" tabindex="-1">${content}</td></tr>`,
  );
  withCompanions(row).at(-1)!.after(message);
  return message.querySelector('td')!;
}

function rowAnswer(text: string, answer: () => unknown): TemplateResult {
  return html`<button type="button" class="btn btn-small" @click=${answer}>${text}</button>`;
}

/** Saves what is typed, for somebody who is about to leave it. What is on its way already counts too. */
async function saveTypedRows(): Promise<boolean> {
  const rows = typedRows().filter((row) => row.dataset.typed && !row.inert);
  const results = rows.map((row) => {
    const entry = readEntry(row);
    return entry !== null && send(row, entry);
  });
  return (await Promise.all([...results, ...savesUnderWay])).every(Boolean);
}

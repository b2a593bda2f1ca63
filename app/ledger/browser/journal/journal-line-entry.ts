// Writing the lines of a journal entry, by keyboard alone if the user likes: an amount stands on one side, an empty line
// waits below the last one, and a fresh line offers the amount that is missing.

import { suggestAmounts, withdrawSuggestions } from '../../../frame/browser/inputs/suggested-amount.ts';
import { closeModal, isModalOpen, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { parseAmount } from '../../../frame/common/money.ts';
import { addAccountFor } from '../accounts/missing-account.ts';
import { balanceSuggestion } from './balance-suggestion.ts';
import type { JournalLineTable } from './journal-line-table.ts';
import type { StoredEntry } from './journal-lines.ts';

/** Opens a form that may be open already: what was typed there is saved or given up first, as the user says. */
export async function openAfresh(modalId: string, entry?: StoredEntry, ...more: unknown[]): Promise<boolean> {
  if (isModalOpen(modalId) && !(await closeModal(modalId))) return false;
  return openModal(modalId, entry, ...more);
}

/** Lets Ctrl+Enter save from every field, also where Enter alone chooses from a list. */
export function saveByCtrlEnter(modal: HTMLElement): void {
  const save = (event: KeyboardEvent) => {
    // The list takes its choice first.
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) setTimeout(() => saveModal(modal.id));
  };
  modal.addEventListener('keydown', save, { capture: true });
}

/** Follows what the user does in the table's lines, those added later too. */
export function watchLineEntry(table: JournalLineTable): void {
  const listen = <Kind extends Event>(
    type: string,
    follow: (line: HTMLElement, event: Kind) => void,
    capture = false,
  ) =>
    table.container.addEventListener(
      type,
      (event) => {
        const line = table.lineOf(event.target as Element);
        if (line) follow(line, event as Kind);
      },
      { capture },
    );
  suggestAmounts(table, balanceSuggestion(table));
  // Before the table adds up what the fields hold.
  listen('input', (line, event) => followEdit(table, line, event), true);
  listen('change', (line, event) => followEdit(table, line, event), true);
  listen<KeyboardEvent>('keydown', (line, event) => {
    if (!event.altKey || event.code !== 'KeyC') return;
    event.preventDefault();
    copyAccountToEmpty(table, line);
  });
  listen('click', (line, { target }) => {
    const action = (target as Element).closest<HTMLElement>('[data-line-action]')?.dataset.lineAction;
    if (action === 'copyAccount') copyAccountToEmpty(table, line);
    if (action === 'addAccount') void addAccountTo(table, line);
  });
}

/** Opens the form for a new account and chooses the account on this line. */
export async function addAccountTo(table: JournalLineTable, line: Element): Promise<void> {
  const { account, debit } = table.fieldsOf(line);
  await addAccountFor(account, { goOn: () => debit.focus() });
}

function copyAccountToEmpty(table: JournalLineTable, line: Element): void {
  const { value } = table.fieldsOf(line).account;
  if (value === '') {
    showNotice('Select an account first', 'info');
    return;
  }
  const empty = table
    .lines()
    .map((each) => table.fieldsOf(each).account)
    .filter((account) => account.value === '');
  for (const account of empty) {
    account.value = value;
    account.dispatchEvent(new Event('change', { bubbles: true }));
  }
  showNotice(empty.length > 0 ? `Copied account to ${empty.length} empty line(s)` : 'No empty lines to fill', 'info');
}

function followEdit(table: JournalLineTable, line: HTMLElement, event: Event): void {
  const { debit, credit } = table.fieldsOf(line);
  const { target } = event;
  if (event.type === 'input' && target === debit) emptyOtherSide(line, debit, credit);
  if (event.type === 'input' && target === credit) emptyOtherSide(line, credit, debit);
}

/** An amount takes the place of the one on the other side, and any key that of an offer. */
function emptyOtherSide(line: Element, edited: HTMLInputElement, other: HTMLInputElement): void {
  if (!withdrawSuggestions(line) && (parseAmount(edited.value) ?? 0) > 0) other.value = '';
}

// A fresh line offers the amount that is missing for the entry to balance. It stays an offer until the user accepts it
// or begins to type.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { JournalLineTable } from './journal-line-table.ts';

const hint = 'Suggested amount to balance this entry — type to change';

/** Puts the missing amount into a line that has neither account nor amount. True when it did. */
export function suggestBalance(table: JournalLineTable, line: Element): boolean {
  const { account, debit, credit } = table.fieldsOf(line);
  if (account.value !== '' || debit.value.trim() !== '' || credit.value.trim() !== '') return false;
  const { debitCents, creditCents } = table.totals(line);
  if (debitCents === creditCents) return false;
  const field = debitCents > creditCents ? credit : debit;
  field.value = centsToDecimal(Math.abs(debitCents - creditCents));
  field.dataset.autoBalance = '1';
  field.classList.add('journal-autobalance');
  field.title = hint;
  return true;
}

export function isSuggested(field: HTMLElement): boolean {
  return field.dataset.autoBalance === '1';
}

/** The amount is the user's from now on. */
export function clearAutoBalanceMark(field: HTMLElement): void {
  if (!isSuggested(field)) return;
  delete field.dataset.autoBalance;
  field.classList.remove('journal-autobalance');
  field.title = '';
}

/** Takes an offer back. True when there was one. */
export function withdrawSuggestion(field: HTMLInputElement): boolean {
  if (!isSuggested(field)) return false;
  clearAutoBalanceMark(field);
  field.value = '';
  return true;
}

/** Takes back what was offered to a line that got no account. True when there was something. */
export function withdrawUnused(table: JournalLineTable, line: Element): boolean {
  const { account, debit, credit } = table.fieldsOf(line);
  if (account.value !== '') return false;
  return [debit, credit].map(withdrawSuggestion).includes(true);
}

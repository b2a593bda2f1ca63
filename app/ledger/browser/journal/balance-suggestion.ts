// A fresh line of a journal entry offers the amount that is missing for the entry to balance.
import type { SuggestionRules } from '../../../frame/browser/inputs/suggested-amount.ts';
import type { JournalLineTable } from './journal-line-table.ts';

export function balanceSuggestion(table: JournalLineTable): SuggestionRules {
  return {
    hint: 'Suggested amount to balance this entry — type to change',
    mark: 'autoBalance',
    className: 'journal-autobalance',
    keeps: (line) => Number(table.fieldsOf(line).account.value) > 0,
    find(line) {
      const { account, debit, credit } = table.fieldsOf(line);
      if (account.value !== '' || debit.value.trim() !== '' || credit.value.trim() !== '') return null;
      const { debitCents, creditCents } = table.totals(line);
      return { field: debitCents > creditCents ? credit : debit, cents: Math.abs(debitCents - creditCents) };
    },
  };
}

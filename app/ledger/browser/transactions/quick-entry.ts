// Templates for transactions that many companies enter every day. The user adds the amounts.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { addEnhancedEntry, openEnhancedTransactionModal } from '../journal/transaction-form.ts';

interface Template {
  type: string;
  memo: string;
  /** The accounts are chosen by their names; a company without one chooses another itself. */
  lines: { account: string; memo: string }[];
}

const templates: Record<string, Template> = {
  'cash-sale': {
    type: 'Cash Sale',
    memo: 'Cash sale transaction',
    lines: [
      { account: 'Cash', memo: 'Cash received from customer' },
      { account: 'Sales Revenue', memo: 'Revenue from sale' },
    ],
  },
  expense: {
    type: 'Expense',
    memo: 'Business expense payment',
    lines: [
      { account: 'Office Expenses', memo: 'Business expense' },
      { account: 'Cash', memo: 'Cash payment' },
    ],
  },
};

/** Opens the form for a new transaction, filled from the template of that kind. */
export async function createQuickEntry(kind: string): Promise<void> {
  if (!(await openEnhancedTransactionModal())) return;
  field('Date').value = todayLocal();
  document.getElementById('enhancedEntriesContainer')!.replaceChildren();
  const template = Object.hasOwn(templates, kind) ? templates[kind] : undefined;
  if (!template) return;
  field('Type').value = template.type;
  field('Memo').value = template.memo;
  for (const { account, memo } of template.lines) addEnhancedEntry(account, '', '', '', '', memo);
}

function field(name: string): HTMLInputElement {
  return document.getElementById(`enhancedTransaction${name}`) as HTMLInputElement;
}

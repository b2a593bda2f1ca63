/** The types are called as in charts of older versions. */
const typesByWord: readonly [words: readonly string[], type: string][] = [
  [['bank', 'cash', 'receivable', 'inventory', 'asset', 'equipment'], 'Current Assets'],
  [['payable', 'loan', 'liability', 'note', 'credit card'], 'Current Liabilities'],
  [['equity', 'capital', 'retained', 'earnings'], 'Equity'],
  [['income', 'revenue', 'sales'], 'Income'],
  [['expense', 'cost', 'depreciation', 'payroll'], 'Expenses'],
];

const presentTypes: Readonly<Record<string, string>> = {
  'Current Assets': 'Other Current Asset',
  'Current Liabilities': 'Other Current Liability',
  Expenses: 'Expense',
};

function typeByWords(name: string): string | undefined {
  const text = name.toLowerCase();
  return typesByWord.find(([words]) => words.some((word) => text.includes(word)))?.[1];
}

/** For accounts of a trial balance of which only the name and the balance are known. */
export function deriveAccountType(name: string, debit: number, credit: number): string {
  return typeByWords(name) ?? (debit > credit ? 'Current Assets' : 'Current Liabilities');
}

/** The same as a type that people may choose. */
export function suggestTypeOfBalance(name: string, debit: number, credit: number): string {
  const type = deriveAccountType(name, debit, credit);
  return presentTypes[type] ?? type;
}

/** For accounts that transactions name: most of those that a chart lacks are for costs. */
export function suggestTypeOfEntries(name: string, debits: number, credits: number): string {
  const type = typeByWords(name) ?? (debits >= credits ? 'Expense' : 'Income');
  return presentTypes[type] ?? type;
}

const typesByWord: readonly [words: readonly string[], type: string][] = [
  [['bank', 'cash', 'receivable', 'inventory', 'asset', 'equipment'], 'Current Assets'],
  [['payable', 'loan', 'liability', 'note', 'credit card'], 'Current Liabilities'],
  [['equity', 'capital', 'retained', 'earnings'], 'Equity'],
  [['income', 'revenue', 'sales'], 'Income'],
  [['expense', 'cost', 'depreciation', 'payroll'], 'Expenses'],
];

/** For accounts of which only the name and the balance are known. */
export function deriveAccountType(name: string, debit: number, credit: number): string {
  const text = name.toLowerCase();
  const byName = typesByWord.find(([words]) => words.some((word) => text.includes(word)));
  return byName?.[1] ?? (debit > credit ? 'Current Assets' : 'Current Liabilities');
}

// The classes of accounts in the order of the statements, and their colours on screen.
import { assetTypes, expenseTypes, incomeTypes, liabilityTypes } from '../../common/account-types.ts';

interface AccountCategory {
  key: string;
  name: string;
  types: readonly string[];
}

export const accountCategories: readonly AccountCategory[] = [
  { key: 'assets', name: 'Assets', types: assetTypes },
  { key: 'liabilities', name: 'Liabilities', types: liabilityTypes },
  { key: 'equity', name: 'Equity', types: ['Equity'] },
  { key: 'income', name: 'Income', types: incomeTypes },
  { key: 'expenses', name: 'Expenses', types: expenseTypes },
];

/** The style class that colours a type: its own, or that of its category. */
export function typeColourClass(type: string): string {
  const category = accountCategories.find(({ types }) => types.includes(type));
  return getAccountTypeClass(type) ?? getAccountTypeClass(category?.name ?? '') ?? '';
}

/** The style class of a type or a category by its name; null for types that have none of their own. */
function getAccountTypeClass(type: string): string | null {
  const name = type.toLowerCase();
  if (name.includes('asset')) return 'type-assets';
  if (name.includes('liabilit')) return 'type-liabilities';
  if (name.includes('equity')) return 'type-equity';
  if (name.includes('income') || name.includes('revenue')) return 'type-income';
  if (name.includes('cost of goods') || name === 'cogs') return 'type-cogs';
  return name.includes('expense') ? 'type-expenses' : null;
}

// The classes of account types and their normal sides: the one list behind every balance, on the server and in the page.
import { accountTypesByClass } from '../../frame/common/account-types.ts';

const { assets, liabilities, income, expenses } = accountTypesByClass;

// Accounts of older versions and of imports may carry plural forms. They keep counting with their class.
export const assetTypes: readonly string[] = [...assets, 'Current Assets', 'Fixed Assets'];
export const liabilityTypes: readonly string[] = [
  ...liabilities,
  'Current Liabilities',
  'Long-term Liabilities',
  'Long Term Liabilities',
];
export const incomeTypes: readonly string[] = income;
export const expenseTypes: readonly string[] = [...expenses, 'Expenses'];
/** Closings bring accounts of these types to zero; the others are those of the balance sheet. */
export const incomeStatementTypes: readonly string[] = [...incomeTypes, ...expenseTypes];

const debitIncreaseTypes = [...assetTypes, ...expenseTypes];

/** True when debits make the balance of such an account grow; every other type, an unknown one too, grows with credits. */
export function isDebitIncreaseType(accountType: string | null | undefined): boolean {
  return debitIncreaseTypes.includes(accountType ?? '');
}

export function isIncomeStatementType(accountType: string): boolean {
  return incomeStatementTypes.includes(accountType);
}

/** How a line changes the balance of an account of that type. */
export function balanceDelta(accountType: string | null | undefined, debit: number, credit: number): number {
  return isDebitIncreaseType(accountType) ? debit - credit : credit - debit;
}

// The same lists for SQL, to stand after `account_type IN`.
export const DEBIT_INCREASE_TYPES_SQL = sqlList(debitIncreaseTypes);
export const LIABILITY_TYPES_SQL = sqlList(liabilityTypes);
export const INCOME_TYPES_SQL = sqlList(incomeTypes);
export const EXPENSE_TYPES_SQL = sqlList(expenseTypes);

/** Whether the row `account` has statements to be reconciled with. */
export const isReconcilableSql =
  "(account.is_bank_account OR account.account_type IN ('Bank', 'Credit Card', 'Line of Credit'))";

function sqlList(types: readonly string[]): string {
  return `(${types.map((type) => `'${type}'`).join(', ')})`;
}

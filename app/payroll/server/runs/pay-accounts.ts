// The accounts that payroll posts to: the company's own where its chart has them, else created with the first pay.
import type { AccountType } from '../../../frame/common/account-types.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { expenseTypes, LIABILITY_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { type PayableAccount, payableAccounts } from './pay-lines.ts';
import type { PartAccount } from './run-entry.ts';

export interface ExpenseAccountSpec {
  /** The name of the standard account. */
  account: string;
  number: number;
  /** Names of accounts that are plainly for this purpose, in lower case, for LIKE. */
  match: readonly string[];
}

export const wageExpense: ExpenseAccountSpec = {
  account: 'Salaries and Wages',
  number: 6000,
  match: ['salaries%', 'wages%', 'salary%', '% wages', '% salaries', 'payroll expense%', 'gross payroll%'],
};

export const payrollTaxExpense: ExpenseAccountSpec = {
  account: 'Payroll Taxes',
  number: 6050,
  match: ['payroll tax%', 'employer%tax%', 'taxes%payroll%', 'fica%'],
};

/** Which accounts may carry wages and payroll taxes. */
export const PAYCHECK_EXPENSE_TYPES = expenseTypes;

/** Whether the row `account` may take what is withheld: it is owed, but to no vendor, card or lender's line, and no sales tax. */
export const isPayableSql = `(account.account_type IN ${LIABILITY_TYPES_SQL}
  AND account.account_type NOT IN ('Accounts Payable', 'Credit Card', 'Line of Credit')
  AND account.account_name !~* 'sales[ -]?tax')`;

/** The account of that name, whatever its type, or a new one that goes again when the caller's transaction fails. */
export function getOrCreatePaycheckAccount(
  client: Transaction,
  companyId: number,
  name: string,
  type: AccountType,
  preferredNumber?: number,
): Promise<number> {
  return findOrCreateAccount(client, companyId, { name, type, ...(preferredNumber && { number: preferredNumber }) });
}

export async function findPaycheckExpenseAccount(
  runner: Runner,
  companyId: number,
  { match }: ExpenseAccountSpec,
): Promise<number | null> {
  const { rows } = await runner.query<{ id: number }>(
    `SELECT id FROM accounts
     WHERE company_id = $1 AND account_type = ANY ($2) AND lower(btrim(account_name)) LIKE ANY ($3)
       AND is_active IS NOT FALSE
     ORDER BY account_number, id LIMIT 1`,
    [companyId, PAYCHECK_EXPENSE_TYPES, match],
  );
  return rows[0]?.id ?? null;
}

/** The account that was chosen, or else the company's usual one. */
export async function resolveExpenseAccount(
  client: Transaction,
  companyId: number,
  chosenId: number | null,
  spec: ExpenseAccountSpec,
): Promise<number> {
  if (chosenId !== null) {
    const { rowCount } = await client.query(
      'SELECT FROM accounts WHERE id = $1 AND company_id = $2 AND account_type = ANY ($3)',
      [chosenId, companyId, PAYCHECK_EXPENSE_TYPES],
    );
    if (rowCount > 0) return chosenId;
    throw badRequest(`${spec.account} must be an expense account`);
  }
  const found = await findPaycheckExpenseAccount(client, companyId, spec);
  return found ?? getOrCreatePaycheckAccount(client, companyId, spec.account, 'Expense', spec.number);
}

export function getPayableAccount(client: Transaction, companyId: number, payable: PayableAccount): Promise<number> {
  const { name, number } = payableAccounts[payable];
  return getOrCreatePaycheckAccount(client, companyId, name, 'Other Current Liability', number);
}

/** What the accounts of an entry are called, for whoever shows one that isn't posted yet: nothing is created. */
export async function nameAccounts(runner: Runner, companyId: number): Promise<(account: PartAccount) => string> {
  const [wageId, taxId] = [
    await findPaycheckExpenseAccount(runner, companyId, wageExpense),
    await findPaycheckExpenseAccount(runner, companyId, payrollTaxExpense),
  ];
  const { rows } = await runner.query<{ id: number; account_name: string }>(
    'SELECT id, account_name FROM accounts WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, [wageId, taxId]],
  );
  const nameOf = (id: number | null, usual: string) => rows.find((row) => row.id === id)?.account_name ?? usual;
  return (account) => {
    if (typeof account === 'number') return nameOf(account, '');
    if (account === 'wages') return nameOf(wageId, wageExpense.account);
    if (account === 'taxes') return nameOf(taxId, payrollTaxExpense.account);
    return payableAccounts[account === 'paid' ? 'net' : account].name;
  };
}

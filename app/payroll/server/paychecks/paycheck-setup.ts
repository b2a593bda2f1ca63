// What the form of a paycheck needs to open ready to type.
import { database } from '../../../frame/server/database.ts';
import type { AccountChoice, LineDefaults, PaycheckDetail, PaycheckSetup } from '../../common/paychecks.ts';
import {
  findPaycheckExpenseAccount,
  isPayableSql,
  PAYCHECK_EXPENSE_TYPES,
  payrollTaxExpense,
  wageExpense,
} from '../runs/pay-accounts.ts';
import { type PayableAccount, payableAccounts, paycheckKeys, payLines } from '../runs/pay-lines.ts';

/**
 * The flags are worked out by the query in readAccounts and sort the accounts into the form's
 * lists. One account may carry several of them.
 */
interface AccountRow extends AccountChoice {
  is_bank: boolean;
  is_payable: boolean;
  is_expense: boolean;
}

export async function readPaycheckSetup(companyId: number): Promise<PaycheckSetup> {
  // None of these reads needs the result of another, so they run side by side. If one fails, the
  // whole setup fails.
  const [accounts, employees, last_paychecks, wageId, taxId] = await Promise.all([
    readAccounts(companyId),
    readEmployees(companyId),
    readLastPaychecks(companyId),
    findPaycheckExpenseAccount(database, companyId, wageExpense),
    findPaycheckExpenseAccount(database, companyId, payrollTaxExpense),
  ]);
  // The same list serves as the choices for liabilities and as the pool in which defaults are
  // looked up, so a default that is found is also one that the form offers.
  const payables = accounts.filter((account) => account.is_payable);
  return {
    employees,
    bank_accounts: accounts.filter((account) => account.is_bank).map(choiceOf),
    liability_accounts: payables.map(choiceOf),
    expense_accounts: accounts.filter((account) => account.is_expense).map(choiceOf),
    lines: paycheckKeys.map((key) => {
      // The line's payable names the account that it is owed to, and defaultsOf turns that into a
      // name and an id.
      const { kind, label, payable } = payLines[key];
      return { kind, key, label, ...defaultsOf(payable, payables) };
    }),
    other_deduction: defaultsOf('deductions', payables),
    wage_expense: { default_account_name: wageExpense.account, default_account_id: wageId },
    tax_expense: { default_account_name: payrollTaxExpense.account, default_account_id: taxId },
    last_paychecks,
  };
}

/**
 * The fields are picked one by one because a whole AccountRow would also pass as an AccountChoice,
 * and its flags would then go out with the answer.
 */
function choiceOf({ id, account_number, account_name }: AccountChoice): AccountChoice {
  return { id, account_number, account_name };
}

/**
 * Accounts are matched by name, whatever the case and the spaces around it, and the first in the
 * order of readAccounts wins. Without a match the name is still given, with a null id: a new
 * company gets 'Federal Payroll Taxes Payable' and null.
 */
function defaultsOf(payable: PayableAccount, accounts: readonly AccountChoice[]): LineDefaults {
  const { name } = payableAccounts[payable];
  const found = accounts.find((account) => account.account_name.trim().toLowerCase() === name.toLowerCase());
  return { default_account_name: name, default_account_id: found?.id ?? null };
}

async function readAccounts(companyId: number): Promise<AccountRow[]> {
  // IS NOT FALSE also keeps accounts whose is_active is null.
  const { rows } = await database.query<AccountRow>(
    `SELECT id, account_number, account_name, account_type = 'Bank' OR is_bank_account IS TRUE AS is_bank,
       ${isPayableSql} AS is_payable, account_type = ANY ($2) AS is_expense
     FROM accounts account WHERE company_id = $1 AND is_active IS NOT FALSE
     ORDER BY account_number, account_name`,
    [companyId, PAYCHECK_EXPENSE_TYPES],
  );
  return rows;
}

async function readEmployees(companyId: number): Promise<PaycheckSetup['employees']> {
  // concat_ws leaves out a null name together with its space.
  const { rows } = await database.query<PaycheckSetup['employees'][number]>(
    `SELECT id, concat_ws(' ', first_name, last_name) AS employee_name, employee_number FROM employees
     WHERE company_id = $1 AND is_active ORDER BY last_name, first_name, id`,
    [companyId],
  );
  return rows;
}

/**
 * Of everybody who still works here. A paycheck that was taken back is no model for the next one. One that was written late
 * is among the last ten that were written: looking through five years of them would keep the form waiting.
 */
async function readLastPaychecks(companyId: number): Promise<PaycheckSetup['last_paychecks']> {
  const { rows } = await database.query<{ employee_id: number; pay_date: string; detail: PaycheckDetail }>(
    `SELECT employee.id AS employee_id, last.run_date AS pay_date, paycheck_detail AS detail
     FROM employees employee CROSS JOIN LATERAL (
       SELECT line.id, run_date FROM (
         SELECT id, payroll_import_id FROM payroll_import_employees
         WHERE employee_id = employee.id AND paycheck_detail IS NOT NULL ORDER BY id DESC LIMIT 10
       ) line JOIN payroll_imports run ON run.id = payroll_import_id AND status = 'completed'
       ORDER BY run_date DESC, line.id DESC LIMIT 1
     ) last JOIN payroll_import_employees paycheck ON paycheck.id = last.id
     WHERE employee.company_id = $1 AND is_active`,
    [companyId],
  );
  // The employee's id becomes the key and leaves the value. Somebody without a paycheck has no
  // entry at all, so a new company gets an empty object.
  return Object.fromEntries(rows.map(({ employee_id, ...last }) => [employee_id, last]));
}

// The accounts that taxes and the discounts of purchases are posted to: found by their names, as charts of all origins
// have them, or created.
import type { Transaction } from '../../frame/server/database.ts';
import { LIABILITY_TYPES_SQL } from '../../ledger/common/account-types.ts';
import { findOrCreateAccount, type NeededAccount } from '../../ledger/server/accounts/posting-accounts.ts';

/** Owes the tax that a component collects on sales. */
export function getOrCreateTaxPayableAccount(client: Transaction, companyId: number, name: string): Promise<number> {
  return findOrCreateAccount(client, companyId, { ...taxPayable, name });
}

/** Holds the tax on purchases that a component claims back, its input tax credit. */
export function getOrCreateItcAccount(client: Transaction, companyId: number, name: string): Promise<number> {
  const type = 'Other Current Asset';
  return findOrCreateAccount(client, companyId, { name, type, subtype: 'Sales Tax Recoverable' });
}

/** Owes the sales tax for which no component names an account. */
export function getOrCreateSalesTaxPayableAccount(client: Transaction, companyId: number): Promise<number> {
  return findOrCreateAccount(client, companyId, salesTaxPayable);
}

/** The cost of tax on purchases that nobody gives back. */
export function getOrCreateSalesTaxExpenseAccount(client: Transaction, companyId: number): Promise<number> {
  return findOrCreateAccount(client, companyId, salesTaxExpense);
}

/** What vendors take off their bills. */
export function getOrCreatePurchaseDiscountAccount(client: Transaction, companyId: number): Promise<number> {
  return findOrCreateAccount(client, companyId, purchaseDiscounts);
}

const taxPayable = { type: 'Other Current Liability', subtype: 'Sales Tax Payable' } as const;

/** Names that speak of sales tax, and those of other taxes, which may share words with them. */
const namesSalesTax = "account_name ~* 'sales[ -]?tax'";
const namesOtherTax = "account_name ~* 'payroll|withh|income tax|property tax'";

/** Whether the row `account` owes sales tax. Whole words: "First Mortgage" and "Private Loan" hold "rst" and "vat" too. */
export const isSalesTaxPayableSql = String.raw`account.account_type IN ${LIABILITY_TYPES_SQL}
    AND (${namesSalesTax} OR account_name ~* '\m(gst|hst|pst|qst|rst|vat)\M' OR account_subtype = 'Sales Tax Payable')
    AND NOT ${namesOtherTax} AND account_name !~* 'expense|paid \(itc\)|recoverable'`;

const salesTaxPayable: NeededAccount = {
  ...taxPayable,
  name: 'Sales Tax Payable',
  servesToo: isSalesTaxPayableSql,
  preference: `is_active IS FALSE,
    CASE
      WHEN lower(btrim(account_name)) = 'sales tax payable' THEN 0
      WHEN ${namesSalesTax} THEN 1
      WHEN account_subtype = 'Sales Tax Payable' THEN CASE WHEN account_name ~* 'gst|hst' THEN 2 ELSE 3 END
      ELSE 4
    END, id`,
};

const salesTaxExpense: NeededAccount = {
  name: 'Sales Tax Expense',
  type: 'Expense',
  subtype: 'Other Expenses',
  servesToo: String.raw`account_type IN ('Expense', 'Expenses') AND account_name ~* '\mtax(es)?\M.*expense'
    AND NOT ${namesOtherTax}`,
  preference: `is_active IS FALSE, ${namesSalesTax} DESC, id`,
};

const purchaseDiscounts: NeededAccount = {
  name: 'Purchase Discounts',
  type: 'Income',
  subtype: 'Other Income',
  servesToo: "account_name ~* 'purchase.*discount|discount.*received'",
};

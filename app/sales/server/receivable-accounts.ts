// Which receivable account a customer's document posts to.
import { database, type Runner, type Transaction } from '../../frame/server/database.ts';
import { readId } from '../../frame/server/routes.ts';
import {
  contraReceivableSql,
  findOrCreateAccount,
  receivableAccount,
} from '../../ledger/server/accounts/posting-accounts.ts';

/** The id when it names an account that may carry an invoice's receivable, else null. */
export async function validateArAccountId(
  companyId: number,
  arAccountId: unknown,
  runner: Runner = database,
): Promise<number | null> {
  const id = readId(arAccountId);
  if (id === null) return null;
  const { rowCount } = await runner.query(
    `SELECT FROM accounts WHERE id = $1 AND company_id = $2 AND account_type = 'Accounts Receivable'
       AND is_active IS NOT FALSE AND NOT ${contraReceivableSql()}`,
    [id, companyId],
  );
  return rowCount > 0 ? id : null;
}

/** The invoice's own receivable account while it may still carry one, else the company's. */
export async function receivableOfInvoice(
  client: Transaction,
  companyId: number,
  { ar_account_id }: { ar_account_id?: number | null },
): Promise<number> {
  const own = ar_account_id ? await validateArAccountId(companyId, ar_account_id, client) : null;
  return own ?? receivableAccount(client, companyId);
}

/** The account that takes what customers return: income with a debit balance, which lowers the sales. */
export function getOrCreateSalesReturnsAccount(companyId: number, client: Transaction): Promise<number> {
  return findOrCreateAccount(client, companyId, {
    name: 'Sales Returns & Allowances',
    type: 'Income',
    subtype: 'Sales Returns',
    servesToo: `account_name !~* 'purchase'
      AND (account_name ~* 'sales return|return.*allowance' OR account_subtype = 'Sales Returns')`,
    preference: 'id',
  });
}

// Bank accounts that customers pay from. No more than the last four digits of their numbers are ever kept.
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { CustomerBankAccount } from '../../common/payments.ts';

/**
 * The default account comes first, then the newest, with the id settling equal times. The customer
 * is not looked up, so an unknown one gets an empty list.
 */
export async function listBankAccounts(companyId: number, customerId: number): Promise<CustomerBankAccount[]> {
  const { rows } = await query<CustomerBankAccount>(
    `SELECT id, bank_name, account_holder_name, last_4, routing_number_last_4, account_type, is_verified, is_default, created_at
     FROM customer_bank_accounts WHERE company_id = $1 AND customer_id = $2
     ORDER BY is_default DESC, created_at DESC, id DESC`,
    [companyId, customerId],
  );
  return rows;
}

/**
 * The id alone is not enough: company and customer must match as well. A null id equals no row in
 * SQL, so it ends in the same refusal as an unknown one.
 */
export async function deleteBankAccount(companyId: number, customerId: number, id: number | null): Promise<void> {
  const { rowCount } = await query(
    'DELETE FROM customer_bank_accounts WHERE company_id = $1 AND customer_id = $2 AND id = $3',
    [companyId, customerId, id],
  );
  if (rowCount === 0) throw notFound('Bank account not found');
}

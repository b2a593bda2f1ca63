// Invoices post to one receivable account and bills to one payable account. They are known by their tag, whatever
// they are called and numbered.
import type { Runner } from '../../../frame/server/database.ts';

const mandatoryAccounts = [
  { tag: 'accounts_receivable', number: '1200', name: 'Accounts Receivable', type: 'Accounts Receivable' },
  { tag: 'accounts_payable', number: '2000', name: 'Accounts Payable', type: 'Accounts Payable' },
];

/**
 * Sees to it that the company has both: an account of that name or type is tagged, preferring the name; otherwise
 * one is created. Answers how many were tagged or created.
 */
export async function createMandatorySystemAccounts(client: Runner, companyId: number): Promise<number> {
  let changed = 0;
  for (const { tag, number, name, type } of mandatoryAccounts) {
    const tagged = await client.query(
      'SELECT 1 FROM accounts WHERE company_id = $1 AND system_account_type = $2 LIMIT 1',
      [companyId, tag],
    );
    if (tagged.rowCount > 0) continue;
    changed += 1;
    const promoted = await client.query(
      `UPDATE accounts SET system_account_type = $2, updated_at = now()
       WHERE id = (
         SELECT id FROM accounts
         WHERE company_id = $1 AND system_account_type IS NULL AND (lower(account_name) = lower($3) OR account_type = $4)
         ORDER BY lower(account_name) = lower($3) DESC, is_active IS FALSE, account_name ILIKE '%allowance%', id
         LIMIT 1
       )`,
      [companyId, tag, name, type],
    );
    if (promoted.rowCount > 0) continue;
    await client.query(
      `INSERT INTO accounts (company_id, account_number, account_name, account_type, system_account_type)
       VALUES ($1, $2, $3, $4, $5)`,
      [companyId, number, name, type, tag],
    );
  }
  return changed;
}

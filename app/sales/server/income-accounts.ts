// Where the money of a sale goes: each line credits its own account, else its product's, else the company's usual one.
import type { Runner, Transaction } from '../../frame/server/database.ts';
import { findOrCreateAccount } from '../../ledger/server/accounts/posting-accounts.ts';

export interface SoldLine {
  account_id?: number | null;
  product_id?: number | null;
}

/**
 * Gives lines without an account the one of their product or the company's usual one, in place, and answers the latter.
 * An account that was put aside is passed over. A line that finds none stays without.
 */
export async function resolveLineIncomeAccounts(
  client: Runner,
  companyId: number,
  lines: SoldLine[],
): Promise<number | null> {
  const productIds = lines.flatMap((line) => (line.account_id || !line.product_id ? [] : [line.product_id]));
  const { rows } = await client.query<{ product_id: number | null; account_id: number }>(
    `SELECT NULL::integer AS product_id, account.id AS account_id
     FROM companies company JOIN accounts account ON account.id = company.default_income_account_id
     WHERE company.id = $1 AND account.company_id = $1 AND account.is_active IS NOT FALSE
     UNION ALL
     SELECT product.id, account.id
     FROM products product JOIN accounts account ON account.id = product.income_account_id
     WHERE product.company_id = $1 AND product.id = ANY ($2) AND account.is_active IS NOT FALSE`,
    [companyId, productIds],
  );
  const accounts = new Map(rows.map((row) => [row.product_id, row.account_id]));
  const usual = accounts.get(null) ?? null;
  for (const line of lines) line.account_id ||= accounts.get(line.product_id ?? null) ?? usual;
  return usual;
}

/** The same for lines that are posted: one that finds no account goes to a place where the user will look for it. */
export async function findIncomeAccounts(client: Transaction, companyId: number, lines: SoldLine[]): Promise<void> {
  if (lines.every((line) => line.account_id)) return;
  await resolveLineIncomeAccounts(client, companyId, lines);
  const left = lines.filter((line) => !line.account_id);
  if (left.length === 0) return;
  const accountId = await findOrCreateAccount(client, companyId, { name: 'Uncategorized Income', type: 'Income' });
  for (const line of left) line.account_id = accountId;
}

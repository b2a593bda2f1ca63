// What a purchase is booked on: goods on the account of their stock, all else on the line's own account, the product's, the
// vendor's usual one, or a place where the user will look for it.
import type { DocumentLine, DocumentRow } from '../../../documents/server/document-kind.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { readReceivedGoods } from '../../../inventory/server/costing/goods.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';

/** Gives lines that carry money but no account theirs, in place. Accounts that were put aside are passed over. */
export async function findExpenseAccounts(
  client: Transaction,
  companyId: number,
  lines: DocumentLine[],
  { vendor_id: vendorId }: DocumentRow,
): Promise<void> {
  const productIds = lines.map((line) => line.product_id).filter((id) => id !== null);
  const accounts = await readUsualAccounts(client, companyId, productIds, vendorId);
  for (const line of lines) line.account_id ||= accounts.get(line.product_id) ?? accounts.get(null) ?? null;
  const left = lines.filter((line) => !line.account_id);
  if (left.length === 0) return;
  const accountId = await findOrCreateAccount(client, companyId, { name: 'Uncategorized Expense', type: 'Expense' });
  for (const line of left) line.account_id = accountId;
}

/** By product; the vendor's stands under null. */
async function readUsualAccounts(
  client: Runner,
  companyId: number,
  productIds: readonly number[],
  vendorId: number | null,
): Promise<Map<number | null, number>> {
  const { rows } = await client.query<{ product_id: number | null; account_id: number }>(
    `SELECT NULL::integer AS product_id, account.id AS account_id
     FROM vendors vendor JOIN accounts account ON account.id = vendor.default_expense_account_id
     WHERE vendor.id = $3 AND account.company_id = $1 AND account.is_active IS NOT FALSE
     UNION ALL
     SELECT product.id, account.id
     FROM products product JOIN accounts account ON account.id = COALESCE(product.expense_account_id, product.cogs_account_id)
     WHERE product.company_id = $1 AND product.id = ANY ($2) AND account.is_active IS NOT FALSE`,
    [companyId, productIds, vendorId],
  );
  return new Map(rows.map((row) => [row.product_id, row.account_id]));
}

/** Sends lines with goods whose stock is kept to the account that holds it, whatever was chosen for them. */
export async function placeGoods(
  client: Transaction,
  companyId: number,
  billId: number,
  lines: DocumentLine[],
): Promise<void> {
  const productIds = lines.map((line) => line.product_id).filter((id) => id !== null);
  if (productIds.length === 0) return;
  const goods = await readReceivedGoods(client, { companyId, owner: { type: 'bill', id: billId } }, productIds);
  for (const line of lines) line.account_id = goods.get(line.product_id ?? 0)?.inventoryAccountId ?? line.account_id;
}

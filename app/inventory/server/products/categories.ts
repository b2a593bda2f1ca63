// Categories file products by line of business and carry the accounts and the class that new ones start with.
import { fieldsOf, isEmptyField, textOrNull } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { ListedCategory, ProductCategory } from '../../common/products.ts';

/**
 * Creating and renaming both hand this to refuseDuplicate, so a taken name is answered alike;
 * neither looks for the name beforehand.
 */
const nameIsTaken = badRequest('A category with that name already exists');

export async function readCategories(client: Runner, companyId: number): Promise<ListedCategory[]> {
  // Left joins keep categories that lack a default, with null for its name. Inactive categories
  // are listed too, and the count takes in products whatever their state.
  const { rows } = await client.query<ListedCategory>(
    `SELECT category.*, income.account_name AS default_income_account_name,
       expense.account_name AS default_expense_account_name, class.name AS default_class_name,
       (SELECT count(*) FROM products WHERE category_id = category.id) AS item_count
     FROM product_categories category
     LEFT JOIN accounts income ON income.id = category.default_income_account_id
     LEFT JOIN accounts expense ON expense.id = category.default_expense_account_id
     LEFT JOIN classes class ON class.id = category.default_class_id
     WHERE category.company_id = $1
     ORDER BY category.sort_order, category.name`,
    [companyId],
  );
  return rows;
}

export async function createCategory(companyId: number, body: unknown): Promise<ProductCategory> {
  const fields = fieldsOf(body);
  const name = textOrNull(fields.name);
  if (name === null) throw badRequest('Category name is required');
  // An absent sort order becomes 0, so such categories come in order of their names.
  const columns = { name, sort_order: readSortOrder(fields), ...(await readDefaults(companyId, fields)) };
  return refuseDuplicate(nameIsTaken, () => insertRow(database, 'product_categories', companyId, columns));
}

/** Name, order and state stay when they are absent or empty; description and defaults are always written. */
export async function updateCategory(companyId: number, id: number, body: unknown): Promise<ProductCategory> {
  const fields = fieldsOf(body);
  const name = textOrNull(fields.name);
  // Spreading false adds no column, which is how absent fields stay as stored. Only a real boolean
  // changes the state; the text 'false' is ignored. A request that leaves out default_class_id,
  // however, clears it.
  const columns = {
    ...(name !== null && { name }),
    ...(!isEmptyField(fields.sort_order) && { sort_order: readSortOrder(fields) }),
    ...(typeof fields.is_active === 'boolean' && { is_active: fields.is_active }),
    ...(await readDefaults(companyId, fields)),
    updated_at: new Date(),
  };
  const category = await refuseDuplicate(nameIsTaken, () =>
    updateRow<ProductCategory>(database, 'product_categories', companyId, id, columns),
  );
  if (!category) throw notFound('Category not found');
  return category;
}

/** Its products stay, without a category. Answers how many there are. */
export function deleteCategory(companyId: number, id: number): Promise<number> {
  // Both statements share a transaction, so products never lose a category that then stays. They
  // are released first, while the category they refer to still exists. An id that the company does
  // not have changes no products and ends in the refusal.
  return transaction(async (client) => {
    const { rowCount: productCount } = await client.query(
      'UPDATE products SET category_id = NULL WHERE category_id = $1 AND company_id = $2',
      [id, companyId],
    );
    const { rowCount } = await client.query('DELETE FROM product_categories WHERE id = $1 AND company_id = $2', [
      id,
      companyId,
    ]);
    if (rowCount === 0) throw notFound('Category not found');
    return productCount;
  });
}

async function readDefaults(companyId: number, fields: Record<string, unknown>): Promise<Columns> {
  const columns = {
    description: textOrNull(fields.description),
    default_income_account_id: readReference(fields.default_income_account_id),
    default_expense_account_id: readReference(fields.default_expense_account_id),
    default_class_id: readReference(fields.default_class_id),
  };
  // The ids come from the request and are checked before a row stores them. The joins in
  // readCategories do not compare companies, so they rely on this to show only the company's own
  // account and class names.
  await requireOwn(database, companyId, {
    accounts: [columns.default_income_account_id, columns.default_expense_account_id],
    classes: [columns.default_class_id],
  });
  return columns;
}

function readSortOrder({ sort_order: value }: Record<string, unknown>): number {
  // Fractions are cut towards zero, so 2.9 gives 2 and -1.5 gives -1. Text that is no number gives
  // NaN, which falls back to 0.
  return Math.trunc(Number(value)) || 0;
}

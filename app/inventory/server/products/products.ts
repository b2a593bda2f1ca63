// The catalogue: products and services in one table, told apart by their type, with sub-items down to the third level.

import { type BodyColumns, readColumns, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate, refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { isWithin, lockHierarchies } from '../../../ledger/server/hierarchy.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { deepestLevel, type ListedProduct, type Product, productTypes } from '../../common/products.ts';
import { saveComponents } from './components.ts';

/**
 * Narrows readProducts. The conditions add up, and a type or category that is absent or empty does
 * not filter.
 */
export interface ProductFilter {
  type?: string;
  /** A category's id, or 'none' for products without one. */
  categoryId?: string;
  /** Null for active and inactive ones alike. */
  isActive: boolean | null;
}

/** The company's products by name. */
export async function readProducts(
  client: Runner,
  companyId: number,
  { type, categoryId, isActive }: ProductFilter,
): Promise<ListedProduct[]> {
  // $4 tells whether to filter by category and $5 what to compare with. For 'none' $5 is null,
  // which IS NOT DISTINCT FROM matches with products lacking a category; an unreadable id becomes
  // 0, which serial ids never reach, so the list is empty rather than unfiltered. The average cost
  // divides summed value by summed quantity over locations with stock: 2 worth 10.00 and 3 worth
  // 20.00 give 6.00. Leaving out quantities of 0 or less also prevents a division by zero. Ids
  // settle the order of equal names.
  const { rows } = await client.query<ListedProduct>(
    `SELECT product.*, income.account_name AS income_account_name, category.name AS category_name,
       category.sort_order AS category_sort_order, category.default_class_id AS category_default_class_id,
       stock.average_cost,
       CASE WHEN product.product_type = 'group' THEN ARRAY(
         SELECT json_build_object('member_product_id', member_product_id, 'quantity', default_quantity)
         FROM product_group_items WHERE group_product_id = product.id ORDER BY sort_order, id
       ) ELSE '{}' END AS group_members,
       CASE WHEN product.product_type = 'inventory_assembly' THEN ARRAY(
         SELECT json_build_object('member_product_id', component_product_id, 'quantity', quantity_per_unit)
         FROM product_assembly_items WHERE assembly_product_id = product.id ORDER BY sort_order, id
       ) ELSE '{}' END AS assembly_members
     FROM products product
     LEFT JOIN accounts income ON income.id = product.income_account_id
     LEFT JOIN product_categories category ON category.id = product.category_id
     LEFT JOIN (
       SELECT product_id, round(sum(value_on_hand) / sum(quantity_on_hand), 2) AS average_cost
       FROM inventory_stock WHERE company_id = $1 AND quantity_on_hand > 0 GROUP BY product_id
     ) stock ON stock.product_id = product.id
     WHERE product.company_id = $1
       AND ($2::text IS NULL OR product.product_type = $2)
       AND ($3::boolean IS NULL OR product.is_active = $3)
       AND ($4::text IS NULL OR product.category_id IS NOT DISTINCT FROM $5::integer)
     ORDER BY product.name, product.id`,
    [companyId, type || null, isActive, categoryId || null, categoryId === 'none' ? null : (readId(categoryId) ?? 0)],
  );
  return rows;
}

/**
 * Reads one product with the name of its income account, and throws when the company has none with
 * that id. It locks nothing, so updateProduct uses it only to find out early that a product is
 * missing.
 */
export async function readProduct(
  client: Runner,
  companyId: number,
  id: number,
): Promise<Product & Pick<ListedProduct, 'income_account_name'>> {
  // The left join keeps a product without an income account, whose account name is then null. With
  // an inner join such a product would seem not to exist.
  const { rows } = await client.query(
    `SELECT product.*, income.account_name AS income_account_name
     FROM products product LEFT JOIN accounts income ON income.id = product.income_account_id
     WHERE product.id = $1 AND product.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw productIsMissing;
  return rows[0];
}

/**
 * Made once when the module loads and thrown wherever a product is not found, in tracking.ts as
 * well, so that the wording stays the same.
 */
export const productIsMissing = notFound('Product not found');
export const skuIsTaken = badRequest('A product with this SKU already exists');

/** With `components` an item and what it consists of are saved together or not at all. */
export function createProduct(companyId: number, body: unknown, actor: Actor): Promise<Product> {
  const fields = fieldsOf(body);
  // Name and price are put in as null beforehand, so that their readers run and refuse even when
  // the body lacks them; what the body carries replaces the nulls. Other columns that are left out
  // stay out and get the defaults of the table. A refusal here is thrown at once, before a promise
  // exists.
  const columns: Columns = readColumns({ name: null, unit_price: null, ...fields }, productColumns);
  // No query looks for the SKU beforehand. The unique index decides, so two requests that arrive
  // together cannot both get the same one, and its refusal is turned into the sentence about the
  // SKU.
  return refuseDuplicate(skuIsTaken, () =>
    saveOnce(companyId, body, async (client) => {
      // Foreign keys only prove that a record exists, not whose it is. This has to come before the
      // insert, or a product could point to an account or category of another company.
      await requireNamedRecords(client, companyId, columns);
      if (columns.parent_id) columns.category_id ??= await admitParent(client, companyId, columns.parent_id as number);
      // The lock on the hierarchies comes before the product is written, as in updateProduct. Were
      // the order to differ between writers, two of them could end up waiting for each other.
      if (fields.components !== undefined) await lockHierarchies(client, companyId);
      const product = await insertRow<Product>(client, 'products', companyId, columns);
      // Comes after the insert because the rows of a recipe refer to the product by its id. If the
      // components are refused, the error undoes the insert as well.
      if (fields.components !== undefined) await saveComponents(client, product, fields.components);
      await noteChange(client, companyId, product, actor, 'create');
      return product;
    }),
  );
}

/** Changes what the body carries. Members and joined names, which lists answer too, are no columns and pass. */
export function updateProduct(companyId: number, id: number, body: unknown, actor: Actor): Promise<Product> {
  const fields = fieldsOf(body);
  // Nothing is put in beforehand here, unlike in createProduct: a name that is left out keeps its
  // stored value, while one that is carried but empty is still refused by its reader.
  const columns = readColumns(fields, productColumns);
  return refuseDuplicate(skuIsTaken, () =>
    transaction(async (client) => {
      await requireNamedRecords(client, companyId, columns);
      // Called for its refusal alone; the record is not used. An unknown id thus ends in 'Product
      // not found' before locks are taken.
      await readProduct(client, companyId, id);
      // Before the item: whoever writes recipes holds them in this order, too.
      if (columns.parent_id || fields.components !== undefined) await lockHierarchies(client, companyId);
      // Hands over the updated_at that the body carries, so that a copy read before somebody
      // else's change is refused with 409. The answer also supplies the parent as stored, which
      // the next step compares with.
      const stored = await holdRecord<{ parent_id: number | null; updated_at: Date }>(
        client,
        'products',
        companyId,
        id,
        fields.updated_at,
      );
      // Pages send the whole record back, so an unchanged parent is common and needs no new look
      // at the tree. Moving to the top level, where the parent is null, can make neither a loop
      // nor a deeper tree. The parent's category, which admitParent answers, is not taken over: a
      // move leaves the product in its own category.
      if (columns.parent_id && columns.parent_id !== stored.parent_id)
        await admitParent(client, companyId, columns.parent_id as number, id);
      // The new updated_at is what makes copies read earlier count as outdated at the next update.
      // It is set after the columns are spread, and the body's own value is never written, as it
      // is no writable column.
      const product = await updateRow<Product>(client, 'products', companyId, id, {
        ...columns,
        updated_at: new Date(),
      });
      if (fields.components !== undefined) await saveComponents(client, product!, fields.components);
      // Runs inside the transaction with the stored row, so the note carries the name as it is
      // after the change.
      await noteChange(client, companyId, product!, actor, 'update');
      return product!;
    }),
  );
}

/** Sub-items of a deleted product stand on the top level afterwards. */
export async function deleteProduct(companyId: number, id: number, actor: Actor): Promise<void> {
  const inUse = 'This product is used by documents, stock or other products. Mark it as inactive instead.';
  // The foreign keys decide what counts as use. Rows of movements or layers, or membership in a
  // group or assembly, block the deletion, while the product's own member list and its sums in
  // inventory_stock are deleted along with it.
  await refuseInUse(badRequest(inUse), () =>
    transaction(async (client) => {
      // RETURNING keeps the name for the audit note, as the row can no longer be read afterwards.
      // It also tells whether anything was deleted: an id that is unknown or belongs to another
      // company gives no row.
      const { rows } = await client.query<Product>(
        'DELETE FROM products WHERE id = $1 AND company_id = $2 RETURNING id, name',
        [id, companyId],
      );
      if (!rows[0]) throw productIsMissing;
      await noteChange(client, companyId, rows[0], actor, 'delete');
    }),
  );
}

/**
 * The common last step of creating, changing and deleting a product, and of updateTracking: it
 * drops the company's cached reports and records who did what.
 */
export async function noteChange(
  client: Transaction,
  companyId: number,
  { id, name }: Pick<Product, 'id' | 'name'>,
  actor: Actor,
  action: 'create' | 'update' | 'delete',
): Promise<void> {
  // Gets the transaction's own client, so that the invalidation belongs to the same piece of work
  // as the change to the product.
  await invalidateReportCache(companyId, client);
  // The sentence is made by adding a 'd' to the action, 'create' becoming 'created'. It works
  // because all three actions end in 'e'; another one would have to do so as well.
  auditChange(client, companyId, actor, 'product', id, action, `Product ${action}d: ${name}`);
}

/** The columns that people may write. What goods cost on their way through stock is none of them. */
const productColumns: BodyColumns = {
  product_type: [readType],
  name: [(value) => readText(value) ?? refuse(nameAndPriceSentence)],
  description: [readText],
  unit_price: [(value) => readMoney(value) ?? refuse(nameAndPriceSentence)],
  is_percentage: [(value) => value === true],
  cost: [(value) => (Number(value) === 0 ? null : readMoney(value))],
  income_account_id: [readReference],
  expense_account_id: [readReference],
  cogs_account_id: [readReference],
  asset_account_id: [readReference],
  sku: [readText],
  barcode: [readText],
  is_taxable: [readFlag(true)],
  track_inventory: [readFlag(false)],
  is_active: [readFlag(true)],
  default_duration_minutes: [readDuration],
  parent_id: [readReference],
  category_id: [readReference],
  print_group_components: [readFlag(null)],
  reorder_point: [readReorderQuantity],
  reorder_quantity: [readReorderQuantity],
};

/**
 * Shared with tracking.ts, so both ways of editing accept the same values. An empty field becomes
 * null. The limits of 15 digits and 4 decimals are those of the DECIMAL(15,4) columns, and the
 * value stays text so that no decimals are lost in a floating-point number.
 */
export function readReorderQuantity(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  return readDecimal(value, { digits: 15, decimals: 4 }) ?? refuse('Reorder point and quantity must be numbers');
}

/**
 * The readers above name this constant before it is defined. That works because they are functions
 * that run only on a request, when the module has long been loaded.
 */
const nameAndPriceSentence = 'Name and unit price are required';

/**
 * Throws, and says so with the type never. That is why it can stand behind ?? in an expression,
 * and the readers still count as answering a plain value.
 */
function refuse(sentence: string): never {
  throw badRequest(sentence);
}

/**
 * An empty type becomes 'service', the same default as in the table. Anything else must match an
 * entry of productTypes exactly, upper and lower case included.
 */
function readType(value: unknown): string {
  const type = isEmptyField(value) ? 'service' : String(value);
  return productTypes.find((each) => each === type) ?? refuse(`There is no product type "${type}"`);
}

/**
 * Answers null for an empty field and leaves it to the column what that means: unit_price refuses
 * it, cost stores it. Text that is no amount is refused here. The way through whole cents rounds
 * to two places, so '12.345' becomes 1235 cents and then '12.35'.
 */
function readMoney(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const cents = toCents(value as string);
  return cents === null ? refuse('Prices and costs must be numbers') : centsToDecimal(cents);
}

/**
 * Builds a reader that accepts real booleans only; the text 'false' is not one and gives the usual
 * value. With null as the usual value, a product can leave open whether its components are
 * printed, which the table takes as yes. It must stay a function declaration, because
 * productColumns calls it while the module loads, before this line is reached.
 */
function readFlag(usual: boolean | null): (value: unknown) => boolean | null {
  return (value) => (typeof value === 'boolean' ? value : usual);
}

function readDuration(value: unknown): number {
  // Zero, null and an empty text all fall back to 60, and '90' is read as 90. What remains wrong,
  // such as 1.5, -5 or a word, fails the test on the next line.
  const minutes = Number(value || 60);
  return Number.isInteger(minutes) && minutes > 0 ? minutes : refuse('The duration must be a whole number of minutes');
}

/**
 * Checks in one call that the accounts, the parent and the category that the columns name belong
 * to the company. Columns that were not sent are undefined here, and a product that names none of
 * them passes.
 */
function requireNamedRecords(client: Runner, companyId: number, columns: Columns): Promise<void> {
  const { income_account_id, expense_account_id, cogs_account_id, asset_account_id } = columns;
  return requireOwn(client, companyId, {
    accounts: [income_account_id, expense_account_id, cogs_account_id, asset_account_id],
    products: [columns.parent_id],
    product_categories: [columns.category_id],
  });
}

/** Refuses a parent that would make a loop or more than three levels. Answers the parent's category. */
async function admitParent(
  client: Runner,
  companyId: number,
  parentId: number,
  productId: number | null = null,
): Promise<number | null> {
  // The checks below read several rows, so the tree must stand still between them and the write
  // that follows. updateProduct already holds this lock when it comes here; asking again within
  // the same transaction does no harm.
  await lockHierarchies(client, companyId);
  // A new product has no id yet, and so no sub-items under which it could be placed. For an
  // existing one the question is whether the parent lies within the product's own branch, the
  // product itself included.
  if (productId !== null && (await isWithin(client, 'products', parentId, productId)))
    throw badRequest('An item cannot be placed under itself or under one of its own sub-items.');
  // The first walk climbs from the parent to the top and so finds the parent's level, 1 for a top
  // item. The second goes down from the product's sub-items and finds how many levels it brings
  // along; for a new product $2 is null, which matches nothing and leaves 0. The limit of 5 ends
  // both walks even if the stored data held a circle, and it lies beyond the deepest level
  // allowed.
  const { rows } = await client.query<{ category_id: number | null; level: number; levels_below: number }>(
    `WITH RECURSIVE above AS (
       SELECT parent_id, 1 AS level FROM products WHERE id = $1
       UNION ALL
       SELECT product.parent_id, level + 1 FROM products product JOIN above ON product.id = above.parent_id WHERE level < 5
     ), below AS (
       SELECT id, 1 AS level FROM products WHERE parent_id = $2
       UNION ALL
       SELECT product.id, level + 1 FROM products product JOIN below ON product.parent_id = below.id WHERE level < 5
     )
     SELECT category_id, (SELECT max(level) FROM above) AS level,
       COALESCE((SELECT max(level) FROM below), 0) AS levels_below
     FROM products WHERE id = $1`,
    [parentId, productId],
  );
  // The row is there, because requireNamedRecords has found the parent before.
  const parent = rows[0]!;
  // Adds the parent's level, the product itself and the levels below it. An item with two levels
  // beneath it, moved under a top item, gives 1 + 1 + 2 = 4 and is refused; with one level beneath
  // it gives 3 and may move.
  if (parent.level + 1 + parent.levels_below > deepestLevel)
    throw badRequest('Sub-item hierarchy max depth is 3 levels');
  return parent.category_id;
}

// Items of another product as products: goods, services and groups of them.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { deepestLevel, type ProductType } from '../../../inventory/common/products.ts';
import { writeMembers } from '../../../inventory/server/products/members.ts';
import { type ListRecord, leafOf, textOf } from '../../common/master-lists.ts';
import { type AccountFinder, keyOf } from '../finders/accounts.ts';
import { resolveAccount } from './account-paths.ts';
import type { OpeningGoods } from './opening-stock.ts';

/**
 * Keys are in lower case, as createProducts looks them up, and hold both short codes and
 * written-out names. A type that is not here falls back on the guess made there.
 */
const typesByName: Readonly<Record<string, ProductType>> = {
  serv: 'service',
  service: 'service',
  part: 'non_inventory',
  'non-inventory': 'non_inventory',
  'non-inventory part': 'non_inventory',
  noninventory: 'non_inventory',
  inventory: 'inventory',
  'inventory part': 'inventory',
  assembly: 'inventory_assembly',
  'inventory assembly': 'inventory_assembly',
  grp: 'group',
  group: 'group',
  bundle: 'group',
  othc: 'other_charge',
  'other charge': 'other_charge',
  disc: 'discount',
  discount: 'discount',
  subt: 'subtotal',
  subtotal: 'subtotal',
};

/**
 * Products of these types have their stock tracked, and get a stock account and a cost of goods
 * account in place of an expense account.
 */
const goodsTypes: readonly ProductType[] = ['inventory', 'inventory_assembly'];

/**
 * Every new product is in ids. Goods with a quantity are also in exactly one of the other two
 * lists, depending on whether their cost is known.
 */
export interface CreatedProducts {
  ids: number[];
  /** What lies on the shelves, with its cost. */
  goods: OpeningGoods[];
  /** Names of goods that are there, and of which no cost is known. */
  withoutCost: string[];
}

/**
 * Creates the items one by one, since each may be the parent of a later one. Items whose path
 * exists are left untouched. Quantities are not written here but handed back in goods, for
 * openShelves to bring in.
 */
export async function createProducts(
  client: Transaction,
  companyId: number,
  finder: AccountFinder,
  items: readonly ListRecord[],
  accountChoices: ReadonlyMap<string, string>,
): Promise<CreatedProducts> {
  // Newest first, so that the oldest product is set last in the map and wins if several share a
  // path.
  const { rows } = await client.query<{ id: number; name: string; parent_id: number | null; sku: string | null }>(
    'SELECT id, name, parent_id, sku FROM products WHERE company_id = $1 ORDER BY id DESC',
    [companyId],
  );
  const byId = new Map(rows.map((row) => [row.id, row]));
  const pathOf = (id: number | null): string => {
    const product = id === null ? undefined : byId.get(id);
    return product ? [pathOf(product.parent_id), keyOf(product.name)].filter(Boolean).join(':') : '';
  };
  const known = new Map(rows.map((row) => [pathOf(row.id), row.id]));
  const skus = new Set(rows.map((row) => row.sku));
  const created: CreatedProducts = { ids: [], goods: [], withoutCost: [] };
  // Shorter paths first, so that a parent has its id in known before its children ask for it.
  const sorted = items
    .map((item) => ({ item, path: textOf(item.name || item.item_name) }))
    .filter(({ path }) => path !== '')
    .sort((one, other) => one.path.split(':').length - other.path.split(':').length);
  for (const { item, path } of sorted) {
    // Also catches an item that the list repeats, because each new path is added to known below.
    if (known.has(keyOf(path))) continue;
    const segments = path.split(':').map((segment) => segment.trim());
    // No parent is looked up for a path with more levels than products may have here.
    const parentId = segments.length <= deepestLevel ? known.get(keyOf(segments.slice(0, -1).join(':'))) : undefined;
    // An item without a place in the tree keeps its origin in its name: "Tile:Red" with no Tile
    // known becomes "Tile - Red" at the top level.
    const isPlaced = segments.length === 1 || parentId !== undefined;
    // Some lists have no types, but only goods have an account for their stock.
    const usual = textOf(item.asset_account_name) ? 'inventory' : 'service';
    const type = typesByName[textOf(item.item_type).toLowerCase()] ?? usual;
    const isGoods = goodsTypes.includes(type);
    const sku = textOf(item.sku) || null;
    // The user's choices are not used for cost and stock accounts, only for the income account
    // below. A name that leads to no account leaves the column null.
    const accountOf = (name: unknown) => resolveAccount(finder, name)?.id ?? null;
    const cost = amountOf(item.cost);
    // The list's one cost account goes to cogs_account_id for goods and to expense_account_id for
    // the rest. A SKU that is taken is left out, and the product still comes. A missing price is
    // stored as 0.00, while a missing cost stays null.
    const { rows: inserted } = await client.query<{ id: number }>(
      `INSERT INTO products (company_id, product_type, name, description, unit_price, cost, income_account_id, expense_account_id,
         cogs_account_id, asset_account_id, sku, is_active, parent_id, track_inventory)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, $13, $14) RETURNING id`,
      [
        companyId,
        type,
        isPlaced ? segments.at(-1) : segments.join(' - '),
        textOf(item.description) || null,
        amountOf(item.price) ?? '0.00',
        cost,
        resolveAccount(finder, item.income_account_name, accountChoices)?.id ?? null,
        isGoods ? null : accountOf(item.cost_account_name),
        isGoods ? accountOf(item.cost_account_name) : null,
        isGoods ? accountOf(item.asset_account_name) : null,
        skus.has(sku) ? null : sku,
        item.is_active !== false,
        parentId ?? null,
        isGoods,
      ],
    );
    const { id } = inserted[0]!;
    if (sku) skus.add(sku);
    // The path of the list is the key even when the product was renamed, so its children can still
    // be placed under it.
    known.set(keyOf(path), id);
    created.ids.push(id);
    // Text that is no number counts as 0, and quantities of zero or less open no stock.
    const quantity = Number(item.quantity_on_hand) || 0;
    if (!isGoods || quantity <= 0) continue;
    // Ten tiles at 2.00 go to goods. Three pieces without a cost are only named in withoutCost:
    // the product exists, but with no stock.
    if (cost) created.goods.push({ productId: id, quantity: String(quantity), unitCost: cost });
    else created.withoutCost.push(path);
  }
  return created;
}

/** Groups come last, when all of their members are there. Members that are not are left out. */
export async function createGroups(client: Transaction, companyId: number, members: unknown): Promise<void> {
  if (!Array.isArray(members) || members.length === 0) return;
  const { rows } = await client.query<{ id: number; name: string; product_type: string }>(
    'SELECT id, lower(btrim(name)) AS name, product_type FROM products WHERE company_id = $1 ORDER BY id DESC',
    [companyId],
  );
  // Goes by the last segment of the name, so "Kits:Starter" looks for "starter". The rows are
  // newest first, and findLast therefore picks the oldest product of that name.
  const find = (written: unknown, isGroup: boolean) => {
    const leaf = leafOf(keyOf(textOf(written)));
    return rows.findLast(({ name, product_type }) => name === leaf && (!isGroup || product_type === 'group'));
  };
  for (const [name, ofGroup] of Map.groupBy(members.map(fieldsOf), (member) => textOf(member.group_name))) {
    const group = find(name, true);
    // A member without a quantity counts once. One that is not found, or whose quantity is zero,
    // negative or no number, is left out.
    const components = ofGroup.flatMap((member) => {
      const product = find(member.member_name, false);
      const quantity = Number(member.quantity ?? 1);
      return product && quantity > 0 ? [{ member_product_id: product.id, default_quantity: quantity }] : [];
    });
    // A group that is not among the products, or that has no members left, is passed over without
    // an error.
    if (group && components.length > 0)
      await client.savepoint(() => writeMembers(client, companyId, group.id, components));
  }
}

/**
 * Zero is treated like no amount. For a cost this means "not known", which puts goods in stock on
 * the withoutCost list; for a price the caller turns null back into 0.00.
 */
function amountOf(value: unknown): string | null {
  const cents = toCents(value as number);
  return cents === null || cents === 0 ? null : centsToDecimal(cents);
}

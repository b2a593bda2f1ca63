// Which products are goods whose stock is kept, which accounts carry them, and where they lie when nobody says.
import { priceLine } from '../../../frame/common/money.ts';
import { quantityText } from '../../../frame/common/quantities.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { StockDocument } from './stock-document.ts';

export interface Goods {
  id: number;
  name: string;
  /** What one costs by its record, and what one cost last: decimals. */
  standardCost: string;
  lastCost: string;
  inventoryAccountId: number;
  cogsAccountId: number;
}

/** What so many ten-thousandths are worth at that cost for one, in cents. */
export function worthOf(quantity: number, unitCost: string): number {
  const cents = priceLine(quantityText(quantity), unitCost);
  if (cents === null) throw badRequest('An amount is too large');
  return cents;
}

/**
 * The goods among these products. What a document has moved already is among them, even if its stock is no longer kept.
 * To be called before stock rows are locked: it may create the first accounts, and keeps products from being deleted.
 */
export async function readGoods(
  client: Transaction,
  companyId: number,
  productIds: readonly number[],
  movedIds: readonly number[] = [],
): Promise<Map<number, Goods>> {
  const { rows: goods } = await client.query<Goods>(
    `SELECT product.id, product.name,
       COALESCE(product.cost, product.current_cost, 0) AS "standardCost",
       COALESCE(product.current_cost, product.cost, 0) AS "lastCost",
       COALESCE(own_asset.id, usual_asset.id) AS "inventoryAccountId",
       COALESCE(own_cost.id, usual_cost.id) AS "cogsAccountId"
     FROM products product
     LEFT JOIN inventory_settings settings ON settings.company_id = product.company_id
     LEFT JOIN accounts own_asset ON own_asset.id = product.asset_account_id AND own_asset.is_active IS NOT FALSE
     LEFT JOIN accounts own_cost ON own_cost.id = product.cogs_account_id AND own_cost.is_active IS NOT FALSE
     LEFT JOIN accounts usual_asset
       ON usual_asset.id = settings.inventory_asset_account_id AND usual_asset.is_active IS NOT FALSE
     LEFT JOIN accounts usual_cost ON usual_cost.id = settings.cogs_account_id AND usual_cost.is_active IS NOT FALSE
     WHERE product.company_id = $1 AND product.id = ANY ($2)
       AND (product.track_inventory OR product.id = ANY ($3))
     ORDER BY product.id FOR KEY SHARE OF product`,
    [companyId, [...new Set([...productIds, ...movedIds])], movedIds],
  );
  if (goods.some((each) => !each.inventoryAccountId || !each.cogsAccountId)) {
    const usual = await chooseUsualAccounts(client, companyId);
    for (const each of goods) {
      each.inventoryAccountId ??= usual.inventoryAccountId;
      each.cogsAccountId ??= usual.cogsAccountId;
    }
  }
  return new Map(goods.map((each) => [each.id, each]));
}

/**
 * The goods among what a document buys. Those that it has brought already keep the account that they were booked to, whatever
 * product or settings say by now: otherwise the document's entry would move there, and their layers would not.
 */
export async function readReceivedGoods(
  client: Transaction,
  { companyId, owner }: Pick<StockDocument, 'companyId' | 'owner'>,
  productIds: readonly number[],
): Promise<Map<number, Goods>> {
  const { rows: brought } = await client.query<{ product_id: number; asset_account_id: number }>(
    `SELECT DISTINCT ON (movement.product_id) movement.product_id, asset_account_id
     FROM inventory_movements movement JOIN inventory_layers layer ON layer.movement_id = movement.id
     WHERE movement.reference_id = $1 AND movement.reference_type = $2 AND movement.company_id = $3
     ORDER BY movement.product_id, movement.id`,
    [owner.id, owner.type.replaceAll(' ', '_'), companyId],
  );
  const movedIds = brought.map((movement) => movement.product_id);
  const goods = await readGoods(client, companyId, productIds, movedIds);
  for (const movement of brought) goods.get(movement.product_id)!.inventoryAccountId = movement.asset_account_id;
  return goods;
}

/** Finds or creates the accounts that the settings lack, and keeps them there. */
async function chooseUsualAccounts(
  client: Transaction,
  companyId: number,
): Promise<Pick<Goods, 'inventoryAccountId' | 'cogsAccountId'>> {
  const inventoryAccountId = await findOrCreateAccount(client, companyId, {
    name: 'Inventory',
    type: 'Inventory',
    number: 1300,
    servesToo: "account_type = 'Inventory'",
  });
  const cogsAccountId = await findOrCreateAccount(client, companyId, {
    name: 'Cost of Goods Sold',
    type: 'Cost of Goods Sold',
    number: 5000,
    servesToo: "account_type = 'Cost of Goods Sold'",
  });
  await client.query(
    `INSERT INTO inventory_settings AS settings (company_id, inventory_asset_account_id, cogs_account_id) VALUES ($1, $2, $3)
     ON CONFLICT (company_id) DO UPDATE SET
       inventory_asset_account_id = COALESCE(
         (SELECT id FROM accounts WHERE id = settings.inventory_asset_account_id AND is_active IS NOT FALSE), $2),
       cogs_account_id = COALESCE((SELECT id FROM accounts WHERE id = settings.cogs_account_id AND is_active IS NOT FALSE), $3)`,
    [companyId, inventoryAccountId, cogsAccountId],
  );
  return { inventoryAccountId, cogsAccountId };
}

/** The location that the settings name, else the default one, else the oldest. A company without any gets its first. */
export async function findUsualLocation(client: Transaction, companyId: number): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT location.id
     FROM inventory_locations location LEFT JOIN inventory_settings settings ON settings.default_location_id = location.id
     WHERE location.company_id = $1 AND location.is_active
     ORDER BY settings.company_id IS NULL, NOT location.is_default, location.id LIMIT 1`,
    [companyId],
  );
  if (rows[0]) return rows[0].id;
  const created = await client.query<{ id: number }>(
    `INSERT INTO inventory_locations (company_id, location_name, location_type) VALUES ($1, 'Main Warehouse', 'warehouse')
     ON CONFLICT (company_id, location_name) DO UPDATE SET is_active = true RETURNING id`,
    [companyId],
  );
  return created.rows[0]!.id;
}

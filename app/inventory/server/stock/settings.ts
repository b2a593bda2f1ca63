// How a company keeps its stock: the accounts that carry it, the usual location and the costing method.
import { type BodyColumns, readColumns } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { type CostingMethod, costingMethods } from '../../common/products.ts';
import type { InventorySettings } from '../../common/stock.ts';

/** They exist from the first time on that somebody reads them. */
export async function readSettings(client: Runner, companyId: number): Promise<InventorySettings> {
  // This runs before every read, so a company without a row gets one filled with the table's
  // defaults, and one that has a row keeps it. The select has to be a statement of its own: an
  // insert that meets a conflict and does nothing would return no row. After both, `rows[0]!` can
  // count on a row.
  await client.query('INSERT INTO inventory_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
  const { rows } = await client.query<InventorySettings>('SELECT * FROM inventory_settings WHERE company_id = $1', [
    companyId,
  ]);
  return rows[0]!;
}

/** Goods that are there keep the account that they were booked to: only new ones follow another choice. */
export function saveSettings(companyId: number, body: unknown, actor: Actor): Promise<InventorySettings> {
  const columns = readColumns(fieldsOf(body), settingsColumns);
  return transaction(async (client) => {
    // The account and location ids come from the request, so they are checked against the company
    // before anything is written, in the same transaction as the update.
    await requireOwn(client, companyId, {
      accounts: accountColumns.map((column) => columns[column]),
      inventory_locations: [columns.default_location_id],
    });
    const before = await readSettings(client, companyId);
    const method = (columns.costing_method ?? before.costing_method) as CostingMethod;
    // Only a change of method is checked. A company that already uses LIFO can therefore save its
    // other settings without being refused here.
    if (method !== before.costing_method) await refuseForbiddenMethod(client, companyId, method);
    // json_populate_record turns the merged JSON into a row with the table's own types. It gives
    // null for a key that the JSON lacks, so `before` is spread in first and `columns` lays the
    // new values over it.
    const { rows } = await client.query<InventorySettings>(
      `UPDATE inventory_settings settings
       SET inventory_asset_account_id = given.inventory_asset_account_id, cogs_account_id = given.cogs_account_id,
         inventory_adjustment_account_id = given.inventory_adjustment_account_id,
         inventory_shrinkage_account_id = given.inventory_shrinkage_account_id,
         default_location_id = given.default_location_id, costing_method = given.costing_method,
         allow_negative_inventory = given.allow_negative_inventory,
         auto_calculate_reorder = given.auto_calculate_reorder, updated_at = now()
       FROM json_populate_record(NULL::inventory_settings, $2) AS given
       WHERE settings.company_id = $1 RETURNING settings.*`,
      [companyId, JSON.stringify({ ...before, ...columns })],
    );
    const change =
      method === before.costing_method ? '' : `: costing method ${method} instead of ${before.costing_method}`;
    const summary = `Inventory settings updated${change}`;
    auditChange(client, companyId, actor, 'inventory_settings', companyId, 'update', summary);
    return rows[0]!;
  });
}

/**
 * Both the ownership check and the readers below go through this list. The UPDATE names its
 * columns itself, so a further account has to be added there too.
 */
const accountColumns = [
  'inventory_asset_account_id',
  'cogs_account_id',
  'inventory_adjustment_account_id',
  'inventory_shrinkage_account_id',
];

/**
 * This is built while the module loads, so `accountColumns` must stand above it. The two switches
 * are on for a real `true` only: the text 'true' or the number 1 reads as false.
 */
const settingsColumns: BodyColumns = {
  ...Object.fromEntries(accountColumns.map((column) => [column, [readReference]])),
  default_location_id: [readReference],
  costing_method: [readCostingMethod],
  allow_negative_inventory: [(value) => value === true],
  auto_calculate_reorder: [(value) => value === true],
};

/**
 * The comparison is strict, so letter case counts. The refusal lists the methods that are allowed.
 */
export function readCostingMethod(value: unknown): CostingMethod {
  const method = costingMethods.find((each) => each === value);
  if (!method) throw badRequest(`The costing method must be one of ${costingMethods.join(', ')}`);
  return method;
}

export async function refuseForbiddenMethod(client: Runner, companyId: number, method: CostingMethod): Promise<void> {
  if (method !== 'LIFO') return;
  // The select names no columns because only the number of rows matters: one when the company
  // reports under IFRS, otherwise none. Other methods than LIFO never get as far as this query.
  const { rowCount } = await client.query("SELECT FROM companies WHERE id = $1 AND reporting_standard = 'ifrs'", [
    companyId,
  ]);
  if (rowCount > 0) throw badRequest('LIFO is not permitted under IFRS (IAS 2). Please use FIFO or Average Cost.');
}

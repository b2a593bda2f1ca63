// How the stock of one product is kept.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import type { Actor } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { transaction } from '../../../frame/server/database.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import type { CostingMethod, Product } from '../../common/products.ts';
import { readCostingMethod, refuseForbiddenMethod } from '../stock/settings.ts';
import { noteChange, productIsMissing, readReorderQuantity, skuIsTaken } from './products.ts';

/** Changes what the body carries. */
export function updateTracking(companyId: number, id: number, body: unknown, actor: Actor): Promise<Product> {
  // Read before the transaction opens, so a value that cannot be read is refused without touching
  // the database.
  const columns = readColumns(fieldsOf(body), trackingColumns);
  // The SKU can be changed here too, so the unique index may object just as it does in
  // products.ts, and the answer is the same sentence.
  return refuseDuplicate(skuIsTaken, () =>
    transaction(async (client) => {
      // An empty costing method is stored as null, which stands for the company's own, so there is
      // nothing to refuse. A named one is checked before the row is written.
      if (columns.costing_method)
        await refuseForbiddenMethod(client, companyId, columns.costing_method as CostingMethod);
      // The new updated_at also makes a product form that was opened earlier count as outdated
      // when updateProduct receives it.
      const changes = { ...columns, updated_at: new Date() };
      const product = await updateRow<Product>(client, 'products', companyId, id, changes);
      // No look beforehand: an update that finds no row of this company is how a wrong id shows.
      // Throwing here also comes before the note, which needs the product's name.
      if (!product) throw productIsMissing;
      await noteChange(client, companyId, product, actor, 'update');
      return product;
    }),
  );
}

/**
 * What this way of editing may write. The costing method and the serial and lot number flags are
 * absent from productColumns, so saving the general product form leaves them as they are; the
 * reorder values, barcode, SKU and track_inventory can be written from both sides.
 */
const trackingColumns: BodyColumns = {
  track_inventory: [(value) => value === true],
  costing_method: [(value) => (isEmptyField(value) ? null : readCostingMethod(value))],
  reorder_point: [readReorderQuantity],
  reorder_quantity: [readReorderQuantity],
  track_serial_numbers: [(value) => value === true],
  track_lot_numbers: [(value) => value === true],
  barcode: [readText],
  sku: [readText],
};

// The lines of receipts and adjustments as requests bring them.
import { readDecimal } from '../../../frame/common/body-columns.ts';
import { fieldsOf, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { type Goods, readGoods, worthOf } from '../costing/goods.ts';

export interface StockLine {
  productId: number;
  goods: Goods;
  /** In ten-thousandths. */
  quantity: number;
  unitCost: string;
  /** What the line is worth, below 0 when the quantity is. */
  cents: number;
}

/** The lines with their goods. Refuses products whose stock isn't kept, and figures that are none. */
export async function readStockLines(
  client: Transaction,
  companyId: number,
  items: unknown,
  quantityField: 'quantity' | 'quantity_change',
): Promise<Array<StockLine & { fields: Record<string, unknown> }>> {
  if (!Array.isArray(items) || items.length === 0) throw badRequest('Please add at least one item');
  const lines = items.map(fieldsOf).map((fields) => {
    const quantity = toTenThousandths(fields[quantityField]);
    if (!quantity) throw badRequest('Every item needs a quantity, with at most four decimals');
    const unitCost = readDecimal(fields.unit_cost ?? 0, { digits: 19, decimals: 6 });
    if (unitCost === null || unitCost.startsWith('-')) throw badRequest('A unit cost must be a number, not below zero');
    const cents = worthOf(quantity, unitCost);
    return { fields, productId: readId(fields.product_id) ?? 0, quantity, unitCost, cents };
  });
  const goods = await readGoods(
    client,
    companyId,
    lines.map((line) => line.productId),
  );
  return lines.map((line) => {
    const ofLine = goods.get(line.productId);
    if (!ofLine) throw badRequest('Product not found or does not track inventory');
    return { ...line, goods: ofLine };
  });
}

/** The lines as JSON for the statements that store them in their order. */
export function lineRecords(lines: readonly (StockLine & { locationId?: number })[]): string {
  return JSON.stringify(
    lines.map((line, position) => ({
      position,
      product_id: line.productId,
      location_id: line.locationId,
      quantity: quantityText(line.quantity),
      unit_cost: line.unitCost,
    })),
  );
}

export function readStockDate(value: unknown, what: string): string {
  const date = value ?? todayLocal();
  if (!validateDate(date, todayLocal())) throw badRequest(`A valid ${what} date is required`);
  return String(date).slice(0, 10);
}

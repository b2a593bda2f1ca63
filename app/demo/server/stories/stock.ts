// The goods of a shop: where they lie, and how the shelves stay full.
import { addDays } from '../../../frame/common/dates.ts';
import { defaultWarehouses } from '../templates/businesses.ts';
import { type Cast, idOf, type Product } from './people-and-things.ts';
import { payBill } from './spending.ts';
import { cents, type Teller } from './teller.ts';

/**
 * Keeps the order of the products, on which stockUp relies to split them between two accounts.
 */
const goodsOf = ({ products }: Cast) => products.filter((product) => product.isGoods);
const costOf = ({ price }: Product) => cents(price * 0.6);

/** What a shop sells it has bought before: each month as much as it expects to sell, and at first some more. */
export async function stockUp(teller: Teller, cast: Cast, month: string): Promise<void> {
  const goods = goodsOf(cast);
  // Firms without goods leave here, before any warehouse is opened.
  if (goods.length === 0 || month > teller.today) return;
  const isFirst = month === teller.months[0];
  if (isFirst) await openWarehouses(teller);
  const items = (['4000', '4010'] as const).flatMap((number) => {
    // The comparison with 3 is evaluated first: the first three goods belong to 4000 and the
    // others to 4010.
    const offered = goods.filter((_, index) => index < 3 === (number === '4000'));
    // Each product of a group is bought in the same quantity. With 6000 of expected sales and
    // prices of 20, 30 and 50, that is 6000 / 100 = 60 of each, or 108 in the first month.
    const sales = teller.template.monthly[number]! / offered.reduce((sum, { price }) => sum + price, 0);
    const quantity = Math.ceil(sales * (isFirst ? 1.8 : 1));
    return offered.map((product) => ({
      ...{ product_id: product.id, description: product.name, quantity, unit_price: costOf(product) },
    }));
  });
  // Must match the sum of the bill's items, since payBill settles the bill with this amount.
  const total = cents(items.reduce((sum, item) => sum + item.quantity * item.unit_price, 0));
  const vendor_id = cast.vendors[0]!;
  const bill = await teller.post('bills', {
    ...{ vendor_id, bill_date: month, due_date: addDays(month, 30), items },
    bill_number: `G-${month.slice(2, 7).replace('-', '')}`,
  });
  await payBill(teller, vendor_id, idOf(bill), total, addDays(month, 25));
}

/**
 * The first location becomes the default one, which countGoods looks for later.
 */
async function openWarehouses({ template, post }: Teller): Promise<void> {
  for (const [index, location_name] of (template.locations ?? defaultWarehouses).entries())
    await post('inventory/locations', {
      ...{ location_name, location_code: `INVLOC-${index + 1}`, location_type: 'warehouse', is_default: index === 0 },
    });
}

/** The last delivery, whose bill is still to come, and a count that found less than there should be. */
export async function countGoods(teller: Teller, cast: Cast): Promise<void> {
  const goods = goodsOf(cast);
  if (goods.length === 0) return;
  const { post, today } = teller;
  const locations: { id: number; is_default: boolean }[] = await teller.get('inventory/locations');
  const usual = locations.find((location) => location.is_default)!;
  // The other warehouses receive 8 to 52 of each product. A shop with a single warehouse gets no
  // such delivery.
  for (const location of locations.filter(({ id }) => id !== usual.id))
    await post('inventory/receive', {
      ...{ vendor_id: cast.vendors[0], receipt_date: addDays(today, -6), notes: 'The bill follows' },
      items: goods.map((product) => ({
        ...{ product_id: product.id, location_id: location.id, unit_cost: costOf(product) },
        quantity: 8 + teller.random(45),
      })),
    });
  // The count takes one piece from each of the first two goods. It is entered first, then posted
  // by a second call that needs its id.
  const { id } = await post('inventory/adjustments', {
    ...{
      location_id: usual.id,
      adjustment_date: addDays(today, -4),
      adjustment_type: 'count',
      reason: 'Count of shelves',
    },
    items: goods
      .slice(0, 2)
      .map((product) => ({ product_id: product.id, quantity_change: -1, unit_cost: costOf(product) })),
  });
  await post(`inventory/adjustments/${id}/post`);
}

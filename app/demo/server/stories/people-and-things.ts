// The lists that a company begins with.
import { defaultClasses, defaultLocations } from '../templates/businesses.ts';
import type { Teller } from './teller.ts';

/**
 * Creates a company's accounts, tax code, tags, people and products through the teller and gathers
 * their ids in a Cast, which the other stories use. Accounts come first, since the products look
 * up theirs by number. The records are posted one by one in the template's order, so a place in a
 * cast list is the same place in the template; other files rely on that.
 */
export interface Cast {
  customers: number[];
  vendors: number[];
  employees: number[];
  products: Product[];
  classes: number[];
  locations: number[];
  /** What documents say of the tax on sales; empty for who takes none. */
  salesTax: { tax_rate?: number; tax_code_id?: number };
}

export interface Product {
  id: number;
  name: string;
  price: number;
  isGoods: boolean;
}

/** Their place among the vendors. They are no corporation, so that the tax office wants to know what they got. */
export const advisers = 2;

/** The part of the firm that a document belongs to. */
export const tagsOf = ({ classes, locations }: Cast, index: number) => ({
  class_id: classes[index % classes.length],
  location_id: locations[index % locations.length],
});

export async function introduce(teller: Teller): Promise<Cast> {
  // The method is called without its teller from here on, so post must not depend on "this".
  const { template, post } = teller;
  await nameAccounts(teller);
  const cast: Cast = {
    ...{ customers: [], vendors: [], employees: [], products: [], classes: [], locations: [] },
    salesTax: await levyTax(teller),
  };
  await teller.put('tracking-settings', { track_classes: true, track_locations: true });
  for (const name of template.classes ?? defaultClasses) cast.classes.push(idOf(await post('classes', { name })));
  for (const name of template.locations ?? defaultLocations)
    cast.locations.push(idOf(await post('tracking-locations', { name })));
  for (const { name, ...party } of template.customers)
    cast.customers.push(idOf(await post('customers', { customer_name: name, ...party })));
  for (const { name, ...party } of template.vendors)
    cast.vendors.push(idOf(await post('vendors', { vendor_name: name, ...party })));
  // Needs the vendors from the loop above, and at least three of them.
  await teller.patch(`vendors/${cast.vendors[advisers]}/1099`, { is_1099_eligible: true });
  for (const employee of template.employees) cast.employees.push(idOf(await post('employees', employee)));
  for (const [index, { price, ...product }] of template.products.entries()) {
    const isGoods = product.product_type === 'inventory';
    // Only goods get these fields. The cost is 60 percent of the price in whole cents: 19.99 gives
    // 11.99.
    const stock = {
      track_inventory: true,
      cost: Math.round(price * 60) / 100,
      reorder_point: 10,
      reorder_quantity: 25,
    };
    // The first three products earn on 4000 and the rest on 4010. The sales in business-year.ts
    // divide them at the same place, so change both together.
    const id = idOf(
      await post('products', {
        ...product,
        unit_price: price,
        income_account_id: teller.account(index < 3 ? '4000' : '4010'),
        ...(isGoods && stock),
      }),
    );
    cast.products.push({ id, name: product.name, price, isGoods });
  }
  return cast;
}

async function nameAccounts(teller: Teller): Promise<void> {
  if (teller.template.usualAccounts) {
    const added = [
      { accountNumber: '1250', accountName: 'Undeposited Funds', accountType: 'Other Current Asset' },
      { accountNumber: '2150', accountName: 'Purchasing Card', accountType: 'Credit Card' },
    ];
    for (const account of added) await teller.post('accounts', account);
    // The teller has to learn the new numbers before account() can find them, also for the
    // renaming below.
    await teller.readAccounts();
  }
  for (const [number, accountName] of Object.entries(teller.template.accounts ?? {}))
    await teller.put(`accounts/${teller.account(number)}`, { accountName });
}

async function levyTax({ template: { salesTax, town }, post }: Teller): Promise<Cast['salesTax']> {
  // Spread into a document, the empty object adds no tax fields.
  if (!salesTax) return {};
  const component = { name: `${town.state} sales tax`, rate: salesTax, account: 'Sales Tax Payable' };
  const code = { code: town.state, name: `${town.state} sales tax`, components: [component] };
  return { tax_rate: salesTax, tax_code_id: idOf(await post('tax-codes', code)) };
}

/** Some routes answer the record, others put it below its name. */
export function idOf(answer: Record<string, any>): number {
  // Both { id: 7 } and { message: 'Saved', customer: { id: 7 } } give 7. The first value with an
  // id wins, and an answer with none on either level throws at the return.
  const record = answer.id === undefined ? Object.values(answer).find((value) => value?.id !== undefined) : answer;
  return record.id;
}

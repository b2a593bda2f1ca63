// The lists that a company begins with.
import { defaultClasses, defaultLocations } from '../templates/businesses.ts';
import type { Teller } from './teller.ts';

export interface Cast {
  customers: number[];
  vendors: number[];
  employees: number[];
  products: { id: number; name: string; price: number; isGoods: boolean }[];
  classes: number[];
}

export async function introduce(teller: Teller): Promise<Cast> {
  const { template, post } = teller;
  await nameAccounts(teller);
  const cast: Cast = { customers: [], vendors: [], employees: [], products: [], classes: [] };
  await teller.put('tracking-settings', { track_classes: true, track_locations: true });
  for (const name of template.classes ?? defaultClasses) cast.classes.push(idOf(await post('classes', { name })));
  for (const name of template.locations ?? defaultLocations) await post('tracking-locations', { name });
  for (const { name, ...party } of template.customers)
    cast.customers.push(idOf(await post('customers', { customer_name: name, ...party })));
  for (const { name, ...party } of template.vendors)
    cast.vendors.push(idOf(await post('vendors', { vendor_name: name, ...party })));
  for (const employee of template.employees) cast.employees.push(idOf(await post('employees', employee)));
  for (const [index, { price, ...product }] of template.products.entries()) {
    const isGoods = product.product_type === 'inventory';
    const stock = {
      track_inventory: true,
      cost: Math.round(price * 60) / 100,
      reorder_point: 10,
      reorder_quantity: 25,
    };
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
    await teller.readAccounts();
  }
  for (const [number, account_name] of Object.entries(teller.template.accounts ?? {}))
    await teller.put(`accounts/${teller.account(number)}`, { account_name });
}

/** Some routes answer the record, others put it below its name. */
export function idOf(answer: Record<string, any>): number {
  const record = answer.id === undefined ? Object.values(answer).find((value) => value?.id !== undefined) : answer;
  return record.id;
}

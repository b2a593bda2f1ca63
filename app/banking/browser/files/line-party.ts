// Whom a line of a statement is from or for: customers and vendors in one field, since a vendor's refund comes in as well.
import { ComboSelect, redrawOpenList } from '../../../frame/browser/inputs/combo-select.ts';
import type { Choice } from '../../../frame/browser/inputs/option-ranking.ts';
import { followSelect, offerLongList } from '../../../frame/browser/inputs/select-options.ts';
import { type Customer, customerList, type SharedList, type Vendor, vendorList } from '../../../frame/browser/lists.ts';

const kinds = {
  customer: { list: customerList as SharedList<Customer | Vendor>, group: 'Customers' },
  vendor: { list: vendorList as SharedList<Customer | Vendor>, group: 'Vendors' },
};
type Kind = keyof typeof kinds;

const nameOf = (row: Customer | Vendor) => ('vendor_name' in row ? row.vendor_name : row.customer_name);

/** Values are such as 'vendor:7'. Those of the likelier kind are offered first. */
export function partyPicker(select: HTMLSelectElement, likely: Kind): void {
  const order: Kind[] = likely === 'customer' ? ['customer', 'vendor'] : ['vendor', 'customer'];
  const choices = (): Choice[] =>
    order.flatMap((kind) => {
      const { list, group } = kinds[kind];
      return list.current().map((row) => ({ value: `${kind}:${row.id}`, label: nameOf(row), group, special: false }));
    });
  const isLoading = () => order.some((kind) => kinds[kind].list.loading && kinds[kind].list.current().length === 0);
  select.append(new Option('–', ''));
  followSelect(select, {
    before(value) {
      if ([...select.options].some((option) => option.value === value)) return;
      const choice = choices().find((each) => each.value === value);
      if (choice) select.add(new Option(choice.label, value));
    },
  });
  offerLongList(select, { choices, isLoading });
  select.addEventListener('browse', () => {
    const loaded = order.map((kind) => kinds[kind].list.load());
    void Promise.allSettled(loaded).then(() => redrawOpenList(select));
  });
  ComboSelect.attach(select, { placeholder: '–' });
}

/** As the import takes it. */
export function partyFields(value: string): { vendorId?: number; customerId?: number } {
  const [kind, id] = value.split(':');
  return kind ? { [`${kind as Kind}Id`]: Number(id) } : {};
}

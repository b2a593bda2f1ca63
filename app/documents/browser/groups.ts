// What stands in a group of products, for the lines that it becomes on a document.
import type { Item } from '../../frame/browser/lists.ts';
import { quantityText, toTenThousandths } from '../../frame/common/quantities.ts';
import type { ProductMember } from '../../inventory/common/products.ts';

export interface GroupPart {
  item: Item;
  quantity: string;
}

/** Groups within the group are taken apart too. Parts that are no longer sold are only counted. */
export function partsOfGroup(group: Item, items: readonly Item[]): { parts: GroupPart[]; missing: number } {
  const parts: GroupPart[] = [];
  let missing = 0;
  const take = (members: readonly ProductMember[], times: number) => {
    for (const { member_product_id: id, quantity } of members) {
      const item = items.find((each) => each.id === id);
      const taken = times * ((toTenThousandths(quantity) ?? 0) / 10_000);
      if (!item) missing += 1;
      else if (item.product_type === 'group') take(item.group_members ?? [], taken);
      else parts.push({ item, quantity: quantityText(Math.round(taken * 10_000)) });
    }
  };
  take(group.group_members ?? [], 1);
  return { parts, missing };
}

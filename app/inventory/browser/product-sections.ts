// How the catalogue is arranged: by category, sub-items below their parents, and what groups and assemblies consist of
// below these.
import type { ListedProduct, ProductMember } from '../common/products.ts';

export interface ProductSection {
  title: string;
  /** The items filed in it, without those that stand there again as members. */
  itemCount: number;
  rows: ProductRow[];
}

export interface ProductRow {
  product: ListedProduct;
  depth: number;
  /** Of a group or an assembly, as far as the list holds its members. */
  memberCount: number;
  /** The row only refers to the product, as a member of this one. */
  memberOf?: { name: string; quantity: number };
}

const furthestAncestor = 6;

/** Items whose parent the filters have left out stand on the top level. The ids in `folded` hide their members. */
export function productSections(products: readonly ListedProduct[], folded: ReadonlySet<number>): ProductSection[] {
  const byId = new Map(products.map((product) => [product.id, product]));
  const children = Map.groupBy(products, (product) => (byId.has(product.parent_id ?? 0) ? product.parent_id : null));
  const rootOf = (product: ListedProduct) => {
    let root = product;
    for (let step = 0; step < furthestAncestor; step++) root = byId.get(root.parent_id ?? 0) ?? root;
    return root;
  };

  function rowsOf(product: ListedProduct, depth: number): ProductRow[] {
    const members = membersOf(product)
      .map(({ member_product_id: id, quantity }) => ({ member: byId.get(id), quantity }))
      .filter((each): each is { member: ListedProduct; quantity: number } => each.member !== undefined);
    const memberRows = members.map(({ member, quantity }) => ({
      product: member,
      depth: depth + 1,
      memberCount: 0,
      memberOf: { name: product.name, quantity },
    }));
    return [
      { product, depth, memberCount: members.length },
      ...(folded.has(product.id) ? [] : memberRows),
      ...(children.get(product.id) ?? []).flatMap((child) => rowsOf(child, depth + 1)),
    ];
  }

  // A sub-item stands with its topmost ancestor, whatever its own category.
  return [...Map.groupBy(products, (product) => rootOf(product).category_id).values()]
    .map((filed) => {
      const { category_name: name, category_sort_order: order } = rootOf(filed[0]!);
      const roots = filed.filter((product) => !byId.has(product.parent_id ?? 0));
      return {
        title: name ?? 'Uncategorized',
        order: order ?? 0,
        itemCount: filed.length,
        rows: roots.flatMap((root) => rowsOf(root, 0)),
      };
    })
    .sort((a, b) => a.order - b.order || a.title.localeCompare(b.title));
}

function membersOf(product: ListedProduct): readonly ProductMember[] {
  if (product.product_type === 'group') return product.group_members;
  return product.product_type === 'inventory_assembly' ? product.assembly_members : [];
}

// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';
import { itemList } from '../../frame/browser/lists.ts';

const [tellOfProducts, followProducts] = announcement();

export const onProductsChanged = followProducts;

/** Forms choose from the same products. */
export function productsChanged(): Promise<void> {
  itemList.invalidate();
  return tellOfProducts();
}

export const [categoriesChanged, onCategoriesChanged] = announcement();
export const [recipesChanged, onRecipesChanged] = announcement<[assemblyIds: readonly number[]]>();
export const [adjustmentsChanged, onAdjustmentsChanged] = announcement();

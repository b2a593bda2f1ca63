// The company's product categories, where other screens choose one and take over what it starts new products with. A default
// never replaces what is there already.
import { draw, html } from '../../frame/browser/draw.ts';
import { accountList, SharedList } from '../../frame/browser/lists.ts';
import { chooseStored } from '../../frame/browser/picker.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import type { ListedCategory, ListedProduct } from '../common/products.ts';

export const categoryList = new SharedList<ListedCategory>({ path: '/api/product-categories' });
publishValue('pcCategories', () => categoryList.current());

/** The categories as the server has them now. It never fails: without an answer they stay as they were. */
export async function pcLoadCategories(): Promise<ListedCategory[]> {
  try {
    return await categoryList.reload();
  } catch (error) {
    console.error('The categories could not be read:', error);
    return categoryList.current();
  }
}

export function pcGetCategory(id: number | string | null): ListedCategory | undefined {
  return categoryList.current().find((category) => String(category.id) === String(id));
}

/** Fills the filter above the catalogue and keeps its choice while that is still there. */
export function pcPopulateFilterDropdown(): void {
  const select = document.getElementById('productFilterCategory') as HTMLSelectElement;
  const { value } = select;
  const active = categoryList.current().filter((category) => category.is_active);
  draw(
    select,
    html`<option value="">All Categories</option>${active.map(optionOf)}<option value="none">— Uncategorized —</option>`,
  );
  select.value = value;
  if (select.selectedIndex < 0) select.value = '';
}

/** Fills the picker of the product's form. The product keeps its category, also one that can't be offered now. */
export function pcPopulateItemDropdown(product: Pick<ListedProduct, 'category_id' | 'category_name'> | null): void {
  const select = document.getElementById('productCategoryId') as HTMLSelectElement;
  const { category_id: id = null, category_name: name = null } = product ?? {};
  const offered = categoryList.current().filter((category) => category.is_active || category.id === id);
  draw(select, html`<option value="">— No category —</option>${offered.map(optionOf)}`);
  chooseStored(select, id, name ?? 'Category as stored');
}

/** Fills the accounts of the product's form that are still empty, and says below the picker what the category does. */
export function pcApplyCategoryDefaults(): void {
  const category = pcGetCategory((document.getElementById('productCategoryId') as HTMLSelectElement).value);
  const filled = [
    fillEmpty('productIncomeAccount', category?.default_income_account_id) && 'income account',
    fillEmpty('productExpenseAccount', category?.default_expense_account_id) && 'expense account',
  ].filter(Boolean);
  const className = category?.default_class_name;
  const sentences = [
    filled.length > 0 && `Filled in the ${filled.join(' and ')} from this category.`,
    className && `Sales of items in this category will be tagged to the “${className}” class.`,
  ];
  document.getElementById('productCategoryDefaultsHint')!.textContent = sentences.filter(Boolean).join(' ');
}

/** Gives an invoice without a class that of the product's category. Answers its name, or null when nothing changed. */
export function pcApplyClassFromProduct(product: Partial<ListedProduct> | null): string | null {
  const select = document.getElementById('invoiceClassId') as HTMLSelectElement | null;
  const classId = product?.category_default_class_id;
  if (!classId || !select || select.value !== '') return null;
  const option = [...select.options].find(({ value }) => value === String(classId));
  if (!option) return null;
  select.value = option.value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
  return option.text;
}

function optionOf({ id, name }: ListedCategory) {
  return html`<option value=${id}>${name}</option>`;
}

/** True when the account was put into the picker. One that is out of use is not offered, and so not filled in. */
function fillEmpty(selectId: string, accountId: number | null | undefined): boolean {
  const select = document.getElementById(selectId) as HTMLSelectElement;
  const account = accountList.current().find(({ id }) => id === accountId);
  if (!account || account.is_active === false || select.value !== '') return false;
  select.value = String(account.id);
  return true;
}

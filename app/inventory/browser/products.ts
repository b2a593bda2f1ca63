// The catalogue: everything that the company sells and buys, by category.

import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { addStyles, type Content, draw, html, nothing } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { field } from '../../frame/browser/form.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { confirmDialog } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { actionsHead, menuButton } from '../../frame/browser/records/record-rows.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { watchRowKeys, workOnce } from '../../frame/browser/records/table-rows.ts';
import { request } from '../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../frame/browser/view.ts';
import { type ListedProduct, productTypeNames, productTypes } from '../common/products.ts';
import { pcLoadCategories, pcPopulateFilterDropdown } from './categories.ts';
import { onCategoriesChanged, onProductsChanged, productsChanged } from './changes.ts';
import { sellingPrices } from './places.ts';
import { type ProductRow, type ProductSection, productSections } from './product-sections.ts';
import styles from './products.css' with { type: 'text' };

addStyles(styles);

/** As the filters let them through. */
let allProducts: ListedProduct[] = [];
/** Groups and assemblies whose members are out of sight. */
const productCollapsedGroups = new Set<number>();
/** Of several lists asked for quickly, the last one is shown. */

mountView('products', {
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${openCategories}>${icon('tag')}Categories</button>
    <button type="button" class="btn btn-primary writes" @click=${addProduct}>${icon('add')}New item</button>`,
  filters: html`<label class="search-field">${icon('search')}<span class="visually-hidden">Search products</span>
      <input type="search" class="form-input" id="productSearch" placeholder="Search products" @input=${() => displayProducts()}></label>
    <select class="form-select" id="productFilterType" aria-label="Type" @change=${loadProducts}><option value="">All types</option>
      ${productTypes.map((type) => html`<option value=${type}>${productTypeNames[type]}</option>`)}</select>
    <select class="form-select" id="productFilterStatus" aria-label="Status" @change=${loadProducts}>
      <option value="all">Active and inactive</option><option value="active">Active</option>
      <option value="inactive">Inactive</option></select>
    <select class="form-select" id="productFilterCategory" aria-label="Category" @change=${loadProducts}></select>
    <button type="button" class="btn btn-quiet" @click=${clearProductFilters}>Clear</button>`,
  body: html`<div class="table-wrap fills-view" id="productList" @click=${press}></div>`,
});
/**
 * Looked up after `mountView`, whose template holds the element.
 */
const list = document.getElementById('productList')!;
// The selectors name the button within the row that each key stands for, so the keys need no
// actions of their own.
watchRowKeys(list, 'tr[data-id]', { Enter: '.row-link', Delete: '[data-action="delete"]' });
// Published as a getter, because each load puts a new array in place of the old one.
publishValue('allProducts', () => allProducts);
registerView('products', { onShow: loadProducts });
for (const follow of [onProductsChanged, onCategoriesChanged]) follow(whileShown('products', loadProducts));
// Products and folded ids belong to the company that was left, and so does the search text.
onCompanyChanged(() => {
  allProducts = [];
  productCollapsedGroups.clear();
  field('productSearch').value = '';
});

/** Reads the catalogue as it is filtered. It never fails: what was shown stays, and the user is told. */
export async function loadProducts(): Promise<void> {
  // Taken before the first await, so that what counts is the order of the calls and not the order
  // in which their categories arrive.
  const asking = askFor(loadProducts);
  // The category filter gets its options from these, so they are loaded before its value is read
  // below.
  await pcLoadCategories();
  pcPopulateFilterDropdown();
  const filters = {
    type: field('productFilterType').value,
    category_id: field('productFilterCategory').value,
    status: field('productFilterStatus').value,
  };
  // Empty filters are left out of the address. With the type "inventory" and no category, the
  // query is `type=inventory&status=all`.
  const query = new URLSearchParams(Object.entries(filters).filter(([, value]) => value !== ''));
  try {
    const products = await asking.answer(request<ListedProduct[]>('GET', `/api/products?${query}`));
    // No answer means that a later call has taken over, and that one will do the drawing.
    if (!products) return;
    allProducts = products;
    displayProducts();
  } catch (error) {
    showFailure(error, '', 'Failed to load products');
  }
}

/**
 * Setting the fields from code fires no events, so the list is read once at the end and not once
 * for each field.
 */
export async function clearProductFilters(): Promise<void> {
  field('productSearch').value = '';
  field('productFilterType').value = '';
  field('productFilterStatus').value = 'all';
  field('productFilterCategory').value = '';
  await loadProducts();
}

/** Draws these products, as far as they match the search. */
export function displayProducts(products: readonly ListedProduct[] = allProducts): void {
  // The search works on the products already loaded and sends no request. An empty text is
  // contained in every name, so it lets all of them through.
  const typed = field('productSearch').value.trim().toLowerCase();
  // SKU and description may be missing, which counts as no match. "buf" finds an item by its SKU
  // "BUF" as well as by its name.
  const matching = products.filter(({ name, sku, description }) =>
    [name, sku, description].some((text) => text?.toLowerCase().includes(typed)),
  );
  // The sections are built from the matches alone, so a sub-item whose parent doesn't match moves
  // to the top level, and a group shows only those members that match too.
  draw(list, matching.length > 0 ? tableTemplate(productSections(matching, productCollapsedGroups)) : emptyTemplate());
  // The rows are drawn with -1, and the first is raised to 0. Tab thus reaches the table at one
  // row instead of stopping at each.
  list.querySelector('tr[data-id]')?.setAttribute('tabindex', '0');
  // The cells of this column are drawn with a dash, so they have to be filled after each drawing.
  // Without an area that supplies the prices, nothing is called.
  void sellingPrices.content?.fillColumn();
}

/**
 * Works only for a product in the loaded list, because the question needs its name. The catalogue
 * is read again only if the record is really gone.
 */
export async function deleteProduct(productId: number): Promise<void> {
  const product = allProducts.find(({ id }) => id === productId);
  if (!product) return;
  const isGone = await deleteRecord(
    `/api/products/${productId}`,
    'item',
    `Are you sure you want to delete "${product.name}"?`,
    { done: 'Product/Service deleted successfully' },
  );
  if (isGone) await productsChanged();
}

export async function toggleProductStatus(productId: number, isActive: boolean): Promise<void> {
  const product = allProducts.find(({ id }) => id === productId);
  if (!product) return;
  // The word serves all the messages: "deactivate" stands in the question and in the failure, and
  // with a "d" added it gives "deactivated" for the success.
  const action = isActive ? 'activate' : 'deactivate';
  const message = `Are you sure you want to ${action} "${product.name}"?`;
  // Anything but a yes ends it here, before a request is sent.
  if (!(await confirmDialog({ title: isActive ? 'Activate item' : 'Deactivate item', message }))) return;
  try {
    await request('PUT', `/api/products/${productId}`, { is_active: isActive });
  } catch (error) {
    showFailure(error, '', `Failed to ${action} product/service`);
    // Nothing has changed, so neither the notice of success nor a new reading of the lists
    // follows.
    return;
  }
  showNotice(`Product/Service ${action}d successfully`, 'success');
  await productsChanged();
}

async function openCategories(): Promise<void> {
  await (await import('./category-list.ts')).openManageCategoriesModal();
}

/**
 * The form is imported when it is first wanted, so the catalogue can be shown without loading it.
 */
async function addProduct(): Promise<void> {
  await (await import('./product-form.ts')).openNewProductModal();
}

/** What the buttons of the rows do, by their `data-action`. */
const actions: Record<string, (id: number) => unknown> = {
  edit: async (id) => (await import('./product-form.ts')).openEditProductModal(id),
  activate: (id) => toggleProductStatus(id, true),
  deactivate: (id) => toggleProductStatus(id, false),
  delete: deleteProduct,
  sellingPrice: (id) => sellingPrices.content?.open(id),
  fold(id) {
    // `delete` tells whether the id was in the set. If it was, the members are unfolded by that
    // alone; if not, the id is added and they are folded.
    if (!productCollapsedGroups.delete(id)) productCollapsedGroups.add(id);
    displayProducts();
    // The drawing may have replaced the button that had the focus, so the new one gets it. A
    // product can have several rows with the same id, but a member row has no fold button, so this
    // finds the right one.
    list.querySelector<HTMLElement>(`tr[data-id="${id}"] [data-action="fold"]`)?.focus();
  },
};

/**
 * One listener on the container serves all rows, so a new drawing needs no binding. Clicks outside
 * a product row, such as on a section's heading, end at once.
 */
function press(event: PointerEvent): void {
  const row = (event.target as Element).closest<HTMLElement>('tr[data-id]');
  if (!row) return;
  const button = (event.target as Element).closest('button');
  const run = (action: string) => void workOnce(row, () => actions[action]!(Number(row.dataset.id)));
  // The menu button is recognised by its `aria-haspopup` and tested first, as it opens a choice
  // and doesn't stand for an action itself.
  if (button?.ariaHasPopup) openMenu(row, button, run);
  else if (button?.dataset.action) run(button.dataset.action);
  // Under a finger the whole row is the link.
  else if (event.pointerType === 'touch') run('edit');
}

/**
 * Offers the same as the buttons of the row. A chosen entry goes through the `run` of `press`, so
 * both ways end in the same action on the same row.
 */
function openMenu(row: HTMLElement, button: HTMLElement, run: (action: string) => void): void {
  const product = allProducts.find(({ id }) => id === Number(row.dataset.id))!;
  openRowMenu(
    button,
    offersOf(product).map(({ action, text, sign }) => ({ text, icon: sign, run: () => run(action) })),
  );
}

function tableTemplate(sections: readonly ProductSection[]): Content {
  // Asked once for each drawing, and handed to the rows, so that the head and the body have the
  // same number of columns.
  const hasSellingPrices = sellingPrices.content !== undefined;
  return html`<table class="table product-table">
    <thead><tr><th>Item</th><th class="col-type roomy">Type</th><th class="col-number spare">SKU</th>
      <th class="spare">Income account</th><th class="col-amount amount spare">Cost</th><th class="col-amount amount">Price</th>
      ${hasSellingPrices ? html`<th class="col-amount amount spare" title="Standalone selling price">Standalone</th>` : nothing}
      ${actionsHead()}</tr></thead>
    ${sections.map(
      ({ title, itemCount, rows }) => html`<tbody>
        <tr class="product-section"><th scope="rowgroup">${title} <span class="count">${itemCount}</span></th></tr>
        ${rows.map((row) => rowTemplate(row, hasSellingPrices))}</tbody>`,
    )}</table>`;
}

/**
 * A member row carries the id of the member, so its name opens that product and not the group. It
 * has no buttons and no fold of its own, and without `data-product-id` its cell can't be found by
 * that attribute for a price.
 */
function rowTemplate({ product, depth, memberCount, memberOf }: ProductRow, hasSellingPrices: boolean): Content {
  // A percentage is shown as a bare number: a stored "10.00" becomes "10 %", because `Number`
  // drops the zeros.
  const { id, name, product_type: type, is_percentage: isPercentage, unit_price: price } = product;
  // Being a member outweighs being inactive here; the text "(inactive)" after the name is shown in
  // either case.
  const look = memberOf ? 'product-member' : product.is_active ? '' : 'text-muted';
  return html`<tr tabindex="-1" data-id=${id} class=${look}>
    <td class="clip" style="--depth: ${depth}" title=${memberOf ? `Part of ${memberOf.name}` : name}>
      ${memberCount > 0 ? foldButton(product, memberCount) : nothing}${memberOf ? `${memberOf.quantity} × ` : nothing}
      <button type="button" tabindex="-1" class="btn-link row-link" data-action="edit">${name}</button>${
        product.is_active ? nothing : ' (inactive)'
      }</td>
    <td class="clip roomy">${productTypeNames[type]}</td><td class="clip spare">${product.sku}</td>
    <td class="clip spare">${product.income_account_name}</td>${amountCell(product.cost, 'spare')}
    ${isPercentage ? html`<td class="amount">${Number(price)} %</td>` : amountCell(price)}
    ${hasSellingPrices ? html`<td class="amount spare product-ssp-cell" data-product-id=${memberOf ? nothing : id}>–</td>` : nothing}
    <td class="row-actions folds">${memberOf || !mayWrite() ? nothing : rowButtons(product)}</td></tr>`;
}

function foldButton({ id, name }: ListedProduct, memberCount: number): Content {
  // The set holds what is folded, so `aria-expanded` is its opposite. A group not in it, such as
  // one just created, starts unfolded.
  const isFolded = productCollapsedGroups.has(id);
  return html`<button type="button" tabindex="-1" class="row-button" data-action="fold" aria-expanded=${!isFolded}
    title="${memberCount} members" aria-label="Members of ${name}">${icon(isFolded ? 'right' : 'down')}</button>`;
}

function rowButtons(product: ListedProduct): Content {
  const buttons = offersOf(product).map(({ action, text, sign, label }) => {
    const look = action === 'delete' ? 'row-button roomy delete' : 'row-button roomy';
    // The label includes the product's name, so that equal buttons of different rows can be told
    // apart: "Deactivate Filled roll", or "Standalone selling price of Filled roll" where `label`
    // replaces the text.
    return html`<button type="button" tabindex="-1" class=${look} data-action=${action} title=${text}
      aria-label="${label ?? text} ${product.name}">${icon(sign)}</button>`;
  });
  // The same offers are drawn twice, once behind a menu and once as buttons. The classes
  // "unless-roomy" and "roomy" mark which of them is meant for which width.
  return [menuButton(product.name, 'unless-roomy'), buttons];
}

/**
 * `action` must be a key of `actions`. The table is typed by plain strings, so a misspelt one
 * passes the compiler and fails only when it is pressed.
 */
interface Offer {
  action: string;
  text: string;
  sign: IconName;
  /** What stands before the product's name, if that isn't the text. */
  label?: string;
}

/** What a row offers beside the form that its name opens. */
function offersOf({ is_active: isActive }: ListedProduct): Offer[] {
  const sellingPrice = 'Standalone selling price';
  // The buttons and the menu are both made from this list, so an entry added here appears in both.
  // A product gets either "Activate" or "Deactivate", depending on its present state.
  return [
    { action: 'sellingPrice', text: sellingPrice, sign: 'tag', label: `${sellingPrice} of` },
    isActive
      ? { action: 'deactivate', text: 'Deactivate', sign: 'eye' }
      : { action: 'activate', text: 'Activate', sign: 'undo' },
    { action: 'delete', text: 'Delete', sign: 'delete' },
  ];
}

function emptyTemplate(): Content {
  // These three are empty when they filter nothing. The status is tested separately, because its
  // neutral value is "all".
  const isFiltered = ['productSearch', 'productFilterType', 'productFilterCategory'].some(
    (id) => field(id).value !== '',
  );
  // With a filter set, the catalogue may well hold items, so the way out is to clear the filters.
  // The invitation to add a first item is kept for a list that is empty without any.
  if (isFiltered || field('productFilterStatus').value !== 'all')
    return html`<div class="empty-state"><strong>No items match</strong>
      <button type="button" class="btn" @click=${clearProductFilters}>Clear the filters</button></div>`;
  return html`<div class="empty-state">${icon('product')}<strong>No products or services yet</strong>
    <p>Put on file what you sell, with its price and its income account. A line of an invoice then takes one word.</p>
    <button type="button" class="btn writes" @click=${addProduct}>${icon('add')}New item</button></div>`;
}

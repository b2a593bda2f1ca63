// The form for a product or service.

import { type Content, html } from '../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { readAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { figureText } from '../../frame/browser/inputs/figure-field.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../frame/browser/latest.ts';
import { type Item, itemList } from '../../frame/browser/lists.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { isModalOpen, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { accountPicker, itemPicker } from '../../frame/browser/picker.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { request } from '../../frame/browser/request.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import { deepestLevel, type Product, type ProductType, productTypeNames, productTypes } from '../common/products.ts';
import { ComponentLines, componentSheet } from './assemblies/component-lines.ts';
import { categoryList, pcApplyCategoryDefaults, pcPopulateItemDropdown } from './categories.ts';
import { onRecipesChanged, productsChanged } from './changes.ts';

/** Lines that only show a text or a sum have neither a price nor an account. */
const textTypes: readonly ProductType[] = ['subtotal', 'info'];
/**
 * Accounts of these types are what the income picker offers, until "Offer all accounts" is ticked.
 */
const incomeTypes = ['Income', 'Other Income'];
const expenseTypes = ['Expenses', 'Cost of Goods Sold', 'Other Expense', 'Expense'];

/**
 * The product that the form was last filled with, or null for a new one. It decides between PUT
 * and POST, and its `updated_at` goes along with the save. Closing the form doesn't reset it, so
 * code that runs outside the form has to ask whether the modal is open as well.
 */
let edited: Product | null = null;
/**
 * What the last POST returned. Each filling of the form sets it back to null, so closing without a
 * save has nothing to report.
 */
let created: { id: number; name: string } | null = null;

/** Code outside the bundle sets it before it opens the form. It serves one new product. */
let afterCreate: ((name: string, id: number) => unknown) | null = null;
// The getter and the setter work on the variable of this module, so a callback assigned from
// outside is the one that `tellWhoWaits` finds on closing.
publishValue(
  '_afterProductCreate',
  () => afterCreate,
  (callback: typeof afterCreate) => (afterCreate = callback),
);

/**
 * Each `data-when` names a key of `uses` in `showFieldsOfType`, and a name without an entry there
 * stays hidden for every type. The boxes "Sub-item of" and "Offer all accounts" have no `name`, as
 * they steer the form and aren't properties of the product.
 */
const modal = mountModal({
  id: 'productModal',
  title: 'Add Product/Service',
  body: html`<input type="hidden" id="productId">
    <div class="form-grid">
      <label class="field"><span>Type</span><select class="form-select" id="productType" name="product_type"
        @change=${updateProductFormByType}></select></label>
      <label class="field"><span>SKU</span><input class="form-input" id="productSku" name="sku" autocomplete="off"></label>
      <label class="field wide"><span>Name</span><input class="form-input" id="productName" name="name" required autocomplete="off"></label>
      <label class="field wide"><span>Description on documents</span>
        <textarea class="form-textarea" id="productDescription" name="description" rows="2"></textarea></label>
    </div>
    <div class="form-grid">
      ${amountInput('productPrice', 'unit_price', 'Price', 'priced')}${amountInput('productCost', 'cost', 'Cost', 'priced')}
      <label class="checkbox" data-when="percentage"><input type="checkbox" id="productIsPercentage" name="is_percentage"> The price is a percentage</label>
    </div>
    <div class="form-grid">
      <label class="field"><span>Category</span><select class="form-select" id="productCategoryId" name="category_id"
        @change=${pcApplyCategoryDefaults}></select></label>
      <label class="field" data-when="priced"><span>Income account</span><select id="productIncomeAccount" name="income_account_id"
        aria-label="Income account"></select></label>
      <label class="field" data-when="bought"><span>Expense account</span><select id="productExpenseAccount" name="expense_account_id"
        aria-label="Expense account"></select></label>
      <p class="field-hint wide" id="productCategoryDefaultsHint"></p>
    </div>
    <div class="toolbar">
      <label class="checkbox" data-when="priced"><input type="checkbox" id="productTaxable" name="is_taxable" checked> Taxable</label>
      <label class="checkbox" data-when="stocked"><input type="checkbox" id="productTrackInventory" name="track_inventory"> Track stock</label>
      <label class="checkbox"><input type="checkbox" id="productActive" name="is_active" checked> Active</label>
      <label class="checkbox" data-when="priced"><input type="checkbox" id="productShowAllAccounts" data-unguarded> Offer all accounts</label>
    </div>
    <div class="toolbar">
      <label class="checkbox"><input type="checkbox" id="productIsSubItem" @change=${toggleSubItemParentVisibility}> Sub-item of</label>
      <span class="hidden" id="productParentField"><select id="productParentId" name="parent_id" aria-label="Parent item"></select></span>
    </div>
    <div class="form-grid" data-when="stocked">
      ${quantityInput('productReorderPoint', 'reorder_point', 'Reorder point')}
      ${quantityInput('productReorderQuantity', 'reorder_quantity', 'Reorder quantity')}</div>
    <section class="stack" data-when="grouped"><h3>Members</h3>${componentSheet('group')}
      <label class="checkbox"><input type="checkbox" id="productPrintGroupComponents" name="print_group_components" checked>
        Print the members on documents</label></section>
    <section class="stack" data-when="built"><h3>Components</h3>${componentSheet('inventory_assembly')}
      <div class="toolbar"><button type="button" class="btn writes" @click=${async () =>
        (await import('./assemblies/build-form.ts')).openBuildAssemblyModal()}>Build This Assembly</button>
        <button type="button" class="btn btn-quiet" id="productBuildHistory" @click=${async () =>
          (
            await import('./assemblies/build-history.ts')
          ).openAssemblyBuildHistory()}>${icon('clock')}Build history</button>
        <button type="button" class="btn btn-quiet writes" @click=${async () =>
          (
            await import('./assemblies/recipe-import.ts')
          ).openAssemblyBomImportModal()}>${icon('upload')}Import recipes</button></div></section>`,
  footer: html`<span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="productSubmitBtn"></button>`,
  onOpen: fill,
  save: saveProductForm,
  openSaved: openEditProductModal,
  onClose: tellWhoWaits,
});
const form = modal.querySelector('form')!;
// `fill` finds the title by this id when it switches between adding and editing.
modal.querySelector('.modal-title')!.id = 'productModalTitle';
/**
 * The keys are product types, so `fill` and `componentsOf` can pick the sheet by the type alone.
 */
const components = { group: new ComponentLines('group'), inventory_assembly: new ComponentLines('inventory_assembly') };

accountPicker(selectOf('productIncomeAccount'), {
  placeholder: 'Select account...',
  // The box is read at the time of filtering, so a tick counts without setting up the picker
  // again. Inactive accounts stay out even then. An account without the flag passes as active,
  // because only an explicit false excludes it.
  where: ({ account_type: type, is_active: isActive }) =>
    isActive !== false && (field('productShowAllAccounts').checked || incomeTypes.includes(type)),
});
accountPicker(selectOf('productExpenseAccount'), {
  placeholder: 'Select expense account…',
  // Unlike the income picker, this one isn't widened by "Offer all accounts".
  where: ({ account_type: type, is_active: isActive }) => isActive !== false && expenseTypes.includes(type),
});
itemPicker(selectOf('productParentId'), { placeholder: 'Select parent item…', where: mayBeParent });

/**
 * Resolves to false if no company is chosen, in which case the form isn't opened at all. No
 * product is handed on, so `fill` falls back to null and prepares an empty form.
 */
export async function openNewProductModal(): Promise<boolean> {
  return requireCompanySelection('products') && openModal('productModal');
}

/** Puts new goods on file for a form that needs them, and tells it their id once they are saved. */
export async function openNewGoodsModal(name: string, choose: (id: number) => unknown): Promise<void> {
  // A new function for each call, even if two callers pass the same `choose`. That lets the
  // comparison below tell this call's callback from a later one.
  const heard = (_name: string, id: number) => choose(id);
  afterCreate = heard;
  if (!(await openNewProductModal())) {
    // While the opening was awaited, another caller may have put its own callback here, and that
    // one must stay. Its own is taken back, or the next new product would be reported to a form
    // that no longer waits.
    if (afterCreate === heard) afterCreate = null;
    return;
  }
  // This has to come after the opening: `fill` builds the options of the type and resets the
  // fields, so earlier values would be lost.
  selectOf('productType').value = 'inventory';
  // Setting a select's value from code fires no change event, so the handler is called by hand.
  // For "inventory" it ticks "Track stock" and shows the stock fields.
  updateProductFormByType();
  field('productName').value = name;
}

/**
 * The product is read before the form opens, so a failed request leaves the form shut, with a
 * message and false as the result.
 */
export async function openEditProductModal(productId: number | string): Promise<boolean> {
  try {
    // The modal is the key under which requests compete. An undefined answer is one that is no
    // longer wanted, and then nothing is opened.
    const product = await latest(modal, request<Product>('GET', `/api/products/${Number(productId)}`));
    return product !== undefined && (await openModal('productModal', product));
  } catch (error) {
    showFailure(error, '', 'Product not found');
    return false;
  }
}

/**
 * Prepares the form for a product, or for a new one if there is none. The order matters: options
 * and lists come first, then the values that select from them, and last the visibility, which is
 * worked out from those values.
 */
async function fill(product: Product | null = null): Promise<void> {
  edited = product;
  created = null;
  const { product_type: type = 'service' } = product ?? {};
  // A select can only take a value that it has an option for, so the options must exist before
  // `fillForm` sets the type.
  selectOf('productType').replaceChildren(...productTypes.map((each) => new Option(productTypeNames[each], each)));
  // Both lists are fetched at once, the items only if there is a parent to show. A failed list
  // counts as empty, since a rejection here would end the filling halfway.
  await Promise.all([categoryList.load().catch(() => []), product?.parent_id && itemList.load().catch(() => [])]);
  // Later keys win: a stored type replaces the default "service", and the last entry replaces the
  // product's own flag. Only a stored false unticks the printing of members, so a new product
  // starts with it ticked.
  fillForm(form, { product_type: type, ...product, print_group_components: product?.print_group_components !== false });
  for (const quantity of [field('productReorderPoint'), field('productReorderQuantity')])
    quantity.value = figureText(quantity.value);
  // A new product leaves this empty, as `undefined` would otherwise be written out as a word.
  field('productId').value = String(product?.id ?? '');
  // Only the sheet of the product's own type gets the id. For an assembly with id 7, the group
  // sheet loads null and the assembly sheet loads 7.
  await Promise.all(
    Object.entries(components).map(([each, lines]) => lines.load(each === type ? (product?.id ?? null) : null)),
  );
  // The tick follows from the parent, not from a property of its own. It must be set before
  // `toggleSubItemParentVisibility` runs below, because that empties the parent whenever the box
  // is unticked.
  field('productIsSubItem').checked = Boolean(product?.parent_id);
  pcPopulateItemDropdown(product && { category_id: product.category_id, category_name: null });
  // The hint tells of defaults taken over for the product shown before, so it goes.
  document.getElementById('productCategoryDefaultsHint')!.textContent = '';
  document.getElementById('productModalTitle')!.textContent = product ? 'Edit Product/Service' : 'Add Product/Service';
  document.getElementById('productSubmitBtn')!.textContent = `${product ? 'Update' : 'Save'} Product/Service`;
  showFieldsOfType();
  toggleSubItemParentVisibility();
  activateHelpTips(modal);
}

/**
 * Checks the price, gathers the body and sends it. False means that nothing was saved. The two
 * requests differ: a change goes through `saveToBooks`, a new product is a plain POST.
 */
async function saveProductForm(requestKey: string): Promise<boolean> {
  const price = field('productPrice');
  // A subtotal or a text has no price field in sight, so it is saved with 0 whatever the hidden
  // field still holds. For the others "1,250" is read as 125000 cents and sent as 1250.00.
  const priceCents = isTextLine() ? 0 : readAmountField(price);
  // Null is a text that gives no amount. Zero is allowed, a negative price isn't.
  if (priceCents === null || priceCents < 0) return complainAbout(price, 'Valid unit price is required');
  const fields = readForm(form);
  // The entries after the spread replace the raw texts of the form. The parent counts only while
  // its box is ticked, and null takes the item back to the top level. `components` is undefined
  // for types without a sheet. `updated_at` is the state that the user has seen, against which a
  // change made elsewhere can be noticed.
  const body = {
    ...fields,
    unit_price: centsToDecimal(priceCents),
    cost: centsToDecimal(readAmountField(field('productCost')) ?? 0),
    parent_id: field('productIsSubItem').checked ? fields.parent_id : null,
    components: componentsOf(typeOf())?.read(),
    request_key: requestKey,
    updated_at: edited?.updated_at,
  };
  const saved = edited
    ? await saveToBooks<Product & { reopenedYears?: [] }>('PUT', `/api/products/${edited.id}`, body)
    : await request<Product>('POST', '/api/products', body);
  if (!saved) return false;
  showNotice(`Product/Service ${edited ? 'updated' : 'created'} successfully`, 'success');
  // Only a new product is reported to a waiting form; a change to an existing one isn't.
  if (!edited) created = saved;
  // Not awaited, so the save doesn't wait for the lists that are read again.
  void productsChanged();
  // Whoever waits for the product chooses it from the list.
  if (afterCreate) await itemList.load().catch((error) => console.error('The items could not be read again:', error));
  return true;
}

/** The one in the open form is read anew when recipes are imported. */
onRecipesChanged(async (assemblyIds) => {
  const id = edited?.id;
  // Nothing to do for a new product, for recipes of other assemblies, or when the form is shut,
  // since `edited` outlives the closing.
  if (!id || !isModalOpen('productModal') || !assemblyIds.includes(id)) return;
  const [stored] = await Promise.all([
    request<Product>('GET', `/api/products/${id}`),
    components.inventory_assembly.load(id),
  ]);
  // Brings the new `updated_at`, so the next save is compared with the state after the import. The
  // other fields aren't filled again, which keeps what the user has typed.
  edited = stored;
});

/** What an item of this type consists of; undefined for most. */
const componentsOf = (type: ProductType): ComponentLines | undefined =>
  type === 'group' || type === 'inventory_assembly' ? components[type] : undefined;

function tellWhoWaits(): void {
  // Taken out before it is called, so it serves once, and a callback that opens the form anew can
  // set another without losing it. After a cancelled form `created` is null, and the callback is
  // dropped unheard.
  const callback = afterCreate;
  afterCreate = null;
  if (created) callback?.(created.name, created.id);
}

/** The user has chosen another type. */
function updateProductFormByType(): void {
  // A new product takes its tick from the type. One on file keeps its own setting when the type
  // changes.
  if (!edited) field('productTrackInventory').checked = ['inventory', 'inventory_assembly'].includes(typeOf());
  showFieldsOfType();
}

/** A field that a type doesn't use is out of sight, and keeps what it holds. */
function showFieldsOfType(): void {
  const type = typeOf();
  // For "other_charge" this shows the price, the expense account and the percentage box, but
  // neither stock nor members. For "info" all six are false.
  const uses: Record<string, boolean> = {
    // What a group costs is what its members do.
    priced: !isTextLine() && type !== 'group',
    bought: ['non_inventory', 'other_charge'].includes(type),
    stocked: ['inventory', 'inventory_assembly', 'product'].includes(type),
    percentage: ['discount', 'other_charge'].includes(type),
    grouped: type === 'group',
    built: type === 'inventory_assembly',
  };
  for (const element of form.querySelectorAll<HTMLElement>('[data-when]'))
    element.classList.toggle('hidden', !uses[element.dataset.when!]);
}

function toggleSubItemParentVisibility(): void {
  const isSubItem = field('productIsSubItem').checked;
  document.getElementById('productParentField')!.classList.toggle('hidden', !isSubItem);
  // An unticked box leaves no parent behind, so ticking it again starts with an empty choice.
  if (!isSubItem) selectOf('productParentId').value = '';
}

/** Neither the item itself nor one so deep that there is no level left below it. */
function mayBeParent(item: Item): boolean {
  if (item.id === edited?.id) return false;
  // The item's own level, counted from 1 at the top. If `deepestLevel` were 3, an item with a
  // parent and a grandparent would reach 3 and be refused, while one with just a parent would stop
  // at 2 and pass.
  let level = 1;
  let above = parentOf(item);
  // The bound on the level also ends the climb if parents should refer to each other in a circle.
  for (; above && level < deepestLevel; level++) above = parentOf(above);
  return level < deepestLevel;
}

function parentOf({ parent_id: id }: Item): Item | undefined {
  // Looks only in the items loaded so far. A parent that isn't among them counts as none, and the
  // climb ends there.
  return id ? itemList.current().find((item) => item.id === id) : undefined;
}

const typeOf = () => selectOf('productType').value as ProductType;
const isTextLine = () => textTypes.includes(typeOf());

function selectOf(id: string): HTMLSelectElement {
  return document.getElementById(id) as HTMLSelectElement;
}

/**
 * `when` ends up as the `data-when` of the label, so the caption disappears together with its
 * input.
 */
function amountInput(id: string, name: string, label: string, when: string): Content {
  return html`<label class="field" data-when=${when}><span>${label}</span>
    <input class="form-input amount-field" id=${id} name=${name} inputmode="decimal" autocomplete="off"></label>`;
}

/**
 * Takes no condition of its own, because the grid around both quantities carries "stocked".
 */
function quantityInput(id: string, name: string, label: string): Content {
  return html`<label class="field"><span>${label}</span>
    <input class="form-input amount figure-field" id=${id} name=${name} inputmode="decimal" autocomplete="off"></label>`;
}

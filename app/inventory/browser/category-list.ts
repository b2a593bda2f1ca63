// The dialog in which categories are added, changed and deleted.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { type Content, draw, html } from '../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { accountList } from '../../frame/browser/lists.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import {
  classLocationFields,
  fillClassAndLocation,
  readClassAndLocation,
} from '../../ledger/browser/dimensions/class-location-fields.ts';
import type { ListedCategory } from '../common/products.ts';
import { categoryList, pcGetCategory, pcLoadCategories } from './categories.ts';
import { categoriesChanged } from './changes.ts';

const editorId = 'productCategoryModal';
/**
 * The category in the editor, or null for a new one. Set when the editor opens and read when it
 * saves, where it decides between PATCH and POST.
 */
let edited: ListedCategory | null = null;

mountModal({
  id: 'productCategoriesModal',
  title: 'Item Categories',
  size: 'large',
  body: html`<p class="text-muted">Group your catalog by business line. Set a default income account and class on a category
      and every new item you file under it starts with those already filled in.</p>
    <div id="productCategoryList"></div>`,
  footer: html`<button type="button" class="btn writes" @click=${() => pcShowEditor()}>${icon('add')}Add Category</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Close</button>`,
  // The list is read before it is drawn. `pcLoadCategories` doesn't fail, so without an answer the
  // table still appears, with the categories known before.
  async onOpen() {
    await pcLoadCategories();
    pcRenderList();
  },
  // Other screens are told once, when the dialog closes, and not after each save or deletion. This
  // happens even if nothing was changed. Closing doesn't wait for them.
  onClose() {
    void categoriesChanged();
  },
});

/**
 * The element is kept because opening, saving and `wireAccounts` all look up their fields within
 * it.
 */
const editor = mountModal({
  id: editorId,
  title: 'Category',
  body: html`<label class="field"><span>Name</span><input class="form-input" name="name" required maxlength="100" autocomplete="off"></label>
    <label class="field"><span>Description</span><input class="form-input" name="description" autocomplete="off"></label>
    <div class="form-grid">${accountField('default_income_account_id', 'Default income account')}
      ${accountField('default_expense_account_id', 'Default expense account')}</div>
    ${classLocationFields('productCategory')}
    <label class="checkbox"><input type="checkbox" name="is_active" checked> Active</label>`,
  async onOpen(category: ListedCategory | null = null) {
    edited = category;
    editor.querySelector('.modal-title')!.textContent = category ? 'Edit category' : 'New category';
    fillForm(editor.querySelector('form')!, category ? { ...category } : {});
    // The shared class fields speak of `class_id`, while a category stores `default_class_id`. The
    // name is translated here and back again in `pcSaveCategory`.
    await fillClassAndLocation('productCategory', { class_id: category?.default_class_id });
  },
  save: pcSaveCategory,
});
// The account pickers can be set up only now, as their selects exist once the dialog is mounted.
// The patterns ignore case and match part of a type, so `Cost of Goods Sold` counts as an expense.
// Don't add the `g` flag: `test` would then remember its position from one account to the next.
wireAccounts('default_income_account_id', /income|revenue/i);
wireAccounts('default_expense_account_id', /expense|cost/i);

export const openManageCategoriesModal = () => openModal('productCategoriesModal');

/** Opens a category to be changed, or without an id a new one. */
export const pcShowEditor = (id?: number) => openModal(editorId, id === undefined ? null : pcGetCategory(id));

/**
 * Draws what `categoryList` holds and asks the server for nothing, so after a change
 * `pcLoadCategories` has to finish first.
 */
export function pcRenderList(): void {
  const categories = categoryList.current();
  draw(document.getElementById('productCategoryList')!, categories.length > 0 ? table(categories) : nothingYet());
}

async function pcSaveCategory(requestKey: string): Promise<void> {
  // When the fields give no `class_id` at all, the stored class is kept, or null for a new
  // category. A `class_id` of null is not replaced, so a class can still be cleared.
  const { class_id: classId = edited?.default_class_id ?? null } = readClassAndLocation('productCategory');
  // `default_class_id` comes after the form's own values, so it wins over a field of the same
  // name.
  const body = { ...readForm(editor.querySelector('form')!), default_class_id: classId, request_key: requestKey };
  if (edited) await request('PATCH', `/api/product-categories/${edited.id}`, body);
  else await request('POST', '/api/product-categories', body);
  showNotice(edited ? 'Category updated' : 'Category created', 'success');
  // Read again rather than patched locally, because the table also shows names of accounts and
  // classes and a count of items, which the form doesn't hold.
  await pcLoadCategories();
  pcRenderList();
}

/**
 * The question uses the count from the list as last read, and leaves out the consequence when that
 * is 0. The message afterwards uses the number the server reports, which may differ if items were
 * filed in the meantime.
 */
async function pcDeleteCategory({ id, name, item_count: count }: ListedCategory): Promise<void> {
  const items = countOf(count, 'item');
  const consequence = `\n\n${items} will become Uncategorized. The items themselves are NOT deleted.`;
  const question = `Delete the “${name}” category?${count > 0 ? consequence : ''}`;
  const isGone = await deleteRecord(`/api/product-categories/${id}`, 'category', question, {
    done: ({ items_uncategorized: moved }) =>
      moved > 0 ? `Category deleted — ${moved} item(s) moved to Uncategorized` : 'Category deleted',
  });
  // Without a deletion the list is still right, so it is neither read nor drawn again.
  if (!isGone) return;
  await pcLoadCategories();
  pcRenderList();
}

/**
 * The select starts without options; `wireAccounts` finds it by this name and supplies them, so
 * both must use the same one.
 */
function accountField(name: string, label: string): Content {
  return html`<label class="field"><span>${label}</span><select name=${name} aria-label=${label}></select></label>`;
}

/** Offers accounts of this kind, or all where the chart has none of it. */
function wireAccounts(name: string, types: RegExp): void {
  accountPicker(editor.querySelector<HTMLSelectElement>(`[name="${name}"]`)!, {
    placeholder: '— None —',
    // An inactive account is left out in either case. If a chart has only the types `Bank` and
    // `Expense`, nothing matches the income pattern, so that picker offers the active accounts of
    // both types instead of staying empty.
    where: (account) =>
      account.is_active !== false &&
      (types.test(account.account_type) || !accountList.current().some((each) => types.test(each.account_type))),
  });
}

function nothingYet(): Content {
  return html`<div class="empty-state">${icon('tag')}<strong>No categories yet</strong>
    <p>Make one category per line of business — an event company might use “Weddings” and “Corporate Events” — then click
      “Add Category” to start.</p></div>`;
}

/**
 * Inactive categories stay in the table, greyed and marked, so they can be opened and made active
 * again.
 */
function table(categories: readonly ListedCategory[]): Content {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Category</th><th class="amount">Items</th><th class="roomy">Default Income Account</th>
      <th class="roomy">Default Class</th><th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
    <tbody>${categories.map(
      (category) => html`<tr class=${category.is_active ? '' : 'text-muted'}>
        <td><strong>${category.name}</strong>${category.is_active ? '' : ' (inactive)'}
          ${category.description && html`<div class="text-muted text-small">${category.description}</div>`}</td>
        <td class="amount">${category.item_count}</td>
        <td class="roomy">${category.default_income_account_name ?? '–'}</td>
        <td class="roomy">${category.default_class_name ?? '–'}</td>
        <td class="row-actions"><button type="button" class="row-button writes" title="Edit" aria-label="Edit ${category.name}"
            @click=${() => pcShowEditor(category.id)}>${icon('edit')}</button>
          <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${category.name}"
            @click=${() => pcDeleteCategory(category)}>${icon('delete')}</button></td></tr>`,
    )}</tbody></table></div>`;
}

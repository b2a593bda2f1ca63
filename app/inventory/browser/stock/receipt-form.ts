// Receives goods: where they go, how many there are and what they cost.

import { draw, html } from '../../../frame/browser/draw.ts';
import { leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { figureOf, priceText } from '../../../frame/browser/inputs/figure-field.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { itemList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { vendorPicker } from '../../../frame/browser/picker.ts';
import { currentView, showContent } from '../../../frame/browser/view.ts';
import { centsToDecimal, formatMoney, priceLine } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { type InventoryReceipt, receivedNotBilled } from '../../common/stock.ts';
import { openGoodsForm } from './goods-form.ts';
import { goodsPicker } from './goods-picker.ts';
import { locationOptions } from './location-list.ts';

const modalId = 'receiveInventoryModal';
/**
 * Has to be mounted before the statements below it, which look up the form, the vendor field and
 * the container of the lines in the page. `lines` does not exist yet at this point, so the button
 * for adding a line reaches it through an arrow function, at the click.
 */
const modal = mountModal({
  id: modalId,
  title: 'Receive Inventory',
  size: 'large',
  formId: 'receiveInventoryForm',
  body: html`<div class="form-grid">
      <label class="field"><span>Date</span><input type="date" class="form-input" id="receiptDate" name="receipt_date" required></label>
      <label class="field"><span>Reference</span><input class="form-input" id="receiptReference" name="reference_number"
        placeholder="The next number" maxlength="100" autocomplete="off"></label>
      <div class="field"><label class="field-label" for="receiptVendor">Vendor</label><select id="receiptVendor" name="vendor_id"></select></div>
      <label class="field"><span>Notes</span><input class="form-input" id="receiptNotes" name="notes" autocomplete="off"></label>
    </div>
    <p class="field-hint hidden" id="receiptVendorHint">When the vendor's bill arrives, enter it on the account “${receivedNotBilled}”.
      With its items these goods would come in twice.</p>
    ${lineSheet(
      'receiptItems',
      html`<th class="col-item">Product</th><th>Location</th><th class="col-amount amount">Quantity</th>
        <th class="col-amount amount">Unit cost</th><th class="col-amount amount">Value</th>`,
    )}
    <div class="form-end"><span></span><dl class="totals"><div class="total"><dt>Total</dt><dd id="receiptTotal"></dd></div></dl></div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="addReceiptItem" @click=${() => lines.focusNext()}>${icon('add')}Add line</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Receive</button>`,
  onOpen: fill,
  save,
  // The module is loaded only when a saved receipt is to be opened, not together with this form.
  openSaved: async (id) => (await import('./stored-records.ts')).viewReceipt(id),
});
const form = modal.querySelector('form')!;
vendorPicker(field('receiptVendor') as unknown as HTMLSelectElement, { placeholder: 'No Vendor (Direct Stock)' });
// A value set by script fires no change event, so this covers only choices made by hand. `fill`
// calls the same function itself at each opening.
field('receiptVendor').addEventListener('change', showVendorHint);

const lines = new LineTable<{ id?: number }>({
  container: document.getElementById('receiptItems')!,
  // A function rather than fixed markup, so the location options are taken from the shared list at
  // the time the cells are made.
  cells: () => html`<td><select name="product_id" aria-label="Product"></select></td>
    <td><select class="form-select" name="location_id" aria-label="Location">${locationOptions()}</select></td>
    <td><input class="form-input amount figure-field" name="quantity" inputmode="decimal" aria-label="Quantity" autocomplete="off"></td>
    <td><input class="form-input amount figure-field price-field" name="unit_cost" inputmode="decimal" aria-label="Unit cost" autocomplete="off"></td>
    <td class="amount" data-value></td>`,
  // Takes the first select in the line, which must be the product. If the location cell were put
  // before it, the picker would land on the wrong field.
  wire: (line) => goodsPicker(line.querySelector('select')!),
  onChange: updateReceiptTotal,
});
// Listens on the container, so lines added later are covered too. Changes of location, quantity
// and cost bubble up here as well, hence the check of the name.
lines.container.addEventListener('change', ({ target }) => {
  if ((target as HTMLSelectElement).name === 'product_id') suggestCost(lines.lineOf(target as Element)!);
});

export async function openNewReceiptModal(): Promise<boolean> {
  return requireCompanySelection('receiving inventory') && openGoodsForm(modalId);
}

/**
 * The hint comes after `fillForm`, because it depends on the vendor that the form then holds. The
 * lines are filled without any data, as a receipt starts empty.
 */
function fill(): void {
  fillForm(form, { receipt_date: todayLocal() });
  showVendorHint();
  lines.fill();
}

function showVendorHint(): void {
  document.getElementById('receiptVendorHint')!.classList.toggle('hidden', !field('receiptVendor').value);
}

/** What one cost last, until somebody types what it costs this time. */
function suggestCost(line: Line): void {
  const [select, cost] = [lines.fieldIn(line, 'product_id'), lines.fieldIn(line, 'unit_cost')];
  // The select holds its value as text and the item has a number, so both are compared as text.
  // With no product chosen nothing matches, and the cost is left alone.
  const item = itemList.current().find(({ id }) => String(id) === select.value);
  // A typed 0 is not empty and stays, so goods that cost nothing keep their price. The current
  // cost goes first, then the general one, then 0.
  if (item && cost.value === '') cost.value = priceText(item.current_cost ?? item.cost ?? 0);
  // Setting the cost by script fires no event, so the total has to be worked out here.
  updateReceiptTotal();
}

/**
 * Adds up whole cents, each line already rounded, so the total matches the values shown beside the
 * lines. Lines worth 750 and 125 cents give 875. A line that cannot be priced yet has an empty
 * value and adds nothing.
 */
export function updateReceiptTotal(): void {
  let total = 0;
  for (const line of lines.lines()) {
    const cents = worthOf(line);
    total += cents ?? 0;
    line.querySelector('[data-value]')!.textContent = cents === null ? '' : formatMoney(cents, '');
  }
  draw(document.getElementById('receiptTotal')!, leadingAmount(centsToDecimal(total)));
}

function worthOf(line: Line): number | null {
  const [count, price] = ['quantity', 'unit_cost'].map((name) => figureOf(lines.fieldIn(line, name)));
  // Null, not 0, as long as either figure is missing, so that a half-filled line shows no value.
  return count && price ? priceLine(count, price) : null;
}

/**
 * Returns true only once the receipt is stored. Each false leaves before the notice and the
 * refresh. The request key is passed on unchanged with the body.
 */
async function save(requestKey: string): Promise<boolean> {
  const filled = lines.filledLines();
  // No line is filled, so the complaint goes to the quantity of the first line. This relies on the
  // table having at least one line, even when it is empty.
  if (filled.length === 0)
    return complainAbout(lines.fieldIn(lines.lines()[0]!, 'quantity'), 'Please add at least one item');
  // `every` stops at the first incomplete line, so there is one complaint at a time, at the
  // topmost gap.
  if (!filled.every(isComplete)) return false;
  // The vendor is taken out of the head because the form gives it as text, while the body needs a
  // number or null.
  const { vendor_id: vendorId, ...head } = readForm(form);
  // The ids become numbers, but quantity and unit cost go on just as they were read, without a
  // conversion here that could alter their decimals.
  const items = lines.read().map(({ product_id, location_id, quantity, unit_cost }) => ({
    product_id: Number(product_id),
    location_id: Number(location_id),
    quantity,
    unit_cost,
  }));
  // With no vendor the field is empty, and `Number('')` is 0, which turns into null. A vendor '12'
  // is sent as 12.
  const body = { ...head, vendor_id: Number(vendorId) || null, items, request_key: requestKey };
  const saved = await saveToBooks<InventoryReceipt & { reopenedYears: ReopenedYear[] }>(
    'POST',
    '/api/inventory/receive',
    body,
  );
  if (!saved) return false;
  // The items carry the costs that `suggestCost` offers, so the shared copy is dropped after goods
  // have come in and the next use does not rest on it.
  itemList.invalidate();
  showNotice(`Inventory received successfully! Reference: ${saved.reference_number}`, 'success');
  // Draws the inventory again only if it is on screen. Someone who received goods from another
  // page stays there.
  if (currentView() === 'inventory') await showContent('inventory', undefined, { tab: 'dashboard' });
  return true;
}

/** Says at its field what a line lacks. */
function isComplete(line: Line): boolean {
  // The order of the names must match the order of the three variables. The checks then run from
  // left to right, and the first gap ends them.
  const [product, quantity, cost] = ['product_id', 'quantity', 'unit_cost'].map((name) =>
    lines.fieldIn(line, name),
  ) as [HTMLInputElement, HTMLInputElement, HTMLInputElement];
  if (!product.value) return complainAbout(product, 'Which product came in?');
  // An unreadable quantity gives null, which counts as 0 here, so empty, zero and negative
  // quantities all get the same question.
  if (!(Number(figureOf(quantity)) > 0)) return complainAbout(quantity, 'How many came in?');
  // Here empty and zero must differ: a missing cost becomes -1 and is refused, while a typed 0
  // passes.
  if (Number(figureOf(cost) ?? -1) < 0) return complainAbout(cost, 'What did one cost? Type 0 if nothing');
  return true;
}

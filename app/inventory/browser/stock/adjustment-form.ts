// Corrects the stock of one location by what was counted there. It is saved as a draft and posted at once; when posting is
// refused, the draft stays and the next save posts the same one.

import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { figureOf, priceText } from '../../../frame/browser/inputs/figure-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { itemList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { parseFigure } from '../../../frame/common/money.ts';
import { quantityText } from '../../../frame/common/quantities.ts';
import { countOf } from '../../../frame/common/words.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { InventoryAdjustment, StockRow, StoredAdjustment } from '../../common/stock.ts';
import { adjustmentsChanged } from '../changes.ts';
import { openGoodsForm } from './goods-form.ts';
import { goodsPicker } from './goods-picker.ts';
import { locationList, locationOptions } from './location-list.ts';
import { signedQuantity } from './signed-quantity.ts';

/** Why stock is corrected, by the value that is stored. */
export const adjustmentTypes: Record<string, string> = {
  count: 'Count',
  damage: 'Damage',
  loss: 'Loss or theft',
  found: 'Found',
  other: 'Other',
};

/**
 * The modal, its form and the line table are set up once, when the module is loaded. Each opening
 * refills the same elements, so fill has to replace whatever the last use left behind, including
 * the remembered draft.
 */
const modalId = 'inventoryAdjustmentModal';
/**
 * Has to run before the line table is built, because the table looks up adjustmentItems in this
 * body. The button reaches lines through an arrow function: lines is declared further down, and
 * reading it here at once would throw. The other handlers are function declarations and are there
 * from the start.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="adjustmentModalTitle"></span>`,
  size: 'large',
  formId: 'inventoryAdjustmentForm',
  body: html`<div class="form-grid">
      <label class="field"><span>Location</span><select class="form-select" id="adjustmentLocation" name="location_id" required></select></label>
      <label class="field"><span>Date</span><input type="date" class="form-input" id="adjustmentDate" name="adjustment_date" required></label>
      <label class="field"><span>Type</span><select class="form-select" id="adjustmentType" name="adjustment_type">
        ${Object.entries(adjustmentTypes).map(([type, name]) => html`<option value=${type}>${name}</option>`)}</select></label>
      <label class="field"><span>Reason</span><input class="form-input" id="adjustmentReason" name="reason" autocomplete="off"></label>
      <label class="field"><span>Reference</span><input class="form-input" id="adjustmentReference" name="reference_number" autocomplete="off"></label>
      <label class="field"><span>Notes</span><input class="form-input" id="adjustmentNotes" name="notes" autocomplete="off"></label>
    </div>
    ${lineSheet(
      'adjustmentItems',
      html`<th class="col-item">Product</th><th class="col-amount amount">On hand</th><th class="col-amount amount">New quantity</th>
        <th class="col-amount amount">Difference</th><th class="col-amount amount">Unit cost</th><th class="col-quantity">Override</th>`,
    )}`,
  footer: html`<button type="button" class="btn btn-quiet" id="addAdjustmentItem" @click=${() => lines.focusNext()}>${icon('add')}Add line</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save and post</button>`,
  onOpen: fill,
  save,
  openSaved: editAdjustment,
  onClose: showDraft,
});
const form = modal.querySelector('form')!;

/** What stands in a line beside its fields. */
interface Counted {
  id?: number;
  product_id: number;
  product_name: string;
  new_quantity: string;
  unit_cost: string;
}

/**
 * A quantity typed without a product makes a line count as filled. So it gets as far as save,
 * where isReadable asks for the product, instead of being dropped without a word.
 */
const lines = new LineTable<Counted>({
  container: document.getElementById('adjustmentItems')!,
  // The cost starts read-only and outside the tab order, the same state that lockCost gives it
  // when locked.
  cells: () => html`<td><select name="product_id" aria-label="Product"></select></td>
    <td class="amount current-qty"></td>
    <td><input class="form-input amount figure-field new-qty" name="new_quantity" inputmode="decimal" aria-label="New quantity" autocomplete="off"></td>
    <td class="amount adjustment-qty"></td>
    <td><input class="form-input amount figure-field price-field unit-cost" name="unit_cost" inputmode="decimal" aria-label="Unit cost" autocomplete="off" readonly tabindex="-1"></td>
    <td class="amount"><input type="checkbox" class="override-cost-checkbox" aria-label="Override the unit cost"></td>`,
  // The picker puts its listener on the select itself, so it runs before the one on the container
  // below. That lets it stop the command for a new product before followProduct could take it for
  // an id.
  wire: (line) => goodsPicker(partsOf(line).product),
  // A ticked box alone says nothing.
  isFilled: (line) => partsOf(line).product.value !== '' || partsOf(line).counted.value.trim() !== '',
  onChange: showDifferences,
});
// One listener on the container serves every line, also those added later, since change events
// bubble up to it.
lines.container.addEventListener('change', ({ target }) => {
  const line = lines.lineOf(target as Element)!;
  if ((target as HTMLElement).matches('select')) void followProduct(line);
  if ((target as HTMLElement).matches('.override-cost-checkbox')) toggleCostOverride(line);
});
// Another place or day makes every number on hand wrong, so all filled lines are read again
// together.
for (const id of ['adjustmentLocation', 'adjustmentDate'])
  field(id).addEventListener('change', () => void readStockOf(lines.filledLines()));

/** On hand at the location on the day of the count, in ten-thousandths. A line without it can't be saved: nobody knows what the difference is. */
const onHand = new WeakMap<Line, number>();
/** The draft that the form continues, and what it said when it was saved. */
let draft: { id: number; content: string } | null = null;

/**
 * Without an active location, openGoodsForm opens the form for a location instead, and the result
 * is then that form's.
 */
export async function openNewAdjustmentModal(): Promise<boolean> {
  return requireCompanySelection('inventory adjustments') && openGoodsForm(modalId);
}

/** Opens a draft to change and post it. */
export async function editAdjustment(adjustmentId: number): Promise<boolean> {
  try {
    const path = `/api/inventory/adjustments/${adjustmentId}`;
    // When latest yields undefined, nothing is opened and the caller gets false without a message.
    // A failed request gives false too, but says so.
    const stored = await latest(modal, request<StoredAdjustment>('GET', path));
    return stored !== undefined && (await openModal(modalId, stored));
  } catch (error) {
    showFailure(error, '', 'Error loading adjustment details');
    return false;
  }
}

/**
 * Order matters here: the locations are loaded before their options are drawn, the options stand
 * before the form is filled, and place and day are filled in before the stock is read for them.
 */
async function fill(stored: StoredAdjustment | null = null): Promise<void> {
  await locationList.load();
  // Empty content equals no saved body, so the first save of an opened draft writes it, and
  // closing it unsaved doesn't report a change.
  draft = stored && { id: stored.id, content: '' };
  document.getElementById('adjustmentModalTitle')!.textContent = stored
    ? `Adjustment ${stored.adjustment_number}`
    : 'New Adjustment';
  draw(field('adjustmentLocation'), locationOptions(stored?.location_id));
  // The stored values come after today's date and replace it, so a draft keeps its own day.
  fillForm(form, { adjustment_date: todayLocal(), ...stored });
  // A draft holds the change and not the count. The new quantity therefore stays empty until the
  // stock has been read.
  lines.fill(
    stored?.items.map((item) => ({
      product_id: item.product_id,
      product_name: item.product_name,
      new_quantity: '',
      unit_cost: priceText(item.unit_cost),
    })),
  );
  if (!stored) return;
  const filled = lines.filledLines();
  await readStockOf(filled);
  // Lines and stored items are matched by position, which holds because the lines were just filled
  // from these items in the same order.
  for (const [index, line] of filled.entries()) {
    const change = Math.round(Number(stored.items[index]!.quantity_change) * 10_000);
    const { counted, override } = partsOf(line);
    // The count is worked out again from today's knowledge of that day: 50 on hand and a stored
    // change of -1.5 give 500000 - 15000 = 485000, shown as 48.5. If the stock is unknown, the
    // field stays empty.
    if (onHand.has(line)) counted.value = quantityText(onHand.get(line)! + change);
    override.checked = true;
    lockCost(line, false);
  }
  // Values set by code raise no input event, so the differences have to be shown by hand.
  showDifferences();
}

/**
 * An overridden cost belonged to the former product, so the tick is taken away and the usual cost
 * of the new one put in before its stock is read.
 */
async function followProduct(line: Line): Promise<void> {
  const { cost, override } = partsOf(line);
  override.checked = false;
  lockCost(line, true);
  cost.value = usualCost(line);
  await readStockOf([line]);
}

/** What found goods are worth, unless somebody knows better. */
function usualCost(line: Line): string {
  // Select values are text, hence the comparison as text. A cost of 0 counts as known; just null
  // or undefined falls through to current_cost and then to 0.
  const item = itemList.current().find(({ id }) => String(id) === partsOf(line).product.value);
  return item ? priceText(item.cost ?? item.current_cost ?? 0) : '';
}

/** Whoever counts by keyboard passes over what can't be typed in. */
function lockCost(line: Line, isLocked: boolean): void {
  const { cost } = partsOf(line);
  cost.readOnly = isLocked;
  cost.tabIndex = isLocked ? -1 : 0;
}

/**
 * Ticking selects the cost, so that typing replaces it. Unticking throws away what was typed and
 * brings back the usual cost.
 */
function toggleCostOverride(line: Line): void {
  const { cost, override } = partsOf(line);
  lockCost(line, !override.checked);
  if (override.checked) cost.select();
  else cost.value = usualCost(line);
}

const placeAndDay = () => ({ location_id: field('adjustmentLocation').value, asOfDate: field('adjustmentDate').value });

/** Reads how many there were at the chosen location on the chosen day. What can't be read stays unknown. */
async function readStockOf(read: readonly Line[]): Promise<void> {
  // Remembers which product each line was asked about, because the user can choose another while
  // the answer is on its way.
  const products = new Map(read.map((line) => [line, partsOf(line).product.value]));
  // The old numbers go before the request starts. Until the answer is there, isReadable refuses a
  // counted line instead of saving a difference from another place or day.
  for (const line of read) onHand.delete(line);
  showDifferences();
  const query = new URLSearchParams(placeAndDay());
  // Taken before product_id is added, so that it holds just place and day and can be compared with
  // the fields afterwards.
  const asked = String(query);
  if (read.length === 1) query.set('product_id', partsOf(read[0]!).product.value);
  try {
    const stock = await request<StockRow[]>('GET', `/api/inventory/stock?${query}`);
    // The place or day was changed meanwhile. That change has started a reading of its own, and
    // this answer would put old numbers over it.
    if (asked !== String(new URLSearchParams(placeAndDay()))) return;
    // A product without a row in the answer has none in stock: it gets 0, which is known, and can
    // be counted. 7.6 is kept as 76000.
    const quantities = new Map(stock.map((row) => [String(row.product_id), row.quantity_on_hand]));
    for (const [line, product] of products)
      if (product && product === partsOf(line).product.value)
        onHand.set(line, Math.round(Number(quantities.get(product) ?? 0) * 10_000));
  } catch (error) {
    showFailure(error, '', 'The stock at this location could not be read');
  }
  showDifferences();
}

/**
 * Blank means unknown or not counted, while 0 means counted and equal. Zero is written without a
 * sign.
 */
function showDifferences(): void {
  for (const line of lines.lines()) {
    const current = onHand.get(line);
    const difference = differenceOf(line);
    line.querySelector('.current-qty')!.textContent = current === undefined ? '' : quantityText(current);
    line.querySelector('.adjustment-qty')!.textContent =
      difference === null ? '' : difference === 0 ? '0' : signedQuantity(quantityText(difference));
  }
}

/** Null while nobody has counted. */
function differenceOf(line: Line): number | null {
  // Both are in ten-thousandths, so whole numbers are subtracted: 485000 counted less 500000 on
  // hand is -15000, or -1.5. Unknown stock gives null as well, so that it isn't taken for no
  // difference.
  const [current, counted] = [onHand.get(line), parseFigure(partsOf(line).counted.value)];
  return current === undefined || counted === null ? null : counted - current;
}

/**
 * Checks the lines, saves the draft, then posts it. False keeps the form open with all that was
 * typed.
 */
async function save(requestKey: string): Promise<boolean> {
  const filled = lines.filledLines();
  // Stops at the first line with a complaint. With no filled line at all it passes, which is why
  // the complaint below falls back on the first line of the table.
  if (!filled.every(isReadable)) return false;
  const counted = filled.filter((line) => partsOf(line).counted.value.trim() !== '');
  // Null would pass this filter too, but isReadable has already made sure that every counted line
  // has a readable number and known stock.
  const changed = counted.filter((line) => differenceOf(line) !== 0);
  if (changed.length === 0) {
    const sentence = counted.length > 0 ? 'What was counted is what there is' : 'Type what was counted';
    return complainAbout(partsOf(filled[0] ?? lines.lines()[0]!).counted, sentence);
  }
  // The form's fields come first, so that the numeric location replaces its text. Each item
  // carries the difference and not the count.
  const body = {
    ...readForm(form),
    location_id: Number(field('adjustmentLocation').value),
    items: changed.map((line) => ({
      product_id: Number(partsOf(line).product.value),
      quantity_change: quantityText(differenceOf(line)!),
      unit_cost: figureOf(partsOf(line).cost) ?? '0',
    })),
  };
  const { id, adjustment_number: number } = await saveDraft(body, requestKey);
  const path = `/api/inventory/adjustments/${id}/post`;
  // The key for posting is derived from the one for saving: the two requests differ, and a repeat
  // under the same key posts under the same one.
  const posted = await saveToBooks<{ reopenedYears: ReopenedYear[] }>('POST', path, {
    request_key: `${requestKey}-post`,
  });
  if (!posted) return false;
  // Counts the lines with a product but no quantity. Those counted as equal to the stock are left
  // out of the items too, but not mentioned.
  const left = filled.length - counted.length;
  const without = left > 0 ? ` ${countOf(left, 'line')} without a new quantity left out.` : '';
  showNotice(`Adjustment ${number} posted.${without}`, 'success');
  return true;
}

/** An unchanged draft that wasn't posted is there already. */
async function saveDraft(body: object, requestKey: string): Promise<InventoryAdjustment> {
  // Usable for comparison because save builds the body with its keys in the same order each time.
  // The request key is added later and isn't part of it.
  const content = JSON.stringify(body);
  const path = '/api/inventory/adjustments';
  if (draft?.content === content) return request('GET', `${path}/${draft.id}`);
  const saved = draft
    ? await request<InventoryAdjustment>('PUT', `${path}/${draft.id}`, body)
    : await request<InventoryAdjustment>('POST', path, { ...body, request_key: requestKey });
  // Remembered before posting is tried. If 48.5 is refused and 48 typed instead, the next save
  // changes this draft rather than adding a second adjustment.
  draft = { id: saved.id, content };
  document.getElementById('adjustmentModalTitle')!.textContent = `Adjustment ${saved.adjustment_number}`;
  return saved;
}

/** A draft that couldn't be posted waits in the list. */
function showDraft(): void {
  // Content is there once this form has saved something, whether or not it was posted afterwards.
  if (draft?.content) void adjustmentsChanged();
}

function isReadable(line: Line, index: number, all: readonly Line[]): boolean {
  const { product, counted, cost } = partsOf(line);
  if (!product.value) return complainAbout(product, 'Which product was counted?');
  // Both lines would be measured against the same stock: 48.5 typed twice with 50 on hand would
  // take off 3 instead of 1.5.
  if (all.slice(0, index).some((above) => partsOf(above).product.value === product.value))
    return complainAbout(product, 'This product stands above already');
  // A line without a count is left out by save, so neither its stock nor its cost matters.
  if (counted.value.trim() === '') return true;
  // A missing figure becomes -1 and is refused together with negative ones. Zero is a proper
  // count.
  if (Number(figureOf(counted) ?? -1) < 0) return complainAbout(counted, 'How many are there?');
  if (!onHand.has(line))
    return complainAbout(counted, 'The stock could not be read. Choose the location or the product again.');
  // A null from figureOf becomes 0 here and passes; save then sends '0' as the cost.
  return Number(figureOf(cost)) >= 0 || complainAbout(cost, 'What does one cost?');
}

/**
 * Looks the fields up anew at each call, so callers read their present values. The non-null marks
 * rest on the cells above, which give each line all four.
 */
function partsOf(line: Line) {
  return {
    product: line.querySelector<HTMLSelectElement>('[name="product_id"]')!,
    counted: line.querySelector<HTMLInputElement>('.new-qty')!,
    cost: line.querySelector<HTMLInputElement>('.unit-cost')!,
    override: line.querySelector<HTMLInputElement>('.override-cost-checkbox')!,
  };
}

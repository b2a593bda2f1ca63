// What stands in a line of a document: its fields, and which of them each type of line has.
import { type Content, html, nothing } from '../../frame/browser/draw.ts';
import { type Line, lineSheet } from '../../frame/browser/line-table.ts';
import { formatMoney } from '../../frame/common/money.ts';
import { isPercentLine, isTextLine, type LineType, lineTypeOf, usualTexts } from '../common/line-types.ts';

/** The classes of the fields of a line, by which other code finds them. A column without a class isn't there. */
export interface LineClasses {
  product: string;
  description: string;
  account?: string;
  quantity: string;
  price: string;
  tax?: string;
  amount: string;
  /** Price and amount in the document's currency, where `price` is in US dollars. */
  foreignPrice?: string;
  /**
   * The heading and the cell of this column are drawn when foreignPrice is set, without a look at
   * this class, so the two have to be given together.
   */
  foreignAmount?: string;
}

/** The classes of all columns: 'trip-product'. Those for another currency stay hidden until one is chosen. */
export const classesOf = (prefix: string): LineClasses => ({
  product: `${prefix}-product`,
  description: `${prefix}-description`,
  account: `${prefix}-account`,
  quantity: `${prefix}-quantity`,
  price: `${prefix}-price`,
  tax: `${prefix}-tax`,
  amount: `${prefix}-amount`,
  foreignPrice: `${prefix}-price-foreign`,
  foreignAmount: `${prefix}-amount-foreign`,
});

export interface LineFields {
  product: HTMLSelectElement;
  description: HTMLTextAreaElement;
  /**
   * Null where the sheet has no such column. setType tests account and tax for this before it
   * touches them.
   */
  account: HTMLSelectElement | null;
  quantity: HTMLInputElement;
  price: HTMLInputElement;
  tax: HTMLInputElement | null;
  amount: HTMLElement;
  foreignPrice: HTMLInputElement | null;
  foreignAmount: HTMLElement | null;
}

/** The sheet that the lines stand in. */
export function documentSheet(prefix: string, classes = classesOf(prefix)): Content {
  // The headings depend on the same classes as the cells of cellsTemplate and stand in the same
  // order. A column added or moved in one of them has to change in the other, or the headings
  // stand over the wrong cells.
  const { account, tax, foreignPrice } = classes;
  return lineSheet(
    `${prefix}ItemsBody`,
    html`<th class="col-item">Item</th><th>Description</th>${account ? html`<th class="col-account">Account</th>` : nothing}
      <th class="col-quantity amount">Qty</th><th class="col-amount amount">Price</th>
      ${foreignPrice ? html`<th class="col-amount amount foreign-price-header">Price <span class="foreign-currency-code"></span></th>` : nothing}
      ${tax ? html`<th class="col-quantity amount">Tax %</th>` : nothing}<th class="col-amount amount line-amount">Amount</th>
      ${foreignPrice ? html`<th class="col-amount amount foreign-amount-header">Amount <span class="foreign-currency-code"></span></th>` : nothing}`,
  );
}

export function typeOf(line: HTMLElement): LineType {
  return lineTypeOf(line.dataset.lineType);
}

/** Shows what a line of this type has to fill in, and gives the rest its fixed values. */
export function setType(line: Line, fields: LineFields, type: LineType): void {
  // The order matters below: first the fields are locked or opened, then their values follow from
  // readOnly. A line can change its type repeatedly, so each property is set for both cases and
  // nothing is left over from the type before.
  const { product, description, account, quantity, price, tax } = fields;
  const isText = isTextLine(type);
  const isPercent = isPercentLine(type);
  // Kept on the element itself, where typeOf reads it back.
  line.dataset.lineType = type;
  line.classList.toggle('sheet-group', type === 'group_header');
  line.classList.toggle('sheet-subtotal', type === 'subtotal');
  line.classList.toggle('text-line', isText);
  line.classList.toggle('percent-line', isPercent);
  // Read from the line, so fromGroupId has to be set before this call for the class to appear.
  line.classList.toggle('in-group', Boolean(line.dataset.fromGroupId));
  product.closest('td')!.hidden = isText;
  if (account) account.closest('td')!.hidden = isText;
  // The description takes the room of the hidden cells: item, description and account make 3
  // columns, without an account 2.
  description.closest('td')!.colSpan = isText ? (account ? 3 : 2) : 1;
  // An empty usual text falls back to 'Description' as well.
  description.placeholder = usualTexts[type] || 'Description';
  quantity.readOnly = type !== 'item' && type !== 'group_header';
  quantity.title = type === 'group_header' ? 'Group multiplier — increase to multiply every component qty.' : '';
  price.readOnly = isText;
  if (tax) tax.readOnly = type !== 'item';
  // The earlier price is lost: a line that goes from item to text and back starts again at 0.00.
  if (isText) price.value = '0.00';
  // A locked quantity is 1 on a percent line and 0 on the others. When the field opens again, that
  // 0 becomes 1, so a line turned from text into an item counts once. A 0 typed by hand is
  // replaced too, while 2.5 stays.
  if (quantity.readOnly) quantity.value = isPercent ? '1' : '0';
  else if (quantity.value === '0') quantity.value = '1';
  // The same for the tax: a rate of 8.25 becomes 0 on a subtotal, and back on an item the field is
  // empty, not 8.25.
  if (tax?.readOnly) tax.value = '0';
  else if (tax?.value === '0') tax.value = '';
}

/**
 * Null means that there is no amount and empties the cell; 0 is an amount and goes through
 * formatMoney.
 */
export function showCents(cell: HTMLElement | null, cents: number | null): void {
  if (!cell) return;
  const text = cents === null ? '' : formatMoney(cents, '');
  // Writes only a changed text, so that repeated calls leave the page alone.
  if (cell.textContent !== text) cell.textContent = text;
}

export function cellsTemplate(classes: LineClasses): Content {
  // Only the quantity starts with a value, 1; the other figures start empty and show their
  // placeholder at most.
  const figure = (name: string, label: string, className: string, placeholder = '') =>
    html`<input class="form-input amount figure-field ${className}" name=${name} aria-label=${label} inputmode="decimal"
      placeholder=${placeholder} value=${name === 'quantity' ? '1' : ''} autocomplete="off">`;
  // Both selects come without options, which have to be filled in once the line exists.
  return html`<td><select class=${classes.product} name="product_id" aria-label="Item"></select></td>
    <td><textarea class="form-input ${classes.description}" name="description" rows="1" placeholder="Description"
      aria-label="Description"></textarea></td>
    ${
      classes.account
        ? html`<td><select class=${classes.account} name="account_id" aria-label="Account"></select></td>`
        : nothing
    }
    <td>${figure('quantity', 'Quantity', classes.quantity)}</td>
    <td class="price-cell">${figure('unit_price', 'Price', `price-field ${classes.price}`, '0.00')}</td>
    ${
      classes.foreignPrice
        ? html`<td class="foreign-price-cell">${figure(
            'foreign_price',
            'Foreign price',
            `price-field ${classes.foreignPrice}`,
            '0.00',
          )}</td>`
        : nothing
    }
    ${classes.tax ? html`<td class="tax-cell">${figure('tax_rate', 'Tax in percent', classes.tax)}</td>` : nothing}
    <td class="amount leads line-amount ${classes.amount}"></td>
    ${classes.foreignPrice ? html`<td class="amount leads foreign-amount-cell ${classes.foreignAmount}"></td>` : nothing}`;
}

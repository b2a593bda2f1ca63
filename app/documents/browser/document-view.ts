// How the view of a stored document shows it: facts, lines and what they come to, and the buttons below.
import { addStyles, type Content, html, nothing } from '../../frame/browser/draw.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { formatCents, formatCurrencyWithSymbol } from '../common/currency-symbols.ts';
import { isPercentLine, isTextLine, lineTypeOf } from '../common/line-types.ts';
import { documentTotals } from '../common/totals.ts';
import styles from './document-view.css' with { type: 'text' };

// Turns a stored document into read-only markup, after adding its styles once when the module
// loads. `customerFacts` goes through `factList`, which drops empty rows; `linesTable` draws each
// line through `lineRow`; `totalsTable` and `actionButtons` stand on their own. Amounts arrive as
// decimal strings and are formatted as stored, except on text lines, whose figures are worked out
// anew by `documentTotals`.
addStyles(styles);

export interface ShownLine {
  line_type: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  tax_rate: string | null;
  amount: string;
  from_group_id?: number | null;
}

export interface ShownDocument<Line extends ShownLine = ShownLine> {
  currency: string | null;
  tax_rate: string | null;
  subtotal: string;
  discount_amount: string;
  shipping_amount?: string;
  tax_amount: string;
  total_amount: string;
  items: Line[];
}

export interface DocumentAction {
  text: string;
  icon: IconName;
  run(): unknown;
  /**
   * Goes into the button's class as it is; 'btn-primary' also gives the button the focus.
   */
  look?: string;
  /** It changes nothing, so viewers are offered it too. */
  reads?: boolean;
}

/** Titles with what is known; the rest is left out. */
export function factList(rows: readonly [string, Content | false][]): Content {
  // Null, false and the empty string all count as unknown, so callers can pass a condition in
  // place of a value.
  const filled = rows.filter((row): row is [string, Content] => Boolean(row[1]));
  return html`<dl class="facts">${filled.map(([title, value]) => html`<div><dt>${title}</dt><dd>${value}</dd></div>`)}</dl>`;
}

/** The customer as documents answer them. */
export interface ShownCustomer {
  customer_name: string | null;
  customer_company: string | null;
  customer_email: string | null;
  customer_address: string | null;
  customer_city: string | null;
  customer_state: string | null;
  customer_zip: string | null;
  customer_country: string | null;
}

/** For whom the document is. */
export function customerFacts(customer: ShownCustomer): Content {
  // Filtering before each join keeps stray separators out: Salem, OR and 97301 give 'Salem, OR
  // 97301', and without a city just 'OR 97301'.
  const region = [customer.customer_state, customer.customer_zip].filter(Boolean).join(' ');
  const place = [customer.customer_city, region].filter(Boolean).join(', ');
  const address = [customer.customer_address, place, customer.customer_country].filter(Boolean);
  return factList([
    ['Customer', html`<strong>${customer.customer_name ?? 'None'}</strong>`],
    ['Business', customer.customer_company],
    ['Address', address.length > 0 && html`<span class="lines">${address.join('\n')}</span>`],
    ['Email', customer.customer_email],
  ]);
}

/** A column that only one kind of document has. */
export interface LineColumn<Line> {
  title: string;
  show(line: Line): Content;
}

/** The lines with their amounts. */
export function linesTable<Line extends ShownLine>(document: ShownDocument<Line>, further?: LineColumn<Line>): Content {
  const { items, tax_rate } = document;
  // `shownCents` is matched to `items` by index, so the lines must not be filtered or sorted
  // between here and the rows.
  const { shownCents } = documentTotals(items, tax_rate);
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Description</th>${further ? html`<th class="roomy">${further.title}</th>` : nothing}
      <th class="amount">Qty</th><th class="amount roomy">Unit price</th><th class="amount">Amount</th></tr></thead>
    <tbody>${items.map((line, index) => lineRow(document, line, shownCents[index]!, further))}</tbody></table></div>`;
}

function lineRow<Line extends ShownLine>(
  { currency }: ShownDocument<Line>,
  line: Line,
  cents: number | null,
  further?: LineColumn<Line>,
): Content {
  const type = lineTypeOf(line.line_type);
  const description = html`<span class="lines">${line.description}</span>`;
  // Gives a cell only when the table has the further column, so that each row has as many cells as
  // the heading.
  const own = (content: Content) => (further ? html`<td class="roomy">${content}</td>` : nothing);
  // Compared with null because a sum of 0 cents must still be shown; only null leaves the cell
  // empty.
  if (isTextLine(type))
    return html`<tr><td>${type === 'info' ? description : html`<strong>${description}</strong>`}</td>${own(null)}
      <td></td><td class="roomy"></td><td class="amount">${cents === null ? nothing : formatCents(cents, currency)}</td></tr>`;
  // `Number` drops trailing zeros, so a quantity of '2.50' shows as 2.5. A percent line has no
  // quantity, and its unit price is the percentage: '10.00' becomes '10 %'.
  return html`<tr class=${line.from_group_id ? 'in-group' : nothing}>
    <td>${description}</td>${own(further?.show(line))}
    <td class="amount">${isPercentLine(type) ? nothing : Number(line.quantity)}</td>
    <td class="amount roomy">${isPercentLine(type) ? `${Number(line.unit_price)} %` : priceText(line.unit_price, currency)}</td>
    <td class="amount leads">${formatCurrencyWithSymbol(line.amount, currency)}</td></tr>`;
}

/** Prices of small parts have more than two decimals. */
function priceText(price: string, currency: string | null): string {
  // Catches the digits after the second decimal up to the last one that isn't zero: '0.12345'
  // gives '345', '0.0050' gives '5', and '12.5000' gives nothing.
  const further = /\.\d\d(\d*[1-9])/.exec(price)?.[1] ?? '';
  // Cut, not rounded, because the remaining digits are appended after formatting: '0.129' must
  // become 0.12 and then 9, where rounding would give 0.139. This counts on the formatted text
  // ending with the cents.
  const cut = further ? price.slice(0, price.indexOf('.') + 3) : price;
  return formatCurrencyWithSymbol(cut, currency) + further;
}

export function totalsTable(document: ShownDocument): Content {
  const { subtotal, discount_amount, shipping_amount, tax_amount, total_amount, currency } = document;
  const row = (title: string, amount: string, className = '') =>
    html`<div class=${className}><dt>${title}</dt><dd>${formatCurrencyWithSymbol(amount, currency)}</dd></div>`;
  // Discount and shipping are compared as numbers because '0.00' is a truthy string. The discount
  // is stored without a sign and gets its minus here; tax is shown even at zero.
  return html`<dl class="totals">${row('Subtotal', subtotal)}
    ${Number(discount_amount) ? row('Discount', `-${discount_amount}`) : nothing}
    ${Number(shipping_amount ?? 0) ? row('Shipping', shipping_amount!) : nothing}
    ${row('Tax', tax_amount)}${row('Total', total_amount, 'total')}</dl>`;
}

/** The filled one is what usually comes next, so a dialog with these buttons begins there. */
export function actionButtons(actions: readonly (DocumentAction | false | null)[]): Content {
  // False and null are skipped, so callers can write conditions straight into the list. `run` is
  // handed over as a bare function and can't rely on `this` being its action. An action without
  // `reads` gets the class 'writes'.
  return actions
    .filter((action) => action !== false && action !== null)
    .map(
      (action) => html`<button type="button" class="btn ${action.look ?? ''} ${action.reads ? '' : 'writes'}"
        ?autofocus=${action.look === 'btn-primary'} @click=${action.run}>${icon(action.icon)}${action.text}</button>`,
    );
}

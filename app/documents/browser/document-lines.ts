// The lines of a document on screen and what they come to, the same for everything that is sold or bought: items,
// headings of groups, dividers, notes, and discounts in percent. The figures come from the module that the server uses.
import { addStyles, type Content, draw, html, nothing } from '../../frame/browser/draw.ts';
import { complainAbout } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { readAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { figureOf, figureText, priceText } from '../../frame/browser/inputs/figure-field.ts';
import { type Line, LineTable } from '../../frame/browser/line-table.ts';
import { type Account, type Item, itemList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { accountPicker, chooseStored, itemPicker } from '../../frame/browser/picker.ts';
import { formatMoney, parseFigure } from '../../frame/common/money.ts';
import { quantityText } from '../../frame/common/quantities.ts';
import { offerNewAccount } from '../../ledger/browser/accounts/missing-account.ts';
import { formatCents } from '../common/currency-symbols.ts';
import {
  isPercentLine,
  isTextLine,
  type LineType,
  lineTypeOf,
  lineTypeOfProduct,
  usualTexts,
} from '../common/line-types.ts';
import { type DocumentTotals, documentTotals, type PricedLine } from '../common/totals.ts';
import styles from './document-lines.css' with { type: 'text' };
import { ForeignPrices } from './foreign-prices.ts';
import { partsOfGroup } from './groups.ts';
import {
  cellsTemplate,
  classesOf,
  type LineClasses,
  type LineFields,
  setType,
  showCents,
  typeOf,
} from './line-fields.ts';

export { documentSheet, type LineClasses } from './line-fields.ts';

addStyles(styles);

/** A line as the server answers it and takes it. Forms keep what they don't show. */
export interface DocumentLine {
  id?: number;
  line_type?: string | null;
  description?: string | null;
  quantity?: number | string | null;
  /** In the document's currency; the percentage, on lines that are one. */
  unit_price?: number | string | null;
  tax_rate?: number | string | null;
  tax_code_id?: number | null;
  product_id?: number | null;
  product_name?: string | null;
  account_id?: number | null;
  account_name?: string | null;
  account_number?: string | null;
  from_group_id?: number | null;
  time_entry_id?: number | null;
  /** The bill whose cost the line passes on. */
  cost_bill_id?: number | null;
  /** What the line comes to, where that is the vendor's own figure. */
  amount?: number | string | null;
  /** The price in the document's currency, where the fields also show it in US dollars. */
  foreign_price?: string;
}

export interface DocumentLinesOptions {
  /** Begins the ids: the lines of 'invoice' stand in `invoiceItemsBody`, its total in `invoiceTotal`. */
  prefix: string;
  /** Where the columns aren't all there, or are known by other names. */
  classes?: LineClasses;
  /** Which accounts a line offers. Its own one it keeps in any case. */
  accounts?(account: Account): boolean;
  /**
   * What is bought takes a product's cost and its expense account, and comes to the vendor's own amount until its quantity
   * or price is changed: 100.00 for three pieces. Whether a product is taxed when it is sold says nothing here.
   */
  isPurchase?: boolean;
  /** Runs when a product was chosen. */
  onProduct?(item: Item): void;
  /** Runs whenever the totals may be others, at each key. */
  onTotals?(totals: DocumentTotals): void;
  /** For lines that are drawn from a record, such as a caption below the description. */
  onLine?(line: Line, record: DocumentLine): void;
}

/** What the foot of the form offers for its lines. */
export function lineButtons(lines: () => DocumentLines, offersSubtotals = true): Content {
  const subtotal = html`<button type="button" class="btn btn-quiet" @click=${() => lines().addSubtotal()}>
    ${icon('total')}Add subtotal</button>`;
  return html`<button type="button" class="btn btn-quiet" @click=${() => lines().focusNext()}>${icon('add')}Add line</button>
    ${offersSubtotals ? subtotal : nothing}`;
}

export class DocumentLines extends LineTable<DocumentLine> {
  /** Present where the lines also have prices in another currency. */
  readonly foreign: ForeignPrices | null;
  private readonly lineOptions: DocumentLinesOptions & { classes: LineClasses };
  private readonly fields = new WeakMap<Element, LineFields>();
  private readonly records = new WeakMap<Element, DocumentLine>();

  constructor(options: DocumentLinesOptions) {
    const { prefix, classes = classesOf(prefix) } = options;
    super({
      container: document.getElementById(`${prefix}ItemsBody`)!,
      cells: () => cellsTemplate(classes),
      lineClass: 'document-line',
      wire: (line, record) => this.wireLine(line, record),
      // Dividers hold nothing, and yet they are lines.
      isFilled: (line) => typeOf(line) !== 'item' || undefined,
      onChange: () => this.showTotals(),
    });
    this.lineOptions = { ...options, classes };
    this.foreign = classes.foreignPrice ? new ForeignPrices(this, prefix) : null;
    this.container.addEventListener('change', ({ target }) => this.followMultiplier(target as Element));
    for (const id of ['TaxRate', 'Discount', 'Shipping'])
      document.getElementById(prefix + id)?.addEventListener('input', () => this.changed());
  }

  /** Begins with the lines of a stored document, whose currency and rate stand in the form already. */
  override fill(records: readonly DocumentLine[] = []): void {
    super.fill(records.map((record) => this.shown(record)));
  }

  /** Adds a divider below the last line. */
  addSubtotal(): void {
    const last = this.filledLines().at(-1);
    const divider = this.append({ line_type: 'subtotal' });
    if (last) last.after(divider);
    else this.container.prepend(divider);
    this.keepWaitingLine(this.lines().at(-1)!);
    this.changed();
    this.focusNext(divider);
  }

  /** The document's lines as the server takes them. */
  items(): DocumentLine[] {
    return this.filledLines().map((line) => {
      const { product, description, account } = this.fieldsOf(line);
      const type = typeOf(line);
      const stored = this.storedLine(line);
      const figures = this.figuresOf(line);
      // Another rate than the stored one was typed by hand.
      const keepsCode = Number(stored?.tax_rate) === Number(figures.tax_rate);
      const { given_amount, ...priced } = figures;
      return {
        id: stored?.id,
        ...priced,
        amount: given_amount,
        description: description.value.trim() || usualTexts[type],
        product_id: Number(product.value) || null,
        account_id: account ? Number(account.value) || null : (stored?.account_id ?? null),
        tax_code_id: keepsCode ? (stored?.tax_code_id ?? null) : null,
        from_group_id: Number(line.dataset.fromGroupId) || null,
        time_entry_id: stored?.time_entry_id ?? null,
        cost_bill_id: stored?.cost_bill_id ?? null,
      };
    });
  }

  /** To be asked before a save: says at its field what is missing. */
  isComplete(): boolean {
    const lines = this.filledLines();
    if (lines.length === 0)
      return complainAbout(this.fieldsOf(this.lines()[0]!).description, 'Write at least one line');
    for (const line of lines) {
      const fields = this.fieldsOf(line);
      const number = this.lines().indexOf(line) + 1;
      if (typeOf(line) === 'item' && !fields.description.value.trim() && !fields.product.value)
        return complainAbout(fields.description, `Line ${number} has no description`);
    }
    return true;
  }

  totals(): DocumentTotals {
    const centsOf = (name: string) => (this.field(name) && readAmountField(this.field(name)!)) ?? 0;
    const figures = this.lines().map((line) => this.figuresOf(line));
    const totals = documentTotals(figures, this.taxRate(), centsOf('Discount'));
    return { ...totals, totalCents: totals.totalCents + centsOf('Shipping') };
  }

  fieldsOf(line: Element): LineFields {
    const known = this.fields.get(line);
    if (known) return known;
    const find = (name: string | undefined) => (name ? line.querySelector(`.${name}`) : null);
    const entries = Object.entries(this.lineOptions.classes).map(([part, name]) => [part, find(name)]);
    const fields = {
      account: null,
      tax: null,
      foreignPrice: null,
      foreignAmount: null,
      ...Object.fromEntries(entries),
    };
    this.fields.set(line, fields);
    return fields;
  }

  /** What counts in a line: fields left empty mean one piece, no price, and the document's tax. */
  private figuresOf(line: HTMLElement): PricedLine & { line_type: LineType } {
    const { quantity, price, tax, foreignPrice } = this.fieldsOf(line);
    const type = typeOf(line);
    const isForeign = this.foreign?.isOn && !isPercentLine(type);
    const priced = {
      quantity: figureOf(quantity) ?? '1',
      unit_price: figureOf(isForeign ? foreignPrice! : price) ?? '0',
    };
    return {
      line_type: type,
      ...priced,
      tax_rate: type === 'item' ? ((tax && figureOf(tax)) ?? (line.dataset.untaxed ? '0' : null)) : '0',
      given_amount: this.keptAmount(line, priced),
    };
  }

  private keptAmount(line: Line | HTMLElement, { quantity, unit_price }: PricedLine): DocumentLine['amount'] {
    const record = this.lineOptions.isPurchase && this.records.get(line);
    if (!record || Number(record.quantity) !== Number(quantity)) return undefined;
    return Number(record.foreign_price ?? record.unit_price) === Number(unit_price) ? record.amount : undefined;
  }

  private taxRate(): string {
    const field = this.field('TaxRate');
    return (field && figureOf(field)) ?? '0';
  }

  private field(name: string): HTMLInputElement | null {
    return document.getElementById(this.lineOptions.prefix + name) as HTMLInputElement | null;
  }

  private showTotals(): void {
    const { prefix, onTotals } = this.lineOptions;
    const totals = this.totals();
    for (const [index, line] of this.lines().entries()) {
      const { amount, foreignAmount, price } = this.fieldsOf(line);
      // Nothing is written there yet.
      const cents = price.value === '' ? null : totals.shownCents[index]!;
      showCents(foreignAmount, this.foreign?.isOn ? cents : null);
      showCents(amount, this.foreign?.isOn && cents !== null ? this.foreign.dollars(cents) : cents);
    }
    const currency = this.field('Currency')?.value;
    const show = (name: string, cents: number) => {
      const place = document.getElementById(prefix + name);
      const text = formatCents(cents, currency);
      if (place && place.textContent !== text) draw(place, name === 'Total' ? withSmallCents(text) : text);
    };
    show('Subtotal', totals.subtotalCents);
    show('TaxAmount', totals.taxCents);
    show('Total', totals.totalCents);
    const dollarPlace = document.getElementById(`${prefix}DollarTotal`);
    if (dollarPlace && this.foreign?.isOn)
      dollarPlace.textContent = formatMoney(this.foreign.dollars(totals.totalCents));
    onTotals?.(totals);
  }

  private wireLine(line: Line, record?: DocumentLine): void {
    const { accounts, isPurchase, onLine } = this.lineOptions;
    const { product, account, quantity } = this.fieldsOf(line);
    const itemField = itemPicker(product, { placeholder: 'Item' });
    itemField?.addEventListener('blur', () => this.keepTyped(line, itemField.value.trim()));
    chooseStored(product, record?.product_id, record?.product_name);
    if (account) {
      accountPicker(account, { placeholder: 'Account', where: accounts });
      offerNewAccount(account, { type: isPurchase ? 'Expense' : 'Income', goOn: () => quantity.focus() });
      const name = [record?.account_number, record?.account_name].filter(Boolean).join(' - ');
      chooseStored(account, record?.account_id, name);
    }
    product.addEventListener('change', () => this.followProduct(line));
    if (!record) return;
    this.records.set(line, record);
    if (record.from_group_id) line.dataset.fromGroupId = String(record.from_group_id);
    if (record.line_type === 'group_header') line.dataset.times = figureText(record.quantity) || '1';
    setType(line, this.fieldsOf(line), lineTypeOf(record.line_type));
    onLine?.(line, record);
  }

  /** What is sold but no product is typed into the first field all the same: it becomes the description. */
  private keepTyped(line: Line, text: string): void {
    const { product, description } = this.fieldsOf(line);
    if (text === '' || product.value !== '' || description.value !== '') return;
    description.value = text;
    setTimeout(() => {
      // Once the focus has arrived in the next field, this counts as the user's own edit.
      description.dispatchEvent(new Event('change', { bubbles: true }));
      if (document.activeElement === description) description.setSelectionRange(text.length, text.length);
    });
  }

  /** A stored line in the form of the fields. */
  private shown(record: DocumentLine): DocumentLine {
    const price = priceText(record.unit_price);
    const isForeign = this.foreign?.isOn && !isPercentLine(lineTypeOf(record.line_type));
    return {
      ...record,
      quantity: figureText(record.quantity) || '1',
      tax_rate: figureText(record.tax_rate),
      unit_price: isForeign ? this.foreign!.dollarText(price) : price,
      ...(isForeign && { foreign_price: price }),
    };
  }

  private followProduct(line: Line): void {
    const fields = this.fieldsOf(line);
    const item = itemList.current().find(({ id }) => String(id) === fields.product.value);
    if (!item) {
      this.forgetProduct(line);
      return;
    }
    const hadFocus = line.contains(document.activeElement);
    if (item.product_type === 'group') this.expandGroup(line, item);
    else this.takeProduct(line, item);
    this.lineOptions.onProduct?.(item);
    // The field in which the product was chosen is gone from a heading or a divider.
    if (hadFocus && isTextLine(typeOf(line))) fields.description.focus();
  }

  private takeProduct(line: Line, item: Item): void {
    const fields = this.fieldsOf(line);
    const { unit_price, account_id } = this.termsOf(item);
    line.dataset.untaxed = item.is_taxable === false && !this.lineOptions.isPurchase ? 'true' : '';
    if (fields.tax) fields.tax.placeholder = line.dataset.untaxed && '0';
    line.dataset.productText = item.description || item.name;
    fields.description.value = item.description || item.name;
    fields.price.value = priceText(unit_price);
    if (fields.account && account_id) fields.account.value = String(account_id);
    setType(line, fields, lineTypeOfProduct(item));
    this.foreign?.followDollars(line);
  }

  /** What the user wrote into the line themselves stays; what the product brought goes with it. */
  private forgetProduct(line: Line): void {
    const fields = this.fieldsOf(line);
    const isProducts = fields.description.value === line.dataset.productText;
    line.dataset.untaxed = '';
    if (fields.tax) fields.tax.placeholder = '';
    setType(line, fields, 'item');
    if (!isProducts) return;
    fields.description.value = '';
    fields.price.value = '';
    this.foreign?.followDollars(line);
  }

  /** The line becomes the group's heading, and a line for each of its parts follows. */
  private expandGroup(line: Line, group: Item): void {
    const { parts, missing } = partsOfGroup(group, itemList.current());
    this.takeProduct(line, group);
    const fields = this.fieldsOf(line);
    fields.description.value = group.name;
    fields.quantity.value = '1';
    const added = parts.map(({ item, quantity }) => {
      const part = this.append({ from_group_id: group.id, product_id: item.id });
      this.takeProduct(part, item);
      if (typeOf(part) === 'item') this.fieldsOf(part).quantity.value = quantity;
      return part;
    });
    line.after(...added);
    this.keepWaitingLine(this.lines().at(-1)!);
    if (missing > 0)
      showNotice(`${group.name}: ${missing} of its parts are inactive and were left out`, 'warning', null, 10_000);
  }

  /** A group that is taken twice has twice of everything. */
  private followMultiplier(field: Element): void {
    const heading = this.lineOf(field);
    if (!heading || typeOf(heading) !== 'group_header' || field !== this.fieldsOf(heading).quantity) return;
    const before = Number(heading.dataset.times ?? '1');
    const times = Number(figureOf(field as HTMLInputElement));
    if (!(times > 0)) {
      (field as HTMLInputElement).value = String(before);
      return;
    }
    heading.dataset.times = String(times);
    for (const part of this.partsBelow(heading)) {
      const { quantity } = this.fieldsOf(part);
      const whole = parseFigure(quantity.value);
      if (whole !== null && typeOf(part) === 'item')
        quantity.value = quantityText(Math.round((whole * times) / before));
    }
    this.changed();
  }

  private partsBelow(heading: Line): Line[] {
    const { value: groupId } = this.fieldsOf(heading).product;
    const below = this.lines().slice(this.lines().indexOf(heading) + 1);
    const end = below.findIndex((line) => line.dataset.fromGroupId !== groupId);
    return end < 0 ? below : below.slice(0, end);
  }

  private termsOf(item: Item): Pick<DocumentLine, 'unit_price' | 'account_id'> {
    return this.lineOptions.isPurchase
      ? { unit_price: item.cost, account_id: item.expense_account_id ?? item.cogs_account_id }
      : { unit_price: item.unit_price, account_id: item.income_account_id };
  }
}

function withSmallCents(text: string): Content {
  return html`${text.slice(0, -3)}<span class="cents">${text.slice(-3)}</span>`;
}

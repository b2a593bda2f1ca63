// Lines in another currency show each price twice: in US dollars, as products have it, and in the document's currency,
// which counts. The one that was typed stays as it is; the other one follows the rate.
import { figureOf } from '../../frame/browser/inputs/figure-field.ts';
import type { LineTable } from '../../frame/browser/line-table.ts';
import { centsToDecimal, parseAmount, priceLine } from '../../frame/common/money.ts';
import { dollarCents } from '../common/totals.ts';
import type { LineFields } from './line-fields.ts';

/** The lines of a document, as far as prices go. */
interface PricedLines extends Pick<LineTable<never>, 'container' | 'lines' | 'lineOf' | 'changed'> {
  fieldsOf(line: Element): LineFields;
}

export class ForeignPrices {
  private code = 'USD';
  private readonly lines: PricedLines;
  private readonly prefix: string;

  constructor(lines: PricedLines, prefix: string) {
    this.lines = lines;
    this.prefix = prefix;
    // Before the table adds up what the fields hold.
    lines.container.addEventListener('input', ({ target }) => this.followTyping(target as Element), { capture: true });
  }

  get isOn(): boolean {
    return this.code !== 'USD';
  }

  /** Shows the columns of a currency, or hides them for US dollars. */
  show(code: string): void {
    this.code = code;
    const sheet = this.lines.container.closest('.sheet')!;
    sheet.classList.toggle('in-foreign-currency', this.isOn);
    for (const label of sheet.querySelectorAll('.foreign-currency-code')) label.textContent = code;
    // Phones show each cell below its heading.
    for (const cell of sheet.querySelectorAll<HTMLElement>('td[data-label^="Price "]'))
      cell.dataset.label = `Price ${code}`;
    for (const cell of sheet.querySelectorAll<HTMLElement>('td[data-label^="Amount "]'))
      cell.dataset.label = `Amount ${code}`;
  }

  dollars(cents: number): number {
    return dollarCents(cents, this.rate());
  }

  dollarText(price: string): string {
    const cents = parseAmount(price);
    return cents === null ? '' : centsToDecimal(this.dollars(cents));
  }

  /** After a change of the currency: what is sold keeps its value in dollars. */
  convertFromDollars(): void {
    for (const line of this.lines.lines()) this.followDollars(line);
    this.lines.changed();
  }

  /** After a change of the rate alone: every line keeps the price that was typed. */
  followRate(): void {
    for (const line of this.lines.lines()) {
      if (line.dataset.pricedIn === 'dollars') this.followDollars(line);
      else this.followForeign(line);
    }
    this.lines.changed();
  }

  /** The line's price in dollars is new. */
  followDollars(line: HTMLElement): void {
    const { price, foreignPrice } = this.lines.fieldsOf(line);
    const cents = priceLine(figureOf(price) ?? '', this.rate());
    line.dataset.pricedIn = 'dollars';
    foreignPrice!.value = price.value.trim() === '' || cents === null ? '' : centsToDecimal(cents);
  }

  private followForeign(line: HTMLElement): void {
    const { price, foreignPrice } = this.lines.fieldsOf(line);
    line.dataset.pricedIn = 'foreign';
    price.value = this.dollarText(foreignPrice!.value);
  }

  private followTyping(field: Element): void {
    const line = this.lines.lineOf(field);
    if (!line) return;
    const { price, foreignPrice } = this.lines.fieldsOf(line);
    if (field === price) this.followDollars(line);
    else if (field === foreignPrice) this.followForeign(line);
  }

  /** A missing rate counts as 1. */
  private rate(): string {
    const field = document.getElementById(`${this.prefix}ExchangeRate`) as HTMLInputElement | null;
    return Number(field?.value) > 0 ? field!.value : '1';
  }
}

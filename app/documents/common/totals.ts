// What a document's lines come to. Form, server, paper and journal take their figures from here, so that all of them
// show the same cent: each line is rounded to cents, then summed; the tax is summed unrounded, then rounded once.
import { priceLine, shareCents, sumPercentages, toCents } from '../../frame/common/money.ts';
import { isTextLine, lineTypeOf } from './line-types.ts';

type Decimal = number | string | null | undefined;

export interface PricedLine {
  line_type?: string | null;
  quantity?: Decimal;
  /** The percentage, on lines that are one. */
  unit_price?: Decimal;
  /** Percent. Absent, the line takes the document's rate; 0 leaves it untaxed. */
  tax_rate?: Decimal;
  /** An amount that stands whatever quantity and price come to: 100.00 for three pieces. */
  given_amount?: Decimal;
}

export interface DocumentTotals {
  /** One amount for each line, in their order. */
  lineCents: number[];
  /** What people read there: a divider shows the items above it, down from the one before; headings and notes nothing. */
  shownCents: (number | null)[];
  subtotalCents: number;
  taxCents: number;
  discountCents: number;
  totalCents: number;
}

/** Unreadable figures count as 0: a form asks for its totals while somebody is still typing. */
export function documentTotals(lines: readonly PricedLine[], taxRate: Decimal = 0, discountCents = 0): DocumentTotals {
  const lineCents: number[] = [];
  const shownCents: (number | null)[] = [];
  const taxed: { cents: number; percent: number | string }[] = [];
  let running = 0;
  for (const line of lines) {
    const type = lineTypeOf(line.line_type);
    const divided = running;
    if (type === 'subtotal') running = 0;
    if (type === 'item') {
      const cents = itemCents(line);
      lineCents.push(cents);
      running += cents;
      taxed.push({ cents, percent: decimal(isGiven(line.tax_rate) ? line.tax_rate : taxRate) });
    } else if (type === 'discount_percent') {
      lineCents.push(-percentOf(running, line.unit_price));
    } else {
      lineCents.push(type === 'other_charge_percent' ? percentOf(running, line.unit_price) : 0);
    }
    shownCents.push(type === 'subtotal' ? divided : isTextLine(type) ? null : lineCents.at(-1)!);
  }
  const subtotalCents = lineCents.reduce((sum, cents) => sum + cents, 0);
  const taxCents = sumPercentages(taxed);
  const totalCents = subtotalCents + taxCents - discountCents;
  return { lineCents, shownCents, subtotalCents, taxCents, discountCents, totalCents };
}

/** An amount of a document in US dollars, the currency of the books. The rate says how many units one dollar buys. */
export function dollarCents(cents: number, exchangeRate: Decimal): number {
  const rate = Number(exchangeRate);
  return rate > 0 && rate !== 1 ? shareCents(cents, 1, rate) : cents;
}

function itemCents({ quantity, unit_price, given_amount }: PricedLine): number {
  const given = isGiven(given_amount) ? toCents(given_amount) : null;
  return given ?? priceLine(decimal(quantity), decimal(unit_price)) ?? 0;
}

function percentOf(cents: number, percent: Decimal): number {
  return sumPercentages([{ cents, percent: decimal(percent) }]);
}

function isGiven(value: Decimal): boolean {
  return value !== null && value !== undefined && value !== '';
}

function decimal(value: Decimal): number | string {
  return isGiven(value) && Number.isFinite(Number(value)) ? value! : 0;
}

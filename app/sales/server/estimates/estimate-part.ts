// The part of an estimate that one invoice bills: of each line its share, so that taxes, income accounts and stock get
// theirs too. The invoice comes to the agreed amount to the cent.
import { isPercentLine, lineTypeOf } from '../../../documents/common/line-types.ts';
import { documentTotals } from '../../../documents/common/totals.ts';
import { readDecimal } from '../../../frame/common/body-columns.ts';
import { centsToDecimal, priceLine, shareCents } from '../../../frame/common/money.ts';
import { quantityText } from '../../../frame/common/quantities.ts';

/** A line of the estimate with what no invoice has billed of it yet. Quantities are whole ten-thousandths. */
export interface OpenLine {
  line_type: string;
  quantity: string;
  unit_price: string;
  tax_rate: string;
  openQuantity: number;
  openCents: number;
}

export interface EstimatePart<Line> {
  lines: Line[];
  discountCents: number;
  /** What the lines can't come to: a cent that rounding leaves, or a total that was never the sum of its lines. */
  differenceCents: number;
}

/** The share of the open lines that comes to `targetCents`. The last invoice takes all quantities that are left. */
export function takePart<Line extends OpenLine>(
  open: readonly Line[],
  openDiscountCents: number,
  targetCents: number,
  isLast: boolean,
): EstimatePart<Line> {
  const whole = open.map((line) => billLine(line, line.openQuantity, line.openCents));
  const wholeCents = documentTotals(whole, 0, openDiscountCents).totalCents;
  if (wholeCents <= 0 || wholeCents === targetCents) return settle(whole, openDiscountCents, targetCents);
  const share = (value: number) => shareCents(value, targetCents, wholeCents);
  const lines = open.map((line) => {
    const quantity = isLast ? line.openQuantity : share(line.openQuantity) || Math.sign(line.openQuantity);
    return billLine(line, quantity, share(line.openCents));
  });
  return settle(lines, share(openDiscountCents), targetCents);
}

/** The quantity says what leaves the shelf, so it is the price that gives way when both don't come to the amount. */
function billLine<Line extends OpenLine>(line: Line, tenThousandths: number, cents: number): Line {
  const type = lineTypeOf(line.line_type);
  if (isPercentLine(type)) return line;
  const quantity = quantityText(tenThousandths);
  return type === 'item'
    ? { ...line, quantity, unit_price: priceFor(cents, quantity, line.unit_price) }
    : { ...line, quantity };
}

/** The usual price where it comes to the amount, else the shortest one that does, else the one that comes closest. */
function priceFor(cents: number, quantity: string, usual: string): string {
  const count = Number(quantity);
  if (count === 0) return usual;
  const missedCents = (price: string) => Math.abs(priceLine(quantity, price)! - cents);
  const prices = [2, 3, 4].map((decimals) => {
    const units = shareCents(Math.sign(count) * cents, 10 ** (decimals - 2), Math.abs(count));
    return readDecimal(`${units}e-${decimals}`, { digits: 15, decimals }) ?? usual;
  });
  return [usual, ...prices].reduce((best, price) => (missedCents(price) < missedCents(best) ? price : best));
}

/** Moves cents that rounding left into one of the largest lines, as far as its tax lets them be hit there. */
function settle<Line extends OpenLine>(lines: Line[], discountCents: number, targetCents: number): EstimatePart<Line> {
  const { lineCents, totalCents } = documentTotals(lines, 0, discountCents);
  const left = targetCents - totalCents;
  const part = { lines, discountCents, differenceCents: left };
  if (left === 0 || Math.abs(left) > lines.length + 1) return part;
  const largest = [...lines.keys()]
    .filter((index) => lineTypeOf(lines[index]!.line_type) === 'item' && lineCents[index] !== 0)
    .sort((a, b) => Math.abs(lineCents[b]!) - Math.abs(lineCents[a]!))
    .slice(0, 5);
  for (const index of largest) {
    for (const change of [left, left - Math.sign(left)]) {
      const line = lines[index]!;
      const unit_price = priceFor(lineCents[index]! + change, line.quantity, line.unit_price);
      const changed = lines.with(index, { ...line, unit_price });
      if (documentTotals(changed, 0, discountCents).totalCents === targetCents)
        return { lines: changed, discountCents, differenceCents: 0 };
    }
  }
  return part;
}

/** The line that an invoice needs for a difference; it is no sale, so no tax is due on it. */
export function differenceLine(cents: number): Record<string, unknown> {
  return { description: 'Difference to the agreed total', quantity: 1, unit_price: centsToDecimal(cents), tax_rate: 0 };
}

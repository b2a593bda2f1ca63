// The lines of a document as its paper shows them.
import { toCents } from '../../../frame/common/money.ts';
import { type LineType, lineTypeOf, usualTexts } from '../line-types.ts';
import type { RecordLine } from './document-record.ts';

export interface PaperRow {
  type: LineType;
  text: string;
  /** A line that belongs to the group above it. */
  isComponent: boolean;
  quantity: string;
  price: string;
  amount: string;
  /** What the line adds to the document. */
  cents: number;
}

/** Quantities have at least that many decimals. A divider shows the items since the one before. */
export function rowsOf(
  lines: readonly RecordLine[],
  money: (cents: number) => string,
  quantityDecimals: number,
): PaperRow[] {
  let running = 0;
  return lines.map((line) => {
    const type = lineTypeOf(line.line_type);
    const isItem = type === 'item';
    const isMoney = isItem || type === 'discount_percent' || type === 'other_charge_percent';
    const cents = isMoney ? (toCents(line.amount) ?? 0) : 0;
    const amount = type === 'subtotal' ? money(running) : isMoney ? money(cents) : '';
    if (type === 'subtotal') running = 0;
    if (isItem) running += cents;
    return {
      type,
      text: textOf(line, type),
      isComponent: isItem && Boolean(line.from_group_id),
      ...(isItem ? figuresOf(line, money, quantityDecimals) : { quantity: '', price: '' }),
      amount,
      cents,
    };
  });
}

/** Half of a mug says nothing to whoever ordered two: a part of what was quoted is written as such. */
function figuresOf({ quantity, unit_price, quoted }: RecordLine, money: (cents: number) => string, decimals: number) {
  const percent = quoted ? (100 * Number(quantity)) / Number(quoted.quantity) : 0;
  const isPart = percent > 0 && percent < 100 && decimalsOf(quantity) > decimalsOf(quoted!.quantity);
  if (!isPart) return { quantity: decimalText(quantity, decimals), price: priceText(unit_price, money) };
  const share = percent.toLocaleString('en-US', { maximumSignificantDigits: 3 });
  return { quantity: `${share} % of ${decimalText(quoted!.quantity, 0)}`, price: priceText(quoted!.unit_price, money) };
}

/** '5.50%', and '9.975%' where two decimals would round it. */
export function percentText(percent: number | string | null | undefined): string {
  return `${decimalText(percent, 2)}%`;
}

function textOf(line: RecordLine, type: LineType): string {
  const text = line.description?.trim() || line.product_name?.trim() || usualTexts[type] || 'Item';
  if (type === 'subtotal') return `${text}:`;
  if (type === 'discount_percent') return `${text} (${percentText(line.unit_price).replace('−', '')} off)`;
  return type === 'other_charge_percent' ? `${text} (${percentText(line.unit_price)})` : text;
}

/** Whoever sells screws has prices below a cent, and must see them: 1,000 at $0.004 are $4.00. */
function priceText(price: RecordLine['unit_price'], money: (cents: number) => string): string {
  const decimals = decimalText(price, 2).split('.')[1]!;
  const cents = toCents(price) ?? 0;
  if (decimals.length === 2) return money(cents);
  const size = Math.abs(Number(price));
  const whole = money(Math.floor(size) * 100).replace(/\.00$/, `.${decimals}`);
  return Number(price) < 0 ? `−${whole}` : whole;
}

/** Without a sign of its own for thousands, and with the decimals that are stored, but at least those. */
function decimalText(value: number | string | null | undefined, decimals: number): string {
  const number = Number(value ?? 0);
  const options = { minimumFractionDigits: decimals, maximumFractionDigits: 4, useGrouping: false };
  return (Number.isFinite(number) ? number : 0).toLocaleString('en-US', options).replace('-', '−');
}

const decimalsOf = (value: RecordLine['quantity']): number => decimalText(value, 0).split('.')[1]?.length ?? 0;

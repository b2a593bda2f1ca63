// What a memorized transaction comes to. It keeps the document that it repeats as template data; older templates lack some
// of the figures, or have lines with an amount but no price.
import { centsToNumber, priceLine, shareCents, sumPercentages, toCents } from '../../frame/common/money.ts';

type Fields = Record<string, unknown>;

export type TemplateLine = Fields & { quantity: number; unit_price: number; amount: number };

export interface TemplateTotals {
  items: TemplateLine[];
  subtotal: number;
  /** Percent. */
  tax_rate: number;
  tax_amount: number;
  discount_amount: number;
  total_amount: number;
  currency_code: string;
  /** The template has no total of its own: this one was worked out from its lines. */
  derived: boolean;
}

/** The template as a record, from its JSON text too. Whatever can't be read is an empty one. */
export function parseTemplateData(templateData: unknown): Fields {
  if (typeof templateData !== 'string') return isRecord(templateData) ? templateData : {};
  try {
    const parsed: unknown = JSON.parse(templateData);
    return isRecord(parsed) ? parsed : {};
  } catch {
    return {};
  }
}

/** The lines with quantity, price and amount, by the rule by which documents are made of them. */
export function templateLineItems(templateData: unknown): TemplateLine[] {
  const { items, line_items } = parseTemplateData(templateData);
  const lines = Array.isArray(items) && items.length > 0 ? items : line_items;
  return Array.isArray(lines) ? lines.filter(isRecord).map(completeLine) : [];
}

export function computeMemorizedTemplateTotals(templateData: unknown): TemplateTotals {
  const template = parseTemplateData(templateData);
  const items = templateLineItems(template);
  const lineCents = items.reduce((sum, line) => sum + centsOf(line.amount), 0);
  const taxRate = numberOf(template.tax_rate);
  const [subtotal, tax, discount, total] = ['subtotal', 'tax_amount', 'discount_amount', 'total_amount'].map((name) =>
    centsOf(template[name]),
  ) as [number, number, number, number];
  const totalsOf = (subtotalCents: number, taxCents: number, totalCents: number) => ({
    items,
    subtotal: centsToNumber(subtotalCents),
    tax_rate: taxRate,
    tax_amount: centsToNumber(taxCents),
    discount_amount: centsToNumber(discount),
    total_amount: centsToNumber(totalCents),
    currency_code: String(template.currency_code || 'USD'),
    derived: total === 0,
  });
  if (total !== 0) return totalsOf(isGiven(template.subtotal) ? subtotal : lineCents, tax, total);
  const base = subtotal || lineCents;
  const taxed = tax || sumPercentages([{ cents: base, percent: taxRate }]);
  return totalsOf(base, taxed, base + taxed - discount);
}

function completeLine(line: Fields): TemplateLine {
  const quantity = numberOf(line.quantity) || 1;
  const hasPrice = isGiven(line.unit_price);
  const price = numberOf(line.unit_price);
  const cents = centsOf(line.amount) || (hasPrice ? (priceLine(quantity, price) ?? 0) : 0);
  const unitPrice = hasPrice ? price : centsToNumber(shareCents(quantity < 0 ? -cents : cents, 1, Math.abs(quantity)));
  return { ...line, quantity, unit_price: unitPrice, amount: centsToNumber(cents) };
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';
const centsOf = (value: unknown) => toCents(numberOf(value)) ?? 0;

function numberOf(value: unknown): number {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : 0;
}

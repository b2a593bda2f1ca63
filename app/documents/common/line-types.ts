// What a line of a customer document can be. Estimates and invoices share the types; a line without one is an item.

export const LINE_TYPES = [
  'item',
  'subtotal',
  'group_header',
  'info',
  'discount_percent',
  'other_charge_percent',
] as const;

export type LineType = (typeof LINE_TYPES)[number];

/** Whatever is stored or sent that is none of the types counts as an item, so that its money is never lost. */
export function lineTypeOf(value: unknown): LineType {
  return LINE_TYPES.find((type) => type === value) ?? 'item';
}

/** Their unit price is a percentage of the running subtotal. */
export function isPercentLine(type: LineType): boolean {
  return type === 'discount_percent' || type === 'other_charge_percent';
}

/** Dividers, headings and notes: they carry no money and post nothing. */
export function isTextLine(type: LineType): boolean {
  return type === 'subtotal' || type === 'group_header' || type === 'info';
}

/** The lines that the journal tells of: those with an amount, or of a document over 0.00 the first that could have one. */
export function postedLines<Line extends { line_type?: string | null; amount: number | string | null }>(
  lines: readonly Line[],
): Line[] {
  const paid = lines.filter((line) => Number(line.amount) !== 0);
  if (paid.length > 0) return paid;
  return lines.filter((line) => !isTextLine(lineTypeOf(line.line_type))).slice(0, 1);
}

/** What a line of this type says when nobody has written anything into it. */
export const usualTexts: Record<LineType, string> = {
  item: '',
  subtotal: 'Subtotal',
  group_header: 'Group',
  info: 'Note',
  discount_percent: 'Discount',
  other_charge_percent: 'Charge',
};

/** What a line becomes when this product is chosen for it. */
export function lineTypeOfProduct(product: Record<string, unknown>): LineType {
  const { product_type: type, is_percentage: isPercentage } = product;
  if (type === 'subtotal' || type === 'info') return type;
  if (type === 'group') return 'group_header';
  if (isPercentage && type === 'discount') return 'discount_percent';
  if (isPercentage && type === 'other_charge') return 'other_charge_percent';
  return 'item';
}

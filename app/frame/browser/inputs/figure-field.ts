// Fields for quantities, rates and prices of small parts, marked by the class 'figure-field': they have up to four decimals.
// A price has the class 'price-field' as well, and shows two at least.
import { parseFigure } from '../../common/money.ts';
import { quantityText } from '../../common/quantities.ts';

/** What stands in the field as a decimal, as the server takes it: '2.5'. Null when it is empty or can't be read. */
export function figureOf(field: HTMLInputElement): string | null {
  return figureText(field.value) || null;
}

/** '2.5000' is '2.5'; nothing, or what can't be read, is ''. */
export function figureText(value: number | string | null | undefined): string {
  const figure = parseFigure(String(value ?? ''));
  return figure === null ? '' : quantityText(figure);
}

/** With two decimals at least: '4.50', '0.335'. */
export function priceText(value: number | string | null | undefined): string {
  const text = figureText(value);
  const [whole, decimals = ''] = text.split('.');
  return text && `${whole}.${decimals.padEnd(2, '0')}`;
}

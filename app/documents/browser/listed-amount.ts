// Amounts of documents in the rows of lists.
import { type Content, html } from '../../frame/browser/draw.ts';
import { toCents } from '../../frame/common/money.ts';
import { formatCents } from '../common/currency-symbols.ts';

/** Amounts in US dollars stand without a sign. */
export function listedAmount(value: string, currency: string | null): Content {
  const cents = toCents(value);
  return currency && currency !== 'USD' && cents ? html`${formatCents(cents, currency)}` : value;
}

// Amounts in the currency of a document, the same on screen and on paper.
import { formatMoney, toCents } from '../../frame/common/money.ts';

const symbols: Record<string, string> = {
  ...Object.fromEntries(['USD', 'CAD', 'AUD', 'MXN', 'NZD', 'SGD', 'HKD'].map((code) => [code, '$'])),
  EUR: '€',
  GBP: '£',
  JPY: '¥',
  CNY: '¥',
  INR: '₹',
  BRL: 'R$',
  ZAR: 'R',
};

/** What stands before an amount in that currency: a sign, or its code. */
export function getCurrencySymbol(code: string | null | undefined): string {
  return symbols[code || 'USD'] ?? code!;
}

/** '€1,234.50' and 'CHF 1,234.50'. */
export function formatCurrencyWithSymbol(amount: number | string | null | undefined, code?: string | null): string {
  return formatCents(toCents(amount) ?? 0, code);
}

export function formatCents(cents: number, code?: string | null): string {
  const symbol = getCurrencySymbol(code);
  return formatMoney(cents, symbol.length > 2 ? `${symbol} ` : symbol);
}

const symbols = new Map(
  Object.entries({
    USD: '$',
    EUR: '€',
    GBP: '£',
    CAD: '$',
    AUD: '$',
    JPY: '¥',
    CHF: 'CHF',
    CNY: '¥',
    INR: '₹',
    MXN: '$',
    BRL: 'R$',
    ZAR: 'R',
    NZD: '$',
    SGD: '$',
    HKD: '$',
  }),
);

/** What documents made by the server put before amounts; a currency without a symbol is named by its code. */
export function getCurrencySymbolServer(code: string): string {
  return symbols.get(code) ?? code;
}

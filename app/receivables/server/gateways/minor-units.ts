// The books count every currency in hundredths. Card companies count each in its own smallest unit: a yen has no parts, a
// Kuwaiti dinar a thousand.
const decimalsByCurrency: Record<string, number> = {
  ...Object.fromEntries(
    'BIF CLP DJF GNF JPY KMF KRW MGA PYG RWF VND VUV XAF XOF XPF'.split(' ').map((currency) => [currency, 0]),
  ),
  ...Object.fromEntries('BHD JOD KWD OMR TND'.split(' ').map((currency) => [currency, 3])),
};

const unitsPerHundredth = (currency: string) => 10 ** ((decimalsByCurrency[currency.toUpperCase()] ?? 2) - 2);

/** The amount as Stripe takes it. What is smaller than the currency's unit is rounded. */
export function toMinorUnits(cents: number, currency: string): number {
  return Math.round(cents * unitsPerHundredth(currency));
}

export function fromMinorUnits(units: number, currency: string): number {
  return Math.round(units / unitsPerHundredth(currency));
}

// Amounts are whole cents inside the code. This is the only module that reads, rounds and writes them:
// half a cent goes away from zero, on the decimal value (1.005 is 1.01), never on its binary neighbour.
import { calculate, type Fraction, fractionOfDecimal } from './arithmetic.ts';

/** Digits whose commas set thousands apart. A comma anywhere else may mean decimals, as in '1,5' or '1.250,50'. */
const groupedDigits = /(?<![\d.,])[1-9]\d{0,2}(?:,\d{2,3})*,\d{3}(?![\d,])/g;

const plainAmount = /^-?\d{1,13}(\.\d\d)?$/;

/** What DECIMAL(15,2) holds, in cents. */
const largestCents = 10 ** 15 - 1;

/** Whole cents of a decimal value as the database, JSON or a program gives it; null when it is no number. */
export function toCents(value: number | string | null | undefined): number | null {
  if (value === null || value === undefined) return null;
  // Nearly all amounts have two decimals at most: reports read hundreds of thousands of them.
  const number = typeof value === 'string' && plainAmount.test(value) ? Number(value) : value;
  if (typeof number === 'number') {
    const cents = Math.round(number * 100);
    if (cents / 100 === number && Math.abs(cents) <= largestCents) return cents + 0;
  }
  const fraction = fractionOfDecimal(String(value).trim());
  return fraction && roundToCents(fraction);
}

/** The sum of amounts as `toCents` takes them. Empty ones count as nothing. */
export function sumCents(amounts: readonly (number | string | null | undefined)[]): number {
  return amounts.reduce<number>((sum, amount) => sum + (toCents(amount) ?? 0), 0);
}

/**
 * Whole cents of what a person typed, or null when it can't be read as an amount. Currency signs, thousands
 * separators and blanks are dropped and arithmetic is worked out exactly, then rounded once.
 */
export function parseAmount(text: string): number | null {
  const value = readTyped(text);
  return value && roundToCents(value);
}

/** The same for quantities, prices of small parts and rates: whole ten-thousandths, since these have up to four decimals. */
export function parseFigure(text: string): number | null {
  const value = readTyped(text);
  return value && roundFraction({ numerator: value.numerator * 10_000n, denominator: value.denominator });
}

/** The amount times a decimal factor, such as a quantity or a rate: 15 % of it is `multiplyCents(cents, '0.15')`. */
export function multiplyCents(cents: number, factor: number | string): number {
  const fraction = fractionOfDecimal(String(factor).trim());
  const product =
    fraction && roundFraction({ numerator: fraction.numerator * BigInt(cents), denominator: fraction.denominator });
  if (product === null) throw new RangeError(`Not a decimal factor: ${factor}`);
  return product;
}

/** The sum of these amounts times their percentages, rounded once: two taxes of 0.4 cents are one cent. */
export function sumPercentages(parts: Iterable<{ cents: number; percent: number | string }>): number {
  const sums = new Map<bigint, bigint>();
  for (const { cents, percent } of parts) {
    const rate = fractionOfDecimal(String(percent).trim());
    if (!rate) throw new RangeError(`Not a percentage: ${percent}`);
    const denominator = rate.denominator * 100n;
    sums.set(denominator, (sums.get(denominator) ?? 0n) + rate.numerator * BigInt(cents));
  }
  // Denominators are powers of ten: the largest fits all.
  const denominator = [...sums.keys()].reduce((largest, each) => (each > largest ? each : largest), 1n);
  const numerator = [...sums].reduce((sum, [each, part]) => sum + part * (denominator / each), 0n);
  return roundFraction({ numerator, denominator }) ?? largestCents;
}

/** That share of an amount: `shareCents(total, 5, 12)` is five twelfths of it. The whole is above 0. */
export function shareCents(cents: number, part: number, whole: number): number {
  const [share, all] = [part, whole].map((value) => fractionOfDecimal(String(value)));
  if (!share || !all || all.numerator <= 0n) throw new RangeError(`No share of an amount: ${part} of ${whole}`);
  const numerator = BigInt(cents) * share.numerator * all.denominator;
  return roundFraction({ numerator, denominator: share.denominator * all.numerator }) ?? largestCents;
}

/** What a quantity costs at a unit price: '3' at '0.335' is 101 cents. Null when either is no number. */
export function priceLine(quantity: number | string, unitPrice: number | string): number | null {
  const [count, price] = [quantity, unitPrice].map((value) => fractionOfDecimal(String(value).trim()));
  if (!count || !price) return null;
  return roundToCents({
    numerator: count.numerator * price.numerator,
    denominator: count.denominator * price.denominator,
  });
}

/** '1234.50', the form that DECIMAL columns and amount fields take. */
export function centsToDecimal(cents: number): string {
  const digits = String(Math.abs(cents)).padStart(3, '0');
  return `${cents < 0 ? '-' : ''}${digits.slice(0, -2)}.${digits.slice(-2)}`;
}

/** 1234.5, the form in which computed figures travel as JSON. */
export function centsToNumber(cents: number): number {
  return cents / 100;
}

/** '$1,234.50' and '−$1,234.50', for people. */
export function formatMoney(cents: number, symbol = '$'): string {
  const [whole, decimals] = centsToDecimal(Math.abs(cents)).split('.') as [string, string];
  return `${cents < 0 ? '−' : ''}${symbol}${whole.replace(/\B(?=(\d{3})+$)/g, ',')}.${decimals}`;
}

function readTyped(text: string): Fraction | null {
  const compact = text
    .replace(/[$\s]/g, '')
    .replaceAll('−', '-')
    .replace(groupedDigits, (digits) => digits.replaceAll(',', ''))
    // Bookkeepers write what is below 0 in brackets, and paste it that way.
    .replace(/^\(([\d.]+)\)$/, '-$1');
  return compact === '' ? null : calculate(compact);
}

function roundToCents(value: Fraction): number | null {
  return roundFraction({ numerator: value.numerator * 100n, denominator: value.denominator });
}

function roundFraction({ numerator, denominator }: Fraction): number | null {
  const size = numerator < 0n ? -numerator : numerator;
  const rounded = Number((2n * size + denominator) / (2n * denominator));
  if (rounded > largestCents) return null;
  return numerator < 0n && rounded > 0 ? -rounded : rounded;
}

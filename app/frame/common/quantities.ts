// Quantities are whole ten-thousandths inside the code, as amounts are whole cents: hours, kilograms and metres are sold
// in parts that no binary number holds.
import { fractionOfDecimal } from './arithmetic.ts';

/** What DECIMAL(15,4) holds. */
const largestQuantity = 10 ** 15 - 1;

/** Null when the value is no number, too large, or has more than four decimals. */
export function toTenThousandths(value: unknown): number | null {
  const fraction = fractionOfDecimal(String(value ?? '').trim());
  if (!fraction) return null;
  const scaled = fraction.numerator * 10_000n;
  if (scaled % fraction.denominator !== 0n) return null;
  const quantity = Number(scaled / fraction.denominator);
  return Math.abs(quantity) > largestQuantity ? null : quantity;
}

/** '-2.5', as people write it and DECIMAL columns take it. */
export function quantityText(tenThousandths: number): string {
  const digits = String(Math.abs(tenThousandths)).padStart(5, '0');
  const decimals = digits.slice(-4).replace(/0+$/, '');
  return `${tenThousandths < 0 ? '-' : ''}${digits.slice(0, -4)}${decimals && `.${decimals}`}`;
}

// Reading the fields of a request body into the columns of a record. Pages write camelCase, other callers name fields as
// columns are named; a column that the body says nothing of is left out, so that an edit keeps what is stored.
import { fractionOfDecimal } from './arithmetic.ts';
import { isCalendarDate } from './dates.ts';
import { isEmptyField, sanitizeString } from './field-rules.ts';
import { toCents } from './money.ts';

/** How a column is read, and the names under which its value may stand; without any, the column's own. */
export type BodyColumns = Record<string, [read: (value: unknown) => unknown, ...names: string[]]>;

export function readColumns(fields: Record<string, unknown>, columns: BodyColumns): Record<string, unknown> {
  const given = Object.entries(columns).flatMap(([column, [read, ...names]]) => {
    const value = pickField(fields, names.length > 0 ? names : [column]);
    return value === undefined ? [] : [[column, read(value)]];
  });
  return Object.fromEntries(given);
}

/** The first of these fields that says something, else the first that is there. */
export function pickField(fields: Record<string, unknown>, names: readonly string[]): unknown {
  const present = names.map((name) => fields[name]).filter((value) => value !== undefined);
  return present.find((value) => !isEmptyField(value)) ?? present[0];
}

export function readText(value: unknown): string | null {
  return isEmptyField(value) || typeof value === 'object' ? null : sanitizeString(String(value)) || null;
}

/** A day without its time; null for whatever is none. */
export function readDate(value: unknown): string | null {
  const date = typeof value === 'string' ? value.slice(0, 10) : '';
  return isCalendarDate(date) ? date : null;
}

/** Whole cents, or null for what is no amount. */
export function readCents(value: unknown): number | null {
  return typeof value === 'number' || typeof value === 'string' ? toCents(value) : null;
}

/** An amount that moves money: whole cents above 0, or null for anything else. */
export function readAmount(value: unknown): number | null {
  const cents = readCents(value);
  return cents !== null && cents > 0 ? cents : null;
}

/** A column DECIMAL(digits, decimals). */
export interface DecimalColumn {
  digits: number;
  decimals: number;
}

/** The exact decimal that a field holds, as its column takes it, or null when it is none or has more digits. */
export function readDecimal(
  value: unknown,
  { digits, decimals }: DecimalColumn = { digits: 15, decimals: 2 },
): string | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null;
  // Programs send what they worked out in binary: 3 × 12.35 is 37.050000000000004 there.
  const text = typeof value === 'number' ? String(Number(value.toPrecision(15))) : value.trim();
  const exact = fractionOfDecimal(text);
  if (!exact) return null;
  const scale = 10n ** BigInt(decimals);
  const scaled = exact.numerator * scale;
  if (scaled % exact.denominator !== 0n) return null;
  const units = scaled / exact.denominator;
  const size = units < 0n ? -units : units;
  if (size >= 10n ** BigInt(digits)) return null;
  const whole = String(size / scale);
  const rest =
    decimals === 0
      ? ''
      : String(size % scale)
          .padStart(decimals, '0')
          .replace(/0+$/, '');
  return `${units < 0n ? '-' : ''}${whole}${rest ? `.${rest}` : ''}`;
}

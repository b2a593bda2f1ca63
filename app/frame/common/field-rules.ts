// Rules for single fields of a request body, shared by the checks of all areas, and the shape of such a check.
// They answer, never throw, whatever the field holds: a body comes from outside.
import { isCalendarDate } from './dates.ts';
import { isEmptyField } from './ports.ts';

export { isEmptyField, validatePort } from './ports.ts';

/** The body with its texts cleaned, or the sentence of the first rule that it breaks. */
export type CheckedBody<Body> = { valid: true; body: Body } | { valid: false; error: string };

export type Rule = [holds: boolean, sentence: string];

export function checkBody<Body>(body: Body, rules: Rule[]): CheckedBody<Body> {
  const broken = rules.find(([holds]) => !holds);
  return broken ? { valid: false, error: broken[1] } : { valid: true, body };
}

/** The body's fields; a body that is no object has none. */
export function fieldsOf(body: unknown): Record<string, unknown> {
  return typeof body === 'object' && body !== null && !Array.isArray(body) ? { ...body } : {};
}

export function hasLength(value: unknown, least: number, most: number): boolean {
  if (typeof value !== 'string') return false;
  const characters = [...value].length;
  return characters >= least && characters <= most;
}

export function validateEmail(value: unknown): boolean {
  return (
    hasLength(value, 3, 254) && /^[^\s@<>()[\]\\,;:"]+@(?:[\p{L}\p{N}-]+\.)+[\p{L}\p{N}-]{2,}$/u.test(value as string)
  );
}

/** An empty field passes. National and international forms with their usual separators, and an extension. */
export function validatePhone(value: unknown): boolean {
  if (isEmptyField(value)) return true;
  if (!hasLength(value, 7, 40)) return false;
  const [, number] = /^(\+?[\d\s()./-]+)(?:(?:x|ext\.?|#)\s*\d{1,6})?$/i.exec(value as string) ?? [];
  const digits = number?.replace(/\D/g, '').length ?? 0;
  return digits >= 7 && digits <= 15;
}

/** An empty field passes. */
export function validateZipCode(value: unknown): boolean {
  return isEmptyField(value) || (typeof value === 'string' && /^\d{5}(?:-\d{4})?$/.test(value));
}

/** An empty field passes: not every chart is numbered. */
export function validateAccountNumber(value: unknown): boolean {
  return isEmptyField(value) || (typeof value === 'string' && /^[A-Za-z0-9_-]{1,20}$/.test(value));
}

/** An empty field passes. */
export function validateCurrency(value: unknown): boolean {
  return typeof value === 'number' && Number.isFinite(value);
}

/** A day that books can hold: from 1900 to the end of the tenth year after today's. A time after the date is ignored. */
export function validateDate(value: unknown, today: string): boolean {
  const date = typeof value === 'string' ? value.slice(0, 10) : '';
  return isCalendarDate(date) && date >= '1900-01-01' && date <= `${Number(today.slice(0, 4)) + 10}-12-31`;
}

/**
 * Drops surrounding blanks and control characters other than tabs and line breaks, which the database refuses or
 * nobody can see. Whatever is no text passes unchanged, so that an absent field stays absent.
 */
export function sanitizeString<Value>(value: Value): Value {
  return (typeof value === 'string' ? value.replace(/[^\P{Cc}\n\t]/gu, '').trim() : value) as Value;
}

/** The cleaned text of an optional field; null when it is empty, absent or no text. */
export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? sanitizeString(value) || null : null;
}

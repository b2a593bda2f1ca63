import { randomInt } from 'node:crypto';

/** Nobody takes one of these for another, on the phone or from a screen. */
const signs = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

export const randomCode = (length: number): string =>
  Array.from({ length }, () => signs[randomInt(signs.length)]).join('');

/** As people type or paste a code. */
export const typedCode = (value: unknown): string =>
  typeof value === 'string' ? value.replace(/[\s-]/g, '').toUpperCase() : '';

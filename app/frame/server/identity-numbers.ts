// Identity numbers of people and firms, such as a social security number: stored encrypted, and shown by their last
// digits.
import { decryptOrPlain } from './encryption.ts';

/** '***-**-6789', for people. */
export function maskOf(stored: string): string {
  return `***-**-${lastDigits(stored)}`;
}

/** Whether a form sends back what it was shown. */
export function isMask(value: unknown): boolean {
  return typeof value === 'string' && value.trim().startsWith('***-**-');
}

/** A number that was stored under another installation's key can't be read, which must not close the whole list. */
function lastDigits(stored: string): string {
  try {
    return decryptOrPlain(stored)!.replace(/\D/g, '').slice(-4).padStart(4, '*');
  } catch {
    return '****';
  }
}

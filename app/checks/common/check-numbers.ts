// A check's number is the reference of its journal entry: digits, which may have a text before and after them.

/**
 * The number after this one: '1025' after '1024', 'CHK0100' after 'CHK0099'. Null where it isn't clear what to count on,
 * as in '12-34'.
 */
export function nextCheckNumber(number: string): string | null {
  const [, before = '', digits, after = ''] = /^(\D*)(\d+)(\D*)$/s.exec(number) ?? [];
  if (digits === undefined) return null;
  return `${before}${String(BigInt(digits) + 1n).padStart(digits.length, '0')}${after}`;
}

/** What is suggested for a bank account, and the number that it continues. */
export interface NextCheckNumber {
  nextNumber: string | null;
  lastNumber: string | null;
}

/** Which of some numbers a bank account has used. */
export interface UsedNumbers {
  /** They are in the books. */
  taken: string[];
  /** Somebody else is writing or printing a check with them. */
  claimed: string[];
  /** Ids of checks that somebody else is printing. */
  printing: number[];
  /** Ids of checks that have left the queue since: their paper is there already. */
  printed: number[];
}

// What looks odd among ticked lines, before their session is completed.
import { addDays } from '../../frame/common/dates.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { OpenLine } from './sessions.ts';

/**
 * Looks through a session's ticked lines for oddities and answers them as texts, changing nothing.
 * Repeated amounts and the number of lines are checked in any case, the two checks by date only
 * with a statement date. Each finding is gathered as title, sentence and advice and joined at the
 * end.
 */
const oldAfterDays = 90;
const manyLines = 100;

/** A text of three lines for each finding. */
export function findDiscrepancies(lines: readonly OpenLine[], statementDate: string | null): string[] {
  const ticked = lines.filter((line) => line.is_reconciled === 1);
  const findings: [title: string, finding: string, advice: string][] = [];
  const repeated = findRepeatedAmounts(ticked);
  if (repeated.length > 0)
    findings.push([
      'DUPLICATE AMOUNTS DETECTED:',
      repeated.map((cents) => formatMoney(cents)).join(', '),
      'These may be duplicate entries. Please verify.',
    ]);
  if (statementDate) {
    // Days are compared as texts, which works for year-month-day. For a statement of 2026-03-31
    // the limit is 2025-12-31: a line of that day passes, one of 2025-12-30 is old.
    const day = statementDate.slice(0, 10);
    const oldest = addDays(day, -oldAfterDays);
    const old = ticked.filter((line) => line.transaction_date < oldest).length;
    const later = ticked.filter((line) => line.transaction_date > day).length;
    if (old > 0)
      findings.push([
        'OLD TRANSACTIONS:',
        `${old} transaction(s) are more than ${oldAfterDays} days old.`,
        'These may need investigation.',
      ]);
    if (later > 0)
      findings.push([
        'FUTURE-DATED TRANSACTIONS:',
        `${later} transaction(s) are dated after the statement date.`,
        'These should typically not be reconciled yet.',
      ]);
  }
  // 100 lines pass, 101 are reported.
  if (ticked.length > manyLines)
    findings.push([
      'HIGH VOLUME:',
      `${ticked.length} transactions being reconciled.`,
      'This is unusually high - please verify.',
    ]);
  return findings.map((texts) => texts.join('\n'));
}

/** In the order of their first repetition. A payment and a deposit of one size count as equal. */
function findRepeatedAmounts(lines: readonly OpenLine[]): number[] {
  const seen = new Set<number>();
  const repeated = new Set<number>();
  for (const line of lines) {
    // Unreadable amounts count as 0, and 0 is never reported. 25.00, −25.00 and 25.00 give one
    // entry.
    const cents = Math.abs(toCents(line.net_amount) ?? 0);
    if (cents > 0 && seen.has(cents)) repeated.add(cents);
    seen.add(cents);
  }
  return [...repeated];
}

// Which journal lines a statement shows: equal to the cent, and the nearest day of those.
import { toCents } from '../../frame/common/money.ts';
import type { OpenLine, StatementLine } from './sessions.ts';

/**
 * Answers the journal line of each line of the statement, or null. Each line answers one of them, ticked ones first: the charge that was typed with the statement must not tick
 * a check over the same amount. Of equally near ones the first wins, which is the newest: the lines come as
 * the server sends them.
 */
export function matchStatement(statement: readonly StatementLine[], lines: readonly OpenLine[]): (OpenLine | null)[] {
  const free = Map.groupBy(lines, (line) => toCents(line.net_amount) ?? 0);
  return statement.map(({ amount, date }) => {
    const cents = toCents(amount);
    const candidates = (cents !== null && free.get(cents)) || [];
    const [match] = candidates.toSorted(
      (left, right) =>
        (right.is_reconciled ?? 0) - (left.is_reconciled ?? 0) || daysBetween(date, left) - daysBetween(date, right),
    );
    if (!match) return null;
    free.set(
      cents!,
      candidates.filter((line) => line !== match),
    );
    return match;
  });
}

/** 0 when a date is missing. */
function daysBetween(date: string | null, line: OpenLine): number {
  const [left, right] = [date, line.transaction_date].map((day) => Date.parse((day ?? '').slice(0, 10)));
  return Math.abs(left! - right!) / 86_400_000 || 0;
}

// Mends damaged records one by one. What the lock date covers stays as it is, and one that can't be mended keeps no other
// from it: the answer names both.
import { transaction } from '../../../frame/server/database.ts';
import { Question } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { recalculateAllAccountBalances } from '../../../ledger/server/journal/balances.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { reasonOf } from '../reasons.ts';

export interface Repair {
  /** On which the books change. */
  day: string;
  /** By which people know the document. */
  number: string;
  /** What names the record beside the reason when it can't be mended. */
  names: object;
  /** Does it in a transaction of its own. */
  run(): Promise<ReopenedYear[]>;
}

export interface RepairAnswer {
  message: string;
  fixed: number;
  /** Numbers of documents that were left alone. */
  locked_skipped?: string[];
  errors?: object[];
  /** Closed fiscal years that the repairs opened again. */
  reopenedYears?: ReopenedYear[];
}

/** `sentence` is told the counts, such as '2 of 3'. */
export async function repairEach(
  companyId: number,
  repairs: readonly Repair[],
  sentence: (counts: string) => string,
): Promise<RepairAnswer> {
  const lockDate = await getLockDate(companyId);
  const isLocked = ({ day }: Repair) => lockDate !== null && day <= lockDate;
  const locked = repairs.filter(isLocked).map(({ number }) => number);
  const errors: object[] = [];
  const reopened = new Map<string, ReopenedYear>();
  let fixed = 0;
  for (const { names, run } of repairs.filter((repair) => !isLocked(repair))) {
    try {
      for (const year of await run()) reopened.set(year.fiscalYearEnd, year);
      fixed += 1;
    } catch (error) {
      if (error instanceof Question) throw error;
      errors.push({ ...names, error: reasonOf(error) });
    }
  }
  // What had damaged the records may have left the balances as they were, or not.
  if (fixed > 0) await transaction((client) => recalculateAllAccountBalances(client, companyId));
  const rest =
    locked.length > 0 ? `; ${locked.length} left alone because they are dated on or before the lock date` : '';
  return {
    message: sentence(`${fixed} of ${repairs.length}`) + rest,
    fixed,
    ...(locked.length > 0 && { locked_skipped: locked }),
    ...(errors.length > 0 && { errors }),
    ...(reopened.size > 0 && { reopenedYears: [...reopened.values()] }),
  };
}

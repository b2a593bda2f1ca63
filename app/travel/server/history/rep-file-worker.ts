// Reads who sold what out of a file of transactions, in a process of its own.
import { centsToDecimal } from '../../../frame/common/money.ts';
import { identityOf } from '../../../imports/server/history/known-transactions.ts';
import { readSourceFile, type SourceFile } from '../../../imports/server/history/transaction-file-worker.ts';

/** One element of each list for a transaction: thousands of records would take much longer to hand over. */
export interface RepColumns {
  dates: string[];
  references: string[];
  names: string[];
  totals: string[];
  reps: string[];
  identities: string[];
  lines: string[];
  withoutRep: number;
}

export async function readRepFile(file: SourceFile): Promise<RepColumns> {
  const { transactions } = await readSourceFile(file);
  const told = transactions.filter(({ rep }) => rep);
  const identities = told.map(identityOf);
  const totalOf = (lines: readonly { cents: number }[]) =>
    centsToDecimal(lines.reduce((sum, { cents }) => sum + Math.max(cents, 0), 0));
  return {
    dates: told.map(({ date }) => date),
    references: told.map(({ num }) => num),
    names: told.map(({ name }) => name),
    totals: told.map(({ lines }) => totalOf(lines)),
    reps: told.map(({ rep }) => rep!),
    identities: identities.map(({ identity }) => identity),
    lines: identities.map(({ lines }) => lines),
    withoutRep: transactions.length - told.length,
  };
}

// Voiding keeps an entry on record and takes its effect back: a second entry on the same day reverses it, so that every
// sum over lines, cached balance and report agrees, whether it counts voided entries or not.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { payrollOwner } from '../../common/pay-readers.ts';
import { copyTrackingAssignments } from '../dimensions/tracking-assignments.ts';
import { openEntries } from '../year-end/closings.ts';
import { tellBeforeEntriesGo } from './entries-that-go.ts';
import { postEntry } from './journal.ts';
import { markPay } from './journal-view.ts';
import type { EntryOwner } from './posting.ts';
import { headerOf, holdEntries, linesOf, reversalOwner, type StoredEntry } from './stored-entries.ts';

export interface VoidedEntry {
  /** The entry that takes the voided one back. */
  reversalId: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Every step runs in the caller's transaction, so a failure in a later one leaves no reversal
 * without its mark. An entry that belongs to a document is refused unless the caller passes that
 * document as `owner`.
 */
export async function voidEntry(
  client: Transaction,
  companyId: number,
  userId: number | null,
  transactionId: number,
  owner?: EntryOwner,
): Promise<VoidedEntry> {
  // holdEntries throws when the id isn't found, so there is a first row. Its lock lasts until the
  // transaction ends, which keeps two simultaneous voidings from both posting a reversal.
  const entry = (await holdEntries(client, companyId, [transactionId], owner))[0]!;
  // This also stops the voiding of a reversal, since the update below marks it as voided too.
  if (entry.is_voided) throw badRequest('This transaction is already voided');
  const reopenedYears = await openEntries(client, companyId, [entry], 'void');
  reopenedYears.push(...(await tellBeforeEntriesGo(client, { companyId, entryIds: [entry.id], verb: 'void' })));
  const reversalId = await reverse(client, userId, entry);
  // The reversal is owned by the voided entry, not by the payroll run, so its owner type doesn't
  // show that it holds pay.
  if (entry.owner_type === payrollOwner) await markPay(client, [reversalId]);
  await copyTrackingAssignments(client, companyId, 'transaction', entry.id, 'transaction', reversalId);
  // Both entries are marked, but only the original gets the link. If entry 10 is reversed by 11,
  // then 10 gets `void_transaction_id` 11, and 11 gets NULL because the CASE has no ELSE. Clearing
  // `print_later` takes a voided check out of those that still wait for their number.
  await client.query(
    `UPDATE transactions
     SET is_voided = TRUE, print_later = FALSE, updated_at = now(),
       void_transaction_id = CASE WHEN id = $1 THEN $2::integer END
     WHERE id IN ($1, $2)`,
    [entry.id, reversalId],
  );
  return { reversalId, reopenedYears };
}

async function reverse(client: Transaction, userId: number | null, entry: StoredEntry): Promise<number> {
  const lines = await linesOf(client, entry);
  // headerOf leaves out the reference number, so it is added here; the date stays that of the
  // original. An entry described as "Rent" gives "Void: Rent", and one without a description shows
  // its type instead.
  const header = {
    ...headerOf(entry),
    description: `Void: ${entry.description ?? entry.transaction_type}`,
    reference_number: entry.reference_number,
    owner: { type: reversalOwner, id: entry.id },
  };
  // A line with debit 50 and credit 0 becomes debit 0 and credit 50. Account, party, class and
  // location stay the same, so sums by any of these cancel out as well.
  const reversed = lines.map((line) => ({ ...line, debit: line.credit, credit: line.debit }));
  const posting = { companyId: entry.company_id, userId, header, lines: reversed, takesInactiveAccounts: true };
  return (await postEntry(client, posting)).id;
}

// Money clears what the journal holds of a booking, not what the booking says by now: so nothing stays behind, even where a
// locked month kept the earning entry from following.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryOwner } from '../../../ledger/server/journal/posting.ts';
import { headerOf, holdEntries, linesOf } from '../../../ledger/server/journal/stored-entries.ts';
import type { TravelAccounts } from '../travel-accounts.ts';
import { memos } from './booking-entries.ts';

/** Debits are above 0, credits below. */
export interface HeldAmount {
  account_id: number;
  cents: number;
}

/** What the journal holds of these bookings: due from suppliers, or to agents. Of imported entries those count that earned. */
export async function readHeld(
  client: Transaction,
  accounts: TravelAccounts,
  bookingIds: readonly number[],
  kind: 'receivable' | 'payable',
): Promise<HeldAmount[]> {
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account_id, sum(amount) AS amount FROM (
       SELECT account_id, debit - credit AS amount
       FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
       WHERE owner_type = 'travel booking' AND owner_id = ANY ($1) AND memo = $2
       UNION ALL
       SELECT account_id, debit - credit
       FROM travel_booking_entries JOIN transaction_entries USING (transaction_id)
       WHERE booking_id = ANY ($1) AND role = 'earned' AND account_id = $3
     ) held GROUP BY account_id HAVING sum(amount) <> 0 ORDER BY account_id`,
    [bookingIds, memos[kind], accounts[kind]],
  );
  return rows.map(({ account_id, amount }) => ({ account_id, cents: toCents(amount)! }));
}

export const sumOf = (amounts: readonly HeldAmount[]): number => amounts.reduce((sum, { cents }) => sum + cents, 0);

/** A line by its cents: debits are above 0. */
export const lineOf = (account_id: number, cents: number, memo: string): EntryLine => ({
  account_id,
  debit: centsToDecimal(Math.max(cents, 0)),
  credit: centsToDecimal(Math.max(-cents, 0)),
  memo,
});

/** Changes an entry by these lines, which come to zero together: so amounts move between its accounts, and its bank line stays. */
export async function moveWithinEntry(
  client: Transaction,
  companyId: number,
  transactionId: number,
  owner: EntryOwner,
  moves: readonly EntryLine[],
): Promise<ReopenedYear[]> {
  const [entry] = await holdEntries(client, companyId, [transactionId], owner);
  const lines = await linesOf(client, entry!);
  for (const move of moves) {
    const centsOf = ({ debit, credit }: EntryLine) => (toCents(debit) ?? 0) - (toCents(credit) ?? 0);
    const at = lines.findIndex((line) => line.account_id === move.account_id && line.memo === move.memo);
    if (at < 0) lines.push(move);
    else lines[at] = { ...lines[at]!, ...lineOf(move.account_id, centsOf(lines[at]!) + centsOf(move), move.memo!) };
  }
  return editEntry(client, companyId, transactionId, headerOf(entry!), lines, owner);
}

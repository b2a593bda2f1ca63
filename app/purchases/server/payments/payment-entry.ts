// The journal entry of a payment to vendors: the payable falls for each of them, and the account that was paid from with it.
// The entry may hold more than the bills got, such as a bank's fee or money that waits for the next bill: that stays as it
// is when the payment changes.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { payableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { shareRestriction } from '../../../ledger/server/dimensions/restriction-tags.ts';
import { setEntryOwner } from '../../../ledger/server/journal/entry-owner.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryHeader, EntryOwner, PostedEntry } from '../../../ledger/server/journal/posting.ts';
import { holdEntries, type StoredEntry } from '../../../ledger/server/journal/stored-entries.ts';

/** A payment has no record but its entry, which so belongs to itself while it pays bills. */
export const paymentOwner = (transactionId: number): EntryOwner => ({ type: 'bill payment', id: transactionId });

const noSource = () => badRequest('Please choose the account that the money comes from');

/** Posts what each vendor gets, in dollars. */
export async function postPayment(
  client: Transaction,
  companyId: number,
  userId: number | null,
  header: Pick<EntryHeader, 'transaction_date' | 'description' | 'reference_number' | 'print_later'>,
  accountId: number,
  vendors: ReadonlyMap<number, number>,
  others: readonly EntryLine[] = [],
): Promise<PostedEntry> {
  const payable = await payableAccount(client, companyId);
  if (accountId === payable) throw noSource();
  const [vendorId] = vendors.keys();
  const party = vendors.size === 1 ? { entity_type: 'vendor', entity_id: vendorId! } : {};
  const amounts = [...vendors.values(), ...others.map((line) => toCents(line.debit)!)];
  const total = amounts.reduce((sum, cents) => sum + cents, 0);
  const lines: EntryLine[] = [...vendors].map(([entity_id, cents]) => {
    return { account_id: payable, debit: centsToDecimal(cents), entity_type: 'vendor', entity_id };
  });
  lines.push(...others, { account_id: accountId, credit: centsToDecimal(total), ...party });
  const posting = { companyId, userId, header: { ...header, transaction_type: 'Bill Payment', ...party }, lines };
  return postEntry(client, posting);
}

/** Locks the entry of a payment. Refuses one that belongs to something else. */
export async function holdPaymentEntry(
  client: Transaction,
  companyId: number,
  transactionId: number,
): Promise<StoredEntry> {
  return (await holdEntries(client, companyId, [transactionId], paymentOwner(transactionId)))[0]!;
}

export interface EntryChange {
  header: Partial<Pick<EntryHeader, 'transaction_date' | 'description' | 'reference_number' | 'print_later'>>;
  /** By how much each vendor gets more, in dollars; below 0 for less. */
  vendors: ReadonlyMap<number, number>;
  /** The account that was paid from, and the one that it should have been. */
  fromAccountId: number | null;
  toAccountId: number | null;
}

/** Changes an entry that the caller holds, and deletes it when nothing is left of it. */
export async function changePaymentEntry(
  client: Transaction,
  entry: StoredEntry,
  change: EntryChange,
): Promise<ReopenedYear[]> {
  const owner = entry.owner_type ? paymentOwner(entry.id) : undefined;
  const stored = await readLines(client, entry.id);
  if (stored.some((line) => line.is_payable && line.account_id === change.toAccountId)) throw noSource();
  const lines = changedLines(stored, entry, change);
  if (lines.length === 0) return deleteEntries(client, entry.company_id, [entry.id], owner);
  const header = { transaction_date: entry.transaction_date, ...change.header };
  return editEntry(client, entry.company_id, entry.id, header, lines, owner);
}

/** Makes the entry the payment's own while it pays bills, and a plain one when it no longer does. */
export async function settleOwner(client: Transaction, companyId: number, transactionId: number): Promise<void> {
  const { rows } = await client.query<{ bill_id: number }>(
    'SELECT bill_id FROM bill_payments WHERE transaction_id = $1',
    [transactionId],
  );
  await setEntryOwner(client, transactionId, rows.length > 0 ? paymentOwner(transactionId) : null);
  const billIds = rows.map((row) => row.bill_id);
  await shareRestriction(client, companyId, 'bill', billIds, transactionId);
}

interface PaymentLine extends EntryLine {
  id: number;
  cents: number;
  is_payable: boolean;
}

async function readLines(client: Transaction, transactionId: number): Promise<PaymentLine[]> {
  const { rows } = await client.query(
    `SELECT line.id, account_id, debit - credit AS amount, memo, entity_type, entity_id, entity_name, class_id, location_id,
       system_account_type IS NOT DISTINCT FROM 'accounts_payable' AS is_payable
     FROM transaction_entries line JOIN accounts account ON account.id = account_id
     WHERE transaction_id = $1 ORDER BY line.id`,
    [transactionId],
  );
  return rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
}

function changedLines(lines: PaymentLine[], entry: StoredEntry, change: EntryChange): EntryLine[] {
  const vendorOf = (line: PaymentLine) => (line.entity_type ? line : entry).entity_id;
  let total = 0;
  for (const [vendorId, cents] of change.vendors) {
    const paid = lines.filter((line) => line.is_payable && line.cents > 0 && vendorOf(line) === vendorId);
    move(paid, cents, 1);
    total += cents;
  }
  const credits = lines.filter((line) => !line.is_payable && line.cents < 0);
  const own = credits.filter((line) => line.account_id === change.fromAccountId);
  const cash = own.length > 0 ? own : credits;
  move(cash, total, -1);
  if (change.toAccountId && change.toAccountId !== change.fromAccountId)
    for (const line of cash) line.account_id = change.toAccountId;
  return lines
    .filter((line) => line.cents !== 0)
    .map(({ cents, is_payable: _, ...line }) => ({
      ...line,
      debit: centsToDecimal(Math.max(cents, 0)),
      credit: centsToDecimal(Math.max(-cents, 0)),
    }));
}

/** Spreads a change over lines that all stand on one side, the first one first. */
function move(lines: PaymentLine[], cents: number, side: 1 | -1): void {
  let left = cents;
  for (const line of lines) {
    const part = Math.max(left, -Math.abs(line.cents));
    line.cents += side * part;
    left -= part;
  }
  if (left !== 0)
    throw badRequest('The journal entry of this payment holds less than its bills got. Leave it unapplied instead.');
}

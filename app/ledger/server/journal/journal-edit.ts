// Changing a posted entry in place. Lines that stay on their account keep their row, and with it the marks that bank
// reconciliation gave them.
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { type IncomeChange, openDays, readIncome, reopenYears } from '../year-end/closings.ts';
import { noteBalanceChange } from './balances.ts';
import { type ClosedAccount, foreignMoneyRefusal, inactiveRefusal } from './closed-accounts.ts';
import { tellBeforeEntryChanges } from './entries-that-change.ts';
import {
  type BalancedLine,
  balanceLines,
  debitTotal,
  type EntryLine,
  lineRecord,
  unknownAccountSentence,
} from './journal-lines.ts';
import type { EntryHeader, EntryOwner } from './posting.ts';
import { holdEntries, type StoredEntry } from './stored-entries.ts';

/** Replaces header and lines of an entry. A header field that is absent keeps its value. */
export async function editEntry(
  client: Transaction,
  companyId: number,
  transactionId: number,
  header: Omit<EntryHeader, 'owner'>,
  lines: readonly EntryLine[],
  owner?: EntryOwner,
): Promise<ReopenedYear[]> {
  const entry = (await holdEntries(client, companyId, [transactionId], owner))[0]!;
  if (entry.is_voided) throw badRequest('A voided transaction cannot be changed');
  if (!isCalendarDate(header.transaction_date)) throw badRequest('A valid transaction date is required');
  const balanced = balanceLines(lines);
  await requireAccounts(client, entry, balanced, header.transaction_date);
  const days = [entry.transaction_date, header.transaction_date];
  const isClosed = await openDays(client, companyId, days, 'edit');
  const incomeBefore = isClosed ? await readIncome(client, [entry.id]) : [];
  const changed = { ...entry, ...header };
  const follow = await tellBeforeEntryChanges(client, entry);
  await updateHeader(client, changed, debitTotal(balanced));
  await replaceLines(client, changed, balanced);
  await follow();
  if (!isClosed) return [];
  const moved = differenceOf(incomeBefore, await readIncome(client, [entry.id]));
  return reopenYears(client, companyId, moved, [entry.id]);
}

/** What stands on one side only. A new memo or another bank account leaves the income of the day as it was. */
function differenceOf(before: readonly IncomeChange[], after: readonly IncomeChange[]): IncomeChange[] {
  const isIn = (changes: readonly IncomeChange[]) => {
    const texts = new Set(changes.map((change) => JSON.stringify(change)));
    return (change: IncomeChange) => texts.has(JSON.stringify(change));
  };
  const [stoodBefore, standsNow] = [isIn(before), isIn(after)];
  return [...before.filter((change) => !standsNow(change)), ...after.filter((change) => !stoodBefore(change))];
}

/**
 * An entry keeps lines on accounts that were put aside since, but gets no new ones there. Clients' money stays on its day:
 * no balance tells of that, as it does of every other change.
 */
async function requireAccounts(
  client: Transaction,
  entry: StoredEntry,
  lines: readonly BalancedLine[],
  day: string,
): Promise<void> {
  const accountIds = new Set(lines.map((line) => line.account_id));
  const { rows } = await client.query<ClosedAccount>(
    `SELECT id, account_name AS name, is_trust_account AS is_trust, is_active IS FALSE AND NOT EXISTS (
       SELECT FROM transaction_entries WHERE transaction_id = $3 AND account_id = account.id
     ) AS is_inactive
     FROM accounts account WHERE id = ANY ($1) AND company_id = $2`,
    [[...accountIds], entry.company_id, entry.id],
  );
  if (rows.length < accountIds.size) throw badRequest(unknownAccountSentence);
  const isMoved = day !== entry.transaction_date;
  const refusal = (isMoved && foreignMoneyRefusal(client, rows)) || inactiveRefusal(client, rows);
  if (refusal) throw refusal;
}

async function updateHeader(client: Transaction, entry: StoredEntry, totalCents: number): Promise<void> {
  await client.query(
    `UPDATE transactions SET transaction_date = $2, description = $3, reference_number = $4, transaction_type = $5,
       entity_type = $6, entity_id = $7, class_id = $8, location_id = $9, print_later = $10, total_amount = $11,
       payee_address = $12, updated_at = now()
     WHERE id = $1`,
    [
      entry.id,
      entry.transaction_date,
      entry.description,
      entry.reference_number || null,
      entry.transaction_type || 'General Journal',
      entry.entity_type || null,
      entry.entity_id,
      entry.class_id,
      entry.location_id,
      entry.print_later,
      centsToDecimal(totalCents),
      entry.payee_address,
    ],
  );
}

interface StoredLine {
  id: number;
  account_id: number;
  cents: number;
}

async function replaceLines(client: Transaction, entry: StoredEntry, lines: readonly BalancedLine[]): Promise<void> {
  const stored = await readLines(client, entry.id);
  const kept = matchLines(stored, lines);
  const keptIds = [...kept.values()].map((line) => line.id);
  await client.query('DELETE FROM transaction_entries WHERE transaction_id = $1 AND id <> ALL ($2)', [
    entry.id,
    keptIds,
  ]);
  await client.query(
    `INSERT INTO transaction_entries (
       id, company_id, transaction_id, transaction_date, account_id, debit, credit, memo,
       entity_type, entity_id, entity_name, class_id, location_id
     )
     SELECT COALESCE(given.id, nextval('transaction_entries_id_seq')), entry.company_id, entry.id, entry.transaction_date,
       given.account_id, given.debit, given.credit, given.memo, given.entity_type, given.entity_id, given.entity_name,
       COALESCE(given.class_id, entry.class_id), COALESCE(given.location_id, entry.location_id)
     FROM transactions entry, json_to_recordset($2) AS given (
       id integer, account_id integer, debit numeric, credit numeric, memo text,
       entity_type text, entity_id integer, entity_name text, class_id integer, location_id integer
     )
     WHERE entry.id = $1
     ON CONFLICT (id) DO UPDATE SET
       transaction_date = excluded.transaction_date, debit = excluded.debit, credit = excluded.credit, memo = excluded.memo,
       entity_type = excluded.entity_type, entity_id = excluded.entity_id, entity_name = excluded.entity_name,
       class_id = excluded.class_id, location_id = excluded.location_id`,
    [entry.id, JSON.stringify(lines.map((line) => ({ ...lineRecord(line), id: kept.get(line)?.id })))],
  );
  for (const line of stored) noteBalanceChange(client, line.account_id, -line.cents);
  for (const line of lines) noteBalanceChange(client, line.account_id, line.cents);
}

async function readLines(client: Transaction, transactionId: number): Promise<StoredLine[]> {
  const { rows } = await client.query<{ id: number; account_id: number; amount: string }>(
    'SELECT id, account_id, debit - credit AS amount FROM transaction_entries WHERE transaction_id = $1 ORDER BY id',
    [transactionId],
  );
  return rows.map(({ id, account_id, amount }) => ({ id, account_id, cents: toCents(amount)! }));
}

/** Which stored row of its account each new line continues: the one it names, else one of its amount, else any. */
function matchLines(stored: readonly StoredLine[], lines: readonly BalancedLine[]): Map<BalancedLine, StoredLine> {
  const free = new Set(stored);
  const matches = new Map<BalancedLine, StoredLine>();
  const match = (fits: (row: StoredLine, line: BalancedLine) => boolean) => {
    for (const line of lines) {
      if (matches.has(line)) continue;
      const row = free.values().find((row) => row.account_id === line.account_id && fits(row, line));
      if (!row) continue;
      free.delete(row);
      matches.set(line, row);
    }
  };
  match((row, line) => row.id === line.id);
  match((row, line) => row.cents === line.cents);
  match(() => true);
  return matches;
}

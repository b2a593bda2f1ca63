// Changing posted entries in place. Lines that stay on their account keep their row, and with it the marks that bank
// reconciliation gave them.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { payrollOwner } from '../../common/pay-readers.ts';
import { type IncomeChange, openDays, readIncome, reopenYears } from '../year-end/closings.ts';
import { noteBalanceChange } from './balances.ts';
import { type ClosedAccount, foreignMoneyRefusal, inactiveRefusal } from './closed-accounts.ts';
import { tellBeforeEntryChanges } from './entries-that-change.ts';
import { checkPosting } from './journal.ts';
import { type BalancedLine, debitTotal, type EntryLine, lineRecord, unknownAccountSentence } from './journal-lines.ts';
import { markPay } from './journal-view.ts';
import type { EntryHeader, EntryOwner } from './posting.ts';
import { headerOf, holdEntriesOf, type StoredEntry } from './stored-entries.ts';

/**
 * Rewrites the headers and lines of stored entries in batches, inside the transaction of the
 * caller. A single edit runs as a batch of one. First the stored entries are paired with their
 * wanted state, and accounts and closed days are checked; only then does anything here get
 * written. Headers go out in one UPDATE, lines in one DELETE and one upsert, however many entries
 * there are. Account balances are not written here but noted on the transaction, old lines with
 * their sign reversed and new ones as they stand. Where a closed day is touched, income is read
 * before and after the writes, and the difference goes to reopenYears.
 */
export interface EntryEdit {
  id: number;
  /** A field that is absent keeps its value. */
  header: Omit<EntryHeader, 'owner'>;
  /**
   * The complete new set, not a list of changes: a stored line that none of these continues is
   * deleted.
   */
  lines: readonly EntryLine[];
  /**
   * The document on whose behalf the entry is edited. It is handed to holdEntriesOf beside the
   * entry's id.
   */
  owner?: EntryOwner;
}

/** Replaces header and lines of an entry. A header field that is absent keeps its value. */
export const editEntry = (
  client: Transaction,
  companyId: number,
  transactionId: number,
  header: Omit<EntryHeader, 'owner'>,
  lines: readonly EntryLine[],
  owner?: EntryOwner,
): Promise<ReopenedYear[]> => editEntries(client, companyId, [{ id: transactionId, header, lines, owner }]);

/** The same for thousands of entries at once: all of them or none. */
export async function editEntries(
  client: Transaction,
  companyId: number,
  edits: readonly EntryEdit[],
): Promise<ReopenedYear[]> {
  if (edits.length === 0) return [];
  const changes = await prepareChanges(client, companyId, edits);
  await requireAccounts(client, companyId, changes);
  // The old day counts as well as the new one: an entry moved from 31 December to 2 January takes
  // its amounts from one day and brings them to another, and either may be closed.
  const days = new Set(changes.flatMap(({ before, after }) => [before.transaction_date, after.transaction_date]));
  const isClosed = await openDays(client, companyId, [...days], 'edit');
  const ids = changes.map(({ after }) => after.id);
  // This has to come before the writes, which overwrite the figures it reads. Without a closed day
  // there is nothing to compare, and both readings are spared.
  const incomeBefore = isClosed ? await readIncome(client, ids) : [];
  const followers = [];
  // Each call sees the entry as it was and answers with a function for later. These are kept in
  // the order of the edits and run once the new headers and lines stand.
  for (const { before } of changes) followers.push(await tellBeforeEntryChanges(client, before));
  await updateHeaders(client, changes);
  await replaceLines(client, companyId, changes);
  // A header cannot carry an owner, so the owner type is the stored one. The insert of new lines
  // does not fill is_public, which is why entries of payroll are marked again after their lines
  // are written.
  const pay = changes.filter(({ after }) => after.owner_type === payrollOwner).map(({ after }) => after.id);
  if (pay.length > 0) await markPay(client, pay);
  for (const follow of followers) await follow();
  if (!isClosed) return [];
  // Both readings cover the same entries, so what is left is what this batch changed.
  const moved = differenceOf(incomeBefore, await readIncome(client, ids));
  // An entry whose income changed can stand in the difference twice, with its old and with its new
  // figures; the set names it once.
  return reopenYears(client, companyId, moved, [...new Set(moved.map((change) => change.transaction_id))]);
}

/**
 * One edit with both of its states, so that the later steps need not read the entry again. The
 * lines before are those read ahead of any write, and the new ones are already rounded to cents
 * and in balance.
 */
interface Change {
  before: StoredEntry;
  after: StoredEntry;
  linesBefore: readonly StoredLine[];
  lines: readonly BalancedLine[];
}

/**
 * Holds the entries, reads their lines and checks the new ones, without writing. A batch may name
 * an entry only once: two changes would both start from the same stored lines and take their
 * amounts back twice.
 */
async function prepareChanges(client: Transaction, companyId: number, edits: readonly EntryEdit[]): Promise<Change[]> {
  const entries = await holdEntriesOf(client, companyId, new Map(edits.map(({ id, owner }) => [id, owner])));
  const stored = new Map(entries.map((entry) => [entry.id, entry]));
  const linesBefore = await readLines(client, [...stored.keys()]);
  return edits.map(({ id, header, lines }) => {
    // Relies on holdEntriesOf answering with every entry that it was asked for.
    const before = stored.get(id)!;
    // A voided entry is cancelled by the one that reverses it. With other amounts the two would no
    // longer add up to nothing.
    if (before.is_voided) throw badRequest('A voided transaction cannot be changed');
    // No user is named, since an edit leaves created_by as it is. The lines that come back are in
    // signed cents and may be fewer than those given, as lines of 0.00 can fall away.
    const balanced = checkPosting({ companyId, userId: null, header, lines }).lines;
    // The given fields are laid over the stored ones: null clears a field, and only one that is
    // absent keeps its value. Readers of the changed entry can therefore take it as complete. An
    // entry without stored lines has no place in the map and gets an empty list.
    return { before, after: { ...before, ...header }, linesBefore: linesBefore.get(id) ?? [], lines: balanced };
  });
}

/** What stands on one side only. A new memo or another bank account leaves the income of the day as it was. */
function differenceOf(before: readonly IncomeChange[], after: readonly IncomeChange[]): IncomeChange[] {
  const isIn = (changes: readonly IncomeChange[]) => {
    // Objects from two readings are never identical, so their JSON texts are compared instead.
    // That works as long as both sides list their fields in the same order, as two answers of
    // readIncome do.
    const texts = new Set(changes.map((change) => JSON.stringify(change)));
    return (change: IncomeChange) => texts.has(JSON.stringify(change));
  };
  const [stoodBefore, standsNow] = [isIn(before), isIn(after)];
  // Income of an entry that goes from 500.00 to 650.00 yields two changes, the old and the new
  // one. If it stays at 500.00 with all else equal, it stands on both sides and yields none.
  return [...before.filter((change) => !standsNow(change)), ...after.filter((change) => !stoodBefore(change))];
}

/**
 * An entry keeps lines on accounts that were put aside since, but gets no new ones there. Clients' money stays on its day:
 * no balance tells of that, as it does of every other change.
 */
async function requireAccounts(client: Transaction, companyId: number, changes: readonly Change[]): Promise<void> {
  // Accounts are sought within the company, so one that belongs to another company is missing from
  // the rows and is refused just like one that does not exist.
  const { rows } = await client.query<ClosedAccount>(
    `SELECT id, account_name AS name, is_trust_account AS is_trust, is_active IS FALSE AS is_inactive
     FROM accounts WHERE id = ANY ($1) AND company_id = $2`,
    [[...new Set(changes.flatMap(({ lines }) => lines.map((line) => line.account_id)))], companyId],
  );
  const accounts = new Map(rows.map((account) => [account.id, account]));
  for (const { before, after, linesBefore, lines } of changes) {
    const named = lines.map((line) => accounts.get(line.account_id));
    if (!named.every((account) => account !== undefined)) throw badRequest(unknownAccountSentence);
    const isMoved = after.transaction_date !== before.transaction_date;
    // Accounts are compared, not rows: a second line on an inactive account that the entry already
    // uses does not count as new.
    const added = named.filter(({ id }) => !linesBefore.some((line) => line.account_id === id));
    // A mere change of date takes 100.00 off a trust account and puts 100.00 back, which
    // settle_journal sees as 0.00 moved. So the move is asked about here, and only for entries
    // whose date changes. Inactive accounts matter only where they are added.
    const refusal = (isMoved && foreignMoneyRefusal(client, named)) || inactiveRefusal(client, added);
    if (refusal) throw refusal;
  }
}

/**
 * Writes all headers in one statement, as rows that PostgreSQL reads out of a single JSON
 * parameter. Owner, creator, void and review columns are not among those it sets.
 */
async function updateHeaders(client: Transaction, changes: readonly Change[]): Promise<void> {
  // Fields listed after headerOf win over those that it gives. Empty texts become null, and the
  // type falls back to the column's default by hand, since an UPDATE does not apply defaults. The
  // total is the debit side alone: lines of 60.00 and 40.00 against a credit of 100.00 make
  // 100.00.
  const headers = changes.map(({ after, lines }) => ({
    ...headerOf(after),
    id: after.id,
    print_later: after.print_later,
    payee_address: after.payee_address,
    reference_number: after.reference_number || null,
    transaction_type: after.transaction_type || 'General Journal',
    entity_type: after.entity_type || null,
    total_amount: centsToDecimal(debitTotal(lines)),
  }));
  // Every listed column is overwritten, and a key missing from the JSON arrives as NULL. This is
  // why the headers are built from the complete entry and not from the fields that were given.
  await client.query(
    `UPDATE transactions SET transaction_date = given.transaction_date, description = given.description,
       reference_number = given.reference_number, transaction_type = given.transaction_type,
       entity_type = given.entity_type, entity_id = given.entity_id, class_id = given.class_id,
       location_id = given.location_id, print_later = given.print_later, total_amount = given.total_amount,
       payee_address = given.payee_address, updated_at = now()
     FROM json_to_recordset($1) AS given (
       id integer, transaction_date date, description text, reference_number text, transaction_type text, entity_type text,
       entity_id integer, class_id integer, location_id integer, print_later boolean, total_amount numeric, payee_address text
     )
     WHERE transactions.id = given.id`,
    [JSON.stringify(headers)],
  );
}

/**
 * A row of transaction_entries reduced to what matching and balances need.
 */
interface StoredLine {
  id: number;
  account_id: number;
  /**
   * Debit minus credit, signed like the cents of a BalancedLine, so that the two can be compared
   * directly.
   */
  cents: number;
}

/**
 * Turns the stored lines of all changed entries into the new ones. Rows that a new line continues
 * are updated, the other old rows deleted, and lines without a row inserted, with one statement
 * for the deletions and one for the rest.
 */
async function replaceLines(client: Transaction, companyId: number, changes: readonly Change[]): Promise<void> {
  const gone: number[] = [];
  const written: object[] = [];
  for (const { after, linesBefore, lines } of changes) {
    const kept = matchLines(linesBefore, lines);
    const keptIds = new Set(kept.values().map((line) => line.id));
    for (const line of linesBefore) {
      if (!keptIds.has(line.id)) gone.push(line.id);
      // Also done for lines that stay: a debit that goes from 100.00 to 120.00 is noted as -10000
      // and later as +12000, which leaves 2000 cents to move. Skipping kept lines here would count
      // their old amount twice.
      noteBalanceChange(client, line.account_id, -line.cents);
    }
    for (const line of lines) {
      // The matched id replaces whatever id the caller gave. Without a match it is undefined, JSON
      // leaves it out, and the insert draws a new one from the sequence; an id that fits no stored
      // row of this entry therefore never reaches the statement. The entry's date is repeated on
      // each line, and its class and location fill in where a line has none.
      written.push({
        ...lineRecord(line),
        id: kept.get(line)?.id,
        transaction_id: after.id,
        transaction_date: after.transaction_date,
        class_id: line.class_id ?? after.class_id,
        location_id: line.location_id ?? after.location_id,
      });
      noteBalanceChange(client, line.account_id, line.cents);
    }
  }
  if (gone.length > 0) await client.query('DELETE FROM transaction_entries WHERE id = ANY ($1)', [gone]);
  // A row whose id exists takes the update branch, which does not touch is_reconciled,
  // reconciled_date or reconciliation_batch_id. The account is not set there either, and need not
  // be: matchLines pairs only lines of the same account.
  await client.query(
    `INSERT INTO transaction_entries (
       id, company_id, transaction_id, transaction_date, account_id, debit, credit, memo,
       entity_type, entity_id, entity_name, class_id, location_id
     )
     SELECT COALESCE(id, nextval('transaction_entries_id_seq')), $1, transaction_id, transaction_date, account_id, debit, credit,
       memo, entity_type, entity_id, entity_name, class_id, location_id
     FROM json_to_recordset($2) AS given (
       id integer, transaction_id integer, transaction_date date, account_id integer, debit numeric, credit numeric, memo text,
       entity_type text, entity_id integer, entity_name text, class_id integer, location_id integer
     )
     ON CONFLICT (id) DO UPDATE SET
       transaction_date = excluded.transaction_date, debit = excluded.debit, credit = excluded.credit, memo = excluded.memo,
       entity_type = excluded.entity_type, entity_id = excluded.entity_id, entity_name = excluded.entity_name,
       class_id = excluded.class_id, location_id = excluded.location_id`,
    [companyId, JSON.stringify(written)],
  );
}

/**
 * The stored lines by entry, in signed cents. An entry without lines has no key in the map. The
 * order by id carries over into matchLines, where it decides which of several fitting rows is
 * taken first.
 */
async function readLines(client: Transaction, transactionIds: readonly number[]): Promise<Map<number, StoredLine[]>> {
  const { rows } = await client.query<{ id: number; transaction_id: number; account_id: number; amount: string }>(
    `SELECT id, transaction_id, account_id, debit - credit AS amount FROM transaction_entries
     WHERE transaction_id = ANY ($1) ORDER BY id`,
    [transactionIds],
  );
  // Neither debit nor credit can be NULL in the table, so their difference is always an amount
  // that toCents can read.
  const lines = rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
  return Map.groupBy(lines, (line) => line.transaction_id);
}

/** Which stored row of its account each new line continues: the one it names, else one of its amount, else any. */
function matchLines(stored: readonly StoredLine[], lines: readonly BalancedLine[]): Map<BalancedLine, StoredLine> {
  // A set keeps the order in which it was filled, here by id. A row leaves it when it is matched
  // and so continues at most one line.
  const free = new Set(stored);
  const matches = new Map<BalancedLine, StoredLine>();
  const match = (fits: (row: StoredLine, line: BalancedLine) => boolean) => {
    for (const line of lines) {
      if (matches.has(line)) continue;
      // The account must agree in all passes, even for a line that names its row: one moved to
      // another account gets a new row, and the old one goes with its reconciliation marks.
      const row = free.values().find((row) => row.account_id === line.account_id && fits(row, line));
      if (!row) continue;
      free.delete(row);
      matches.set(line, row);
    }
  };
  // Each pass goes through all lines before the next begins, the surest match first. Take rows 7
  // with 100.00 and 8 with 50.00 on one account, and new lines of 50.00 and 100.00 without ids: by
  // amount they continue 8 and 7. If any row would do from the start, the line of 50.00 would take
  // row 7 and the marks given to 100.00.
  match((row, line) => row.id === line.id);
  match((row, line) => row.cents === line.cents);
  // What is left are lines with a changed amount. They still continue a free row of their account,
  // if there is one.
  match(() => true);
  return matches;
}

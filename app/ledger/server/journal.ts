// The one way into the journal. Documents, payments, payroll, imports and people all post through `postEntries`: it
// lets nothing in that is unbalanced, locked or on another company's account, and keeps balances in step.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { prepared, type Transaction, transaction } from '../../frame/server/database.ts';
import { badRequest, Refusal } from '../../frame/server/refusal.ts';
import { noteBalanceChange } from './balances.ts';
import { admitDays, coversDaySql, isLocked, type PeriodState, type ReopenedYear } from './closings.ts';
import {
  type BalancedLine,
  balanceLines,
  debitTotal,
  type EntryLine,
  lineRecord,
  unknownAccountSentence,
} from './journal-lines.ts';
import { localUserId, lockRefusal } from './period-lock.ts';

export interface EntryHeader {
  transaction_date: string;
  description?: string | null;
  reference_number?: string | null;
  /** 'General Journal' when there is none. */
  transaction_type?: string | null;
  /** The party of the whole entry. */
  entity_type?: string | null;
  entity_id?: number | null;
  /** Lines without a class or location of their own take the entry's. */
  class_id?: number | null;
  location_id?: number | null;
  print_later?: boolean;
  /** Only for the area that posts for a document of its own: nobody else can change the entry then. */
  owner?: EntryOwner;
}

export interface EntryOwner {
  /** As people call it, since refusals name it: 'invoice', 'bill payment', 'payroll run'. */
  type: string;
  id: number;
}

export interface Posting {
  companyId: number;
  /** The user who posts; a remote accountant's id is stored as none. */
  userId: number | null;
  header: EntryHeader;
  lines: readonly EntryLine[];
}

export interface PostedEntry {
  id: number;
  /** Closed fiscal years that the entry opened again, since it changes their income. */
  reopenedYears: ReopenedYear[];
}

/** Writes one entry inside the caller's transaction and answers its id. */
export async function writeCreditJournalEntry(
  client: Transaction,
  companyId: number,
  userId: number | null,
  header: EntryHeader,
  lines: readonly EntryLine[],
): Promise<number> {
  return (await postEntry(client, { companyId, userId, header, lines })).id;
}

/** Writes one entry in the given transaction, or in one of its own that is committed when this returns. */
export function createTransaction(
  companyId: number,
  userId: number | null,
  header: EntryHeader,
  lines: readonly EntryLine[],
  client?: Transaction,
): Promise<PostedEntry> {
  const posting = { companyId, userId, header, lines };
  return client ? postEntry(client, posting) : transaction((own) => postEntry(own, posting));
}

export async function postEntry(client: Transaction, posting: Posting): Promise<PostedEntry> {
  const [result] = await postEntries(client, [posting]);
  if (result instanceof Refusal) throw result;
  return result!;
}

/**
 * Posts many entries at once. A bad one is refused alone: its place in the answer holds the refusal, and nothing of
 * it is written.
 */
export async function postEntries(
  client: Transaction,
  postings: readonly Posting[],
): Promise<Array<PostedEntry | Refusal>> {
  const results: Array<PostedEntry | Refusal> = [];
  for (let start = 0; start < postings.length; start += entriesPerStatement) {
    results.push(...(await postBatch(client, postings.slice(start, start + entriesPerStatement))));
  }
  return results;
}

const entriesPerStatement = 1000;

/** A posting on its way into the journal. It has its outcome as soon as it is refused or admitted. */
interface Attempt {
  posting: Posting;
  lines: readonly BalancedLine[];
  entry?: WrittenEntry;
  outcome?: PostedEntry | Refusal;
}

/** What the database answers for each entry that it has written. */
interface WrittenEntry extends PeriodState {
  id: number;
  /** Smaller than the number of lines given when one of them names no account of the company. */
  line_count: number;
}

async function postBatch(client: Transaction, postings: readonly Posting[]): Promise<Array<PostedEntry | Refusal>> {
  const attempts = postings.map(checkPosting);
  const undecided = () => attempts.filter((attempt) => !attempt.outcome);
  await writeEntries(client, undecided());
  for (const [companyId, ofCompany] of Map.groupBy(undecided(), ({ posting }) => posting.companyId))
    await admitEntries(client, companyId, ofCompany);
  return attempts.map((attempt) => attempt.outcome!);
}

function checkPosting(posting: Posting): Attempt {
  try {
    if (!isCalendarDate(posting.header.transaction_date)) throw badRequest('A valid transaction date is required');
    return { posting, lines: balanceLines(posting.lines) };
  } catch (error) {
    if (error instanceof Refusal) return { posting, lines: [], outcome: error };
    throw error;
  }
}

/** Writes headers and lines in one statement, then takes out again what the companies' books don't allow. */
async function writeEntries(client: Transaction, attempts: readonly Attempt[]): Promise<void> {
  if (attempts.length === 0) return;
  const { rows } = await client.query<WrittenEntry>(insertStatement, [
    JSON.stringify(attempts.map(headerRecord)),
    JSON.stringify(attempts.flatMap(lineRecords)),
  ]);
  const refusedIds: number[] = [];
  for (const [position, attempt] of attempts.entries()) {
    const entry = rows[position]!;
    attempt.entry = entry;
    attempt.outcome = refusalOf(attempt, entry);
    if (attempt.outcome) refusedIds.push(entry.id);
  }
  if (refusedIds.length > 0) await client.query('DELETE FROM transactions WHERE id = ANY ($1)', [refusedIds]);
}

function refusalOf({ posting, lines }: Attempt, entry: WrittenEntry): Refusal | undefined {
  if (entry.line_count < lines.length) return badRequest(unknownAccountSentence);
  if (isLocked(posting.header.transaction_date, entry)) return lockRefusal('create', entry.lock_date!);
  return undefined;
}

async function admitEntries(client: Transaction, companyId: number, attempts: readonly Attempt[]): Promise<void> {
  for (const { lines } of attempts) for (const line of lines) noteBalanceChange(client, line.account_id, line.cents);
  const days = attempts.map(({ posting }) => posting.header.transaction_date);
  const state = { ...attempts[0]!.entry!, is_closed: attempts.some(({ entry }) => entry!.is_closed) };
  const reopenedYears = await admitDays(client, companyId, days, 'create', state);
  for (const attempt of attempts) {
    const { id, is_closed } = attempt.entry!;
    attempt.outcome = { id, reopenedYears: is_closed ? reopenedYears : [] };
  }
}

function headerRecord({ posting, lines }: Attempt, position: number) {
  const { owner, ...header } = posting.header;
  return {
    ...header,
    position,
    company_id: posting.companyId,
    created_by: localUserId(posting.userId),
    reference_number: header.reference_number || null,
    transaction_type: header.transaction_type || 'General Journal',
    entity_type: header.entity_type || null,
    print_later: header.print_later ?? false,
    total_amount: centsToDecimal(debitTotal(lines)),
    owner_type: owner?.type,
    owner_id: owner?.id,
  };
}

function lineRecords({ lines }: Attempt, position: number) {
  return lines.map((line, order) => ({ ...lineRecord(line), position, order }));
}

const insertStatement = prepared(`
  WITH header AS MATERIALIZED (
    SELECT nextval('transactions_id_seq')::integer AS id, given.*
    FROM json_to_recordset($1) AS given (
      position integer, company_id integer, created_by integer, transaction_date date, description text,
      reference_number text, transaction_type text, total_amount numeric, entity_type text, entity_id integer,
      class_id integer, location_id integer, print_later boolean, owner_type text, owner_id integer
    )
  ), entry AS (
    INSERT INTO transactions (
      id, company_id, created_by, transaction_date, description, reference_number, transaction_type, total_amount,
      entity_type, entity_id, class_id, location_id, print_later, owner_type, owner_id
    )
    SELECT
      id, company_id, created_by, transaction_date, description, reference_number, transaction_type, total_amount,
      entity_type, entity_id, class_id, location_id, print_later, owner_type, owner_id
    FROM header
  ), line AS (
    INSERT INTO transaction_entries (
      company_id, transaction_id, transaction_date, account_id, debit, credit, memo,
      entity_type, entity_id, entity_name, class_id, location_id
    )
    SELECT
      header.company_id, header.id, header.transaction_date, given.account_id, given.debit, given.credit, given.memo,
      given.entity_type, given.entity_id, given.entity_name,
      COALESCE(given.class_id, header.class_id), COALESCE(given.location_id, header.location_id)
    FROM json_to_recordset($2) AS given (
      position integer, "order" integer, account_id integer, debit numeric, credit numeric, memo text,
      entity_type text, entity_id integer, entity_name text, class_id integer, location_id integer
    )
    JOIN header ON header.position = given.position
    WHERE given.account_id = (
      SELECT account.id FROM accounts account
      WHERE account.id = given.account_id AND account.company_id = header.company_id
    )
    ORDER BY given.position, given."order"
    RETURNING transaction_id
  )
  SELECT header.id, company.lock_date, company.closings_made,
    EXISTS (
      SELECT FROM fiscal_year_closings closing
      WHERE closing.company_id = header.company_id AND ${coversDaySql('header.transaction_date')}
    ) AS is_closed,
    COALESCE(written.line_count, 0) AS line_count
  FROM header
  JOIN companies company ON company.id = header.company_id
  LEFT JOIN (SELECT transaction_id, count(*) AS line_count FROM line GROUP BY transaction_id) written
    ON written.transaction_id = header.id
  ORDER BY header.position`);

// The one way into the journal. Documents, payments, payroll, imports and people all post through `postEntries`: it
// lets nothing in that is unbalanced, locked or on another company's account, and keeps balances in step.
import { batchesOf } from '../../../frame/common/batches.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { payrollOwner } from '../../common/pay-readers.ts';
import { isLocked, readIncome, reopenYears } from '../year-end/closings.ts';
import { lockRefusal } from '../year-end/period-lock.ts';
import { journalTransaction, noteBalanceChange, noteJournalChange } from './balances.ts';
import { foreignMoneyRefusal, inactiveRefusal } from './closed-accounts.ts';
import { announceEntry } from './entry-events.ts';
import { type BalancedEntry, entryParameters, insertEntries, type WrittenEntry } from './entry-statements.ts';
import { balanceLines, type EntryLine, unknownAccountSentence } from './journal-lines.ts';
import { markPay } from './journal-view.ts';
import type { EntryHeader, PostedEntry, Posting } from './posting.ts';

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
  return client ? postEntry(client, posting) : journalTransaction((own) => postEntry(own, posting));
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
  for (const batch of batchesOf(postings, entriesPerStatement)) results.push(...(await postBatch(client, batch)));
  return results;
}

const entriesPerStatement = 1000;

/** An entry on its way into the journal. It has its outcome as soon as it is refused or admitted. */
interface Attempt extends BalancedEntry {
  written?: WrittenEntry;
  outcome?: PostedEntry | Refusal;
}

async function postBatch(client: Transaction, postings: readonly Posting[]): Promise<Array<PostedEntry | Refusal>> {
  const attempts = postings.map(startAttempt);
  const undecided = () => attempts.filter((attempt) => !attempt.outcome);
  await writeEntries(client, undecided());
  for (const [companyId, ofCompany] of Map.groupBy(undecided(), ({ posting }) => posting.companyId))
    await admitEntries(client, companyId, ofCompany);
  const posted = attempts.filter(({ outcome }) => !(outcome instanceof Refusal));
  const pay = posted.filter(({ posting }) => posting.header.owner?.type === payrollOwner);
  if (pay.length > 0)
    await markPay(
      client,
      pay.map(({ written }) => written!.id),
    );
  client.afterCommit(() => {
    for (const attempt of posted) if (!attempt.posting.isHistory) announceEntry(attempt.written!.id, attempt);
  });
  return attempts.map((attempt) => attempt.outcome!);
}

function startAttempt(posting: Posting): Attempt {
  try {
    return checkPosting(posting);
  } catch (error) {
    if (error instanceof Refusal) return { posting, lines: [], outcome: error };
    throw error;
  }
}

/** Refuses what is wrong with an entry in itself, whatever the books say. */
export function checkPosting(posting: Posting): BalancedEntry {
  if (!isCalendarDate(posting.header.transaction_date)) throw badRequest('A valid transaction date is required');
  refuseUnstorable(posting);
  return { posting, lines: balanceLines(posting.lines, posting.completesCents) };
}

/** Refused by the database, one text would take all entries along that are written with it. */
function refuseUnstorable({ header, lines }: Posting): void {
  for (const [name, text] of [
    ['reference number', header.reference_number],
    ['transaction type', header.transaction_type],
  ] as const)
    if (text && [...text].length > 100) throw badRequest(`The ${name} has more than 100 characters`);
  const texts = [header.description, header.reference_number, header.transaction_type, header.payee_address];
  for (const line of lines) texts.push(line.memo, line.entity_name);
  // Half a surrogate pair is no letter in UTF-8.
  if (texts.some((text) => typeof text === 'string' && (text.includes('\0') || !text.isWellFormed())))
    throw badRequest('A text has characters that cannot be stored');
}

/** Writes the entries, then takes out again what the companies' books don't allow. */
async function writeEntries(client: Transaction, attempts: readonly Attempt[]): Promise<void> {
  if (attempts.length === 0) return;
  const { rows } = await client.query<WrittenEntry>(insertEntries, entryParameters(attempts));
  const refusedIds: number[] = [];
  for (const [position, attempt] of attempts.entries()) {
    const written = rows[position]!;
    attempt.written = written;
    attempt.outcome = refusalOf(client, attempt, written);
    if (attempt.outcome) refusedIds.push(written.id);
  }
  if (refusedIds.length > 0) await client.query('DELETE FROM transactions WHERE id = ANY ($1)', [refusedIds]);
}

function refusalOf(client: Transaction, { posting, lines }: Attempt, written: WrittenEntry): Refusal | undefined {
  if (written.line_count < lines.length) return badRequest(unknownAccountSentence);
  if (isLocked(posting.header.transaction_date, written)) return lockRefusal('create', written.lock_date!);
  const accounts = written.closed_accounts ?? [];
  const refusal = foreignMoneyRefusal(client, accounts);
  return refusal || posting.takesInactiveAccounts ? refusal : inactiveRefusal(client, accounts);
}

async function admitEntries(client: Transaction, companyId: number, attempts: readonly Attempt[]): Promise<void> {
  for (const { lines } of attempts) for (const line of lines) noteBalanceChange(client, line.account_id, line.cents);
  const days = attempts.map(({ posting }) => posting.header.transaction_date);
  noteJournalChange(client, companyId, days, 'create', attempts[0]!.written!.closings_made);
  const late = attempts.filter(({ written }) => written!.is_closed).map(({ written }) => written!.id);
  const income = late.length > 0 ? await readIncome(client, late) : [];
  const causeIds = [...new Set(income.map((change) => change.transaction_id))];
  const reopenedYears = income.length > 0 ? await reopenYears(client, companyId, income, causeIds) : [];
  for (const attempt of attempts) {
    const { id } = attempt.written!;
    attempt.outcome = { id, reopenedYears: causeIds.includes(id) ? reopenedYears : [] };
  }
}

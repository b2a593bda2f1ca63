// The history of a company that moves in: each transaction of a file becomes a journal entry, all of them or none. One that
// can't be posted is named, and keeps nobody else back.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { emitImportProgress } from '../../../frame/server/events.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import { checkPosting, postEntries } from '../../../ledger/server/journal/journal.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import type { PostedEntry } from '../../../ledger/server/journal/posting.ts';
import type { FailedTransaction, ImportedTransactions } from '../../common/migration-answers.ts';
import type { SourceTransaction } from '../../common/transaction-rows.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { keepRecords, runPhase } from '../batches/runs.ts';
import { settleDocuments } from '../documents/settling.ts';
import { readAccountFinder } from '../finders/accounts.ts';
import { provideClasses } from '../finders/classes.ts';
import { alignControlAccounts } from '../finders/control-accounts.ts';
import { readPartyFinder } from '../finders/parties.ts';
import { findSalesTaxAccount } from '../finders/sales-tax.ts';
import { entryOf, type HistoryBooks, type HistoryEntry, suspenseAccounts } from './entries.ts';
import { type Identity, identityOf, recognize } from './known-transactions.ts';
import { failureOf, readKeptFile, readKnown, refusedTransaction } from './transaction-files.ts';

/**
 * Transactions that are posted together, and after which progress is told.
 */
const atOnce = 1000;

const changedOverThere =
  'It was imported before with other accounts or amounts, and was changed in the other product since. Correct it here by hand, or take the former import back.';

/**
 * Sorts the transactions of a kept file into new, known and changed ones, posts the new, and
 * settles documents once all are in the books. Everything that reads or writes books here goes
 * through the client of runPhase.
 */
export async function executePhase3(author: Author, body: unknown): Promise<ImportedTransactions> {
  const { fileId, platform } = fieldsOf(body);
  const file = await readKeptFile(author.companyId, fileId);
  const batch = { name: `Transactions - ${file.filename}`, platform: String(platform ?? '') || null, phase: 3 };
  return runPhase(author, batch, async (client, batchId) => {
    const start = await readHistoryStart(client, author.companyId);
    // A transaction of the starting day itself is left out too. Those left out are neither posted
    // nor counted as skipped. Without a start all are taken.
    const later = file.transactions.filter(({ date }) => start === null || date > start);
    const identities = later.map(identityOf);
    // One answer for each of the later transactions, in the same order: knowledge, identities and
    // transactions are matched by their place from here on.
    const knowledge = recognize(identities, await readKnown(author.companyId, client));
    const failed = new Failures();
    for (const unread of file.unread) failed.add(failureOf(unread));
    const isNew = (_: unknown, place: number) => knowledge[place] === 'new';
    for (const [place, transaction] of later.entries())
      if (knowledge[place] === 'changed') failed.add(refusedTransaction(transaction, changedOverThere));
    // Both lists pass the same filter, so that a transaction and its identity keep the same place.
    const fresh = { transactions: later.filter(isNew), identities: identities.filter(isNew) };
    const { imported, reopenedYears } = await postHistory(client, author, batchId, fresh, failed);
    const alreadyImported = knowledge.filter((each) => each === 'known').length;
    // Fails the phase when nothing came of the file. With 0 imported, 40 known and 2 failed it
    // succeeds, for the file had been taken in before. Without failures an empty result is fine as
    // well.
    if (imported + alreadyImported === 0 && failed.count > 0)
      throw badRequest(
        `None of ${failed.count} transactions could be posted. The first one: ${failed.list[0]!.reason}`,
        {
          failedTransactions: failed.list,
        },
      );
    await settleDocuments(client, author);
    const summary = `Imported ${imported} transactions from ${file.filename}, ${failed.count} skipped`;
    auditChange(client, author.companyId, author.actor, 'import', batchId, 'create', summary);
    const outcome = { success: true as const, imported, skipped: failed.count, alreadyImported, reopenedYears };
    return {
      counts: { transactions: imported, records: imported },
      outcome: { ...outcome, failedTransactions: failed.list },
    };
  });
}

/** Of failures with one date and one reason the first is told, with the rows of all. */
class Failures {
  count = 0;
  private readonly told = new Map<string, FailedTransaction>();

  /**
   * Takes over the failure it is given: rows of later ones are pushed into the first one's own
   * list. Three failures with the same date and reason count as 3 but are told as one.
   */
  add(failure: FailedTransaction): void {
    this.count += 1;
    const key = `${failure.date} ${failure.reason}`;
    const same = this.told.get(key);
    if (same) same.rawRecords!.push(...failure.rawRecords!);
    else this.told.set(key, failure);
  }

  /**
   * A Map keeps the order of insertion, so the first in the list is the first that failed.
   */
  get list(): FailedTransaction[] {
    return [...this.told.values()];
  }
}

interface FreshTransactions {
  transactions: readonly SourceTransaction[];
  identities: readonly Identity[];
}

/**
 * Prepares the books, posts part by part, and then records what was created on the way. Refused
 * transactions go into the failures of the caller, whose count the progress shows.
 */
async function postHistory(
  client: Transaction,
  author: Author,
  batchId: number,
  { transactions, identities }: FreshTransactions,
  failed: Failures,
): Promise<{ imported: number; reopenedYears: ReopenedYear[] }> {
  const { companyId, userId } = author;
  const report = (stage: string, current: number, imported: number) => {
    const total = transactions.length;
    // Ends at 99, since work follows after the last report: 1000 of 3000 gives 33, and 3000 of
    // 3000 gives 99. An empty file gives 0 instead of a division by zero.
    const percentage = total === 0 ? 0 : Math.min(Math.round((current / total) * 100), 99);
    const counts = { current, total, imported, skipped: failed.count, percentage };
    emitImportProgress(userId, { batchId, phase: 3, stage, ...counts });
  };
  report('starting', 0, 0);
  // Has to come before the finders are read, because it changes the tags of accounts that they
  // hold.
  await alignControlAccounts(client, companyId);
  const accounts = await readAccountFinder(client, companyId);
  const books: HistoryBooks = {
    ...{ companyId, userId, batchId, accounts },
    parties: await readPartyFinder(client, companyId),
    classes: await provideClasses(client, companyId, transactions),
    salesTaxAccountId: await findSalesTaxAccount(client, companyId),
    suspense: suspenseAccounts(client, companyId, accounts),
  };
  // By the end of the year, so that a year which several entries reopen is told once.
  const years = new Map<string, ReopenedYear>();
  let imported = 0;
  for (let start = 0; start < transactions.length; start += atOnce) {
    const part = transactions.slice(start, start + atOnce);
    const posted = await postPart(client, books, part, failed);
    for (const { entry } of posted) for (const year of entry.reopenedYears) years.set(year.fiscalYearEnd, year);
    // Places in posted count from the start of this part, so the identities are cut in the same
    // way as the transactions.
    await keepSources(client, books, posted, part, identities.slice(start, start + atOnce));
    imported += posted.length;
    report('processing', start + part.length, imported);
  }
  // Only now is the list complete, as suspense accounts are created while the lines are read.
  await keepRecords(client, companyId, batchId, 'account', books.suspense.createdIds);
  await keepRecords(client, companyId, batchId, 'class', books.classes.createdIds);
  // No payroll run here has posted these: they belong to payroll, and to none of its runs.
  await client.query('UPDATE transactions SET owner_id = NULL WHERE import_batch_id = $1 AND owner_type = $2', [
    batchId,
    payrollOwner,
  ]);
  report('finalizing', transactions.length, imported);
  return { imported, reopenedYears: [...years.values()] };
}

/**
 * The place is that in the part, not in the file. It leads back to the transaction and its
 * identity after refused ones have dropped out.
 */
interface PostedTransaction {
  place: number;
  entry: PostedEntry;
  cost: PostedEntry | null;
}

/**
 * Transactions can be refused twice: by the check before posting, or by the posting itself. Either
 * way the others go on, while an error that is no refusal ends the import.
 */
async function postPart(
  client: Transaction,
  books: HistoryBooks,
  transactions: readonly SourceTransaction[],
  failed: Failures,
): Promise<PostedTransaction[]> {
  const entries: (HistoryEntry & { place: number })[] = [];
  const refuse = (place: number, { message }: Refusal) => failed.add(refusedTransaction(transactions[place]!, message));
  for (const [place, transaction] of transactions.entries()) {
    const entry = await entryOf(books, transaction);
    try {
      // Both entries of a sale must pass before either is taken, so a bad cost keeps the sale out
      // too.
      for (const posting of postingsOf(entry)) checkPosting(posting);
      entries.push({ ...entry, place });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      refuse(place, error);
    }
  }
  // The results come in the order of the postings, each an entry or a refusal.
  const results = await postEntries(client, entries.flatMap(postingsOf));
  const posted: PostedTransaction[] = [];
  const halves: number[] = [];
  let next = 0;
  for (const { place, cost } of entries) {
    // A transaction with a cost takes two results, others one. If the first has a cost and the
    // second has none, results 0 and 1 belong to the first and 2 to the second.
    const own = results.slice(next, next + (cost ? 2 : 1));
    next += own.length;
    const refusal = own.find((result) => result instanceof Refusal);
    const done = own.filter((result): result is PostedEntry => !(result instanceof Refusal));
    if (refusal) {
      refuse(place, refusal);
      // One half was posted and the other refused. It is remembered for deletion, or a sale would
      // stay in the books without its cost, or a cost without its sale, though the transaction is
      // told as failed.
      halves.push(...done.map((entry) => entry.id));
    } else posted.push({ place, entry: done[0]!, cost: done[1] ?? null });
  }
  await deleteEntries(client, books.companyId, halves);
  return posted;
}

/**
 * The posting comes before its cost, and postPart relies on that when it takes the first result as
 * the entry and the second as the cost.
 */
const postingsOf = ({ posting, cost }: HistoryEntry) => (cost ? [posting, cost] : [posting]);

/**
 * Writes a whole part with one statement: unnest turns the arrays into rows, so they must be
 * equally long and in the same order. Sales without an entry for their cost, and transactions
 * without a due date, get null there.
 */
async function keepSources(
  client: Transaction,
  { companyId, batchId }: HistoryBooks,
  posted: readonly PostedTransaction[],
  transactions: readonly SourceTransaction[],
  identities: readonly Identity[],
): Promise<void> {
  await client.query(
    `INSERT INTO import_source_transactions
       (company_id, batch_id, transaction_id, cost_transaction_id, identity, lines_digest, due_date)
     SELECT $1, $2, entry_id, cost_id, identity, lines, due
     FROM unnest($3::integer[], $4::integer[], $5::text[], $6::text[], $7::date[]) AS given (entry_id, cost_id, identity, lines, due)`,
    [
      companyId,
      batchId,
      posted.map(({ entry }) => entry.id),
      posted.map(({ cost }) => cost?.id ?? null),
      posted.map(({ place }) => identities[place]!.identity),
      posted.map(({ place }) => identities[place]!.lines),
      posted.map(({ place }) => transactions[place]!.due ?? null),
    ],
  );
}

// Takes the lines of a statement over that a user has chosen: with an account for the other side they are posted, without
// one they wait for matching. All of them are one batch.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { answerOnce, keyedRequest } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import { type BankLine, statementTypes } from '../../common/bank-lines.ts';
import type { ImportedLines } from '../../common/files/statements.ts';
import { matchNewLines } from '../staging/new-lines.ts';
import { stageBankLines } from '../staging/stage-lines.ts';
import { closeBatch, openBatch } from '../staging/statements.ts';

interface ChosenLine extends BankLine {
  /**
   * Its place in the list that was sent, from 0. Lines drop out on the way, so errors must name
   * this and not the place in a later list.
   */
  index: number;
  /**
   * Decides the line's way: with an account it is posted, with null it is staged.
   */
  offsetAccountId: number | null;
  /**
   * `postingOf` spreads this into the header of the entry, so the names of the fields matter.
   */
  party: { entity_type: 'vendor' | 'customer'; entity_id: number } | null;
}

/** A line that the books refuse is named in `errors`, and the others go on. */
export async function importBankLines(companyId: number, userId: number | null, body: unknown): Promise<ImportedLines> {
  const { bankAccountId, transactions, source: named, batch_name } = fieldsOf(body);
  if (!Array.isArray(transactions) || transactions.length === 0) throw badRequest('No transactions to import');
  // A kind that is not among `statementTypes`, or none, counts as `csv` rather than being refused.
  const source = statementTypes.find((type) => type === named) ?? 'csv';
  // Filled inside the transaction and read after it. If the callback isn't run, it stays empty and
  // nothing is matched.
  let toMatch: number[] = [];
  const imported = await journalTransaction((client) =>
    answerOnce(client, keyedRequest(companyId, body), async () => {
      const statement = { bank_account_id: bankAccountId, source, batch_name: readText(batch_name) };
      // Opened before anything else, since the entries and the staged lines both need the batch's
      // id, and each posting the ledger account.
      const { batchId, ledgerAccountId } = await openBatch(client, companyId, userId, statement);
      const errors: ImportedLines['errors'] = [];
      // A text from `readLine` is the reason for a refusal. If the second of three lines is
      // unreadable, `lines` holds those with index 0 and 2.
      const lines = transactions.flatMap((line, index) => {
        const read = readLine(fieldsOf(line), index);
        if (typeof read !== 'string') return read;
        errors.push({ index, error: read });
        return [];
      });
      // Adds its own refusals to `errors`, besides leaving those lines out.
      const toPost = await withOwnParties(client, companyId, lines, errors);
      const postings = toPost.map((line) => postingOf(companyId, userId, ledgerAccountId, line));
      const results = await postEntries(client, postings);
      const posted = results.flatMap((result) => (result instanceof Refusal ? [] : result));
      // Results are taken to stand in the order of `postings`, and so of `toPost`: `place` finds
      // the line there, and its `index` the one that the user sent.
      results.forEach((result, place) => {
        if (result instanceof Refusal) errors.push({ index: toPost[place]!.index, error: result.message });
      });
      // The mark by which `rollBackBankImport` finds the entries of this batch; without it they
      // would stay when the import is taken back.
      await client.query('UPDATE transactions SET import_batch_id = $2 WHERE id = ANY ($1)', [
        posted.map((entry) => entry.id),
        batchId,
      ]);
      // Taken from `lines`, because `toPost` has lost the ones without an account. A line refused
      // for its party has an account, so it isn't staged instead.
      const toStage = lines.filter((line) => line.offsetAccountId === null);
      const staging = { type: source, ledgerAccountId, fileBatchId: batchId };
      const { stagedIds, stagedCount, duplicateCount } = await stageBankLines(client, companyId, staging, toStage);
      toMatch = stagedIds;
      // Errors were gathered in three rounds, on reading, on checking parties and on posting, so
      // they are sorted back into the order of the request.
      return {
        imported: posted.length,
        staged: stagedCount,
        duplicates: duplicateCount,
        batchId: await closeBatch(client, batchId, { postedCount: posted.length, stagedCount }),
        errors: errors.sort((one, other) => one.index - other.index),
        reopenedYears: posted.flatMap((entry) => entry.reopenedYears),
      };
    }),
  );
  // Runs once the transaction is over and without its client, so the staged lines have to be
  // stored by then.
  await matchNewLines(companyId, userId, toMatch);
  return imported;
}

/** The line, or the sentence on why it can't be imported. */
function readLine(fields: Record<string, unknown>, index: number): ChosenLine | string {
  const [date, cents] = [readDate(fields.date), readCents(fields.amount)];
  if (!date) return `“${readText(fields.date) ?? ''}” is no date`;
  // Compared with null, so that an amount of 0 isn't taken for an unreadable one.
  if (cents === null) return 'The amount cannot be read';
  // If a line names both, the vendor is taken and the customer ignored.
  const [vendorId, customerId] = [readId(fields.vendorId), readId(fields.customerId)];
  return {
    index,
    date,
    cents,
    description: readText(fields.description) ?? '',
    memo: readText(fields.memo),
    reference: readText(fields.checkNumber),
    lineId: readText(fields.bankId),
    balanceCents: readCents(fields.balance),
    offsetAccountId: readId(fields.offsetAccountId),
    party: vendorId
      ? { entity_type: 'vendor', entity_id: vendorId }
      : customerId
        ? { entity_type: 'customer', entity_id: customerId }
        : null,
  };
}

/** Those that are to be posted, without the ones that name vendors or customers of nobody here. */
async function withOwnParties(
  client: Transaction,
  companyId: number,
  lines: readonly ChosenLine[],
  errors: ImportedLines['errors'],
): Promise<ChosenLine[]> {
  const idsOf = (type: string) => lines.flatMap(({ party }) => (party?.entity_type === type ? party.entity_id : []));
  // The kind is put before the id because a vendor and a customer may share a number: `vendor 7`
  // is not `customer 7`. The key built in the filter below must be spelled the same way.
  const { rows } = await client.query<{ party: string }>(
    `SELECT 'vendor ' || id AS party FROM vendors WHERE company_id = $1 AND id = ANY ($2)
     UNION ALL SELECT 'customer ' || id FROM customers WHERE company_id = $1 AND id = ANY ($3)`,
    [companyId, idsOf('vendor'), idsOf('customer')],
  );
  const own = new Set(rows.map((row) => row.party));
  return lines.filter(({ index, offsetAccountId, party }) => {
    // No error here: these lines are not refused but staged by the caller. Their party is not
    // checked.
    if (offsetAccountId === null) return false;
    if (!party || own.has(`${party.entity_type} ${party.entity_id}`)) return true;
    errors.push({ index, error: `This company has no such ${party.entity_type}` });
    return false;
  });
}

function postingOf(companyId: number, userId: number | null, bankAccountId: number, line: ChosenLine): Posting {
  const { date, cents, party, index } = line;
  const description = line.description || 'Bank Import Transaction';
  const size = centsToDecimal(Math.abs(cents));
  // Money in debits the bank account, money out credits it. With `cents` at -1250 the bank gets a
  // credit of 12.50, and the other account, with the sides swapped, a debit of 12.50, so the entry
  // balances.
  const [debit, credit] = cents > 0 ? [size, '0'] : ['0', size];
  // The index keeps the reference numbers of one import apart when several are made in the same
  // millisecond. A party of null spreads to nothing.
  const header = {
    transaction_date: date,
    description,
    transaction_type: 'Bank Import',
    reference_number: `BANK-${Date.now()}-${index}`,
    ...party,
  };
  // The `!` holds because `withOwnParties` has dropped the lines without an account; other callers
  // would have to do the same.
  const lines = [
    { account_id: bankAccountId, debit, credit, memo: description },
    { account_id: line.offsetAccountId!, debit: credit, credit: debit, memo: description },
  ];
  return { companyId, userId, header, lines };
}

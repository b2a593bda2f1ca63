/*
 * Takes bank rows from a request and hands them on to be staged. A bank_account_id in the body
 * makes them one statement, staged as a batch in a single transaction; without it they are lines
 * of feeds, grouped by the provider's account and staged one account after another. Both ways read
 * their rows through readRow, which refuses one without a date or an amount.
 */
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { type BankLine, type StagingCounts, statementTypes } from '../../common/bank-lines.ts';
import type { SyncedLine } from '../../common/bank-links.ts';
import { stageSyncedLines } from '../links/sync-runs.ts';
import { stageStatement } from './statements.ts';

export const stagingRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/bank-import/stage-teller',
    bodyLimit: 50 * 1024 * 1024,
    failure: 'Failed to stage transactions',
    handle: async ({ companyId, localUserId, body }) => {
      const { transactions, bank_account_id, batch_name } = fieldsOf(body);
      if (!Array.isArray(transactions)) throw badRequest('transactions must be a list');
      const rows = transactions.map(fieldsOf);
      if (isEmptyField(bank_account_id)) return { success: true, ...(await stageFeeds(companyId, localUserId, rows)) };
      // The first row speaks for the whole list. An unknown or missing source counts as 'pdf', and
      // so does an empty list.
      const source = statementTypes.find((type) => type === rows[0]?.source) ?? 'pdf';
      // All rows are read before stageStatement opens its transaction, so a bad one refuses the
      // request with nothing staged.
      const statement = { bank_account_id, source, batch_name: readText(batch_name), lines: rows.map(readRow) };
      return { success: true, ...(await stageStatement(companyId, localUserId, statement)) };
    },
  },
];

/** What the page got from syncs, each line with the account that it came from. */
async function stageFeeds(
  companyId: number,
  userId: number | null,
  rows: readonly Record<string, unknown>[],
): Promise<StagingCounts> {
  const accounts = Map.groupBy(rows, (row) => readText(row.source_account_id));
  // Has to come before the loop: a row without an account then stops the request before anything
  // is staged, and accountId can't be null below.
  if (accounts.has(null))
    throw badRequest('Each transaction needs a source_account_id, or all of them a bank_account_id');
  const counts = { stagedCount: 0, duplicateCount: 0 };
  for (const [accountId, ofAccount] of accounts) {
    const name = readText(ofAccount[0]!.source_account_name);
    const staged = await stageSyncedLines(companyId, userId, accountId!, ofAccount.map(readSynced), name);
    counts.stagedCount += staged.stagedCount;
    counts.duplicateCount += staged.duplicateCount;
  }
  return counts;
}

function readSynced(row: Record<string, unknown>): SyncedLine {
  // Memo, reference and balance are dropped here, as a synced line is built without them.
  const { date, cents, description } = readRow(row);
  const [id, category, counterparty] = ['external_id', 'category', 'counterparty'].map((name) => readText(row[name]));
  return { id: id!, date, description, amount: centsToNumber(cents), category: category!, counterparty: counterparty! };
}

function readRow(row: Record<string, unknown>): BankLine {
  const [date, cents] = [readDate(row.import_date), readCents(row.amount)];
  // Cents are compared with null because an amount of 0 is valid and would fail a plain truth
  // test.
  if (!date || cents === null) throw badRequest('Each transaction needs an import_date and an amount');
  // A missing description becomes an empty text, which stageBankLines stores as 'Unknown
  // transaction'.
  return {
    date,
    cents,
    description: readText(row.description) ?? '',
    lineId: readText(row.external_id),
    memo: readText(row.memo),
    reference: readText(row.reference),
    balanceCents: readCents(row.balance),
  };
}

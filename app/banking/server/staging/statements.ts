// Rows of a statement that a person has looked through and that are to wait for matching.
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BankLine, LineSourceType, StagingCounts } from '../../common/bank-lines.ts';
import { matchNewLines } from './new-lines.ts';
import { stageBankLines } from './stage-lines.ts';

export interface Statement {
  /** The ledger account. */
  bank_account_id: unknown;
  /** The kind of the file. */
  source: LineSourceType;
  /** What the history of imports calls it. */
  batch_name?: string | null;
}

export interface StatementRows extends Statement {
  lines: BankLine[];
}

/** They are a batch, which can be taken back as a whole. Without anything new there is none. */
export async function stageStatement(
  companyId: number,
  userId: number | null,
  { lines, ...statement }: StatementRows,
): Promise<StagingCounts & { batchId: number | null }> {
  const { stagedIds, ...staged } = await transaction(async (client) => {
    const { batchId, ledgerAccountId } = await openBatch(client, companyId, userId, statement);
    const source = { type: statement.source, ledgerAccountId, fileBatchId: batchId };
    const counts = await stageBankLines(client, companyId, source, lines);
    return { ...counts, batchId: await closeBatch(client, batchId, counts) };
  });
  await matchNewLines(companyId, userId, stagedIds);
  return staged;
}

export async function openBatch(
  client: Transaction,
  companyId: number,
  userId: number | null,
  { bank_account_id, source, batch_name }: Statement,
): Promise<{ batchId: number; ledgerAccountId: number }> {
  const { rows } = await client.query<{ batchId: number; ledgerAccountId: number }>(
    `INSERT INTO qb_import_batches (company_id, bank_account_id, batch_name, platform, imported_by)
     SELECT company_id, id, COALESCE($3, account_name), $4, $5 FROM accounts WHERE id = $2 AND company_id = $1
     RETURNING id AS "batchId", bank_account_id AS "ledgerAccountId"`,
    [companyId, readId(bank_account_id), batch_name ?? null, source, userId],
  );
  if (!rows[0]) throw notFound('Bank account not found');
  return rows[0];
}

/** Notes what the batch has brought. Answers null when that was nothing, and the batch is gone. */
export async function closeBatch(
  client: Transaction,
  batchId: number,
  { postedCount = 0, stagedCount = 0 }: { postedCount?: number; stagedCount?: number },
): Promise<number | null> {
  const recordCount = postedCount + stagedCount;
  if (recordCount === 0) {
    await client.query('DELETE FROM qb_import_batches WHERE id = $1', [batchId]);
    return null;
  }
  await client.query('UPDATE qb_import_batches SET transactions_count = $2, records_imported = $3 WHERE id = $1', [
    batchId,
    postedCount,
    recordCount,
  ]);
  return batchId;
}

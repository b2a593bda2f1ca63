// Rows of a statement that a person has looked through and that are to wait for matching.
import { transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BankLine, LineSourceType, StagingCounts } from '../../common/bank-lines.ts';
import { stageBankLines } from './stage-lines.ts';

export interface StatementRows {
  /** The ledger account. */
  bank_account_id: unknown;
  /** The kind of the file. */
  source: LineSourceType;
  /** What the history of imports calls it. */
  batch_name?: string | null;
  lines: BankLine[];
}

/** They are a batch, which can be taken back as a whole. Without anything new there is none. */
export function stageStatement(
  companyId: number,
  userId: number | null,
  { bank_account_id, source, batch_name, lines }: StatementRows,
): Promise<StagingCounts & { batchId: number | null }> {
  return transaction(async (client) => {
    const { rows } = await client.query<{ account_id: number; batch_id: number }>(
      `INSERT INTO qb_import_batches (company_id, bank_account_id, batch_name, platform, imported_by)
       SELECT company_id, id, COALESCE($3, account_name), $4, $5 FROM accounts WHERE id = $2 AND company_id = $1
       RETURNING id AS batch_id, bank_account_id AS account_id`,
      [companyId, readId(bank_account_id), batch_name ?? null, source, userId],
    );
    if (!rows[0]) throw notFound('Bank account not found');
    const { account_id: ledgerAccountId, batch_id: fileBatchId } = rows[0];
    const { stagedCount, duplicateCount } = await stageBankLines(
      client,
      companyId,
      { type: source, ledgerAccountId, fileBatchId },
      lines,
    );
    if (stagedCount === 0) await client.query('DELETE FROM qb_import_batches WHERE id = $1', [fileBatchId]);
    else
      await client.query('UPDATE qb_import_batches SET records_imported = $2 WHERE id = $1', [
        fileBatchId,
        stagedCount,
      ]);
    return { stagedCount, duplicateCount, batchId: stagedCount === 0 ? null : fileBatchId };
  });
}

// Entries that people type may have to wait for a reviewer. They are in the books meanwhile.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { isReconcilableSql } from '../../common/account-types.ts';
import { type ApprovalRules, mayDecide } from '../../common/approval-rules.ts';

/**
 * Lets the company's reviewers decide on entries that were just typed or changed, unless their author may decide.
 * Checks, deposits and transfers don't wait: money has moved, and the bank's statement proves it.
 */
export async function submitForApproval(
  client: Transaction,
  companyId: number,
  role: string | null,
  transactionIds: readonly number[],
): Promise<void> {
  const rules = await readApprovalRules(client, companyId);
  if (!rules.require_je_approval || mayDecide(role, rules)) return;
  await client.query(
    `UPDATE transactions entry
     SET approval_status = CASE WHEN NOT ${hasBankLineSql} THEN 'pending' END,
       approved_by = NULL, approved_at = NULL, approval_notes = NULL
     WHERE id = ANY ($1) AND company_id = $2`,
    [transactionIds, companyId],
  );
}

/** The role of somebody whose request this isn't; null when they don't belong to the company any more. */
export async function readRole(runner: Runner, companyId: number, userId: number | null): Promise<string | null> {
  const { rows } = await runner.query<{ role: string }>(
    `SELECT COALESCE(role_name, 'admin') AS role
     FROM company_users LEFT JOIN user_roles ON user_roles.id = role_id WHERE company_id = $1 AND user_id = $2`,
    [companyId, userId],
  );
  return rows[0]?.role ?? null;
}

export async function readApprovalRules(runner: Runner, companyId: number): Promise<ApprovalRules> {
  const { rows } = await runner.query<ApprovalRules>(
    'SELECT require_je_approval, je_approval_min_role FROM companies WHERE id = $1',
    [companyId],
  );
  return rows[0] ?? { require_je_approval: false, je_approval_min_role: 'manager' };
}

/** Whether a single line of the entry, on a bank or card account, stands against all others. */
const hasBankLineSql = `EXISTS (
    SELECT FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
    WHERE line.transaction_id = entry.id AND ${isReconcilableSql} AND line.debit <> line.credit AND NOT EXISTS (
      SELECT FROM transaction_entries other
      WHERE other.transaction_id = entry.id AND other.id <> line.id
        AND sign(other.debit - other.credit) = sign(line.debit - line.credit)
    )
  )`;

// Who approves a request, and who has yet to.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import type { PaymentRequest } from '../../common/requests.ts';

type Approved = Pick<PaymentRequest, 'id' | 'company_id' | 'terms_version'>;

/** The chain for an amount: of those that include it the one with the highest minimum, else the default. */
export async function findChain(client: Runner, companyId: number, amount: string): Promise<number | null> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM tamrix_approval_chains, LATERAL (
       SELECT min_amount <= $2::numeric AND (max_amount IS NULL OR max_amount >= $2::numeric) AS includes_it
     ) fit
     WHERE company_id = $1 AND (includes_it OR is_default)
     ORDER BY includes_it DESC, min_amount DESC, id LIMIT 1`,
    [companyId, amount],
  );
  return rows[0]?.id ?? null;
}

/** In place of those that the request had: an amount that another chain covers needs that chain's approvers. */
export async function nameApprovers(client: Transaction, requestId: number, chainId: number): Promise<void> {
  await client.query('DELETE FROM tamrix_request_approvals WHERE request_id = $1', [requestId]);
  await client.query(
    `INSERT INTO tamrix_request_approvals (request_id, approver_user_id, step_order, is_required)
     SELECT $1, approver_user_id, step_order, is_required FROM tamrix_approval_steps
     WHERE chain_id = $2 AND approver_user_id IS NOT NULL ORDER BY step_order`,
    [requestId, chainId],
  );
}

/**
 * The steps of a request ($1) of the company ($2) whose approver hasn't approved what it asks for now ($3). Their last word
 * counts, however they gave it. Who has left the company can't be asked any more.
 */
const openStepsSql = `
  SELECT approval.id, step_order, is_required, username, email, terms_version IS NOT DISTINCT FROM $3 AS is_rejected
  FROM tamrix_request_approvals approval
    JOIN users approver ON approver.id = approver_user_id AND approver.is_active
    JOIN company_users member ON member.user_id = approver.id AND member.company_id = $2
    LEFT JOIN LATERAL (
      SELECT action, terms_version FROM tamrix_activity_log
      WHERE request_id = $1 AND performed_by_user_id = approver.id
        AND action IN ('status_approved', 'status_rejected', 'batch_approved', 'batch_rejected')
      ORDER BY id DESC LIMIT 1
    ) decision ON TRUE
  WHERE approval.request_id = $1
    AND (action IN ('status_approved', 'batch_approved') AND terms_version = $3) IS NOT TRUE
  ORDER BY step_order, approval.id`;

interface OpenStep {
  id: number;
  step_order: number;
  is_required: boolean;
  /** They have decided on the present terms, and refused them. */
  is_rejected: boolean;
  username: string;
  email: string | null;
}

async function readOpenSteps(client: Runner, { id, company_id, terms_version }: Approved): Promise<OpenStep[]> {
  return (await client.query<OpenStep>(openStepsSql, [id, company_id, terms_version])).rows;
}

/** Who has to approve the present amount, payee and Zelle contact before money leaves, by name. */
export async function missingApprovals(client: Runner, request: Approved): Promise<string[]> {
  const required = (await readOpenSteps(client, request)).filter((step) => step.is_required);
  return [...new Set(required.map((step) => step.username))];
}

/**
 * Whose turn it is, as far as nobody has told them yet: the first of the steps without a decision. One that isn't required
 * holds nobody up. They count as told from now on.
 */
export async function takeNextApprovers(
  client: Runner,
  request: Approved,
): Promise<Pick<OpenStep, 'username' | 'email'>[]> {
  const steps = (await readOpenSteps(client, request)).filter((step) => !step.is_rejected);
  const firstRequired = steps.find((step) => step.is_required)?.step_order ?? Number.POSITIVE_INFINITY;
  const due = steps.filter((step) => step.step_order <= firstRequired).map((step) => step.id);
  const { rows } = await client.query<{ id: number }>(
    `UPDATE tamrix_request_approvals SET asked_version = $2
     WHERE id = ANY ($1) AND asked_version IS DISTINCT FROM $2 RETURNING id`,
    [due, request.terms_version],
  );
  return steps.filter((step) => rows.some((row) => row.id === step.id));
}

export async function isApproverOf(client: Runner, requestIds: readonly number[], userId: number): Promise<boolean> {
  const { rows } = await client.query<{ request_id: number }>(
    'SELECT DISTINCT request_id FROM tamrix_request_approvals WHERE request_id = ANY ($1) AND approver_user_id = $2',
    [requestIds, userId],
  );
  return rows.length === new Set(requestIds).size;
}

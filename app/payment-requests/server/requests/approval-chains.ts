// Keeping the chains that say who approves which amounts.
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { ApprovalChain, ApprovalStep } from '../../common/approval-chains.ts';

const missingChain = 'Approval chain not found';

/**
 * Reads chains and steps in two queries and joins them here, so a chain without steps still
 * appears, with an empty list. A step without a user drops out of steps but is included in
 * step_count.
 */
export async function listChains(companyId: number): Promise<ApprovalChain[]> {
  const { rows: chains } = await query<Omit<ApprovalChain, 'steps'>>(
    `SELECT chain.*, (SELECT count(*)::integer FROM tamrix_approval_steps WHERE chain_id = chain.id) AS step_count
     FROM tamrix_approval_chains chain WHERE company_id = $1 ORDER BY is_default DESC, name, id`,
    [companyId],
  );
  const { rows: steps } = await query<ApprovalStep>(
    `SELECT step.*, username AS approver_name
     FROM tamrix_approval_steps step
       JOIN tamrix_approval_chains chain ON chain.id = chain_id
       JOIN users ON users.id = approver_user_id
     WHERE company_id = $1 ORDER BY step_order`,
    [companyId],
  );
  // Filtering keeps the order of the query, so each chain has its steps by step_order.
  return chains.map((chain) => ({ ...chain, steps: steps.filter((step) => step.chain_id === chain.id) }));
}

export function createChain(author: Author, body: unknown): Promise<Omit<ApprovalChain, 'steps' | 'step_count'>> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  const name = readText(fields.name);
  if (!name) throw badRequest('Chain name is required');
  return transaction(async (client) => {
    const is_default = fields.is_default === true;
    // The old default gives way before the new one is written, so there aren't two within this
    // transaction either.
    if (is_default) await clearDefault(client, companyId);
    const chain = await insertRow<ApprovalChain>(client, 'tamrix_approval_chains', companyId, {
      name,
      is_default,
      description: readText(fields.description),
      ...readBounds(fields, '0.00'),
    });
    // The steps need the id of the chain, so they come second. If writeSteps refuses one, the
    // transaction takes the chain back as well.
    if (Array.isArray(fields.steps)) await writeSteps(client, companyId, chain.id, fields.steps);
    auditChange(client, companyId, actor, 'approval chain', chain.id, 'create', `Approval chain created: ${name}`);
    return chain;
  });
}

/** Replaces what the form shows. Requests that are there already keep their approvers. */
export async function changeChain(author: Author, id: number, body: unknown): Promise<void> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  await transaction(async (client) => {
    // Comes before the chain is held, as the order of locks matters: if two changes each held a
    // chain first, one could wait for the company's lock while the other waited for its row.
    if (fields.is_default === true) await clearDefault(client, companyId);
    const chain = await holdRecord<Omit<ApprovalChain, 'updated_at'> & { updated_at: Date }>(
      client,
      'tamrix_approval_chains',
      companyId,
      id,
      undefined,
      missingChain,
    );
    const name = readText(fields.name) ?? chain.name;
    // Empty fields don't all mean the same: name and lower bound keep what is stored, while the
    // description is cleared and the upper bound is lifted.
    await updateRow(client, 'tamrix_approval_chains', companyId, id, {
      name,
      is_default: typeof fields.is_default === 'boolean' ? fields.is_default : chain.is_default,
      description: readText(fields.description),
      ...readBounds(fields, chain.min_amount),
      updated_at: new Date(),
    });
    // No list leaves the steps alone, but an empty list removes them all. Otherwise they are
    // written anew, since their order comes from the places in the list.
    if (Array.isArray(fields.steps)) {
      await client.query('DELETE FROM tamrix_approval_steps WHERE chain_id = $1', [id]);
      await writeSteps(client, companyId, id, fields.steps);
    }
    auditChange(client, companyId, actor, 'approval chain', id, 'update', `Approval chain updated: ${name}`);
  });
}

export async function deleteChain({ companyId, actor }: Author, id: number): Promise<void> {
  await transaction(async (client) => {
    const { rows } = await client.query<{ name: string }>(
      'DELETE FROM tamrix_approval_chains WHERE id = $1 AND company_id = $2 RETURNING name',
      [id, companyId],
    );
    // No row back means that the chain doesn't exist or belongs to another company; both get the
    // same answer.
    if (!rows[0]) throw notFound(missingChain);
    auditChange(client, companyId, actor, 'approval chain', id, 'delete', `Approval chain deleted: ${rows[0].name}`);
  });
}

/** Two people who choose a default at once take turns. */
async function clearDefault(client: Transaction, companyId: number): Promise<void> {
  // The lock is per company and lasts until the transaction ends, so it has to be taken in the
  // transaction that also writes the new default.
  await client.query('SELECT pg_advisory_xact_lock(7301040, $1)', [companyId]);
  await client.query('UPDATE tamrix_approval_chains SET is_default = FALSE WHERE company_id = $1 AND is_default', [
    companyId,
  ]);
}

/**
 * Bounds are compared in cents and returned as decimals. An empty lower bound takes storedLeast;
 * an upper bound that is empty or 0 becomes null, which findChain reads as unlimited. A range from
 * 100 to 50 is refused, while 100 to 100 is allowed and covers exactly that amount.
 */
function readBounds(fields: Record<string, unknown>, storedLeast: string) {
  const read = (value: unknown) => {
    const cents = readCents(value);
    if (cents === null || cents < 0) throw badRequest('The bounds of a chain are amounts from 0 up');
    return cents;
  };
  const least = isEmptyField(fields.min_amount) ? readCents(storedLeast)! : read(fields.min_amount);
  const most = isEmptyField(fields.max_amount) ? 0 : read(fields.max_amount);
  if (most > 0 && most < least) throw badRequest('The upper bound of a chain lies below the lower one');
  return { min_amount: centsToDecimal(least), max_amount: most > 0 ? centsToDecimal(most) : null };
}

async function writeSteps(client: Transaction, companyId: number, chainId: number, steps: unknown[]): Promise<void> {
  // An id that can't be read becomes 0 rather than being dropped, so the step still counts in the
  // comparison below and is refused there, as long as no member has the id 0.
  const read = steps.map(fieldsOf).map(({ approver_user_id, label, is_required }) => ({
    userId: readId(approver_user_id) ?? 0,
    label: readText(label),
    isRequired: is_required !== false,
  }));
  // The three lists are unrolled side by side, and WITH ORDINALITY numbers them from 1, which
  // becomes step_order. The join leaves out anyone who isn't a member of the company.
  const { rowCount } = await client.query(
    `INSERT INTO tamrix_approval_steps (chain_id, step_order, approver_user_id, approver_label, is_required)
     SELECT $1, place, member.user_id, label, is_required
     FROM unnest($3::integer[], $4::text[], $5::boolean[]) WITH ORDINALITY step (user_id, label, is_required, place)
       JOIN company_users member ON member.user_id = step.user_id AND company_id = $2`,
    [
      chainId,
      companyId,
      read.map((step) => step.userId),
      read.map((step) => step.label),
      read.map((step) => step.isRequired),
    ],
  );
  // Of three steps with one outsider only two rows are inserted, and 2 < 3 refuses the lot. The
  // throw has to reach the caller's transaction, which then undoes the rows already written.
  if (rowCount < steps.length) throw badRequest('Every approver has to be a member of this company');
}

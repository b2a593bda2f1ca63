// Documents that the assistant has prepared. They touch the books only when somebody approves them here or saves their form; both
// do so with the item's request key, so that it happens once, whatever windows are open and answers get lost.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { answerOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { type EntryBody, readEntryBody } from '../../../ledger/server/transactions/entry-body.ts';
import { postTyped } from '../../../ledger/server/transactions/transaction-form.ts';
import type { StagedItem } from '../../common/staged.ts';

const mostListed = 100;

/** With the id of an item that still waits, the assistant has gone on writing the same document. */
export async function stageItem(companyId: number, userId: number | null, body: unknown): Promise<StagedItem> {
  const { id, action_type, source, title, summary, payload } = fieldsOf(body);
  if (typeof action_type !== 'string' || !action_type) throw badRequest('action_type is required');
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  const content = [companyId, text(title), text(summary), JSON.stringify(fieldsOf(payload))];
  const itemId = readId(id);
  const { rows } = itemId
    ? await database.query<StagedItem>(
        `UPDATE staged_transactions SET title = $2, summary = COALESCE($3, summary), payload = $4
         WHERE company_id = $1 AND id = $5 AND status = 'pending' RETURNING *`,
        [...content, itemId],
      )
    : await database.query<StagedItem>(
        `INSERT INTO staged_transactions (company_id, title, summary, payload, created_by_user_id, action_type, source)
         VALUES ($1, $2, $3, $4, $5, $6, $7) RETURNING *`,
        [...content, userId, action_type, text(source) ?? 'ai-chat'],
      );
  if (!rows[0]) throw alreadyResolved();
  return rows[0];
}

export async function listItems(companyId: number, status: string): Promise<StagedItem[]> {
  await settleSavedItems(companyId);
  const { rows } = await database.query<StagedItem>(
    `SELECT * FROM staged_transactions WHERE company_id = $1 AND status = $2 ORDER BY created_at DESC, id DESC LIMIT $3`,
    [companyId, status, mostListed],
  );
  return rows;
}

export async function countPending(companyId: number): Promise<number> {
  await settleSavedItems(companyId);
  const { rows } = await database.query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM staged_transactions WHERE company_id = $1 AND status = 'pending'`,
    [companyId],
  );
  return rows[0]!.count;
}

/** Without posting: 'approved' says that the user has saved the document through its own form. */
export async function resolveItem(
  { companyId, userId }: Author,
  id: number,
  status: 'approved' | 'declined',
): Promise<void> {
  const { rowCount } = await database.query(
    `UPDATE staged_transactions SET status = $3, resolved_at = now(), resolved_by_user_id = $4
     WHERE company_id = $1 AND id = $2 AND status = 'pending'`,
    [companyId, id, status, userId],
  );
  if (!rowCount) throw alreadyResolved();
}

/** Puts a prepared check into the books as it stands. */
export async function approveItem(
  { companyId, userId }: Author,
  role: string,
  id: number,
): Promise<{ id: number; reopenedYears: ReopenedYear[] }> {
  await settleSavedItems(companyId);
  return journalTransaction(async (client) => {
    const { request_key } = await findPending(client, companyId, id);
    const request = { companyId, request_key, content: { approves: id } };
    return answerOnce(client, request, async () => {
      const item = await findPending(client, companyId, id, 'FOR NO KEY UPDATE');
      const posted = await postTyped(client, companyId, { userId, role }, readCheck(item));
      await client.query(
        `UPDATE staged_transactions SET status = 'approved', resolved_at = now(), resolved_by_user_id = $2,
           result_transaction_id = $3
         WHERE id = $1`,
        [id, userId, posted.id],
      );
      return posted;
    });
  });
}

/** Their form was saved, but its window closed before it could say so. */
export async function settleSavedItems(companyId: number | null = null): Promise<void> {
  await database.query(
    `UPDATE staged_transactions item SET status = 'approved', resolved_at = saved.created_at
     FROM request_keys saved
     WHERE item.status = 'pending' AND (item.company_id = $1 OR $1::integer IS NULL)
       AND saved.company_id = item.company_id AND saved.request_key = item.request_key`,
    [companyId],
  );
}

async function findPending(
  client: Runner,
  companyId: number,
  id: number,
  lock: '' | 'FOR NO KEY UPDATE' = '',
): Promise<StagedItem> {
  const { rows } = await client.query<StagedItem>(
    `SELECT * FROM staged_transactions WHERE company_id = $1 AND id = $2 AND status = 'pending' ${lock}`,
    [companyId, id],
  );
  if (!rows[0]) throw alreadyResolved();
  return rows[0];
}

const alreadyResolved = () => notFound('Staged item not found or already resolved');

/** Nothing is guessed: what doesn't say its accounts is completed in its form. */
function readCheck({ action_type, payload }: StagedItem): EntryBody {
  if (action_type !== 'open_check_modal')
    throw badRequest('One-click approve is not available for this item type yet. Use View to complete it.');
  const given: Record<string, any>[] = Array.isArray(payload.entries) ? payload.entries.map(fieldsOf) : [];
  const lines = given.filter((line) => line.account_id);
  const has = (side: 'debit' | 'credit') => lines.some((line) => (toCents(line[side]) ?? 0) > 0);
  if (lines.length < 2 || !has('debit') || !has('credit'))
    throw badRequest('This staged check is missing account details. Use View to complete it before approving.');
  const { vendor_name, vendor_id, memo, document } = payload;
  const reference = payload.reference_number || null;
  return readEntryBody({
    // The class, the address and whatever else its form holds.
    ...fieldsOf(document),
    transaction_date: payload.transaction_date || todayLocal(),
    description: payload.description || memo || (vendor_name ? `Check to ${vendor_name}` : 'Check'),
    reference_number: reference,
    // It gets its number when it is printed, like every check that nobody has written by hand.
    print_later: reference === null,
    transaction_type: 'Check',
    entity_type: payload.entity_type || (vendor_id ? 'vendor' : null),
    entity_id: payload.entity_id || vendor_id || null,
    entries: lines,
  });
}

// Accounts that hold what an import could not place, until somebody says where it belongs.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseInUse } from '../../../frame/server/conflicts.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  invalidateReportCache,
  journalTransaction,
  recomputeAccountBalances,
} from '../../../ledger/server/journal/balances.ts';
import { openDays, readIncome, reopenYears } from '../../../ledger/server/year-end/closings.ts';
import type { SuspenseAccount, SuspenseListing } from '../../common/migration-answers.ts';
import { settleDocuments } from '../documents/settling.ts';
import { isSuspense, keepAccountChoices, readAccountFinder, sourceNameOf, suspenseTag } from './accounts.ts';
import { isControlType } from './control-accounts.ts';

/**
 * Suspense accounts are known by the tag in their name alone, sought anywhere in it after the name
 * is put in upper case, so the tag itself must have no small letters. The LEFT JOIN keeps accounts
 * without lines, which count 0 and have totals of 0.
 */
export async function listSuspense(companyId: number): Promise<SuspenseListing> {
  const { rows } = await database.query<Omit<SuspenseAccount, 'original_name' | 'suggested_target'>>(
    `SELECT account.id, account_name, account_type, COALESCE(balance, 0)::float8 AS balance, count(line.id)::integer AS transaction_count,
       COALESCE(sum(debit), 0)::float8 AS total_debits, COALESCE(sum(credit), 0)::float8 AS total_credits
     FROM accounts account LEFT JOIN transaction_entries line ON line.account_id = account.id
     WHERE account.company_id = $1 AND strpos(upper(account_name), $2) > 0
     GROUP BY account.id ORDER BY account_name`,
    [companyId, suspenseTag],
  );
  // The finder is asked for the name without the tag. It may well answer with the suspense account
  // itself, which is no target, so the suggestion is null then as it is when nothing is found.
  const finder = await readAccountFinder(database, companyId);
  const suspenseAccounts = rows.map((row) => {
    const original_name = sourceNameOf(row.account_name);
    const found = finder.find(original_name);
    const suggested_target =
      found && found.id !== row.id
        ? { id: found.id, account_name: found.account_name, account_type: found.account_type }
        : null;
    return { ...row, original_name, suggested_target };
  });
  const { rows: availableAccounts } = await database.query(
    `SELECT id, account_name, account_type, account_number FROM accounts
     WHERE company_id = $1 AND is_active IS NOT FALSE AND strpos(upper(account_name), $2) = 0
     ORDER BY account_type, account_name`,
    [companyId, suspenseTag],
  );
  return { success: true, suspenseAccounts, availableAccounts };
}

export interface ResolvedSuspense {
  entriesMoved: number;
  suspenseDeleted: boolean;
}

/** Each mapping by itself: what was moved before stays so when a later one is refused. */
export async function resolveSuspense(author: Author, body: unknown): Promise<ResolvedSuspense[]> {
  // The whole list goes through fieldsOf before the first transaction begins, while the ids are
  // read mapping by mapping. Only a literal true deletes the account; a text "true" does not.
  const { mappings } = fieldsOf(body);
  if (!Array.isArray(mappings) || mappings.length === 0) throw badRequest('mappings must be a list of accounts');
  const results: ResolvedSuspense[] = [];
  for (const mapping of mappings.map(fieldsOf)) {
    const [from, to] = [readId(mapping.suspenseAccountId), readId(mapping.targetAccountId)];
    results.push(
      await journalTransaction((client) => resolve(client, author, from, to, mapping.deleteSuspense === true)),
    );
  }
  return results;
}

interface HeldAccount {
  id: number;
  account_name: string;
  account_type: string;
  is_active: boolean | null;
  is_trust_account: boolean;
}

/**
 * Checks both accounts, moves the lines, remembers the choice and only then tries to delete. The
 * order counts: lines or documents that still point to the suspense account would keep it from
 * being deleted.
 */
async function resolve(
  client: Transaction,
  author: Author,
  from: number | null,
  to: number | null,
  deletes: boolean,
): Promise<ResolvedSuspense> {
  const { companyId, actor } = author;
  // Both rows stay locked until the transaction ends, in the order of their ids, so that two
  // people who resolve the same accounts don't wait for each other. NO KEY still lets others
  // insert lines that refer to these accounts.
  const { rows } = await client.query<HeldAccount>(
    `SELECT id, account_name, account_type, is_active, is_trust_account FROM accounts
     WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, [from, to]],
  );
  // Rows come by id and not as asked, so each is looked up again. A null id matches nothing and
  // ends as not found. One id given twice gets through here, and is refused below because a target
  // may not be a suspense account.
  const [suspense, target] = [from, to].map((id) => rows.find((account) => account.id === id));
  if (!suspense || !target) throw notFound('Account not found');
  if (!isSuspense(suspense.account_name))
    throw badRequest(`${suspense.account_name} is no suspense account of an import`);
  if (isSuspense(target.account_name) || target.is_active === false)
    throw badRequest(`${target.account_name} cannot take these entries. Choose an active account of your chart.`);
  if (target.is_trust_account)
    throw badRequest(`${target.account_name} holds clients' money, which only their ledgers move`);
  const entryIds = await moveLines(client, companyId, suspense.id, target.id);
  await keepAccountChoices(client, companyId, new Map([[sourceNameOf(suspense.account_name), target.id]]));
  const suspenseDeleted = deletes && (await deleteSuspense(client, suspense));
  const summary = `${entryIds.length} lines moved from ${suspense.account_name} to ${target.account_name}`;
  auditChange(client, companyId, actor, 'account', target.id, 'update', summary);
  await invalidateReportCache(companyId, client);
  // Lines on a receivable or a payable may stand for documents.
  if (isControlType(target.account_type)) await settleDocuments(client, author);
  return { entriesMoved: entryIds.length, suspenseDeleted };
}

/**
 * Callers must have checked that both accounts belong to the company: the updates go by the id of
 * the account alone. Returns one entry id per moved line, so an entry with two such lines is in it
 * twice.
 */
async function moveLines(client: Transaction, companyId: number, from: number, to: number): Promise<number[]> {
  // Read before the update, after which no line would be left on the old account to tell its days.
  const { rows: days } = await client.query<{ day: string }>(
    'SELECT DISTINCT transaction_date AS day FROM transaction_entries WHERE account_id = $1',
    [from],
  );
  if (days.length === 0) return [];
  const isClosed = await openDays(
    client,
    companyId,
    days.map(({ day }) => day),
    'edit',
  );
  const { rows } = await client.query<{ transaction_id: number }>(
    'UPDATE transaction_entries SET account_id = $2 WHERE account_id = $1 RETURNING transaction_id',
    [from, to],
  );
  const entryIds = rows.map((row) => row.transaction_id);
  if (isClosed) {
    // Read after the update, so the moved lines already stand on the target. What the same entries
    // hold on other accounts has not changed and is left out. The Set names each entry once,
    // however many of its lines moved.
    const income = (await readIncome(client, [...new Set(entryIds)])).filter((change) => change.account_id === to);
    if (income.length > 0) await reopenYears(client, companyId, income, [...new Set(entryIds)]);
  }
  // Documents and payments name accounts of their own beside the journal. They have to follow, or
  // they would disagree with their entries and keep the suspense account in use.
  for (const table of ['invoice_items', 'bill_items'])
    await client.query(`UPDATE ${table} SET account_id = $2 WHERE account_id = $1`, [from, to]);
  await client.query('UPDATE customer_payments SET deposit_to_account_id = $2 WHERE deposit_to_account_id = $1', [
    from,
    to,
  ]);
  await client.query('UPDATE bill_payments SET payment_account_id = $2 WHERE payment_account_id = $1', [from, to]);
  recomputeAccountBalances(client, [from, to]);
  return entryIds;
}

async function deleteSuspense(client: Transaction, { id, account_name }: HeldAccount): Promise<boolean> {
  // Made before the attempt, so that the catch can tell this very refusal from other errors by
  // identity.
  const inUse = badRequest(`${account_name} is still used by other records`);
  try {
    // PostgreSQL gives up a whole transaction after a failed statement. The savepoint confines
    // that to the DELETE, so an account that is still in use stays and the moved lines stay moved.
    await client.savepoint(() => refuseInUse(inUse, () => client.query('DELETE FROM accounts WHERE id = $1', [id])));
    return true;
  } catch (error) {
    if (error !== inUse) throw error;
    return false;
  }
}

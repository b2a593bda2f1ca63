/*
 * Answers the requests about bank lines in review: the list with its counts, a person's
 * assignment, the clearing of accepted lines, the bank accounts and the statistics. Each handler
 * passes on the companyId it is given, which confines the queries to that company's rows.
 * Assigning takes several statements and so runs in one transaction, while clearing is a single
 * UPDATE.
 */
import { database, query } from '../../../frame/server/database.ts';
import { type Route, readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { LinkedBankAccount } from '../../common/bank-review.ts';
import { assignLines, readAssignment } from './assignments.ts';
import { readConfidenceStats } from './confidence-stats.ts';
import { listBankLines } from './line-list.ts';

export const lineRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/transaction-matching/pending',
    handle: ({ companyId, query }) => listBankLines(companyId, query.stage, query.limit),
  },
  {
    method: 'PATCH',
    path: '/api/transaction-matching/pending/:id',
    failure: 'Failed to update transaction',
    handle: async ({ companyId, params, body }) => {
      // Read before the transaction opens: a body without any known field is refused there.
      const assignment = readAssignment(body);
      const id = readId(params.id);
      // Without an id the list is empty, and the UPDATE then touches no row.
      await journalTransaction((client) => assignLines(client, companyId, id === null ? [] : [id], assignment));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/clear-accepted',
    failure: 'Failed to clear accepted transactions',
    handle: async ({ companyId }) => {
      // The rows stay in the table but leave the 'accepted' view, which reads 'imported' alone. A
      // second call finds none left.
      const { rowCount } = await query(
        "UPDATE pending_transactions SET status = 'archived' WHERE company_id = $1 AND status = 'imported'",
        [companyId],
      );
      return { success: true, clearedCount: rowCount };
    },
  },
  {
    method: 'GET',
    path: '/api/linked-bank-accounts',
    failure: 'Failed to fetch bank accounts',
    handle: ({ companyId }) => listLinkedAccounts(companyId),
  },
  {
    method: 'GET',
    path: '/api/transaction-matching/confidence-stats',
    handle: ({ companyId }) => readConfidenceStats(companyId),
  },
];

async function listLinkedAccounts(companyId: number): Promise<LinkedBankAccount[]> {
  // ORDER BY names the table's column, not the answered one: accounts without a number are NULL
  // there and come last, where the empty text would put them first.
  const { rows } = await database.query<LinkedBankAccount>(
    `SELECT id, account_name AS name, COALESCE(account_number, '') AS account_number FROM accounts
     WHERE company_id = $1 AND (is_bank_account OR account_type = 'Bank') AND is_active
     ORDER BY accounts.account_number, account_name`,
    [companyId],
  );
  return rows;
}

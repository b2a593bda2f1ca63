// Books of a non-profit, for tests of whatever donors have restricted.
import { query as readRows } from '../../app/frame/server/database.ts';
import { type AccountName, openBooks } from './books.ts';
import { readStatement } from './reports.ts';
import type { CompanySession } from './session.ts';

export async function openFunds(books: CompanySession) {
  const { companyId, accounts } = await openBooks(books.companyId);
  /** Posts an entry that may belong to a restriction. */
  const book = async (date: string, debit: AccountName, credit: AccountName, amount: number, restriction?: number) => {
    const answer = await books.post('/api/transactions', {
      transaction_date: date,
      donor_restriction_id: restriction,
      entries: [
        { account_id: accounts[debit], debit: amount },
        { account_id: accounts[credit], credit: amount },
      ],
    });
    if (answer.status >= 300) throw new Error(JSON.stringify(answer.body));
    return answer.body.id as number;
  };
  const restrict = async (name: string, further: object = {}) =>
    (await books.post('/api/donor-restrictions', { name, restriction_type: 'purpose', ...further })).body.id as number;
  /** The balance sheet of all books, or of one restriction. It fails when it is out of balance. */
  const sheet = async (asOfDate: string, restriction?: number) => {
    const { rows } = await readRows(
      `SELECT dimension_id, id AS value_id FROM tracking_dimension_values
       WHERE legacy_id = $1 AND legacy_kind = 'donor_restriction'`,
      [restriction ?? null],
    );
    const query: Record<string, string> = { asOfDate };
    if (restriction !== undefined) query.tracking_filters = JSON.stringify(rows);
    return readStatement(companyId, 'balance-sheet', query);
  };
  return { companyId, accounts, book, restrict, sheet };
}

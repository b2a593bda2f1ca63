// A company with bank lines to review, for tests of matching. Lines are known by their descriptions.
import { stageBankLines } from '../../app/banking/server/staging/stage-lines.ts';
import { toCents } from '../../app/frame/common/money.ts';
import { query, transaction } from '../../app/frame/server/database.ts';
import type { BankLineInReview, BankLineList } from '../../app/matching/common/bank-review.ts';
import { type AccountName, openBooks } from './books.ts';
import type { Answer, Session } from './session.ts';

type Line = [date: string, amount: number, description: string, reference?: string];

/**
 * Every helper below works in the one company made here. Tests name lines by description, and the
 * helpers look up the ids that the routes want.
 */
export async function openReview(owner: Session) {
  const books = await owner.createCompany();
  const { companyId } = books;
  // This deletes the accounts the new company came with and puts the small chart in their place,
  // so it has to run before anything is posted.
  const { accounts } = await openBooks(companyId);
  const list = async (stage = ''): Promise<BankLineList> =>
    (await books.get(`/api/transaction-matching/pending?stage=${stage}`)).body;
  // Asks for one list after the other and takes the first match, so a test should give each line a
  // description of its own. An unknown one throws.
  const find = async (description: string): Promise<BankLineInReview> => {
    for (const stage of ['', 'accepted', 'ignored']) {
      const line = (await list(stage)).transactions.find((each) => each.source_description === description);
      if (line) return line;
    }
    throw new Error(`There is no line ${description}`);
  };
  const idOf = async (description: string) => (await find(description)).id;
  const post = (path: string, body: object = {}): Promise<Answer> =>
    books.post(`/api/transaction-matching/${path}`, body);

  return {
    books,
    companyId,
    accounts,
    list,
    find,
    post,
    /** Stages lines as a statement of the account brings them. */
    bring: (account: AccountName, lines: readonly Line[]) =>
      transaction((client) =>
        stageBankLines(
          client,
          companyId,
          { type: 'csv', ledgerAccountId: accounts[account] },
          lines.map(([date, amount, description, reference]) => {
            return { date, cents: toCents(amount)!, description, reference };
          }),
        ),
      ),
    // `fields` is spread last, so an `assigned_account_id` in it would replace the one found by
    // name.
    assign: async (description: string, account: AccountName, fields: object = {}) =>
      books.patch(`/api/transaction-matching/pending/${await idOf(description)}`, {
        assigned_account_id: accounts[account],
        ...fields,
      }),
    // All ids are looked up before anything is sent: one unknown description rejects the call, and
    // no line is confirmed.
    confirm: async (action: 'accept' | 'ignore', descriptions: readonly string[], fields: object = {}) =>
      post('confirm', {
        action,
        pending_transaction_ids: await Promise.all(descriptions.map(idOf)),
        ...fields,
      }),
    /** For the routes that name a line in their path, such as 'undo'. */
    act: async (path: string, description: string, body: object = {}) =>
      post(`${path}/${await idOf(description)}`, body),
    /** What became of all lines, as 'description: status or stage'. */
    states: async (): Promise<Record<string, string>> => {
      // Reads the table, not the lists. A row with status 'pending' and match_stage 'accepted'
      // gives 'accepted'; with any other status, the status itself is given.
      const { rows } = await query<{ description: string; state: string }>(
        `SELECT source_description AS description, CASE status WHEN 'pending' THEN match_stage ELSE status END AS state
         FROM pending_transactions WHERE company_id = $1 ORDER BY id`,
        [companyId],
      );
      // Where two lines share a description, the one with the higher id wins.
      return Object.fromEntries(rows.map(({ description, state }) => [description, state]));
    },
  };
}

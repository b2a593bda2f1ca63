// The entries behind a member's figure on one account, each with as much of its amount as is the member's.
import { centsToNumber } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import { incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import type { CountedLines } from '../../../reports/common/ledgers.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { findAccount } from '../../../reports/server/ledger/general-ledger.ts';
import { type Dimension, dimensions, unassignedKey } from '../../common/profitability/profitability.ts';
import { memberLinesSql } from './line-members.ts';
import { idOfKey, recordsSql } from './member-records.ts';
import { readPeriod } from './profitability.ts';

/** More would take long to draw, and nobody reads them beside a figure. */
const mostLines = 500;

type LinesCall = Pick<CompanyCall, 'companyId' | 'userRole' | 'query'>;

/**
 * Gives the lines that make up one member's amount on one account in a period. It is not async, so
 * a refused request throws at the call itself, before a snapshot is opened.
 */
export function readMemberEntries({ companyId, userRole, query }: LinesCall): Promise<CountedLines> {
  // Taking the entry from the list, not the text from the request, matters because the dimension
  // selects pieces of SQL below.
  const dimension = dimensions.find((each) => each === query.dimension);
  const accountId = readId(query.account_id);
  if (!dimension || accountId === null) throw badRequest('dimension and account_id are required');
  const { from, to } = readPeriod(query);
  // Null stands for what belongs to nobody and is a valid choice; undefined means that the key
  // can't be read.
  const member = query.key === unassignedKey ? null : idOfKey(dimension, query.key ?? '');
  if (member === undefined) throw badRequest('key names no member');
  return reportSnapshot(async (client) => {
    const account = await findAccount(client, companyId, accountId);
    const journal = journalFor(userRole);
    // The first four parameters are in the order memberLinesSql expects; the account and the
    // member follow as $5 and $6. Shares are summed per entry before rounding: two of 3.334 make
    // 6.67, not twice 3.33. The journal for the user's role decides which entries and lines may
    // show. One row beyond the limit is fetched to learn whether there are more.
    const { rows } = await client.query<Omit<CountedLines['lines'][number], 'debit' | 'credit'> & { cents: number }>(
      `SELECT entry.id, entry.id AS "transactionId", transaction_date AS date, transaction_type AS type,
         reference_number AS number, ${partyNameSql} AS name, description AS memo, cents
       FROM (
         SELECT entry_id, round((sum(amount) * 100)::numeric)::float8 AS cents
         FROM (${memberLinesSql(dimension, 'account.id = $5')}) line
         WHERE ${isMemberSql(dimension)}
         GROUP BY entry_id
       ) share JOIN ${journal.entries} entry ON entry.id = entry_id
       WHERE cents <> 0 AND EXISTS (
         SELECT FROM ${journal.lines} line WHERE line.transaction_id = entry.id AND line.account_id = $5)
       ORDER BY transaction_date DESC, entry.id DESC LIMIT ${mostLines + 1}`,
      [companyId, incomeStatementTypes, from, to, accountId, member],
    );
    // Amounts are credits less debits, so 2500 cents become a credit of 25 and -2500 a debit of
    // 25, with 0 on the other side.
    const lines = rows.slice(0, mostLines).map(({ cents, ...line }) => {
      return { ...line, debit: centsToNumber(Math.max(-cents, 0)), credit: centsToNumber(Math.max(cents, 0)) };
    });
    // Exactly 500 rows are complete; a 501st is not shown but marks the list as cut. As the newest
    // come first, the oldest are left out.
    return { account, lines, isCut: rows.length > mostLines };
  });
}

/** What names a record that is gone belongs to nobody. */
const isMemberSql = (dimension: Dimension) => `CASE WHEN $6::integer IS NOT NULL THEN member = $6
  ELSE NOT EXISTS (SELECT FROM (${recordsSql[dimension]}) record WHERE record.id = member) END`;

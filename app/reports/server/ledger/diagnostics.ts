// Why a trial balance doesn't balance. Nothing that posts through the journal can cause that; older books and repairs by hand
// can.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../../ledger/common/account-types.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import type { BalanceDiagnosis } from '../../common/ledgers.ts';
import { type ReportCall, readReportDate } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';

/** More of a kind than anybody reads. */
const mostListed = 100;

/**
 * The sums go over transaction_entries itself and not over the lines of the journal view, so the
 * role doesn't alter them; the entries that are listed do come from the role's view. One snapshot
 * keeps totals and findings comparable.
 */
export function balanceDiagnosticsHandler(call: ReportCall): Promise<BalanceDiagnosis> {
  const asOfDate = readReportDate(call, 'asOfDate') ?? todayLocal();
  const journal = journalFor(call.userRole);
  return reportSnapshot(async (client) => {
    // All three parameters are passed to every text, and PostgreSQL refuses one whose type it
    // cannot tell. That is why the stale balances mention $2 in a condition that is always true.
    const find = async <Finding>(text: string) =>
      (await client.query<Finding>(text, [call.companyId, asOfDate, mostListed])).rows;
    // An aggregate without GROUP BY answers exactly one row, even for empty books, so the first
    // row can be relied on; COALESCE turns its nulls into zeros.
    const { rows: totals } = await client.query<BalanceDiagnosis['totals']>(
      `SELECT COALESCE(sum(debit), 0)::float8 AS debit, COALESCE(sum(credit), 0)::float8 AS credit,
         COALESCE(sum(debit - credit), 0)::float8 AS difference
       FROM accounts JOIN transaction_entries line ON line.account_id = accounts.id
       WHERE accounts.company_id = $1 AND line.transaction_date <= $2`,
      [call.companyId, asOfDate],
    );
    // Take an entry of 30 December with its debit on that day and its credit on 2 January. As of
    // 31 December it is unbalanced, since only the debit is summed, and also misdated, since the
    // earlier of the two days counts. HAVING leaves no row for a balanced entry, so the lateral
    // join drops it. Stored balances carry no day, so they are compared with all lines of the
    // account.
    return {
      asOfDate,
      totals: totals[0]!,
      unbalancedTransactions: await find(
        `SELECT entry.id, entry.transaction_date AS date, description, reference_number AS number, debit, credit, difference
         FROM ${journal.entries} entry CROSS JOIN LATERAL (
           SELECT sum(debit)::float8 AS debit, sum(credit)::float8 AS credit, sum(debit - credit)::float8 AS difference
           FROM transaction_entries
           WHERE transaction_id = entry.id AND transaction_date <= $2 HAVING sum(debit) <> sum(credit)
         ) line
         WHERE entry.company_id = $1
         ORDER BY entry.transaction_date, entry.id LIMIT $3`,
      ),
      misdatedTransactions: await find(
        `SELECT DISTINCT entry.id, entry.transaction_date AS date, line.transaction_date AS "lineDate", description,
           reference_number AS number
         FROM ${journal.entries} entry JOIN transaction_entries line ON line.transaction_id = entry.id
         WHERE entry.company_id = $1 AND line.transaction_date <> entry.transaction_date
           AND least(line.transaction_date, entry.transaction_date) <= $2
         ORDER BY entry.transaction_date, entry.id LIMIT $3`,
      ),
      staleBalances: await find(
        `SELECT id, account_name AS "accountName", balance::float8 AS balance, amount::float8 AS "balanceOfLines"
         FROM accounts CROSS JOIN LATERAL (
           SELECT COALESCE(sum(CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN debit - credit ELSE credit - debit END), 0)
             AS amount
           FROM transaction_entries WHERE account_id = accounts.id
         ) line
         WHERE company_id = $1 AND $2::date IS NOT NULL AND balance <> amount ORDER BY account_name LIMIT $3`,
      ),
    };
  });
}

// The custom report: any accounts over any days, limited by dimension values and sales reps, with or without their lines.

import { centsToNumber } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { CustomReport, CustomReportLine } from '../../common/ledgers.ts';
import { sumTurnover } from '../engine/account-sums.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { type ReportCall, type ReportScope, readReportDate, readScope } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import { type Place, readPlace } from './general-ledger.ts';

/**
 * A call without a limit gets the usual size, and a limit above the largest is cut down to that
 * without an error.
 */
const usualPartSize = 500;
const largestPartSize = 5000;
/** Later than any entry. */
const noEnd = '9999-12-30';

/** `after` and `limit` lead to further parts of the lines. */
export function customReportHandler(call: ReportCall): Promise<CustomReport> {
  const { companyId, body } = call;
  const ids: unknown = body?.accountIds;
  if (!Array.isArray(ids) || ids.length === 0) throw badRequest('Please select at least one account');
  // Ids given twice fall together in the set. One that isn't among the company's accounts matches
  // nothing further down and raises no error.
  const chosen = new Set(ids.map(readId));
  const [startDate, endDate] = [readReportDate(call, 'startDate'), readReportDate(call, 'endDate')];
  // The basis stands behind the spread, so it replaces whatever basis the call asked for, while
  // filters and journal view stay.
  const scope = { ...readScope(call, 'accrual'), basis: 'accrual' as const };
  // A null start leaves the beginning open. A missing end needs a real day, because no line would
  // pass a comparison with null.
  const span = { from: startDate, to: endDate ?? noEnd };
  return reportSnapshot(async (client) => {
    // Sums, accounts and lines are read in the same snapshot, so the lines add up to the figures
    // even while others are posting.
    const turnover = await sumTurnover(client, scope, [span]);
    const accounts = (await readReportAccounts(client, companyId)).filter((account) => chosen.has(account.id));
    let [allDebits, allCredits] = [0, 0];
    const rows = accounts.map(({ id, accountName, accountNumber, accountType }) => {
      // A chosen account without turnover still gets its row, with zeros, unlike in the general
      // ledger.
      const { debit, credit } = turnover.get(id)?.[0] ?? { debit: 0, credit: 0 };
      allDebits += debit;
      allCredits += credit;
      const amounts = {
        debit: centsToNumber(debit),
        credit: centsToNumber(credit),
        netChange: centsToNumber(debit - credit),
      };
      return { id, accountName, accountNumber, accountType, ...amounts };
    });
    const totals = { debit: centsToNumber(allDebits), credit: centsToNumber(allCredits) };
    const report = { startDate, endDate, accounts: rows, totals };
    if (body.includeTransactions !== true) return report;
    const limit = Math.min(readId(body.limit) ?? usualPartSize, largestPartSize);
    const accountIds = accounts.map((account) => account.id);
    // One line more than the limit is read, only to learn whether there is a further part. With a
    // limit of 10 and 11 lines found, the tenth becomes `next` and the eleventh is left for the
    // following part; with 10 or fewer, `next` is null.
    const lines = await readLines(client, scope, accountIds, span, readPlace(body.after || undefined), limit + 1);
    const last = lines[limit - 1];
    const next = last && lines.length > limit ? `${last.transaction_date}_${last.id}` : null;
    return { ...report, transactions: lines.slice(0, limit), next };
  });
}

async function readLines(
  client: Runner,
  { filterFrom, journal }: ReportScope,
  accountIds: number[],
  { from, to }: { from: string | null; to: string },
  after: Place | null,
  count: number,
): Promise<CustomReportLine[]> {
  // Five parameters come before those of the filter, so its placeholders begin at $6; another
  // parameter has to move that number.
  const filter = filterFrom(6);
  // The limit applies before the joins, so names and descriptions are looked up for one part only;
  // the order is repeated outside, as joins don't keep it. Day and id are compared as a pair, so a
  // part can end in the middle of a day. Without a place, id 0 lets the whole first day through.
  const { rows } = await client.query<CustomReportLine>(
    `SELECT line.id, line.transaction_id, line.transaction_date, account.id AS account_id, account_name, account_type,
       entry.description, line.memo, line.debit::float8 AS debit, line.credit::float8 AS credit
     FROM (
       SELECT * FROM ${journal.lines} line
       WHERE line.account_id = ANY ($1) AND (line.transaction_date, line.id) > ($2::date, $3::integer)
         AND line.transaction_date <= $4 ${filter.sql}
       ORDER BY line.transaction_date, line.id LIMIT $5
     ) line
     JOIN accounts account ON account.id = line.account_id
     JOIN ${journal.entries} entry ON entry.id = line.transaction_id
     ORDER BY line.transaction_date, line.id`,
    [accountIds, after?.day ?? from ?? '-infinity', after?.id ?? 0, to, count, ...filter.params],
  );
  return rows;
}

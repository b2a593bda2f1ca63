// The general ledger. A year of it may hold 200,000 lines, so it begins with all accounts and their balances; the lines
// of an account are read part by part.

import { addDays } from '../../../frame/common/dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { partyNameSql } from '../../../ledger/server/transactions/journal-read.ts';
import type {
  CountedLines,
  GeneralLedger,
  GeneralLedgerAccount,
  LedgerAccount,
  LedgerLine,
  LedgerLinePage,
} from '../../common/ledgers.ts';
import { sumTurnover, type Turnover } from '../engine/account-sums.ts';
import { readCountedLines } from '../engine/cash-basis.ts';
import { readReportAccounts } from '../engine/report-accounts.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, type ReportPeriod, type ReportScope, readPeriod, readScope } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';

const usualPartSize = 200;
const largestPartSize = 5000;

// Ledgers show what was posted, whatever basis the statements are on.
export const ledgerScope = (call: ReportCall): ReportScope => ({ ...readScope(call, 'accrual'), basis: 'accrual' });

export function generalLedgerHandler(call: ReportCall): Promise<GeneralLedger> {
  const period = readPeriod(call);
  const scope = ledgerScope(call);
  // Days and scope.key tell the results of a company apart, and a period that isn't named has null
  // for its key. Anything further that the computation comes to depend on has to go into the key
  // as well.
  return cachedReport(call.companyId, 'general-ledger', async (client) => ({
    key: period.isNamed ? `gl1_${period.from}_${period.to}_${scope.key}` : null,
    compute: () => readGeneralLedger(client, scope, period),
  }));
}

export async function readGeneralLedger(
  client: Runner,
  scope: ReportScope,
  { from, to }: Pick<ReportPeriod, 'from' | 'to'>,
): Promise<GeneralLedger> {
  // Everything before the period, then the period itself; the accounts below take their turnover
  // apart in this order. For January 2025 the first span ends on 2024-12-31, so no day counts
  // twice.
  const spans = [
    { from: null, to: addDays(from, -1) },
    { from, to },
  ];
  const turnover = await sumTurnover(client, scope, spans);
  const none = { debit: 0, credit: 0 };
  const totals = { ...none };
  const accounts = (await readReportAccounts(client, scope.companyId)).flatMap((account): GeneralLedgerAccount[] => {
    const { id, accountName, accountNumber, accountType } = account;
    const [before, { debit, credit }] = (turnover.get(id) ?? [none, none]) as [Turnover, Turnover];
    const opening = before.debit - before.credit;
    // Only accounts that had nothing before and didn't move are left out. One with 45 on both
    // sides stays, although its balance is still zero.
    if (opening === 0 && debit === 0 && credit === 0) return [];
    totals.debit += debit;
    totals.credit += credit;
    // Balances are kept as debit minus credit and turned around for accounts that grow by credit:
    // sales of 500 are -500 here and are shown as 500. The two turnover columns keep their sides
    // and are never turned.
    const sign = isDebitIncreaseType(accountType) ? 1 : -1;
    return [
      {
        ...{ id, accountName, accountNumber, accountType },
        openingBalance: centsToNumber(sign * opening),
        debit: centsToNumber(debit),
        credit: centsToNumber(credit),
        closingBalance: centsToNumber(sign * (opening + debit - credit)),
      },
    ];
  });
  return {
    dateFrom: from,
    dateTo: to,
    accounts,
    totals: { debit: centsToNumber(totals.debit), credit: centsToNumber(totals.credit) },
  };
}

/** GET with `accountId`, the period and filters of the ledger, and `after` and `limit` for further parts. */
export function ledgerLinesHandler(call: ReportCall): Promise<LedgerLinePage> {
  const { query } = call;
  const accountId = readId(query.accountId);
  if (accountId === null) throw badRequest('accountId is required');
  const limit = Math.min(readId(query.limit) ?? usualPartSize, largestPartSize);
  const scope = ledgerScope(call);
  return reportSnapshot((client) =>
    readLinePage(client, scope, accountId, readPeriod(call), readPlace(query.after), limit),
  );
}

/** The same for a figure of the cash basis: lines count as far as they were paid in the period. */
export function countedLinesHandler(call: ReportCall): Promise<CountedLines> {
  const accountId = readId(call.query.accountId);
  if (accountId === null) throw badRequest('accountId is required');
  const limit = Math.min(readId(call.query.limit) ?? usualPartSize, largestPartSize);
  return reportSnapshot(async (client) => {
    const account = await findAccount(client, call.companyId, accountId);
    // This list has no further parts; the one row beyond the limit only tells that it was cut.
    const rows = await readCountedLines(client, readScope(call, 'cash'), accountId, readPeriod(call), limit + 1);
    const lines = rows.slice(0, limit).map(({ amount, ...line }) => {
      // The signed amount goes into one column: 12.50 is a debit, and -12.50 becomes a credit of
      // 12.50 beside a debit of 0.
      const cents = toCents(amount)!;
      return { ...line, debit: centsToNumber(Math.max(cents, 0)), credit: centsToNumber(Math.max(-cents, 0)) };
    });
    return { account, lines, isCut: rows.length > limit };
  });
}

/** Where a part ended: the day and the id of its last line. */
export interface Place {
  day: string;
  /**
   * Tells lines of the same day apart; the day alone would skip or repeat some of them.
   */
  id: number;
}

/**
 * `2025-01-05_17` becomes that day and id 17. Nothing, or an empty string, means the beginning,
 * and any other form is refused. The journal uses the same form with the ids of entries instead of
 * lines.
 */
export function readPlace(after: string | undefined): Place | null {
  if (!after) return null;
  const [, day, id] = /^(\d{4}-\d\d-\d\d)_(\d{1,10})$/.exec(after) ?? [];
  if (!day || !id) throw badRequest('after is no place in a ledger');
  return { day, id: Number(id) };
}

export async function readLinePage(
  client: Runner,
  scope: ReportScope,
  accountId: number,
  { from, to }: Pick<ReportPeriod, 'from' | 'to'>,
  after: Place | null,
  limit: number,
): Promise<LedgerLinePage> {
  const account = await findAccount(client, scope.companyId, accountId);
  const sign = isDebitIncreaseType(account.accountType) ? 1 : -1;
  // Without a place, the part starts behind the largest id an integer can hold on the day before
  // the period. Balance and lines then split at the same point, one with <= and the other with >,
  // so no line is lost or counted twice.
  const start = after ?? { day: addDays(from, -1), id: 2_147_483_647 };
  // Summed afresh for every part, so a further part opens with the balance on which the one before
  // it ended.
  const opening = sign * (await balanceUpTo(client, scope, accountId, start));
  const rows = await readLines(client, scope, accountId, start, to, limit + 1);
  const counted = rows.slice(0, limit);
  let balance = opening;
  const lines = counted.flatMap(({ debit, credit, isHidden, ...line }): LedgerLine[] => {
    // Hidden lines move the balance before they are dropped, so it can jump between two shown
    // lines: after 100, a hidden debit of 20 and a shown debit of 5, the reader sees 125.
    balance += sign * (toCents(debit)! - toCents(credit)!);
    if (isHidden) return [];
    return [{ ...line, debit: Number(debit), credit: Number(credit), balance: centsToNumber(balance) }];
  });
  // The place comes from the rows that were counted, not from those shown. If a part ended in
  // hidden lines, the last shown one would lead back to them, and a part of nothing but hidden
  // lines would have no place to go on from.
  const last = counted.at(-1);
  const next = last && rows.length > limit ? `${last.date}_${last.id}` : null;
  return { account, openingBalance: centsToNumber(opening), lines, next };
}

/**
 * The company is part of the condition, so the id of another company's account is refused just
 * like one that doesn't exist.
 */
export async function findAccount(client: Runner, companyId: number, accountId: number): Promise<LedgerAccount> {
  const { rows } = await client.query<LedgerAccount>(
    `SELECT id, account_name AS "accountName", account_number AS "accountNumber", account_type AS "accountType"
     FROM accounts WHERE id = $1 AND company_id = $2`,
    [accountId, companyId],
  );
  if (!rows[0]) throw notFound('Account not found');
  return rows[0];
}

/**
 * Sums debit minus credit up to and including the place, not yet turned by the account's sign. It
 * has to take the same filter and count the same lines as readLines, hidden ones too, or the
 * opening balance of a part strays from the running one.
 */
async function balanceUpTo(client: Runner, scope: ReportScope, accountId: number, place: Place): Promise<number> {
  const filter = scope.filterFrom(4);
  const { rows } = await client.query<{ amount: string }>(
    `SELECT COALESCE(sum(line.debit - line.credit), 0) AS amount FROM transaction_entries line
     WHERE line.account_id = $1 AND (line.transaction_date, line.id) <= ($2::date, $3::integer) ${filter.sql}`,
    [accountId, place.day, place.id, ...filter.params],
  );
  return toCents(rows[0]!.amount)!;
}

interface LineRow extends Omit<LedgerLine, 'debit' | 'credit' | 'balance'> {
  /**
   * The database hands these amounts over as text, which keeps them exact; they are turned into
   * cents before anything is added.
   */
  debit: string;
  credit: string;
  isHidden: boolean;
}

async function readLines(
  client: Runner,
  scope: ReportScope,
  accountId: number,
  { day, id }: Place,
  to: string,
  count: number,
): Promise<LineRow[]> {
  const filter = scope.filterFrom(6);
  // LEFT JOIN keeps a line whose entry the role's view doesn't contain; dropped here, it would be
  // missing from the running balance. The limit counts hidden lines as well, so a part may show
  // fewer lines than were asked for.
  const { rows } = await client.query<LineRow>(
    `SELECT line.id, line.transaction_id AS "transactionId", line.transaction_date AS date, entry.transaction_type AS type,
       entry.reference_number AS number, COALESCE(line.entity_name, ${partyNameSql}) AS name,
       COALESCE(line.memo, entry.description) AS memo, line.debit, line.credit,
       line.is_hidden AS "isHidden"
     FROM (
       SELECT * FROM ${scope.journal.countedLines} line
       WHERE line.account_id = $1 AND (line.transaction_date, line.id) > ($2::date, $3::integer) AND line.transaction_date <= $4
         ${filter.sql}
       ORDER BY line.transaction_date, line.id LIMIT $5
     ) line LEFT JOIN ${scope.journal.entries} entry ON entry.id = line.transaction_id
     ORDER BY line.transaction_date, line.id`,
    [accountId, day, id, to, count, ...filter.params],
  );
  return rows;
}

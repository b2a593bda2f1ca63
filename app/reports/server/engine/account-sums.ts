// The one function that sums accounts. Every statement, comparison, trend and dashboard figure calls it, so that they agree.
// It reads journal lines and never the balances kept on accounts, which are checked against it.
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { prepared, type Runner } from '../../../frame/server/database.ts';
import { incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import { readUnpaid } from './cash-basis.ts';
import type { ReportScope } from './report-scope.ts';

/** Days from the first to the last; `from` is null for everything up to the last. */
export interface Span {
  from: string | null;
  to: string;
}

/** Types of entries that move income between years instead of earning it. */
export type YearEntryType = 'Year-End Close' | 'Opening Balance';

export interface SummedSpan extends Span {
  /** Left out of income and expenses. */
  without?: readonly YearEntryType[];
  /** Counts all that was posted, in a request on the cash basis too. */
  isAccrual?: true;
}

export interface SumRequest {
  spans: readonly SummedSpan[];
  /** Those of the income statement, those of the balance sheet, both, or only these: by their ids. */
  accounts: 'income' | 'balance' | 'all' | readonly number[];
}

/** By account id, debits less credits in cents, one for each span. Accounts without lines are missing. */
export type AccountSums = Map<number, number[]>;

/**
 * On the cash basis, income and expenses of invoices, bills and credit memos count as far as these are paid. All other
 * accounts have the same sums on both.
 */
export async function sumAccounts(client: Runner, scope: ReportScope, request: SumRequest): Promise<AccountSums> {
  const { spans, accounts } = request;
  const sums: AccountSums = new Map();
  const only = typeof accounts === 'string' ? null : new Set(accounts);
  const add = (accountId: number, index: number, cents: number) => {
    if (only?.has(accountId) === false) return;
    const ofAccount = sums.get(accountId) ?? spans.map(() => 0);
    sums.set(accountId, ofAccount);
    ofAccount[index]! += cents;
  };
  const pieces = cutSpans(spans);
  for (const { account_id, piece, debit, credit } of await sumPieces(client, scope, accounts, pieces)) {
    const cents = toCents(debit)! - toCents(credit)!;
    if (cents !== 0) for (const index of pieces[piece - 1]!.spans) add(account_id, index, cents);
  }
  const types = new Set(spans.flatMap((span) => span.without ?? []));
  for (const { account_id, piece, amount, type } of await sumYearEntries(client, scope, [...types], pieces))
    for (const index of pieces[piece - 1]!.spans)
      if (spans[index]!.without?.includes(type)) add(account_id, index, 0 - toCents(amount)!);
  if (scope.basis === 'cash' && accounts !== 'balance') await takeOffUnpaid(client, scope, spans, add);
  return sums;
}

/** Days of which each belongs to the same spans. */
interface Piece extends Span {
  spans: number[];
}

/** Spans may overlap, as balances of several days do. Cut where one begins or ends, each line is read once only. */
function cutSpans(spans: readonly Span[]): Piece[] {
  const starts = [...new Set(spans.flatMap(({ from, to }) => [from ?? '', addDays(to, 1)]))].sort();
  return starts.slice(0, -1).flatMap((start, index) => {
    const to = addDays(starts[index + 1]!, -1);
    const covering = [...spans.keys()].filter((each) => (spans[each]!.from ?? '') <= start && to <= spans[each]!.to);
    return covering.length > 0 ? [{ from: start || null, to, spans: covering }] : [];
  });
}

/** What accounts were debited and credited, in cents. */
export interface Turnover {
  debit: number;
  credit: number;
}

/**
 * For ledgers, which show all that was posted: by account id, one for each of these spans, which don't overlap. Accounts
 * without lines are missing.
 */
export async function sumTurnover(
  client: Runner,
  scope: ReportScope,
  spans: readonly Span[],
): Promise<Map<number, Turnover[]>> {
  const turnover = new Map<number, Turnover[]>();
  for (const { account_id, piece, debit, credit } of await sumPieces(client, scope, 'all', spans)) {
    const ofAccount = turnover.get(account_id) ?? spans.map(() => ({ debit: 0, credit: 0 }));
    turnover.set(account_id, ofAccount);
    ofAccount[piece - 1] = { debit: toCents(debit)!, credit: toCents(credit)! };
  }
  return turnover;
}

interface PieceSum {
  account_id: number;
  /** Counted from 1. */
  piece: number;
  debit: string;
  credit: string;
}

async function sumPieces(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  accounts: SumRequest['accounts'],
  pieces: readonly Span[],
): Promise<PieceSum[]> {
  const filter = filterFrom(7);
  const [isIncome, ids] =
    typeof accounts === 'string' ? [accounts === 'all' ? null : accounts === 'income', null] : [null, accounts];
  const params = [companyId, ...daysOf(pieces), incomeStatementTypes, isIncome, ids, ...filter.params];
  // Account by account the index answers it. A filter asks for more of the lines, so it may choose where to begin.
  const { rows } = await client.query<PieceSum>(
    filter.sql === '' ? plainStatement : filteredStatement(filter.sql),
    params,
  );
  return rows;
}

const daysOf = (pieces: readonly Span[]) => [
  pieces.map((piece) => piece.from ?? '-infinity'),
  pieces.map((piece) => piece.to),
];

const isAskedFor = `($5::boolean IS NULL OR (account_type = ANY ($4::text[])) = $5)
    AND ($6::integer[] IS NULL OR account.id = ANY ($6))`;

// Two sums take less time than one of differences.
const plainStatement = prepared(`
  SELECT account.id AS account_id, piece, line.debit, line.credit
  FROM accounts account
  CROSS JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
  CROSS JOIN LATERAL (
    SELECT sum(debit) AS debit, sum(credit) AS credit FROM transaction_entries
    WHERE account_id = account.id AND transaction_date BETWEEN first_day AND last_day
  ) line
  WHERE account.company_id = $1 AND ${isAskedFor} AND line.debit IS NOT NULL`);

const filteredStatement = (filter: string) => `
  SELECT account.id AS account_id, piece, sum(line.debit) AS debit, sum(line.credit) AS credit
  FROM accounts account
  JOIN transaction_entries line ON line.account_id = account.id
  JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
    ON line.transaction_date BETWEEN first_day AND last_day
  WHERE account.company_id = $1 AND ${isAskedFor} ${filter}
  GROUP BY account.id, piece`;

interface YearEntrySum extends Pick<PieceSum, 'account_id' | 'piece'> {
  type: YearEntryType;
  amount: string;
}

async function sumYearEntries(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  types: readonly YearEntryType[],
  pieces: readonly Piece[],
): Promise<YearEntrySum[]> {
  if (types.length === 0) return [];
  const filter = filterFrom(6);
  const { rows } = await client.query<YearEntrySum>(
    filter.sql === '' ? yearEntries : yearEntriesStatement(filter.sql),
    [companyId, ...daysOf(pieces), types, incomeStatementTypes, ...filter.params],
  );
  return rows;
}

const yearEntriesStatement = (filter: string) => `
  SELECT line.account_id, piece, entry.transaction_type AS type, sum(line.debit - line.credit) AS amount
  FROM transactions entry
  JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
    ON entry.transaction_date BETWEEN first_day AND last_day
  JOIN transaction_entries line ON line.transaction_id = entry.id
  JOIN accounts account ON account.id = line.account_id AND account_type = ANY ($5)
  WHERE entry.company_id = $1 AND entry.transaction_type IN ('Year-End Close', 'Opening Balance')
    AND entry.transaction_type = ANY ($4) ${filter}
  GROUP BY line.account_id, piece, entry.transaction_type`;

// Planned anew each time, it would take longer than it runs: there are few such entries.
const yearEntries = prepared(yearEntriesStatement(''));

/** What is unpaid at the end of a span doesn't count yet; what was unpaid before it and was paid since, does. */
async function takeOffUnpaid(
  client: Runner,
  scope: ReportScope,
  spans: readonly SummedSpan[],
  add: (accountId: number, index: number, cents: number) => void,
): Promise<void> {
  const before = spans.map(({ from }) => from && addDays(from, -1));
  const isMeant = (_: unknown, index: number) => !spans[index]!.isAccrual;
  const ends = [...spans.map((span) => span.to).filter(isMeant), ...before.filter(isMeant)];
  const days = [...new Set(ends)].filter((day) => day !== null).sort();
  const isSinceFirst = spans.every(({ from, isAccrual }) => isAccrual || from !== null);
  for (const [accountId, unpaid] of await readUnpaid(client, scope, days, isSinceFirst)) {
    spans.forEach(({ to, isAccrual }, index) => {
      if (isAccrual) return;
      const earlier = before[index] ? unpaid[days.indexOf(before[index])]! : 0;
      add(accountId, index, earlier - unpaid[days.indexOf(to)]!);
    });
  }
}

// The one function that sums accounts. Every statement, comparison, trend and dashboard figure calls it, so that they agree.
// It reads journal lines and never the balances kept on accounts, which are checked against it.
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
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
  /** Those of the income statement, those of the balance sheet, or both. */
  accounts: 'income' | 'balance' | 'all';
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
  const add = (accountId: number, index: number, cents: number) => {
    const ofAccount = sums.get(accountId) ?? spans.map(() => 0);
    sums.set(accountId, ofAccount);
    ofAccount[index]! += cents;
  };
  const pieces = cutSpans(spans);
  for (const { account_id, piece, amount } of await sumPieces(client, scope, accounts, pieces))
    for (const index of pieces[piece - 1]!.spans) add(account_id, index, toCents(amount)!);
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

interface PieceSum {
  account_id: number;
  /** Counted from 1. */
  piece: number;
  amount: string;
}

async function sumPieces(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  accounts: SumRequest['accounts'],
  pieces: readonly Piece[],
): Promise<PieceSum[]> {
  const filter = filterFrom(6);
  const isIncome = accounts === 'all' ? null : accounts === 'income';
  const params = [companyId, ...daysOf(pieces), incomeStatementTypes, isIncome, ...filter.params];
  // Account by account the index answers it. A filter asks for more of the lines, so it may choose where to begin.
  const { rows } = await client.query<PieceSum>(
    filter.sql === '' ? plainStatement : filteredStatement(filter.sql),
    params,
  );
  return rows;
}

const daysOf = (pieces: readonly Piece[]) => [
  pieces.map((piece) => piece.from ?? '-infinity'),
  pieces.map((piece) => piece.to),
];

const isAskedFor = '($5::boolean IS NULL OR (account_type = ANY ($4::text[])) = $5)';

const plainStatement = `
  SELECT account.id AS account_id, piece, line.amount
  FROM accounts account
  CROSS JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
  CROSS JOIN LATERAL (
    SELECT sum(debit - credit) AS amount FROM transaction_entries
    WHERE account_id = account.id AND transaction_date BETWEEN first_day AND last_day
  ) line
  WHERE account.company_id = $1 AND ${isAskedFor} AND line.amount <> 0`;

const filteredStatement = (filter: string) => `
  SELECT account.id AS account_id, piece, sum(line.debit - line.credit) AS amount
  FROM accounts account
  JOIN transaction_entries line ON line.account_id = account.id
  JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
    ON line.transaction_date BETWEEN first_day AND last_day
  WHERE account.company_id = $1 AND ${isAskedFor} ${filter}
  GROUP BY account.id, piece`;

async function sumYearEntries(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  types: readonly YearEntryType[],
  pieces: readonly Piece[],
): Promise<(PieceSum & { type: YearEntryType })[]> {
  if (types.length === 0) return [];
  const filter = filterFrom(6);
  const { rows } = await client.query<PieceSum & { type: YearEntryType }>(
    `SELECT line.account_id, piece, entry.transaction_type AS type, sum(line.debit - line.credit) AS amount
     FROM transactions entry
     JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
       ON entry.transaction_date BETWEEN first_day AND last_day
     JOIN transaction_entries line ON line.transaction_id = entry.id
     JOIN accounts account ON account.id = line.account_id AND account_type = ANY ($5)
     WHERE entry.company_id = $1 AND entry.transaction_type IN ('Year-End Close', 'Opening Balance')
       AND entry.transaction_type = ANY ($4) ${filter.sql}
     GROUP BY line.account_id, piece, entry.transaction_type`,
    [companyId, ...daysOf(pieces), types, incomeStatementTypes, ...filter.params],
  );
  return rows;
}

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
  for (const [accountId, unpaid] of await readUnpaid(client, scope, days)) {
    spans.forEach(({ to, isAccrual }, index) => {
      if (isAccrual) return;
      const earlier = before[index] ? unpaid[days.indexOf(before[index])]! : 0;
      add(accountId, index, earlier - unpaid[days.indexOf(to)]!);
    });
  }
}

/** The debits of each account in these days, in cents. What is credited there follows from `sumAccounts`. */
export async function sumDebits(
  client: Runner,
  { companyId, filterFrom }: ReportScope,
  span: Span,
): Promise<Map<number, number>> {
  const filter = filterFrom(4);
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT line.account_id, sum(line.debit) AS amount
     FROM accounts account JOIN transaction_entries line ON line.account_id = account.id
     WHERE account.company_id = $1 AND line.transaction_date BETWEEN $2 AND $3 AND line.debit > 0 ${filter.sql}
     GROUP BY line.account_id`,
    [companyId, span.from ?? '-infinity', span.to, ...filter.params],
  );
  return new Map(rows.map((row) => [row.account_id, toCents(row.amount)!]));
}

// Whether the books have changed since a pack was made of them. Digests tell what has: the journal, what is paid where a report
// goes by that, the dates and totals of invoices and bills, and the budget. They go by what statements show, so that reconciling,
// approving, printing or closing the year leaves them as they were, and an entry that was voided again, too.
import { hash } from 'node:crypto';
import { findBudget } from '../../../cfo/server/budgets/budgets.ts';
import { addDays } from '../../../frame/common/dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { isPayableSql } from '../../../purchases/server/bills/bill-kind.ts';
import { paidPartsSql } from '../../../reports/server/engine/cash-basis.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';

export interface PackDays {
  periodStart: string;
  periodEnd: string;
  asOf: string;
}

/** Only what the pack's reports have read. */
export interface Fingerprint {
  journal: string;
  /** On the cash basis, applying a payment to another invoice moves income without an entry. */
  payments?: string;
  documents?: string;
  /** With the budgets that were asked for; null is the one that suits the period best. */
  budget?: { asked: (number | null)[]; digest: string };
}

const readsDocuments = new Set(['ar_aging_summary', 'ap_aging_summary', 'risk_summary']);

export const lastDayOf = ({ periodEnd, asOf }: PackDays): string => (asOf > periodEnd ? asOf : periodEnd);

/** Of what these reports read, by the keys of the catalogue. */
export async function computeFingerprint(
  client: Runner,
  companyId: number,
  days: PackDays,
  reports: readonly { base: string; budgetId?: number | undefined }[],
  isOnCashBasis: boolean,
): Promise<Fingerprint> {
  const last = lastDayOf(days);
  const budgeted = reports.filter(({ base }) => base === 'profit_loss_vs_budget');
  const asked = budgeted.map(({ budgetId }) => budgetId ?? null);
  return {
    journal: (await digestJournal(client, companyId, [last])).get(last)!,
    ...(isOnCashBasis && { payments: (await digestPayments(client, companyId, [last])).get(last)! }),
    ...(reports.some(({ base }) => readsDocuments.has(base)) && {
      documents: (await digestDocuments(client, companyId, [last])).get(last)!,
    }),
    ...(asked.length > 0 && { budget: { asked, digest: await digestBudgets(client, companyId, days, asked) } }),
  };
}

/** Products of two remainders fit into 64 bits. */
const modulus = 2_147_483_647;

/** Of `line`: each amount as often as its day, class and location say. */
const weightedSum = (tags: string) => `(sum(((line.debit - line.credit) * 100)::bigint % ${modulus} * (hashint8extended(
  (line.transaction_date - DATE '2000-01-01')::bigint, ${tags}) % ${modulus})) % ${modulus})::integer`;

const tagsOfLine = 'COALESCE(line.class_id, 0)::bigint * 4294967296 + COALESCE(line.location_id, 0)';

/** Account by account the index finds the lines, and answers by itself where the company has no tags. */
const linesStatement = (tags: string) => `
  SELECT account.id AS account_id, piece::integer, line.sum
  FROM accounts account
  CROSS JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
  CROSS JOIN LATERAL (
    SELECT ${weightedSum(tags)} AS sum FROM transaction_entries line
    WHERE account_id = account.id AND transaction_date BETWEEN first_day AND last_day
  ) line
  WHERE account.company_id = $1 AND line.sum IS NOT NULL`;

const closingsStatement = `
  SELECT account_id, piece::integer, ${weightedSum(tagsOfLine)} AS sum
  FROM transactions entry
  JOIN unnest($2::date[], $3::date[]) WITH ORDINALITY AS days (first_day, last_day, piece)
    ON entry.transaction_date BETWEEN first_day AND last_day
  JOIN transaction_entries line ON line.transaction_id = entry.id
  WHERE entry.company_id = $1 AND entry.transaction_type = 'Year-End Close'
  GROUP BY account_id, piece`;

/** Of the lines of an account that count for the first time on a day, the first of which is 1. */
interface LineSum {
  account_id: number;
  piece: number;
  sum: number;
}

/**
 * Each amount counts as often as a number that its day, class and location give, so the sums of an account tell where money
 * has moved from one of these to another, and an entry and its reversal come to nothing. All days are read in one pass.
 */
async function digestJournal(client: Runner, companyId: number, days: readonly string[]): Promise<Map<string, string>> {
  const sorted = [...new Set(days)].sort();
  const starts = ['-infinity', ...sorted.slice(0, -1).map((day) => addDays(day, 1))];
  const params = [companyId, starts, sorted];
  const tags = (await hasTags(client, companyId)) ? tagsOfLine : '0';
  const { rows: lines } = await client.query<LineSum>(linesStatement(tags), params);
  // What a closing carried into equity was there before.
  const { rows: closings } = await client.query<LineSum>(closingsStatement, params);
  const { rows: accounts } = await client.query<{ id: number; account_type: string }>(
    'SELECT id, account_type FROM accounts WHERE company_id = $1 ORDER BY id',
    [companyId],
  );
  const news = Map.groupBy([...lines, ...closings.map((line) => ({ ...line, sum: -line.sum }))], ({ piece }) => piece);
  const sums = new Map<number, number>();
  return new Map(
    sorted.map((day, index) => {
      for (const { account_id, sum } of news.get(index + 1) ?? [])
        sums.set(account_id, (sums.get(account_id) ?? 0) + sum);
      const held = accounts.flatMap(({ id, account_type }) => {
        const rest = (sums.get(id) ?? 0) % modulus;
        return rest === 0 ? [] : [[id, account_type, String(rest < 0 ? rest + modulus : rest)]];
      });
      return [day, digest(held)];
    }),
  );
}

async function hasTags(client: Runner, companyId: number): Promise<boolean> {
  const { rows } = await client.query<{ has_tags: boolean }>(
    `SELECT EXISTS (SELECT FROM classes WHERE company_id = $1)
       OR EXISTS (SELECT FROM tracking_locations WHERE company_id = $1) AS has_tags`,
    [companyId],
  );
  return rows[0]!.has_tags;
}

const digest = (content: unknown) => hash('sha256', JSON.stringify(content), 'base64url');

/** As lines are summed: what was taken back and applied again on the same day is no news. */
async function digestPayments(
  client: Runner,
  companyId: number,
  days: readonly string[],
): Promise<Map<string, string>> {
  const sorted = [...new Set(days)].sort();
  const { rows } = await client.query<{ piece: number; sum: string }>(
    `SELECT width_bucket(day, $2::date[]) AS piece,
       sum((amount * 100)::bigint % ${modulus} * (hashtextextended(type || id, day - DATE '2000-01-01') % ${modulus})) AS sum
     FROM (${paidPartsSql('$3')}) paid WHERE day <= $3 GROUP BY piece`,
    [companyId, sorted.map((day) => addDays(day, 1)), sorted.at(-1)],
  );
  const sumUntil = (index: number) => rows.reduce((sum, row) => (row.piece <= index ? sum + BigInt(row.sum) : sum), 0n);
  return new Map(sorted.map((day, index) => [day, digest(String(sumUntil(index)))]));
}

/** In the order of the index: there are few days, and finding the place of each document among the asked ones takes longer. */
const sumOfDay = (date: string) => `sum(hashint8extended((total_amount * 100)::bigint,
  (${date} - DATE '2000-01-01')::bigint * 1048576 + (COALESCE(due_date, ${date}) - ${date})))`;

/** Invoices and bills that somebody owes. When they are paid is no news: agings show the day that they are of. */
async function digestDocuments(
  client: Runner,
  companyId: number,
  days: readonly string[],
): Promise<Map<string, string>> {
  const sorted = [...new Set(days)].sort();
  const { rows } = await client.query<{ type: string; piece: number; sum: string }>(
    `SELECT type, width_bucket(date, $2::date[]) AS piece, sum(sum) AS sum
     FROM (
       SELECT 'invoice' AS type, invoice_date AS date, ${sumOfDay('invoice_date')} AS sum
       FROM invoices WHERE company_id = $1 AND invoice_date < $3 AND ${isOwedSql()} GROUP BY invoice_date
       UNION ALL
       SELECT 'bill', bill_date, ${sumOfDay('bill_date')}
       FROM bills WHERE company_id = $1 AND bill_date < $3 AND (status = 'paid' OR ${isPayableSql()}) GROUP BY bill_date
     ) document
     GROUP BY type, piece`,
    [companyId, sorted.map((day) => addDays(day, 1)), addDays(sorted.at(-1) ?? '1900-01-01', 1)],
  );
  return new Map(
    sorted.map((day, index) => {
      const of = (type: string) =>
        rows.reduce((sum, row) => (row.type === type && row.piece <= index ? sum + BigInt(row.sum) : sum), 0n);
      return [day, digest([of('invoice'), of('bill')].map(String))];
    }),
  );
}

async function digestBudgets(
  client: Runner,
  companyId: number,
  { periodStart, periodEnd }: PackDays,
  budgets: readonly (number | null)[],
): Promise<string> {
  const read: unknown[] = [];
  for (const wanted of budgets) {
    const budget = await findBudget(client, companyId, periodStart, periodEnd, wanted);
    const { rows } = await client.query(
      `SELECT account_id, period_start, period_end, sum(amount) AS amount FROM budget_lines
       WHERE budget_id = $1 AND period_start <= $3 AND period_end >= $2
       GROUP BY account_id, period_start, period_end ORDER BY account_id, period_start, period_end`,
      [budget?.id ?? null, periodStart, periodEnd],
    );
    read.push([budget?.id ?? null, rows]);
  }
  return digest(read);
}

export interface StoredFingerprint {
  days: PackDays;
  /** As the revision keeps it; null where it keeps none. */
  fingerprint: string | null;
}

export interface Staleness {
  stale: boolean;
  closed: boolean;
  closed_period_changed: boolean;
}

/** For a whole list at once: the journal is gone through once, however many days there are. */
export const readStaleness = (companyId: number, revisions: readonly StoredFingerprint[]): Promise<Staleness[]> =>
  reportSnapshot((client) => compareAll(client, companyId, revisions));

async function compareAll(
  client: Runner,
  companyId: number,
  revisions: readonly StoredFingerprint[],
): Promise<Staleness[]> {
  const closedThrough = await readClosedThrough(client, companyId);
  const stored = revisions.map(({ fingerprint }) => readFingerprint(fingerprint));
  const daysWith = (part: keyof Fingerprint) =>
    revisions.filter((_, index) => stored[index]?.[part]).map(({ days }) => lastDayOf(days));
  const digestsOf = async (part: 'journal' | 'payments' | 'documents', read: typeof digestJournal) => {
    const days = daysWith(part);
    return days.length > 0 ? read(client, companyId, days) : new Map<string, string>();
  };
  const journal = await digestsOf('journal', digestJournal);
  const payments = await digestsOf('payments', digestPayments);
  const documents = await digestsOf('documents', digestDocuments);
  const found: Staleness[] = [];
  for (const [index, { days }] of revisions.entries()) {
    const was = stored[index];
    const last = lastDayOf(days);
    const haveBooksChanged =
      !!was &&
      (was.journal !== journal.get(last) || (was.payments !== undefined && was.payments !== payments.get(last)));
    const stale =
      haveBooksChanged ||
      (was?.documents !== undefined && was.documents !== documents.get(last)) ||
      (was?.budget !== undefined &&
        was.budget.digest !== (await digestBudgets(client, companyId, days, was.budget.asked)));
    const closed = days.periodEnd <= closedThrough;
    found.push({ stale, closed, closed_period_changed: haveBooksChanged && last <= closedThrough });
  }
  return found;
}

function readFingerprint(text: string | null): Fingerprint | null {
  return text ? (JSON.parse(text) as Fingerprint) : null;
}

/** The last day that is locked or belongs to a closed year; empty where nothing is closed. */
async function readClosedThrough(client: Runner, companyId: number): Promise<string> {
  const { rows } = await client.query<{ day: string | null }>(
    `SELECT GREATEST(lock_date, (SELECT max(fiscal_year_end) FROM fiscal_year_closings WHERE company_id = $1)) AS day
     FROM companies WHERE id = $1`,
    [companyId],
  );
  return rows[0]?.day ?? '';
}
